import { readNumber, readText } from "#common";

import type { StreamChunk, StreamContent } from "../../payloads.ts";
import { ElementType } from "../../protocol/index.ts";
import {
  type ElementCheck,
  type ElementFormat,
  getContentToSend,
  type MessageElement,
  VALID,
  type WireElement,
} from "../elements/message-element.ts";

/** `eventType` of a chunk that takes back all before it. */
const REVOKED = 1;

/** A text that its sender writes piece by piece. */
export class StreamElement implements MessageElement<StreamContent> {
  static parseServerPushElement({ MsgContent }: WireElement): StreamElement {
    const content = (MsgContent ?? {}) as Record<string, unknown>;
    return new StreamElement({
      streamMessageID: readText(content.StreamMsgID),
      compatibleText: readText(content.CompatibleText),
      markdown: readText(content.Markdown),
      binaryData: readBytes(content.BinaryData),
      errorCode: readNumber(content.ErrorCode),
      errorMessage: readText(content.ErrorMsg),
    });
  }

  readonly content: StreamContent;
  /** Known once the stream has ended. */
  stopReason?: number;

  /** Without gaps, from the first on or from where the sender has begun anew. */
  private received: StreamChunk[] = [];
  private latestIndex = 0;

  constructor(content: Partial<StreamContent>) {
    this.content = {
      streamMessageID: content.streamMessageID ?? "",
      compatibleText: content.compatibleText ?? "",
      markdown: content.markdown ?? "",
      binaryData: content.binaryData ?? new Uint8Array(),
      errorCode: content.errorCode ?? 0,
      errorMessage: content.errorMessage ?? "",
      isStreamEnded: content.isStreamEnded ?? false,
      chunks: content.chunks ?? [],
      latestIndex: content.latestIndex ?? 0,
    };
  }

  get type(): string {
    return ElementType.MSG_STREAM;
  }

  getLatestIndex(): number {
    return this.latestIndex;
  }

  /** Takes in what follows on the chunks so far. What comes too early comes again. */
  updateChunks(chunks: readonly StreamChunk[]): void {
    const news = [...chunks].sort((first, second) => first.index - second.index);
    const lastRevoked = news.findLast(({ eventType }) => eventType === REVOKED);
    if (lastRevoked) {
      this.received = [];
      this.latestIndex = lastRevoked.index;
    }

    let last = lastRevoked;
    for (const chunk of news) {
      if (chunk.index > this.latestIndex + 1) break;
      if (chunk.index <= this.latestIndex) continue;

      this.received.push(chunk);
      this.latestIndex = chunk.index;
      last = chunk;
    }
    if (!last) return;

    this.content.markdown = this.received.map(({ markdown }) => markdown).join("");
    this.content.binaryData = joinBytes(this.received);
    this.content.isStreamEnded = last.isLast === true;
  }

  transformToServerFormat(format?: ElementFormat): WireElement {
    const { streamMessageID, chunks, markdown } = getContentToSend(this, format);
    return {
      MsgType: this.type,
      MsgContent: {
        StreamMsgID: streamMessageID,
        Chunks: chunks.map(({ eventType, index, markdown: text, isLast }) => ({
          EventType: eventType || "data",
          Index: index,
          Markdown: text,
          IsLast: isLast,
        })),
        // Whoever gets a received text as a forward may not read the stream itself.
        Markdown: chunks.length === 0 ? markdown : undefined,
      },
    };
  }

  validateBeforeSend(): ElementCheck {
    return this.content.chunks.length > 0
      ? VALID
      : { isValid: false, error: { message: "content is invalid" } };
  }
}

/** Bytes travel as base64. */
export function readBytes(value: unknown): Uint8Array {
  try {
    return Uint8Array.from(atob(readText(value)), (character) => character.charCodeAt(0));
  } catch {
    return new Uint8Array();
  }
}

function joinBytes(chunks: readonly StreamChunk[]): Uint8Array {
  return Uint8Array.from(chunks.flatMap(({ binaryData = [] }) => [...binaryData]));
}
