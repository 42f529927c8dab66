import { answerWithLog } from "../core/api/logged-answer.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { ExtensionOperation } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import { askAboutMessage } from "./message-addresses.ts";
import type { MessageExtension, MessageExtensions } from "./message-extensions.ts";

const MAX_EXTENSIONS_AT_ONCE = 20;

/** What became of one key. The value is the one that stands, also after a failure. */
interface ChangedExtension extends MessageExtension {
  readonly code: number;
}

type ChangeAnswer = ChatResponse<{ extensions: ChangedExtension[] }>;

/** Attaches values to messages, reads them and takes them away. */
export class ExtensionRequests {
  constructor(
    private readonly core: PluginCore,
    private readonly extensions: MessageExtensions,
  ) {}

  async setMessageExtensions(
    message: ChatMessage,
    extensions: readonly MessageExtension[],
  ): Promise<ChangeAnswer> {
    const operation = "setMessageExtensions";
    if (extensions.length > MAX_EXTENSIONS_AT_ONCE) {
      this.core.ssoLog.warn(operation, "the length of extensions cannot exceed 20");
    }
    const sent = extensions.slice(0, MAX_EXTENSIONS_AT_ONCE);
    const details = `${describe(message)} count:${sent.length}`;
    return this.change(operation, message, ExtensionOperation.SET, sent, details);
  }

  /** Without keys all are deleted. */
  async deleteMessageExtensions(
    message: ChatMessage,
    keyList: readonly string[] = [],
  ): Promise<ChangeAnswer> {
    const type = keyList.length > 0 ? ExtensionOperation.DELETE : ExtensionOperation.CLEAR;
    const deleted = keyList.map((key) => ({ key, value: "" }));
    const details = `${describe(message)} operateType:${type}`;
    return this.change("deleteMessageExtensions", message, type, deleted, details);
  }

  async getMessageExtensions(
    message: ChatMessage,
  ): Promise<ChatResponse<{ extensions: MessageExtension[] }>> {
    const known = this.extensions.of(message.ID);
    const start = known.isComplete ? known.latestSequence : undefined;
    try {
      await this.fetch(message, start);
    } catch (error) {
      throw toChatError("getMessageExtensions", error, { moreMessage: describe(message) });
    }
    const extensions = known.list();
    if (start === undefined && extensions.length > 1) known.isComplete = true;
    return { code: 0, data: { extensions } };
  }

  private async change(
    operation: string,
    message: ChatMessage,
    type: 1 | 2 | 3,
    extensions: readonly MessageExtension[],
    moreMessage: string,
  ): Promise<ChangeAnswer> {
    const known = this.extensions.of(message.ID);
    const ExtensionList = extensions.map(({ key, value }) => ({
      Key: key,
      Value: value,
      Seq: known.sequenceOf(key),
    }));
    try {
      const answer = await askAboutMessage(this.core, "set_key_values", message, {
        OperateType: type,
        ExtensionList,
      });
      const results = answer?.ExtensionList ?? [];
      for (const { Extension } of results) known.store(Extension);
      if (answer) known.latestSequence = answer.Seq;

      const changed = results.map(({ ErrorCode: code, Extension: { Key, Value = "" } }) => ({
        code,
        key: Key,
        value: Value,
      }));
      const failCount = changed.filter(({ code }) => code !== 0).length;
      const counts = `successCount:${changed.length - failCount} failCount:${failCount}`;
      return answerWithLog({ extensions: changed }, `${moreMessage} ${counts}`);
    } catch (error) {
      throw toChatError(operation, error, { moreMessage });
    }
  }

  /** The service may give them in several pages. */
  private async fetch(message: ChatMessage, start: number | undefined): Promise<void> {
    const answer = await askAboutMessage(this.core, "get_key_values", message, { StartSeq: start });
    if (!answer) return;

    const known = this.extensions.of(message.ID);
    const { ExtensionList: page, ClearSeq, LatestSeq, CompleteFlag } = answer;
    for (const extension of page) known.store(extension);
    if (ClearSeq > 0) known.clearUpTo(ClearSeq);
    known.latestSequence = LatestSeq;

    const last = page.at(-1);
    if (CompleteFlag !== 1 && last) await this.fetch(message, last.Seq + 1);
  }
}

function describe({ conversationID, ID, sequence, time }: ChatMessage): string {
  return `convID:${conversationID} messageID:${ID} sequence:${sequence} time:${time}`;
}
