import { createSocket, type Socket, type SocketOptions } from "node:dgram";
import { once } from "node:events";
import { networkInterfaces } from "node:os";
import { isThisMachine } from "#common";
import { BadNetwork, type Disturbance } from "./bad-network.ts";
import type { Address } from "./messages.ts";

/** Key frames of a full room fit at once. A busy machine would only make more of them late. */
const BUFFER_BYTES = 1024 * 1024;

/** On one machine, receivers that don't read hold up the socket for all. Lost packets are better than late ones. */
const MAX_WAITING_BYTES = 64 * 1024;

const ALL_ADDRESSES = new Set(["0.0.0.0", "::"]);

/** Where a datagram came from. The answer leaves from the address that was asked. */
export interface Way {
  readonly address: string;
  readonly port: number;
  send(datagram: Buffer): void;
}

/** One socket for each of the machine's addresses, all with the same port. */
export class UdpSockets {
  private readonly sockets = new Map<string, Socket>();
  private ownAddresses = new Set<string>();
  /** Only once tests have asked for it. */
  private badNetwork: BadNetwork | undefined;
  private opening: Promise<Address[]> = Promise.resolve([]);

  /**
   * Under a host name of this machine only its own browsers are let in. That takes all its addresses, since Firefox
   * never tries a loopback address.
   */
  constructor(
    private readonly host: string,
    private port: number,
    private readonly handleDatagram: (datagram: Buffer, way: Way) => void,
    private readonly findUser: (datagram: Buffer, way: Way) => string | undefined = () => undefined,
  ) {}

  /** Networks come and go: each connection is offered the addresses that the machine has by then. */
  open(): Promise<Address[]> {
    this.opening = this.opening.then(() => this.openAll());
    return this.opening;
  }

  disturb(disturbance: Disturbance): void {
    this.badNetwork ??= new BadNetwork();
    this.badNetwork.change(disturbance);
  }

  async close(): Promise<void> {
    const closing = [...this.sockets.values()].map((socket) => {
      socket.close();
      return once(socket, "close");
    });
    this.sockets.clear();
    await Promise.all(closing);
  }

  private async openAll(): Promise<Address[]> {
    const addresses = findAddresses();
    this.ownAddresses = new Set(addresses);
    const offered = isOneAddress(this.host) ? [this.host] : addresses;
    for (const address of offered) {
      if (!this.sockets.has(address)) await this.openSocket(address);
    }
    return offered
      .filter((address) => this.sockets.has(address))
      .map((ip) => ({ ip, port: this.port }));
  }

  private async openSocket(address: string): Promise<void> {
    const socket = createSocket({ type: "udp4", lookup: answerAtOnce });
    const listening = once(socket, "listening");
    socket.bind(this.port, address);
    try {
      await listening;
    } catch (error) {
      console.error(`${address} can't be used for sound and picture:`, error);
      return;
    }

    // An address may go away, and whoever was reached there comes back on another one.
    socket.on("error", () => this.forget(address, socket));
    socket.setRecvBufferSize(BUFFER_BYTES);
    socket.setSendBufferSize(BUFFER_BYTES);
    this.port = socket.address().port;
    this.sockets.set(address, socket);
    const isOnlyForOwn = isThisMachine(this.host);
    socket.on("message", (datagram, { address: from, port }) => {
      if (isOnlyForOwn && !this.ownAddresses.has(from)) return;
      const send = (answer: Buffer) => {
        const isOpen = this.sockets.get(address) === socket;
        if (!isOpen || socket.getSendQueueSize() > MAX_WAITING_BYTES) return;
        // Without a callback, a datagram that can't be sent is a lost one.
        socket.send(answer, port, from);
      };
      const way: Way = {
        address: from,
        port,
        send: (answer) => {
          if (!this.badNetwork) send(answer);
          else this.badNetwork.carry("to", findUser(), answer.length, () => send(answer));
        },
      };
      const findUser = () => this.findUser(datagram, way);
      const handle = () => this.handleDatagram(datagram, way);
      if (!this.badNetwork) handle();
      else this.badNetwork.carry("from", findUser(), datagram.length, handle);
    });
  }

  private forget(address: string, socket: Socket): void {
    this.sockets.delete(address);
    socket.close();
  }
}

/** Throws when no socket can have the port there, which otherwise the first who call each other would find out. */
export async function tryPort(host: string, port: number): Promise<void> {
  const socket = createSocket({ type: "udp4", lookup: answerAtOnce });
  const listening = once(socket, "listening");
  socket.bind(port, isOneAddress(host) ? host : "0.0.0.0");
  try {
    await listening;
  } finally {
    socket.close();
  }
}

function isOneAddress(host: string): boolean {
  return !isThisMachine(host) && !ALL_ADDRESSES.has(host);
}

/** Every address is a number already. Otherwise each datagram would wait for the next turn. */
const answerAtOnce: NonNullable<SocketOptions["lookup"]> = (address, _options, callback) =>
  callback(null, address, 4);

/** Loopback comes last: it is the least useful to others. */
function findAddresses(): string[] {
  const found = Object.values(networkInterfaces())
    .flatMap((entries) => entries ?? [])
    .filter(({ family }) => family === "IPv4")
    .toSorted((one, other) => Number(one.internal) - Number(other.internal));
  return found.map(({ address }) => address);
}
