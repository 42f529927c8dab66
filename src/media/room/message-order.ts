import type { ScopedLogger } from "../base/reports/logger.ts";
import type { CustomMessage } from "./custom-messages.ts";

/** The first messages of a stream may have overtaken each other. */
const START_WINDOW_MS = 100;
const MAX_WAIT_FOR_MISSING_MS = 5000;
/** A greater jump means that the sender began anew. */
const SEQ_INTERVAL = 300;

interface WaitingMessage {
  readonly message: CustomMessage;
  timer?: ReturnType<typeof setTimeout>;
}

/** Hands on the messages of one stream in order, and waits a while for those that are missing. */
export class MessageOrder {
  private lastSeq = 0;
  private isStarting = true;
  private readonly waiting = new Map<number, WaitingMessage>();
  private readonly startTimer = setTimeout(() => this.start(), START_WINDOW_MS);

  constructor(
    private readonly handOn: (message: CustomMessage) => void,
    private readonly log: Pick<ScopedLogger, "debug">,
  ) {}

  add(message: CustomMessage): void {
    const { seq } = message;
    if (this.isStarting) {
      this.waiting.set(seq, { message });
    } else if (Math.abs(this.lastSeq - seq) > SEQ_INTERVAL) {
      this.forgetWaiting();
      this.lastSeq = seq - 1;
      this.deliver(message);
    } else if (seq === this.lastSeq + 1) {
      this.deliver(message);
    } else if (seq <= this.lastSeq) {
      this.log.debug(`drop message ${message.userId}-${message.cmdId}-${seq}`);
    } else if (!this.waiting.has(seq)) {
      this.waiting.set(seq, { message, timer: this.startWaiting() });
    }
  }

  end(): void {
    clearTimeout(this.startTimer);
    this.forgetWaiting();
  }

  private start(): void {
    this.isStarting = false;
    this.lastSeq = Math.min(...this.waiting.keys()) - 1;
    this.deliverNext();
    for (const entry of this.waiting.values()) entry.timer = this.startWaiting();
  }

  private startWaiting(): ReturnType<typeof setTimeout> {
    return setTimeout(() => this.deliverNext(), MAX_WAIT_FOR_MISSING_MS);
  }

  /** Gives up what is missing before the earliest message that waits. */
  private deliverNext(): void {
    const next = this.waiting.get(Math.min(...this.waiting.keys()));
    if (next) this.deliver(next.message);
  }

  /** With all that follow it without a gap. */
  private deliver(first: CustomMessage): void {
    let next: CustomMessage | undefined = first;
    while (next) {
      const { seq, userId }: CustomMessage = next;
      if (seq > this.lastSeq + 1) {
        this.log.debug(`msg lost userId: ${userId} seq: ${this.lastSeq} -> ${seq}`);
      }
      this.lastSeq = seq;
      clearTimeout(this.waiting.get(seq)?.timer);
      this.waiting.delete(seq);
      this.handOn(next);
      next = this.waiting.get(seq + 1)?.message;
    }
  }

  private forgetWaiting(): void {
    for (const { timer } of this.waiting.values()) clearTimeout(timer);
    this.waiting.clear();
  }
}
