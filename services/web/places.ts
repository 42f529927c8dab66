import type { Socket } from "node:net";

/** The rest is for those who come while others are still on their way out. */
const USED_SHARE = 0.9;

/** The connections that the service can have. When they run short, the stranger who has come first gives way. */
export class Places {
  private count = 0;
  /** Those who have not shown who they are. */
  private readonly strangers = new Set<Socket>();

  constructor(readonly maxCount = Infinity) {}

  take(socket: Socket): void {
    this.count += 1;
    this.strangers.add(socket);
    socket.once("close", () => {
      this.count -= 1;
      this.strangers.delete(socket);
    });
    if (this.count <= this.maxCount * USED_SHARE) return;

    const [first] = this.strangers;
    if (first !== socket) first.destroy();
  }

  handleKnown(socket: Socket): void {
    this.strangers.delete(socket);
  }

  handleLoggedOut(socket: Socket): void {
    if (!socket.destroyed) this.strangers.add(socket);
  }
}

/** Half of the files that the process may open: for each connection there may be one to read, and the database needs some. */
export function findConnectionLimit(): number {
  const { userLimits } = process.report.getReport() as unknown as {
    userLimits?: { open_files: { soft: number | "unlimited" } };
  };
  const limit = userLimits?.open_files.soft;
  return typeof limit === "number" ? Math.floor(limit / 2) : Infinity;
}
