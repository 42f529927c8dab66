/*
 * Takes over upgrade requests and turns them into signal sockets. Who asks is read from the
 * request's address, checked against the register and handed with the socket to a `SignalClient`,
 * which does all further talking. The server keeps the set of open clients, so that `close` can
 * end them, and one `Turns` that they all share.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import type { Socket } from "node:net";
import { CloseCode, SIGNAL_PATH } from "#media/protocol";
import { WebSocketServer } from "ws";
import { Turns } from "../../requests/turns.ts";
import { readAddress } from "../../web/web-request.ts";
import type { Places } from "../../web/places.ts";
import type { Rooms } from "../rooms/rooms.ts";
import type { PeopleRegister } from "./entrances.ts";
import { SignalClient, type CommandHandler } from "./signal-client.ts";
import { setTimeout } from "../../unattended.ts";

const MAX_FRAME_BYTES = 256 * 1024;

const MAX_GOODBYE_MS = 500;

/** Clients with one connection per stream, and socket proxies, ask here. */
const ROOT_PATH = "/";

/** Opens the signal sockets on the server that also serves the page. */
export class SignalServer {
  /**
   * A frame above this limit makes the socket fail, which ends in the error handler of
   * `SignalClient`.
   */
  private readonly server = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_FRAME_BYTES,
    perMessageDeflate: false,
  });
  private readonly turns = new Turns();
  private readonly clients = new Set<SignalClient>();

  constructor(
    private readonly rooms: Rooms,
    private readonly people: PeopleRegister,
    private readonly handleCommand: CommandHandler,
    private readonly places: Places,
  ) {}

  isFor({ url = "" }: IncomingMessage): boolean {
    const [path] = url.split("?", 1);
    return path === SIGNAL_PATH || path === ROOT_PATH;
  }

  /** The address holds a signature: it must never be logged. */
  handleUpgrade(request: IncomingMessage, socket: Duplex, firstBytes: Buffer): void {
    const parameters = new URLSearchParams((request.url ?? "").split("?", 2)[1]);
    const { localAddress = "" } = socket as Socket;
    const userId = parameters.get("userId") ?? "";
    const appId = Number(parameters.get("sdkAppId"));
    const signature = parameters.get("userSig") ?? "";
    // A signature that isn't valid doesn't stop the upgrade: the client is made all the same, with
    // `isKnown` false and tighter limits on what it may send.
    const caller = {
      userId,
      appId,
      signature,
      isKnown: this.people.checkSignature(signature, userId, appId).state === "valid",
      address: readAddress(request),
      serviceAddress: localAddress,
    };
    if (caller.isKnown) this.places.handleKnown(socket as Socket);
    this.server.handleUpgrade(request, socket, firstBytes, (webSocket) => {
      const client = new SignalClient(
        caller,
        webSocket,
        this.rooms,
        this.handleCommand,
        this.turns,
      );
      this.clients.add(client);
      void client.closed.then(() => this.clients.delete(client));
    });
  }

  /** A page that sleeps doesn't answer, and would hold the service up. */
  async close(): Promise<void> {
    // Asks everybody to go first, and cuts whoever is left after `MAX_GOODBYE_MS`. Closed clients
    // leave the set by themselves, so the timer meets only those that still hang, and terminating
    // them settles their `closed` too.
    for (const client of this.clients) client.close(CloseCode.GOING_AWAY);
    const end = setTimeout(() => {
      for (const client of this.clients) client.terminate();
    }, MAX_GOODBYE_MS);
    await Promise.all([...this.clients].map((client) => client.closed));
    clearTimeout(end);
  }
}
