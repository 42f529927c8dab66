/*
 * Keeps the unfinished stream messages by stream ID and lets their texts grow. Following a message
 * sends a request with the index reached so far, while the chunks arrive separately as pushes.
 * Each push is matched to its message, merged into the element, announced as a modification and
 * acknowledged. A message leaves when its last chunk is in, and all leave on logout or
 * destruction. After a reconnection the newest ones are requested again.
 */
import { ERROR_CODE } from "../../core/errors/error-codes.ts";
import { EVENT, InnerEvent } from "../../core/events/event-names.ts";
import type { ProtocolData } from "../../core/packets/packet.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../../core/workflows/workflow-table.ts";
import { PushCommand, type StreamBody } from "../../protocol/index.ts";
import type { FailedRequest } from "../../records.ts";
import type { ChatMessage } from "../chat-message.ts";
import { readBytes, StreamElement } from "./stream-element.ts";

const FETCH_TIMEOUT_MS = 5_000;
/**
 * Counts only the repeats: with 3, a stream whose requests all time out is asked for four times.
 */
const MAX_RETRIES = 3;
/** After an interruption only the newest streams are fetched again. */
const MAX_RECOVERED_STREAMS = 300;

/** Follows the messages that are still being written, until their last chunk is here. */
export class StreamMessageReceiver {
  /**
   * By stream ID, in the order in which they were first followed. `recover` relies on that order
   * to find the newest.
   */
  private readonly messages = new Map<string, ChatMessage>();
  /**
   * Timeouts by stream ID. A request that succeeds does not set its count back; only `recover` and
   * `reset` do.
   */
  private readonly retries = new Map<string, number>();

  constructor(private readonly core: PluginCore) {
    const { helper, notificationCenter } = core;
    notificationCenter.subscribeInnerEvent(PushCommand.STREAM, this.handleChunks, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.reset, this);
    helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_STEP.STREAM_MESSAGE_RECOVER,
      this.recover,
      this,
    );
  }

  /**
   * The message is entered before the request goes out, because a push for a stream that is not in
   * the map is dropped. The element must already have its stream ID.
   */
  follow(message: ChatMessage): void {
    this.messages.set(elementOf(message).content.streamMessageID, message);
    void this.fetch(message);
  }

  /** The chunks themselves come as pushes. */
  private async fetch(message: ChatMessage): Promise<void> {
    const { ssoLog, common } = this.core;
    const element = elementOf(message);
    const { streamMessageID, isStreamEnded } = element.content;
    if (isStreamEnded) return;

    try {
      await common.buildAndSendPacket({
        servcmd: "StreamMsg.GetStreamHttp",
        data: {
          From_Account: message.from ?? "",
          To_Account: message.to ?? "",
          StreamMsgID: streamMessageID,
          AckIndex: element.getLatestIndex(),
        },
        timeout: FETCH_TIMEOUT_MS,
      });
    } catch (error) {
      // Only a timeout is worth another try. Any other error is written into the content, where
      // the application can read it, and the message stays in the map, so `recover` can ask for it
      // again.
      const { errorCode, errorInfo } = error as FailedRequest;
      if (errorCode !== ERROR_CODE.NETWORK_TIMEOUT) {
        Object.assign(element.content, { errorCode, errorMessage: errorInfo });
      } else if (this.mayRetry(streamMessageID)) {
        ssoLog.debug("_fetchStreamMessageChunks", `retry ${streamMessageID}`);
        return this.fetch(message);
      }
      ssoLog.error("_fetchStreamMessageChunks.error", safeStringify(error));
    }
  }

  /**
   * Asking uses up a try. The first three timeouts find counts of 0, 1 and 2 and may go on; the
   * fourth finds 3 and may not.
   */
  private mayRetry(streamMessageID: string): boolean {
    const count = this.retries.get(streamMessageID) ?? 0;
    this.retries.set(streamMessageID, count + 1);
    return count < MAX_RETRIES;
  }

  private handleChunks({ body }: ProtocolData<StreamBody>): void {
    const { StreamID, Chunks, StopReason } = body;
    const { notificationCenter, ssoLog } = this.core;
    const method = "_handleStreamMessageChunkPush";
    const message = this.messages.get(StreamID);
    if (!message) {
      ssoLog.warn(method, `${method}, unfounded message: ${StreamID}`);
      return;
    }

    const element = elementOf(message);
    const expectedIndex = element.getLatestIndex() + 1;
    const indexes = Chunks.map(({ Index }) => Index);
    // Without the next index nothing in the push can be joined to the text, so it is neither
    // announced nor acknowledged. After index 1, a push of 3, 1 and 2 is taken because 2 is among
    // them, whatever the order; a push of 3 alone is not.
    if (!indexes.includes(expectedIndex)) {
      const received = `received: [${indexes.join(", ")}]`;
      ssoLog.debug(method, `Ignore push, expected index: ${expectedIndex}, ${received}`);
      return;
    }

    element.updateChunks(
      Chunks.map(({ EventType, Index, Markdown = "", IsLast, BinaryData }) => ({
        eventType: EventType,
        index: Index,
        markdown: Markdown,
        isLast: IsLast,
        binaryData: readBytes(BinaryData),
      })),
    );
    const name = EVENT.MESSAGE_MODIFIED;
    notificationCenter.emitOuterEvent(name, { name, data: [message] });
    // Confirms how far the text goes without a gap, not the highest index of the push: 1, 2 and 4
    // are acknowledged as 2.
    this.acknowledge(StreamID, element.getLatestIndex());

    if (!element.content.isStreamEnded) return;
    element.stopReason = StopReason;
    // Later pushes for this stream end at the warning above, and `recover` no longer asks for it.
    this.messages.delete(StreamID);
    ssoLog.debug(method, `streamMessage end, StopReason: ${StopReason}`);
  }

  /** Nobody answers this. */
  private acknowledge(StreamMsgID: string, AckIndex: number): void {
    const { channel, common } = this.core;
    const data = { StreamMsgID, AckIndex };
    void channel.sendPacket(common.generateProtocolData({ servcmd: "StreamMsg.AckHttp", data }));
  }

  private recover(): void {
    // Tries used up before the interruption don't count against the new connection. Streams beyond
    // the limit stay in the map and still take pushes.
    this.retries.clear();
    for (const message of [...this.messages.values()].slice(-MAX_RECOVERED_STREAMS)) {
      void this.fetch(message);
    }
  }

  private reset(): void {
    this.messages.clear();
    this.retries.clear();
  }
}

/**
 * Expects a message whose first element is a stream. Nothing is checked here, so callers must pass
 * no other kind.
 */
function elementOf(message: ChatMessage): StreamElement {
  return message.getElements()![0] as StreamElement;
}
