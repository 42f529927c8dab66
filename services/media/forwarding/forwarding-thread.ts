import { Worker, type MessagePort } from "node:worker_threads";
import type { Forwarder, ForwarderSettings } from "./forwarder.ts";
import type {
  ClientEnd,
  ConnectionFigures,
  ForwardingCommand,
  ForwardingNews,
  ServiceEnd,
} from "./messages.ts";
import type { EligibleThread } from "./thread-choice.ts";
import { unattended } from "../../unattended.ts";

/** Each packet leaves garbage. Cleared away often, it holds up the others for less than a millisecond. */
const YOUNG_MEMORY_MB = 3;

/** Wherever the packets are handed on. */
interface Runner {
  send(command: ForwardingCommand, ports?: readonly MessagePort[]): void;
  stop(): Promise<unknown>;
}

interface Opening {
  resolve(service: ServiceEnd): void;
  reject(error: Error): void;
}

export interface ThreadHandler {
  handleArrived(source: number): void;
  handleLost(connection: number): void;
  /** The thread is gone, and these connections with it. */
  handleEnd(connections: readonly number[]): void;
}

/** One of the threads that hand packets on. It runs from its first use on, and after an end from the next one. */
export class ForwardingThread implements EligibleThread {
  hasFailed = false;
  load = 0;
  private runner: Promise<Runner> | undefined;
  /** Each with the name of its meeting. */
  private readonly connections = new Map<number, string>();
  private readonly openings = new Map<number, Opening>();
  private handleFigures: (figures: readonly ConnectionFigures[]) => void = () => {};

  constructor(
    private readonly settings: ForwarderSettings,
    private readonly handler: ThreadHandler,
  ) {}

  get isRunning(): boolean {
    return this.runner !== undefined;
  }

  get meetings(): readonly string[] {
    return [...this.connections.values()];
  }

  start(): void {
    // Tests run the sources, of which no thread can be made.
    this.runner ??= import.meta.env.PROD ? this.startThread() : this.startHere();
  }

  async open(connection: number, client: ClientEnd, meeting: string): Promise<ServiceEnd> {
    this.connections.set(connection, meeting);
    try {
      const service = await new Promise<ServiceEnd>((resolve, reject) => {
        this.openings.set(connection, { resolve, reject });
        this.send({ type: "open", connection, client });
      });
      this.hasFailed = false;
      return service;
    } catch (error) {
      this.hasFailed = true;
      this.connections.delete(connection);
      throw error;
    }
  }

  close(connection: number): void {
    this.connections.delete(connection);
    this.send({ type: "close", connection });
  }

  /** Gives the figures since the last time. */
  async count(): Promise<readonly ConnectionFigures[]> {
    return new Promise((resolve) => {
      this.handleFigures = resolve;
      this.send({ type: "count" });
    });
  }

  send(command: ForwardingCommand, ports?: readonly MessagePort[]): void {
    this.runner?.then(
      (runner) => runner.send(command, ports),
      (error: unknown) => this.handleEnd(error),
    );
  }

  /** Lets tests try what a fault of the thread does. */
  async breakDown(): Promise<void> {
    const runner = await this.runner;
    await runner?.stop();
  }

  async stop(): Promise<void> {
    const runner = await this.runner;
    this.runner = undefined;
    await runner?.stop();
  }

  private async startThread(): Promise<Runner> {
    const thread = new Worker(new URL("./media-thread.js", import.meta.url), {
      workerData: this.settings,
      resourceLimits: { maxYoungGenerationSizeMb: YOUNG_MEMORY_MB },
    });
    thread.on(
      "message",
      unattended((news: ForwardingNews) => this.handleNews(news)),
    );
    let reason: unknown = "it was ended";
    thread.on("error", (error) => (reason = error));
    thread.on(
      "exit",
      unattended(() => this.handleEnd(reason)),
    );
    return {
      send: (command, ports) => thread.postMessage(command, ports),
      stop: () => thread.terminate(),
    };
  }

  private async startHere(): Promise<Runner> {
    const module = await import("./forwarder.ts");
    // How busy a test is says nothing of the forwarding in it.
    const forwarder: Forwarder = new module.Forwarder(this.settings, (news) =>
      this.handleNews(news.type === "load" ? { ...news, load: 0 } : news),
    );
    return {
      send: (command) => forwarder.handleCommand(command),
      stop: async () => {
        await forwarder.stop();
        this.handleEnd("it was ended");
      },
    };
  }

  private handleEnd(error: unknown): void {
    if (!this.runner) return;

    console.error("A thread for sound and picture has ended:", error);
    this.runner = undefined;
    this.load = 0;
    for (const { reject } of this.openings.values()) reject(new Error("The thread has ended"));
    this.openings.clear();
    this.handleFigures([]);
    const lost = [...this.connections.keys()];
    this.connections.clear();
    this.handler.handleEnd(lost);
  }

  private handleNews(news: ForwardingNews): void {
    switch (news.type) {
      case "opened":
        this.openings.get(news.connection)?.resolve(news.service);
        this.openings.delete(news.connection);
        return;
      case "not-opened":
        this.openings.get(news.connection)?.reject(new Error(news.reason));
        this.openings.delete(news.connection);
        return;
      case "arrived":
        this.handler.handleArrived(news.source);
        return;
      case "lost":
        this.connections.delete(news.connection);
        this.handler.handleLost(news.connection);
        return;
      case "load":
        // A short burst of other work on the machine is soon over.
        this.load += (news.load - this.load) / 2;
        return;
      case "figures":
        this.handleFigures(news.figures);
    }
  }
}
