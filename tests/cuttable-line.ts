import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";

/** Somebody's own line to the service. While it is cut nothing passes, and nobody is told: as in a tunnel. */
export class CuttableLine {
  static async open(serviceAddress: string): Promise<CuttableLine> {
    const line = new CuttableLine(Number(new URL(serviceAddress).port));
    line.server.listen(0, "127.0.0.1");
    await once(line.server, "listening");
    return line;
  }

  private readonly server = createServer((socket) => this.join(socket));
  private readonly pairs = new Set<readonly [Socket, Socket]>();
  private isCut = false;

  private constructor(private readonly servicePort: number) {}

  get address(): string {
    return `http://localhost:${(this.server.address() as AddressInfo).port}`;
  }

  cut(): void {
    if (this.isCut) return;

    this.isCut = true;
    for (const [near, far] of this.pairs) {
      near.unpipe(far);
      far.unpipe(near);
    }
  }

  mend(): void {
    if (!this.isCut) return;

    this.isCut = false;
    for (const [near, far] of this.pairs) near.pipe(far).pipe(near);
  }

  close(): void {
    this.server.close();
    this.loseAll();
  }

  /** What was on its way over the cut line never arrives. */
  loseAll(): void {
    for (const sockets of this.pairs) for (const socket of sockets) socket.destroy();
  }

  private join(near: Socket): void {
    const far = connect(this.servicePort, "127.0.0.1");
    const pair = [near, far] as const;
    this.pairs.add(pair);
    for (const socket of pair) {
      socket.on("error", () => socket.destroy());
      socket.on("close", () => {
        this.pairs.delete(pair);
        for (const either of pair) either.destroy();
      });
    }
    if (!this.isCut) near.pipe(far).pipe(near);
  }
}
