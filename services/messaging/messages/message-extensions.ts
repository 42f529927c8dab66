/*
 * Lets users set, delete, clear and read keyed values on a message that supports it, with a
 * counter per message that numbers the changes. The one-to-one and group commands differ only in
 * how they address the message and then share `change` and `list`. A change finds the message,
 * writes values with new numbers, saves the counter and pushes the news to the message's readers.
 * Clients use the numbers to fetch what is new and to prove that they know the value they replace.
 */
import {
  ErrorCode,
  ExtensionOperation,
  type ChangeExtensionsAnswer,
  type CommandRequest,
  type ExtensionRecord,
  type ExtensionsAnswer,
  type MessageExtensionPush,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isShortText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import {
  GROUP_ADDRESS,
  type MessageAddress,
  type NamedMessages,
  ONE_TO_ONE_ADDRESS,
} from "./named-messages.ts";
import type { StoredMessage } from "./stored-messages.ts";

/** Of one message, deleted ones included. */
const MAX_KEYS = 300;

/**
 * Shared by both kinds of chat. One request can't name more entries than a message may hold keys.
 */
const CHANGE_FIELDS = {
  OperateType: isOneOf(...Object.values(ExtensionOperation)),
  ExtensionList: isListOf(
    isRecordOf<ExtensionRecord>({ Key: isId, Value: isShortText, Seq: isWholeNumber }),
    MAX_KEYS,
  ),
};
type Change = Pick<
  CommandRequest<"openim_msg_ext_http_svc.set_key_values">,
  keyof typeof CHANGE_FIELDS
>;

const READ_FIELDS = { StartSeq: isOptional(isWholeNumber) };

/**
 * `cleared` is the number that the last clearing took, or 0 if there was none, so it never exceeds
 * `latest`.
 */
interface Sequences {
  readonly latest: number;
  readonly cleared: number;
}

/**
 * The part of a push that depends on the operation; `tell` adds the rest.
 */
type News = Pick<
  MessageExtensionPush["MsgExtensionNotify"],
  "MsgOptType" | "SetKVInfo" | "DeleteKVInfo" | "ClearKVInfo"
>;

/** Keeps what people attach to a message after it was sent, such as the votes of a poll: keys with values. */
export class MessageExtensions implements Topic {
  readonly commands = [
    command(
      "openim_msg_ext_http_svc.set_key_values",
      { ...ONE_TO_ONE_ADDRESS, ...CHANGE_FIELDS },
      (request, call) => this.change(request, request, call),
      { accountsNameMessage: true },
    ),
    command(
      "openim_msg_ext_http_svc.group_set_key_values",
      { ...GROUP_ADDRESS, ...CHANGE_FIELDS },
      (request, call) => this.change(request, request, call),
    ),
    command(
      "openim_msg_ext_http_svc.get_key_values",
      { ...ONE_TO_ONE_ADDRESS, ...READ_FIELDS },
      (request, { userId }) => this.list(request, request.StartSeq, userId),
      { accountsNameMessage: true },
    ),
    command(
      "openim_msg_ext_http_svc.group_get_key_values",
      { ...GROUP_ADDRESS, ...READ_FIELDS },
      (request, { userId }) => this.list(request, request.StartSeq, userId),
    ),
  ];

  private readonly write: Statement;
  private readonly clear: Statement;
  private readonly read: Statement<ExtensionRecord>;
  private readonly readFrom: Statement<ExtensionRecord>;
  private readonly count: Statement<{ count: number }>;
  private readonly writeSequences: Statement;
  private readonly readSequences: Statement<Sequences>;

  constructor(
    database: Database,
    private readonly messages: NamedMessages,
  ) {
    // The column `message` holds the message's position, and the aliases make a row an
    // `ExtensionRecord` that can be sent as it is.
    const select =
      "SELECT key AS Key, value AS Value, sequence AS Seq FROM message_extensions WHERE message = ?";
    // Replacing relies on message and key being unique together, so a changed value keeps one row
    // and only gets a new number.
    this.write = database.prepare(
      "INSERT OR REPLACE INTO message_extensions (message, key, value, sequence) VALUES (?, ?, ?, ?)",
    );
    this.clear = database.prepare("DELETE FROM message_extensions WHERE message = ?");
    this.read = database.prepare(`${select} AND key = ?`);
    this.readFrom = database.prepare(`${select} AND sequence >= ? ORDER BY sequence`);
    this.count = database.prepare(
      "SELECT count(*) AS count FROM message_extensions WHERE message = ?",
    );
    this.writeSequences = database.prepare(
      "INSERT OR REPLACE INTO extension_sequences (message, latest, cleared) VALUES (?, ?, ?)",
    );
    this.readSequences = database.prepare(
      "SELECT latest, cleared FROM extension_sequences WHERE message = ?",
    );
  }

  /**
   * Handles entries one by one: a conflict refuses just its own entry, while the others are still
   * written.
   */
  private change(address: MessageAddress, change: Change, call: Call): ChangeExtensionsAnswer {
    const message = this.messages.findToChange(address, call.userId);
    if (!message.supportsExtension) throw new Refusal(ErrorCode.NOT_ALLOWED);

    // Clearing concerns the whole message, so the entries in the request are ignored.
    if (change.OperateType === ExtensionOperation.CLEAR) {
      return this.changeAll(message, address, call);
    }
    const { position } = message;
    const { latest: before, cleared } = this.sequencesOf(message);
    let latest = before;
    const results = change.ExtensionList.map(({ Key, Value, Seq }) => {
      const known = this.read.get(position, Key);
      // Whoever changes a value has to know it: of two who vote at once, the second hears of the first.
      if (known?.Value && known.Seq !== Seq) {
        // The stored record goes back with the error, so the client learns the current value and
        // the Seq it must name to try again. Keys with an empty value, deleted ones among them,
        // skip this check and can be set with any Seq.
        return { ErrorCode: ErrorCode.EXTENSION_CHANGED, Extension: known };
      }
      const isDeletion = change.OperateType === ExtensionOperation.DELETE;
      // A deletion is a write too: the row stays with an empty value and a new number, so that
      // those who read from an earlier number hear of it. With `latest` at 2, deleting a key
      // stores "" under 3.
      const Extension = { Key, Value: isDeletion ? "" : Value, Seq: ++latest };
      this.write.run(position, Key, Extension.Value, Extension.Seq);
      return { ErrorCode: 0, Extension };
    });
    // Counted after writing, when replaced keys have merged with their old rows. A message with
    // 300 keys can thus still change them, but a 301st is refused.
    if (this.count.get(position)!.count > MAX_KEYS) {
      throw new Refusal(ErrorCode.TOO_MANY_EXTENSIONS);
    }
    // `cleared` is passed along because the statement replaces the whole row.
    this.writeSequences.run(position, latest, cleared);

    const changed = results.filter(({ ErrorCode: code }) => code === 0);
    // If every entry was in conflict, `latest` hasn't moved and there is nothing to tell.
    if (changed.length > 0) {
      const MsgKeyValue = changed.map(({ Extension }) => Extension);
      const news: News =
        change.OperateType === ExtensionOperation.SET
          ? { MsgOptType: ExtensionOperation.SET, SetKVInfo: [{ MsgKeyValue }] }
          : { MsgOptType: ExtensionOperation.DELETE, DeleteKVInfo: [{ MsgKeyValue }] };
      this.tell(message, address, latest, news, call);
    }
    return { Seq: latest, ExtensionList: results };
  }

  private changeAll(
    message: StoredMessage,
    address: MessageAddress,
    call: Call,
  ): ChangeExtensionsAnswer {
    // Clearing takes a number like any other change: after 3, both `latest` and `cleared` become
    // 4. The counter is kept apart from the values, so deleting those doesn't set it back and the
    // next value gets 5.
    const latest = this.sequencesOf(message).latest + 1;
    this.clear.run(message.position);
    this.writeSequences.run(message.position, latest, latest);
    const ClearKVInfo = [{ ClearMsgSeq: latest }];
    this.tell(message, address, latest, { MsgOptType: 3, ClearKVInfo }, call);
    return { Seq: latest, ExtensionList: [] };
  }

  private tell(
    message: StoredMessage,
    address: MessageAddress,
    latest: number,
    news: News,
    call: Call,
  ): void {
    // TinyId stands at the top level of the push, while the rest of the identity goes under a
    // field that depends on the kind of chat.
    const { TinyId, ...identity } = this.messages.identityOf(message);
    const item: MessageExtensionPush = {
      MsgExtensionNotify: {
        TinyId,
        MsgLastSeq: latest,
        ...("GroupId" in address
          ? { ExtensionGroupMsgInfo: identity }
          : { ExtensionC2cMsgInfo: identity }),
        ...news,
      },
    };
    for (const userId of this.messages.readersOf(message, address)) call.push(userId, item);
  }

  /**
   * The default also applies when a request has no StartSeq, as `undefined` is passed on then. It
   * yields everything, since numbers start at 1.
   */
  private list(address: MessageAddress, start = 0, userId: string): ExtensionsAnswer {
    const message = this.messages.find(address, userId);
    if (!message) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);

    const { latest, cleared } = this.sequencesOf(message);
    return {
      LatestSeq: latest,
      ClearSeq: cleared,
      CompleteFlag: 1,
      ExtensionList: this.readFrom.all(message.position, start),
    };
  }

  /**
   * A message has no row here until its first change, so both numbers start at 0.
   */
  private sequencesOf({ position }: StoredMessage): Sequences {
    return this.readSequences.get(position) ?? { latest: 0, cleared: 0 };
  }
}
