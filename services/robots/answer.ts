import type { C2cMessageRecord } from "#messaging/protocol";
import { setTimeout } from "../unattended.ts";
import type { RobotMessage, RobotMessages } from "./robot-messages.ts";

/** Whoever asks again meanwhile gets one answer, to the last question. */
const THINKING_MS = 800;
const PIECE_MS = 250;

/** One answer of a robot: it is thought about, and then written piece by piece. */
export class Answer {
  /** Nothing while the robot thinks. */
  private message: RobotMessage | undefined;
  private length = 0;
  private timer: NodeJS.Timeout;

  constructor(
    private readonly messages: RobotMessages,
    private readonly question: C2cMessageRecord,
    private readonly text: string,
    private readonly pieceCount: number,
    private readonly onEnd: () => void,
  ) {
    this.timer = setTimeout(() => this.goOn(), THINKING_MS);
  }

  /** By which clients say what they want to stop. */
  get messageKey(): string | undefined {
    const { message } = this;
    return message && [message.MsgSeq, message.MsgRandom, message.MsgTime].join("_");
  }

  /** What stands there is all that comes. */
  stop(): void {
    this.cancel();
    const said = this.text.slice(0, this.length);
    if (this.message) this.messages.continue(this.message, said, said.length);
  }

  /** Says nothing any more, not even that it has ended. */
  cancel(): void {
    clearTimeout(this.timer);
  }

  private goOn(): void {
    const { messages, message, text, question } = this;
    this.length += Math.ceil(text.length / this.pieceCount);
    this.message = message
      ? messages.continue(message, text, this.length)
      : messages.begin(question, text, this.length);

    if (this.message && this.length < text.length) {
      this.timer = setTimeout(() => this.goOn(), PIECE_MS);
    } else {
      this.onEnd();
    }
  }
}
