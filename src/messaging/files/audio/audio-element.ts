/*
 * Holds the content of a voice message and translates between the wire's field names and those the
 * application reads. Received data is read field by field into a new element, while an element for
 * a picked sound starts without a remote address and gets it through `updateAudioUrl`. Remote
 * addresses pass `addAuthToUrl` when received and `removeAuthToUrl` when sent.
 */
import { readNumber, readText } from "#common";

import { type ElementFormat, getContentToSend } from "../../messages/elements/message-element.ts";
import type { AudioContent } from "../../payloads.ts";
import { ElementType, type MessageElement as WireElement } from "../../protocol/index.ts";
import { addAuthToUrl, readAddress, removeAuthToUrl } from "../resource-address.ts";
import { CAN_DOWNLOAD, UploadedElement } from "../uploaded-element.ts";

export class AudioElement extends UploadedElement<AudioContent> {
  static parseServerPushElement({ MsgContent }: WireElement): AudioElement {
    // Missing content counts as an empty record, so a bare element still parses, with 0 for
    // seconds and size.
    const { Url, Second, Size, UUID } = (MsgContent ?? {}) as Record<string, unknown>;
    const url = addAuthToUrl(readAddress(Url));
    return new AudioElement({
      url,
      remoteAudioUrl: url,
      second: readNumber(Second) ?? 0,
      size: readNumber(Size) ?? 0,
      uuid: readText(UUID),
    });
  }

  readonly content: AudioContent;

  constructor(content: Omit<AudioContent, "downloadFlag">, isCustomUpload?: boolean) {
    super(isCustomUpload);
    this.content = { downloadFlag: CAN_DOWNLOAD, ...content };
  }

  get type(): string {
    return ElementType.MSG_AUDIO;
  }

  /**
   * `url` stays behind: for a picked sound it leads to this device and means nothing to receivers.
   */
  transformToServerFormat(format?: ElementFormat): WireElement {
    const content = getContentToSend(this, format);
    return {
      MsgType: this.type,
      MsgContent: {
        Url: removeAuthToUrl(content.remoteAudioUrl),
        Download_Flag: content.downloadFlag,
        Second: content.second,
        Size: content.size,
        UUID: content.uuid,
      },
    };
  }

  /** The page goes on playing the sound of this device. */
  updateAudioUrl(address: string): void {
    this.content.remoteAudioUrl = address;
  }

  /**
   * False for a picked sound until `updateAudioUrl` replaces the empty address.
   */
  protected isUploaded(): boolean {
    return Boolean(this.content.remoteAudioUrl);
  }
}
