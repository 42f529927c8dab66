import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

const SERVICE_PROGRAM = "dist/service/index.js";

/** The built service on a free port, with an empty data folder of its own. */
export class LocalService {
  static async start(settings: Record<string, string> = {}): Promise<LocalService> {
    const dataFolder = await mkdtemp(join(tmpdir(), "zorvik-"));
    const port = await findFreePort();
    const service = new LocalService(`http://localhost:${port}`, dataFolder, {
      PORT: String(port),
      DATA_DIR: dataFolder,
      TEST_HOOKS: "1",
      ...settings,
    });
    await service.resume();
    return service;
  }

  private program?: ChildProcess;

  private constructor(
    readonly address: string,
    private readonly dataFolder: string,
    private readonly settings: Record<string, string>,
  ) {}

  /** Starts the service again after `pause`, with the data that it had. */
  async resume(): Promise<void> {
    const program = spawn(process.execPath, [SERVICE_PROGRAM], {
      env: { ...process.env, ...this.settings },
      stdio: ["ignore", "pipe", "inherit"],
    });
    this.program = program;

    const isReady = once(program.stdout, "data").then(() => true);
    const hasEnded = once(program, "exit").then(() => false);
    if (!(await Promise.race([isReady, hasEnded])))
      throw new Error("The service ended instead of starting");
  }

  /** Ends the service as a machine that restarts does; people stay on their pages. */
  async pause(): Promise<void> {
    if (!this.program || this.program.exitCode !== null) return;

    this.program.kill();
    await once(this.program, "exit");
  }

  async stop(): Promise<void> {
    await this.pause();
    await rm(this.dataFolder, { recursive: true });
  }

  /** Posts JSON to an account request or a test hook, such as "/test/befriend", and gives the answer's data. */
  async post<Data>(path: string, body: object): Promise<Data> {
    const response = await fetch(this.address + path, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify(body),
    });
    const answer = (await response.json()) as { ok: boolean; data: Data; message?: string };
    if (!answer.ok) throw new Error(`${path} was refused: ${answer.message}`);
    return answer.data;
  }
}

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const address = server.address();
  server.close();
  await once(server, "close");
  if (!address || typeof address === "string") throw new Error("There is no free port");
  return address.port;
}
