import { isRecord, parseRecord, readText } from "#common";
import { AllowType, ElementType, type C2cMessageRecord, type PushItem } from "#messaging/protocol";
import type { Database } from "../database/database.ts";
import type { Messaging } from "../messaging/messaging.ts";
import { Answer } from "./answer.ts";
import type { Robot } from "./robot.ts";
import { ROBOT_PLUGIN, RobotMessages } from "./robot-messages.ts";

const BREAK_SOURCE = 22;

const PIECES = 16;
/** While so many answers are written, others come in one piece: everybody pays for each change of a message. */
const MAX_GROWING_ANSWERS = 100;

/** Nobody needs more to ask something. */
const MAX_QUESTION_LENGTH = 200;

/** Lets robots answer those who write to them, and nobody else. */
export class Robots {
  /** Each asker gets one answer at a time from a robot. */
  private readonly answers = new Map<string, Answer>();
  private readonly messages: RobotMessages;

  /** Create it before anything new is stored. */
  constructor(database: Database, messaging: Messaging, robots: readonly Robot[]) {
    this.messages = new RobotMessages(database, messaging);
    for (const robot of robots) {
      const { userId, name } = robot;
      if (!messaging.profiles.briefOf(userId)) {
        database.change(() =>
          messaging.profiles.create(userId, name, AllowType.ALLOW_TYPE_ALLOW_ANY),
        );
      }
      this.messages.completeInterrupted(userId);
      messaging.status.keepOnline(userId);
      messaging.pushes.listen(userId, (item) => this.handleNews(robot, item));
    }
  }

  stop(): void {
    for (const answer of this.answers.values()) answer.cancel();
  }

  private handleNews(robot: Robot, item: PushItem): void {
    if (!("C2cMsgArray" in item)) return;

    const [message] = item.C2cMsgArray;
    const { From_Account: asker, MsgBody, MsgLifeTime } = message;
    // A robot hears of its own messages, too, and of those who are typing.
    if (asker === robot.userId || MsgLifeTime === 0) return;

    const key = `${robot.userId} ${asker}`;
    const answer = this.answers.get(key);
    const [{ MsgType, MsgContent }] = MsgBody;
    if (MsgType !== ElementType.MSG_CUSTOM) {
      answer?.stop();
      this.answers.set(key, this.answer(robot, message, key));
      return;
    }
    const data = parseRecord(isRecord(MsgContent) && MsgContent.Data);
    const isBreak = data?.chatbotPlugin === ROBOT_PLUGIN && data.src === BREAK_SOURCE;
    if (!isBreak || !answer?.messageKey || data.msgKey !== answer.messageKey) return;
    answer.stop();
    this.answers.delete(key);
  }

  private answer(robot: Robot, question: C2cMessageRecord, key: string): Answer {
    const pieceCount = this.answers.size < MAX_GROWING_ANSWERS ? PIECES : 1;
    const text = robot.answer(wordsOf(question).slice(0, MAX_QUESTION_LENGTH));
    return new Answer(this.messages, question, text, pieceCount, () => this.answers.delete(key));
  }
}

function wordsOf({ MsgBody }: C2cMessageRecord): string {
  const texts = MsgBody.filter(({ MsgType }) => MsgType === ElementType.MSG_TEXT);
  return texts
    .map(({ MsgContent }) => (isRecord(MsgContent) ? readText(MsgContent.Text) : ""))
    .join(" ");
}
