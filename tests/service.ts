import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";

const SERVICE_PROGRAM = "dist/service/index.js";

/** The built service on a free port, with an empty data folder of its own. */
export class LocalService {
  /** As few open files as some machines allow can be tried as well. */
  static async start(
    settings: Record<string, string> = {},
    maxOpenFiles?: number,
  ): Promise<LocalService> {
    const folder = await mkdtemp(join(tmpdir(), "zorvik-"));
    const service = new LocalService(folder, settings, maxOpenFiles);
    await service.resume();
    return service;
  }

  private port = "0";
  private program?: ChildProcess;

  private constructor(
    readonly dataFolder: string,
    private readonly settings: Record<string, string>,
    private readonly maxOpenFiles?: number,
  ) {}

  /** Where the page opens. */
  get address(): string {
    return `http://localhost:${this.port}`;
  }

  /** Where a file of a message is found. Its own address leads nowhere. */
  addressOf(file: string): string {
    return this.address + new URL(file).pathname;
  }

  get processId(): number {
    return this.program?.pid ?? 0;
  }

  /** Starts the service again after a pause, with the data and the port that it had. */
  async resume(): Promise<void> {
    const program = [process.execPath, SERVICE_PROGRAM];
    if (this.maxOpenFiles) {
      program.unshift("sh", "-c", `ulimit -n ${this.maxOpenFiles} && exec "$0" "$1"`);
    }
    const [command, ...parameters] = program;
    this.program = spawn(command, parameters, {
      env: {
        ...process.env,
        PORT: this.port,
        DATA_DIR: this.dataFolder,
        TEST_HOOKS: "1",
        ...this.settings,
      },
      stdio: ["ignore", "pipe", "inherit"],
    });
    process.once("exit", () => this.program?.kill());

    const [firstLine] = (await Promise.race([
      once(createInterface(this.program.stdout!), "line"),
      once(this.program, "exit"),
    ])) as unknown[];
    const port = /:(\d+)/.exec(String(firstLine))?.[1];
    if (!port) throw new Error(`The service did not tell its address, but: ${firstLine}`);

    this.port = port;
  }

  /** Ends the service as a machine that restarts does; people stay on their pages. "SIGKILL" leaves it no time. */
  async pause(signal: NodeJS.Signals = "SIGTERM"): Promise<void> {
    if (!this.program || this.program.exitCode !== null || this.program.signalCode) return;

    this.program.kill(signal);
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
