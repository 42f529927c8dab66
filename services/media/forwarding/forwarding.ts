import { Worker } from "node:worker_threads";
import type { Disturbance } from "./bad-network.ts";
import type { Forwarder, ForwarderSettings } from "./forwarder.ts";
import type {
  ClientEnd,
  ConnectionFigures,
  Feed,
  ForwardingCommand,
  ForwardingNews,
  ServiceEnd,
  Showing,
} from "./messages.ts";

export interface ForwardingHandler {
  /** The first packet of a source that was expected. */
  handleArrived(source: number): void;
  handleLost(connection: number): void;
  handleFigures(figures: readonly ConnectionFigures[]): void;
}

/** Wherever the packets are handed on. */
interface Runner {
  send(command: ForwardingCommand): void;
  stop(): Promise<unknown>;
}

interface Opening {
  resolve(service: ServiceEnd): void;
  reject(error: Error): void;
}

/** The rooms' way to the thread that hands packets on. It starts with the first connection, unless it was prepared. */
export class Forwarding {
  private runner: Promise<Runner> | undefined;
  private readonly openings = new Map<number, Opening>();
  private lastConnection = 0;

  constructor(
    private readonly settings: ForwarderSettings,
    private readonly handler: ForwardingHandler,
  ) {}

  /** The thread takes a while to load, for which nobody who enters a room should have to wait. */
  prepare(): void {
    this.runner ??= this.start();
  }

  async open(client: ClientEnd): Promise<{ connection: number; service: ServiceEnd }> {
    const connection = ++this.lastConnection;
    const service = await new Promise<ServiceEnd>((resolve, reject) => {
      this.openings.set(connection, { resolve, reject });
      this.prepare();
      this.send({ type: "open", connection, client });
    });
    return { connection, service };
  }

  close(connection: number): void {
    this.send({ type: "close", connection });
  }

  feed(feed: Feed): void {
    this.send({ type: "feed", feed });
  }

  removeSource(source: number): void {
    this.send({ type: "remove-source", source });
  }

  /** `handleArrived` follows with the source's next packet. */
  expect(source: number): void {
    this.send({ type: "expect", source });
  }

  show(showing: Showing): void {
    this.send({ type: "show", showing });
  }

  removeStream(connection: number, ssrc: number): void {
    this.send({ type: "remove-stream", connection, ssrc });
  }

  /** `handleFigures` follows, also while there are no connections. */
  count(): void {
    if (this.runner) this.send({ type: "count" });
    else this.handler.handleFigures([]);
  }

  /** Lets tests try what a bad network does. */
  disturb(disturbance: Disturbance): void {
    this.send({ type: "disturb", disturbance });
  }

  async stop(): Promise<void> {
    const runner = await this.runner;
    this.runner = undefined;
    await runner?.stop();
  }

  private send(command: ForwardingCommand): void {
    this.runner?.then(
      (runner) => runner.send(command),
      (error: unknown) => this.handleEnd(error),
    );
  }

  /** Tests run the sources, of which no thread can be made. */
  private start(): Promise<Runner> {
    return import.meta.env.PROD ? this.startThread() : this.startHere();
  }

  private async startThread(): Promise<Runner> {
    const thread = new Worker(new URL("./media-thread.js", import.meta.url), {
      workerData: this.settings,
    });
    thread.on("message", (news: ForwardingNews) => this.handleNews(news));
    thread.on("error", (error) => this.handleEnd(error));
    return {
      send: (command) => thread.postMessage(command),
      stop: () => thread.terminate(),
    };
  }

  private async startHere(): Promise<Runner> {
    const module = await import("./forwarder.ts");
    const forwarder: Forwarder = new module.Forwarder(this.settings, (news) =>
      this.handleNews(news),
    );
    return {
      send: (command) => forwarder.handleCommand(command),
      stop: () => forwarder.stop(),
    };
  }

  /** Clients notice that their connections are gone and ask for new ones, for which a new thread starts. */
  private handleEnd(error: unknown): void {
    console.error("Sound and picture have stopped:", error);
    this.runner = undefined;
    for (const { reject } of this.openings.values()) reject(new Error("The thread has ended"));
    this.openings.clear();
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
        this.handler.handleLost(news.connection);
        return;
      case "figures":
        this.handler.handleFigures(news.figures);
    }
  }
}
