import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { setTimeout as pause } from "node:timers/promises";

/** So much travels at once on a slow line. */
const PIECE_BYTES = 512;

/** The way from one client to the service, which a test can cut, silence and slow down while all others go on. */
export class TestLine {
  static async open(servicePort: number): Promise<TestLine> {
    const line = new TestLine(servicePort);
    line.server.listen(0, "127.0.0.1");
    await once(line.server, "listening");
    return line;
  }

  /** In each direction, for all connections together. */
  bytesPerSecond = Infinity;

  private readonly sockets = new Set<Socket>();
  private readonly server = createServer((socket) => this.lead(socket));
  private readonly upwards = { freeAt: 0 };
  private readonly downwards = { freeAt: 0 };
  private isCut = false;
  private isSilent = false;

  private constructor(private readonly servicePort: number) {}

  get port(): number {
    return (this.server.address() as AddressInfo).port;
  }

  cut(): void {
    this.isCut = true;
    for (const socket of this.sockets) socket.destroy();
  }

  /** Connections on which anything is sent from now on are dead for good, and neither end hears of it. */
  fallSilent(): void {
    this.isSilent = true;
  }

  mend(): void {
    this.isCut = false;
    this.isSilent = false;
  }

  close(): void {
    this.cut();
    this.server.close();
  }

  private lead(socket: Socket): void {
    if (this.isCut) {
      socket.destroy();
      return;
    }

    const onward = connect(this.servicePort, "127.0.0.1");
    for (const [end, other, direction] of [
      [socket, onward, this.upwards],
      [onward, socket, this.downwards],
    ] as const) {
      this.sockets.add(end);
      end.on("error", () => {});
      end.on("close", () => {
        this.sockets.delete(end);
        other.destroy();
      });
      void this.carry(end, other, direction);
    }
  }

  private async carry(from: Socket, to: Socket, direction: { freeAt: number }): Promise<void> {
    try {
      for await (const bytes of from as AsyncIterable<Buffer>) {
        const length = this.bytesPerSecond === Infinity ? bytes.length : PIECE_BYTES;
        for (let start = 0; start < bytes.length; start += length) {
          const piece = bytes.subarray(start, start + length);
          await this.wait(piece.length, direction);
          if (to.destroyed) return;
          if (!to.write(piece)) await once(to, "drain");
        }
      }
    } catch {
      // The connection has ended on one side, and so it does on the other.
    }
    to.end();
  }

  private async wait(bytes: number, direction: { freeAt: number }): Promise<void> {
    if (this.isSilent) await new Promise(() => {});
    if (this.bytesPerSecond === Infinity) return;

    const now = performance.now();
    direction.freeAt = Math.max(direction.freeAt, now) + (1000 * bytes) / this.bytesPerSecond;
    await pause(direction.freeAt - now);
  }
}
