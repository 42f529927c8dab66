/*
 * Holds the content of a bundle of messages and translates it between the wire and the client.
 * Received content is read field by field into a complete `Content`, and its messages become
 * `MergerMessageItem` objects, which can write themselves back with `toWire`. To move messages to
 * the service or back, callers build a new element from the old content with some fields replaced.
 */
import { readText } from "#common";

import type { MergerContent } from "../../payloads.ts";
import { ElementType } from "../../protocol/index.ts";
import {
  type ElementCheck,
  type ElementFormat,
  getContentToSend,
  type MessageElement,
  VALID,
  type WireElement,
} from "../elements/message-element.ts";
import { type MergerMessageItem, readRelayItems } from "./merged-item.ts";

type Content = Omit<MergerContent, "messageList"> & { messageList: MergerMessageItem[] };

/** Several messages that are forwarded as one, or the key under which the service keeps them. */
export class MergerElement implements MessageElement<Content> {
  static parseServerPushElement({ MsgContent }: WireElement): MergerElement {
    // An element may arrive without content; the empty record lets it become an empty bundle
    // instead of an error.
    const content = (MsgContent ?? {}) as Record<string, unknown>;
    const { AbstractList } = content;
    return new MergerElement({
      messageList: readRelayItems(content.MsgList),
      title: readText(content.Title),
      abstractList: Array.isArray(AbstractList) ? AbstractList.map(readText) : [],
      compatibleText: readText(content.CompatibleText),
      downloadKey: readText(content.JsonMsgKey),
      pbDownloadKey: readText(content.PbMsgKey),
    });
  }

  readonly content: Content;

  constructor(content: Partial<Content>) {
    // Only null and undefined are replaced, so an empty text, 0 or false that is passed in stays.
    // Each field is set afterwards, and the wire form needs no defaults of its own.
    this.content = {
      messageList: content.messageList ?? [],
      title: content.title ?? "",
      abstractList: content.abstractList ?? [],
      compatibleText: content.compatibleText ?? "",
      version: content.version ?? 0,
      downloadKey: content.downloadKey ?? "",
      pbDownloadKey: content.pbDownloadKey ?? "",
      layersOverLimit: content.layersOverLimit ?? false,
    };
  }

  get type(): string {
    return ElementType.MSG_MERGER;
  }

  /**
   * The items call this method again when they contain a bundle themselves, so nested bundles are
   * written from the outside in, each with its own `MsgList`.
   */
  transformToServerFormat(format?: ElementFormat): WireElement {
    const content = getContentToSend(this, format);
    return {
      MsgType: this.type,
      MsgContent: {
        AbstractList: content.abstractList,
        CompatibleText: content.compatibleText,
        JsonMsgKey: content.downloadKey,
        LayersOverLimit: content.layersOverLimit,
        PbMsgKey: content.pbDownloadKey,
        Title: content.title,
        Version: content.version,
        MsgList: content.messageList.map((item) => item.toWire()),
      },
    };
  }

  /**
   * Only the list counts: an element that has just a key, and its messages with the service, does
   * not pass.
   */
  validateBeforeSend(): ElementCheck {
    return this.content.messageList.length > 0
      ? VALID
      : { isValid: false, error: { message: "content is invalid" } };
  }
}
