import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import type { Places } from "../web/places.ts";
import type { WebReply, WebRequest } from "../web/web-request.ts";
import type { Disturbance } from "./forwarding/bad-network.ts";
import type { ForwardingSettings } from "./forwarding/forwarding.ts";
import { answerMediaRequest } from "./requests.ts";
import { Rooms } from "./rooms/rooms.ts";
import { createCommands } from "./signal/commands.ts";
import { Entrances, type PeopleRegister } from "./signal/entrances.ts";
import type { RelaySettings } from "./signal/relay-access.ts";
import { SignalServer } from "./signal/signal-server.ts";

/** Rooms in which people hear and see each other. */
export class Media {
  private readonly rooms: Rooms;
  private readonly signals: SignalServer;

  constructor(
    settings: ForwardingSettings,
    relay: RelaySettings | undefined,
    people: PeopleRegister,
    places: Places,
  ) {
    this.rooms = new Rooms(settings);
    const entrances = new Entrances(this.rooms, people, relay);
    this.signals = new SignalServer(this.rooms, people, createCommands(entrances), places);
  }

  prepare(): void {
    this.rooms.forwarding.prepare();
  }

  answer(request: WebRequest): Promise<WebReply> | undefined {
    return answerMediaRequest(request);
  }

  /** Whether a socket asks for a room and not for messages. */
  isFor(request: IncomingMessage): boolean {
    return this.signals.isFor(request);
  }

  handleUpgrade(request: IncomingMessage, socket: Duplex, firstBytes: Buffer): void {
    this.signals.handleUpgrade(request, socket, firstBytes);
  }

  /** For an account that is closed. */
  removeUser(userId: string): void {
    this.rooms.removeUser(userId);
  }

  /** Lets tests try what a bad network does to people who are in rooms. */
  disturb(disturbance: Disturbance): void {
    this.rooms.forwarding.disturb(disturbance);
  }

  /** The same for a fault that ends all threads. */
  async breakDown(): Promise<void> {
    await this.rooms.forwarding.breakDown();
  }

  async close(): Promise<void> {
    await this.signals.close();
    await this.rooms.stop();
  }
}
