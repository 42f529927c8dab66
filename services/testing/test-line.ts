import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";

/** The way from one client to the service, which a test can cut while all others go on. */
export class TestLine {
  static async open(servicePort: number): Promise<TestLine> {
    const line = new TestLine(servicePort);
    line.server.listen(0, "127.0.0.1");
    await once(line.server, "listening");
    return line;
  }

  private readonly sockets = new Set<Socket>();
  private readonly server = createServer((socket) => this.lead(socket));
  private isCut = false;

  private constructor(private readonly servicePort: number) {}

  get port(): number {
    return (this.server.address() as AddressInfo).port;
  }

  cut(): void {
    this.isCut = true;
    for (const socket of this.sockets) socket.destroy();
  }

  mend(): void {
    this.isCut = false;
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
    for (const [end, other] of [
      [socket, onward],
      [onward, socket],
    ]) {
      this.sockets.add(end);
      end.on("error", () => {});
      end.on("close", () => {
        this.sockets.delete(end);
        other.destroy();
      });
      end.pipe(other);
    }
  }
}
