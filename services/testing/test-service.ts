/*
 * Starts the whole service for a test and talks to it over HTTP. start() makes a folder and runs
 * the service on it, pause() and resume() stop and start the service over that same folder, and
 * stop() also deletes it. post() reaches the service at its present port, and register() and
 * enter() build on it.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startService, type Service } from "../service.ts";
import { readSettings } from "../settings.ts";
import { TestClient } from "./test-client.ts";

/** A service on a free port with a data folder of its own, for tests that need a network. */
export class TestService {
  static async start(environment: Record<string, string> = {}): Promise<TestService> {
    const folder = await mkdtemp(join(tmpdir(), "zorvik-"));
    const service = new TestService(folder, environment);
    await service.resume();
    return service;
  }

  private service!: Service;

  private constructor(
    readonly dataFolder: string,
    private readonly environment: Record<string, string>,
  ) {}

  /**
   * Can change with resume(): port 0 lets the system choose anew, unless the environment names a
   * port.
   */
  get port(): number {
    return this.service.port;
  }

  /** Starts again with the same data. */
  async resume(): Promise<void> {
    this.service = await startService(
      readSettings({
        PORT: "0",
        TEST_HOOKS: "1",
        DATA_DIR: this.dataFolder,
        PAGE_DIR: join(this.dataFolder, "page"),
        ...this.environment,
      }),
    );
  }

  pause(): Promise<void> {
    return this.service.stop();
  }

  async stop(): Promise<void> {
    // The service has to be down before the folder it works in goes.
    await this.pause();
    await rm(this.dataFolder, { recursive: true });
  }

  /** Asks the account service or a test hook; everything but a form is sent as JSON. */
  async post(path: string, body: object | string = "", headers: Record<string, string> = {}) {
    // A form keeps the content type that fetch() makes for it, which holds the boundary between
    // the parts. A string goes out as it is, so a test can also post broken JSON.
    const isForm = body instanceof FormData;
    const response = await fetch(`http://127.0.0.1:${this.port}${path}`, {
      method: "POST",
      headers: isForm ? headers : { "Content-Type": "application/json", ...headers },
      body: typeof body === "string" || isForm ? body : JSON.stringify(body),
    });
    const answer = (await response.json()) as {
      ok: boolean;
      message?: string;
      data: Record<string, string>;
    };
    return { status: response.status, ...answer };
  }

  async register(username: string) {
    const { data } = await this.post("/api/auth/register", {
      username,
      nickname: username,
      password: "secret!",
    });
    return data;
  }
  /** Somebody new, logged in. */
  async enter(username: string): Promise<TestClient> {
    const { userID, userSig } = await this.register(username);
    const client = await TestClient.connect(this.port);
    await client.logIn({ userID, userSig });
    return client;
  }
}
