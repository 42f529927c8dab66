import type { IncomingMessage, ServerResponse } from "node:http";
import type { Socket } from "node:net";

/** Browsers ask for the next thing when they have the one before. Whatever waits takes memory. */
const MAX_WAITING_REQUESTS = 100;

/** Gives each connection one answer after the other, however many requests it sends at once. */
export class AnswerOrder {
  private readonly waiting = new WeakMap<Socket, number>();

  /** Resolves when the answers to earlier requests have left. Whoever sends too many is cut off and has no turn. */
  async waitForTurn({ socket }: IncomingMessage, response: ServerResponse): Promise<void> {
    // Until then, another response has the socket.
    if (response.socket) return;

    const count = (this.waiting.get(socket) ?? 0) + 1;
    if (count > MAX_WAITING_REQUESTS) socket.destroy();
    this.waiting.set(socket, count);
    await new Promise((resolve) => response.once("socket", resolve));
    this.waiting.set(socket, this.waiting.get(socket)! - 1);
  }
}
