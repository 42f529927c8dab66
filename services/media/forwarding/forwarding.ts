import { setTimeout } from "node:timers/promises";
import { MessageChannel } from "node:worker_threads";
import { isThisMachine } from "#common";
import type { Disturbance } from "./bad-network.ts";
import { ForwardingThread } from "./forwarding-thread.ts";
import type {
  ClientEnd,
  ConnectionFigures,
  Feed,
  ForwardingCommand,
  ServiceEnd,
  Showing,
} from "./messages.ts";
import { OutsideAddresses } from "./outside-addresses.ts";
import { isOneCalm, LOAD_OF_PICTURE, reckonLoads, sortThreads } from "./thread-choice.ts";

/** A thread that takes longer to give its figures is busy, and the callers of the others are told theirs without it. */
const LONGEST_COUNT_MS = 1000;

export interface ForwardingSettings {
  readonly host: string;
  /** One for each thread; 0 takes any free one. */
  readonly ports: readonly number[];
  /** Of the service, for those who come from outside. */
  readonly hostNames: readonly string[];
}

export interface ForwardingHandler {
  /** The first packet of a source that was expected. */
  handleArrived(source: number): void;
  handleLost(connection: number): void;
  /** Kilobits a second that the lines of a picture's receivers carry; 0 without a limit. */
  handlePictureLimit(source: number, kilobits: number): void;
  /** The service has lost them by a fault of its own, which clients wouldn't notice for a while. */
  handleDropped(connections: readonly number[]): void;
  handleFigures(figures: readonly ConnectionFigures[]): void;
}

/**
 * The rooms' way to the threads that hand packets on. Each connection belongs to one of them, and whoever is in a room
 * gets what the others send, whichever thread it comes to.
 */
export class Forwarding {
  private readonly threads: readonly ForwardingThread[];
  private readonly threadOf = new Map<number, ForwardingThread>();
  private readonly outsideAddresses: OutsideAddresses;
  private disturbance: Disturbance | undefined;
  private lastConnection = 0;

  constructor(
    { host, ports, hostNames }: ForwardingSettings,
    private readonly handler: ForwardingHandler,
  ) {
    this.outsideAddresses = new OutsideAddresses(isThisMachine(host) ? [] : hostNames);
    this.threads = ports.map(
      (port) =>
        new ForwardingThread(
          { host, port },
          {
            handleArrived: (source) => handler.handleArrived(source),
            handleLost: (connection) => {
              this.threadOf.delete(connection);
              handler.handleLost(connection);
            },
            handlePictureLimit: (source, kilobits) => handler.handlePictureLimit(source, kilobits),
            handleEnd: (connections) => {
              for (const connection of connections) this.threadOf.delete(connection);
              handler.handleDropped(connections);
            },
          },
        ),
    );
  }

  /** A thread takes a while to load, for which nobody who enters a room should have to wait: one is always ahead. */
  prepare(): void {
    const next = this.threads.find((thread) => !thread.isRunning);
    if (next && !isOneCalm(this.threads)) this.start(next);
  }

  /** `meeting` is a name that all have who get what the others send. */
  async open(
    client: ClientEnd,
    meeting: string,
  ): Promise<{ connection: number; service: ServiceEnd }> {
    const connection = ++this.lastConnection;
    const threads = sortThreads(this.threads, meeting);
    for (const [index, thread] of threads.entries()) {
      this.start(thread);
      this.threadOf.set(connection, thread);
      try {
        const service = await thread.open(connection, client, meeting);
        this.prepare();
        const addresses = this.outsideAddresses.addTo(service.addresses);
        return { connection, service: { ...service, addresses } };
      } catch (error) {
        this.threadOf.delete(connection);
        if (index === threads.length - 1) throw error;
      }
    }
    throw new Error("There is no thread for sound and picture");
  }

  close(connection: number): void {
    this.threadOf.get(connection)?.close(connection);
    this.threadOf.delete(connection);
  }

  /** How busy the busiest thread is that has one of a meeting's connections, from 0 to 1. */
  loadOf(connections: readonly number[]): number {
    const loads = this.placesOf(connections).map(({ thread, meeting }) => thread.loadFor(meeting));
    return Math.max(0, ...loads);
  }

  /** How busy it will be once all of the meeting who are about to send do so. */
  likelyLoadOf(connections: readonly number[]): number {
    const places = this.placesOf(connections);
    if (places.length === 0) return 0;

    const loads = reckonLoads(this.threads, places[0].meeting);
    return Math.max(this.loadOf(connections), ...places.map(({ thread }) => loads.get(thread)!));
  }

  /** Whoever is behind the connection will get one more picture. Until that is measured, many could begin at once. */
  expectPicture(connection: number): void {
    for (const { thread, meeting } of this.placesOf([connection])) {
      thread.expectLoad(meeting, LOAD_OF_PICTURE);
    }
  }

  feed(feed: Feed): void {
    this.threadOf.get(feed.connection)?.send({ type: "feed", feed });
  }

  removeSource(source: number): void {
    this.tellAll({ type: "remove-source", source });
  }

  /** `handleArrived` follows with the source's next packet. */
  expect(source: number): void {
    this.tellAll({ type: "expect", source });
  }

  show(showing: Showing): void {
    this.threadOf.get(showing.connection)?.send({ type: "show", showing });
  }

  removeStream(connection: number, ssrc: number): void {
    this.threadOf.get(connection)?.send({ type: "remove-stream", connection, ssrc });
  }

  /** `handleFigures` follows, also while there are no connections. */
  async count(): Promise<void> {
    const figures = await Promise.all(
      this.runningThreads.map((thread) =>
        Promise.race([thread.count(), setTimeout(LONGEST_COUNT_MS, [], { ref: false })]),
      ),
    );
    this.handler.handleFigures(figures.flat());
  }

  /** Lets tests try what a bad network and busy threads do. */
  disturb(disturbance: Disturbance): void {
    this.disturbance = disturbance;
    this.tellAll({ type: "disturb", disturbance });
  }

  async breakDown(): Promise<void> {
    await Promise.all(this.threads.map((thread) => thread.breakDown()));
  }

  async stop(): Promise<void> {
    this.outsideAddresses.close();
    await Promise.all(this.threads.map((thread) => thread.stop()));
  }

  private placesOf(connections: readonly number[]) {
    return connections.flatMap((connection) => {
      const thread = this.threadOf.get(connection);
      const meeting = thread?.meetingOf(connection);
      return thread && meeting !== undefined ? { thread, meeting } : [];
    });
  }

  private get runningThreads(): ForwardingThread[] {
    return this.threads.filter((thread) => thread.isRunning);
  }

  private start(thread: ForwardingThread): void {
    if (thread.isRunning) return;

    const neighbours = this.runningThreads;
    thread.start();
    for (const neighbour of neighbours) {
      const { port1, port2 } = new MessageChannel();
      thread.send({ type: "meet", neighbour: port1 }, [port1]);
      neighbour.send({ type: "meet", neighbour: port2 }, [port2]);
    }
    if (this.disturbance) thread.send({ type: "disturb", disturbance: this.disturbance });
  }

  private tellAll(command: ForwardingCommand): void {
    for (const thread of this.runningThreads) thread.send(command);
  }
}
