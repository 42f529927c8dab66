import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { Transform } from "node:stream";

/** One way. Within one machine there is hardly any, and news that overtake each other elsewhere never do. */
const DELAY_MS = 100;

/** What a socket sends, with the line that takes it to the other end. */
type Way = readonly [from: Socket, line: Transform];

/**
 * Somebody's own line to the service, which is a little longer than the machine's own. While it is cut nothing passes,
 * and nobody is told: as in a tunnel.
 */
export class CuttableLine {
  static async open(serviceAddress: string): Promise<CuttableLine> {
    const line = new CuttableLine(Number(new URL(serviceAddress).port));
    line.server.listen(0, "127.0.0.1");
    await once(line.server, "listening");
    return line;
  }

  private readonly server = createServer((socket) => this.join(socket));
  private readonly ways = new Set<Way>();
  private isCut = false;
  private isLost = false;

  private constructor(private readonly servicePort: number) {}

  get address(): string {
    return `http://localhost:${(this.server.address() as AddressInfo).port}`;
  }

  cut(): void {
    this.isCut = true;
    for (const [from, line] of this.ways) from.unpipe(line);
  }

  /** As when the device, or its router, gets a new address: what is open falls silent for good, and nobody is told. */
  changeAddress(): void {
    for (const [from, line] of this.ways) from.unpipe(line);
    this.ways.clear();
  }

  /** As without any network: what is open ends, and nobody gets through. */
  lose(): void {
    this.cut();
    this.isLost = true;
    this.loseAll();
  }

  mend(): void {
    if (!this.isCut) return;

    this.isCut = false;
    this.isLost = false;
    for (const [from, line] of this.ways) from.pipe(line);
  }

  close(): void {
    this.server.close();
    this.loseAll();
  }

  /** What was on its way over the cut line never arrives. */
  loseAll(): void {
    for (const way of this.ways) for (const end of way) end.destroy();
  }

  private join(near: Socket): void {
    if (this.isLost) {
      near.destroy();
      return;
    }
    const far = connect(this.servicePort, "127.0.0.1");
    for (const [from, to] of [
      [near, far],
      [far, near],
    ]) {
      const line = createDelay();
      const way: Way = [from, line];
      this.ways.add(way);
      line.pipe(to);
      if (!this.isCut) from.pipe(line);
      from.on("error", () => from.destroy());
      from.on("close", () => {
        this.ways.delete(way);
        line.end();
      });
    }
  }
}

function createDelay(): Transform {
  return new Transform({
    transform(chunk, _encoding, takeNext) {
      setTimeout(() => this.push(chunk), DELAY_MS);
      takeNext();
    },
    flush: (end) => void setTimeout(end, DELAY_MS),
  });
}
