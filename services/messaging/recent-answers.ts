import { OutgoingFrame } from "./frame.ts";

/** Longer answers belong to questions, which may simply be asked again. */
const MAX_ANSWER_LENGTH = 2048;
const CAPACITY = 50;

/** Whoever has lost a connection asks again sooner. */
const KEPT_MS = 2 * 60 * 1000;

/** The newest answers to one client, which asks again when a lost connection took one with it. */
export class RecentAnswers {
  private readonly texts = new Map<string, string>();
  private expiry: NodeJS.Timeout | undefined;

  find(command: string, sequence: number): OutgoingFrame | undefined {
    const text = this.texts.get(`${sequence}${command}`);
    return text === undefined ? undefined : new OutgoingFrame(text);
  }

  add(command: string, sequence: number, frame: OutgoingFrame): void {
    const text = frame.asText();
    if (text.length > MAX_ANSWER_LENGTH) return;

    this.texts.set(`${sequence}${command}`, text);
    if (this.texts.size > CAPACITY) {
      const [oldest] = this.texts.keys();
      this.texts.delete(oldest);
    }
    this.expiry ??= setTimeout(() => this.forget(), KEPT_MS).unref();
    this.expiry.refresh();
  }

  /** Log-ins outlive their clients by days. */
  private forget(): void {
    this.expiry = undefined;
    this.texts.clear();
  }
}
