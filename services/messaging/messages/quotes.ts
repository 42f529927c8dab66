import { isRecord, parseRecord, readText } from "#common";
import { ElementType, type MessageElement } from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Profiles } from "../users/profiles.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/** "TinyId-MsgClientTime-MsgRandom", as clients name a message. */
const MESSAGE_ID = /^(\d{1,15})-(\d{1,15})-(\d{1,15})$/;

/** Clients number the kinds of what is quoted. These two are quoted by their words, all others by the name of their kind. */
const KINDS_WITH_WORDS: readonly unknown[] = [1, 10];
const ANY_KIND = 0;

/** Lets people quote only what was said in the chat, and by whom. */
export class Quotes {
  private readonly readUser: Statement<{ userId: string }>;

  constructor(
    database: Database,
    private readonly profiles: Profiles,
    private readonly messages: StoredMessages,
  ) {
    this.readUser = database.prepare("SELECT user_id AS userId FROM users WHERE tiny_id = ?");
  }

  /** The data that a message brings along, in which its client describes what it quotes. */
  check(attached: string, writer: string, chat: number): string {
    const data = attached ? parseRecord(attached) : undefined;
    const quote = data?.messageReply;
    if (!isRecord(quote)) return attached;

    const quoted = this.find(quote.messageID, writer, chat);
    if (!quoted) return JSON.stringify({ ...data, messageReply: undefined });

    const words = wordsOf(quoted);
    const { messageType: kind } = quote;
    const messageReply = {
      ...quote,
      messageSender: this.profiles.senderOf(quoted.sender).nick || quoted.sender,
      ...(words === undefined
        ? { messageType: KINDS_WITH_WORDS.includes(Number(kind)) ? ANY_KIND : kind }
        : { messageAbstract: words }),
    };
    return JSON.stringify({ ...data, messageReply });
  }

  private find(messageId: unknown, writer: string, chat: number): StoredMessage | undefined {
    const [, tinyId, clientTime, random] = MESSAGE_ID.exec(readText(messageId)) ?? [];
    const sender = tinyId && this.readUser.get(Number(tinyId))?.userId;
    if (!sender) return undefined;

    const identity = { clientTime: Number(clientTime), random: Number(random), chat, sender };
    const found = this.messages.findSame(identity);
    const isReadable =
      found?.visibleTo === null ||
      sender === writer ||
      (JSON.parse(found?.visibleTo ?? "[]") as string[]).includes(writer);
    return isReadable ? found : undefined;
  }
}

/** Nothing for a kind without words. Those that were taken back are quoted no more. */
function wordsOf({ body, revokedPosition }: StoredMessage): string | undefined {
  const [{ MsgType, MsgContent }] = JSON.parse(body) as MessageElement[];
  const field = { [ElementType.MSG_TEXT]: "Text", [ElementType.MSG_MERGER]: "Title" }[MsgType];
  if (!field) return undefined;
  return revokedPosition === null && isRecord(MsgContent) ? readText(MsgContent[field]) : "";
}
