import { isRecord } from "#common";
import {
  ElementType,
  type AnswerStatus,
  type C2cMessageRecord,
  type MessageElement,
  type ModifyC2cMessageRequest,
  type ModifyMessageAnswer,
  type SendMessageAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../database/database.ts";
import { NO_INSTANCE } from "../messaging/call.ts";
import type { Messaging } from "../messaging/messaging.ts";
import { firstPositionAt, timeOf } from "../messaging/positions.ts";

/** Clients know the messages of robots, and what is said to them, by this. */
export const ROBOT_PLUGIN = 2;

/** Every answer is complete long before. */
const LONGEST_ANSWER_SECONDS = 60;

/** How a message is named when it is changed. */
export type RobotMessage = Pick<
  ModifyC2cMessageRequest,
  "From_Account" | "To_Account" | "MsgSeq" | "MsgRandom" | "MsgTime" | "MsgVersion"
>;

type Row = RobotMessage & { readonly position: number; readonly body: string };

/** Writes what robots say, with the commands that clients use. */
export class RobotMessages {
  private readonly readUnfinished: Statement<Row>;

  constructor(
    database: Database,
    private readonly messaging: Messaging,
  ) {
    this.readUnfinished = database.prepare(
      `SELECT sender AS From_Account, receiver AS To_Account, sequence AS MsgSeq, random AS MsgRandom,
         version AS MsgVersion, position, body
       FROM messages
       WHERE position > (SELECT max(position) FROM messages) - ${firstPositionAt(LONGEST_ANSWER_SECONDS)}
         AND sender = ? AND instr(body, '\\"isFinished\\":0')`,
    );
  }

  /** Begins an answer with its first piece. Answers nothing when the asker is gone. */
  begin(
    { To_Account: robotId, From_Account: asker, MsgSeq }: C2cMessageRecord,
    text: string,
    length: number,
  ): RobotMessage | undefined {
    const message = {
      From_Account: robotId,
      To_Account: asker,
      // Within one second clients go by the number: the answer follows the question.
      MsgSeq: MsgSeq + 1,
      MsgRandom: Math.floor(Math.random() * 2 ** 32),
    };
    const answer = this.run<SendMessageAnswer>(robotId, "openim.sendmsg", {
      ...message,
      MsgClientTime: this.messaging.positions.now(),
      MsgBody: [elementOf(text, length)],
    });
    return answer && { ...message, MsgTime: answer.MsgTime, MsgVersion: 0 };
  }

  /** Shows more of an answer. Answers nothing when that is no longer wanted. */
  continue(message: RobotMessage, text: string, length: number): RobotMessage | undefined {
    const answer = this.run<ModifyMessageAnswer>(message.From_Account, "openim.modify_c2c_msg", {
      ...message,
      MsgBody: [elementOf(text, length)],
    });
    return answer && { ...message, MsgVersion: answer.MsgVersion };
  }

  /** Completes what a robot was saying when the service ended. Call it before anything new is stored. */
  completeInterrupted(robotId: string): void {
    for (const { position, body, ...message } of this.readUnfinished.all(robotId)) {
      const [{ MsgContent }] = JSON.parse(body) as MessageElement[];
      const text = isRecord(MsgContent) ? String(MsgContent.Desc) : "";
      this.continue({ ...message, MsgTime: timeOf(position) }, text, text.length);
    }
  }

  private run<Answer>(userId: string, command: string, body: object): Answer | undefined {
    const caller = { userId, instanceId: NO_INSTANCE };
    const { answer, pushes } = this.messaging.commands.run(command, body, caller);
    this.messaging.pushes.send(pushes);
    return answer.ErrorCode === 0 ? (answer as AnswerStatus & Answer) : undefined;
  }
}

/** The description holds all of the text, for the search and in case that the service ends. */
function elementOf(text: string, length: number): MessageElement {
  const data = {
    chatbotPlugin: ROBOT_PLUGIN,
    isFinished: length < text.length ? 0 : 1,
    chunks: text.slice(0, length),
  };
  return {
    MsgType: ElementType.MSG_CUSTOM,
    MsgContent: { Data: JSON.stringify(data), Desc: text, Ext: "" },
  };
}
