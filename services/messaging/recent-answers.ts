import type { OutgoingFrame } from "./frame.ts";

/** Longer answers belong to questions, which may simply be asked again. */
const MAX_ANSWER_LENGTH = 2048;
const CAPACITY = 50;

/** The newest answers to one client, which asks again when a lost connection took one with it. */
export class RecentAnswers {
  private readonly frames = new Map<string, OutgoingFrame>();

  find(command: string, sequence: number): OutgoingFrame | undefined {
    return this.frames.get(`${sequence}${command}`);
  }

  add(command: string, sequence: number, frame: OutgoingFrame): void {
    if (frame.asText().length > MAX_ANSWER_LENGTH) return;

    this.frames.set(`${sequence}${command}`, frame);
    if (this.frames.size > CAPACITY) {
      const [oldest] = this.frames.keys();
      this.frames.delete(oldest);
    }
  }
}
