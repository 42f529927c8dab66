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

/** Figures come every other second, and whoever joins takes a moment to begin. */
const MAX_SILENCE = 2;

/** Less than this is nothing. */
const LEAST_LOAD = 0.001;

/** Wherever the packets are handed on. */
interface Runner {
  send(command: ForwardingCommand, ports?: readonly MessagePort[]): void;
  stop(): Promise<unknown>;
}

interface PlacedConnection {
  readonly meeting: string;
  /** For how many figures nothing has come from it. */
  silence: number;
}

interface Opening {
  resolve(service: ServiceEnd): void;
  reject(error: Error): void;
}

export interface ThreadHandler {
  handleArrived(source: number): void;
  handleLost(connection: number): void;
  handlePictureLimit(source: number, kilobits: number): void;
  /** The thread is gone, and these connections with it. */
  handleEnd(connections: readonly number[]): void;
}

/** One of the threads that hand packets on. It runs from its first use on, and after an end from the next one. */
export class ForwardingThread implements EligibleThread {
  hasFailed = false;
  /** As measured. */
  load = 0;
  /** What each meeting has just begun and is not measured yet. */
  private readonly expectedLoads = new Map<string, number>();
  private runner: Promise<Runner> | undefined;
  private readonly connections = new Map<number, PlacedConnection>();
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
    return [...this.connections.values()].map(({ meeting }) => meeting);
  }

  get senders(): readonly string[] {
    return [...this.connections.values()]
      .filter(({ silence }) => silence < MAX_SILENCE)
      .map(({ meeting }) => meeting);
  }

  meetingOf(connection: number): string | undefined {
    return this.connections.get(connection)?.meeting;
  }

  /** How busy it is for a meeting. What another one announces, perhaps in vain, keeps nobody out here. */
  loadFor(meeting: string): number {
    return this.load + (this.expectedLoads.get(meeting) ?? 0);
  }

  expectLoad(meeting: string, load: number): void {
    this.expectedLoads.set(meeting, (this.expectedLoads.get(meeting) ?? 0) + load);
  }

  start(): void {
    // Tests run the sources, of which no thread can be made.
    this.runner ??= import.meta.env.PROD ? this.startThread() : this.startHere();
  }

  async open(connection: number, client: ClientEnd, meeting: string): Promise<ServiceEnd> {
    this.connections.set(connection, { meeting, silence: 0 });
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

  /** A short burst of other work on the machine is soon over. */
  private handleLoad(load: number): void {
    this.load += (load - this.load) / 2;
    for (const [meeting, expected] of this.expectedLoads) {
      if (expected > LEAST_LOAD) this.expectedLoads.set(meeting, expected / 2);
      else this.expectedLoads.delete(meeting);
    }
  }

  private handleSilence(figures: readonly ConnectionFigures[]): void {
    for (const { connection, sound, pictures } of figures) {
      const placed = this.connections.get(connection);
      if (placed) placed.silence = sound.received + pictures.received > 0 ? 0 : placed.silence + 1;
    }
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
      case "picture-limit":
        this.handler.handlePictureLimit(news.source, news.kilobits);
        return;
      case "load":
        this.handleLoad(news.load);
        return;
      case "figures":
        this.handleSilence(news.figures);
        this.handleFigures(news.figures);
    }
  }
}
