import { OutgoingFrame } from "./frame.ts";
import { setTimeout } from "../unattended.ts";

/** Longer answers belong to questions, which may simply be asked again. */
const MAX_ANSWER_LENGTH = 2048;
const CAPACITY = 50;

/** Whoever has lost a connection asks again sooner. */
const KEPT_MS = 2 * 60 * 1000;

interface Answer {
  readonly command: string;
  readonly sequence: number;
  readonly text: string;
  /** When it was given. */
  readonly position: number;
}

/** The newest answers to one client, which asks again when a lost connection took one with it. */
export class RecentAnswers {
  private answers: Answer[] = [];
  /** Where the next one goes, in place of the oldest. */
  private next = 0;
  private expiry: NodeJS.Timeout | undefined;

  find(command: string, sequence: number): { frame: OutgoingFrame; position: number } | undefined {
    const found = this.answers.find(
      (answer) => answer.sequence === sequence && answer.command === command,
    );
    if (!found) return undefined;

    // This one may be lost in the next break.
    this.expiry?.refresh();
    return { frame: new OutgoingFrame(found.text), position: found.position };
  }

  add(command: string, sequence: number, frame: OutgoingFrame, position: number): void {
    const text = frame.asText();
    if (text.length > MAX_ANSWER_LENGTH) return;

    this.answers[this.next] = { command, sequence, text, position };
    this.next = (this.next + 1) % CAPACITY;
    this.expiry ??= setTimeout(() => this.forget(), KEPT_MS).unref();
    this.expiry.refresh();
  }

  /** Log-ins outlive their clients by days. */
  private forget(): void {
    this.expiry = undefined;
    this.answers = [];
    this.next = 0;
  }
}
