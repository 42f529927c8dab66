/*
 * Holds the content of a message with a file of any kind and translates between the wire's field
 * names and those the application reads. An element for a picked file knows its name and size from
 * the start and gets its address through `updateFileUrl`. The address passes `addAuthToUrl` when
 * received and `removeAuthToUrl` when sent.
 */
import { readNumber, readText } from "#common";

import { type ElementFormat, getContentToSend } from "../../messages/elements/message-element.ts";
import type { FileContent } from "../../payloads.ts";
import { ElementType, type MessageElement as WireElement } from "../../protocol/index.ts";
import { addAuthToUrl, readAddress, removeAuthToUrl } from "../resource-address.ts";
import { CAN_DOWNLOAD, UploadedElement } from "../uploaded-element.ts";

export class FileElement extends UploadedElement<FileContent> {
  static parseServerPushElement({ MsgContent }: WireElement): FileElement {
    const { Url, UUID, FileName, FileSize } = (MsgContent ?? {}) as Record<string, unknown>;
    const fileName = readText(FileName);
    const fileSize = readNumber(FileSize) ?? 0;
    // Name and size count only together: "a.pdf" with size 0 loses its name, and size 500 without
    // a name becomes 0.
    const isNamed = Boolean(fileName && fileSize);
    return new FileElement({
      fileUrl: addAuthToUrl(readAddress(Url)),
      uuid: readText(UUID),
      fileName: isNamed ? fileName : "",
      fileSize: isNamed ? fileSize : 0,
    });
  }

  readonly content: FileContent;

  constructor(content: Omit<FileContent, "downloadFlag">, isCustomUpload?: boolean) {
    super(isCustomUpload);
    this.content = { downloadFlag: CAN_DOWNLOAD, ...content };
  }

  get type(): string {
    return ElementType.MSG_FILE;
  }

  transformToServerFormat(format?: ElementFormat): WireElement {
    const { downloadFlag, fileUrl, fileName, fileSize, uuid } = getContentToSend(this, format);
    return {
      MsgType: this.type,
      MsgContent: {
        Download_Flag: downloadFlag,
        Url: removeAuthToUrl(fileUrl),
        FileName: fileName,
        FileSize: fileSize,
        UUID: uuid,
      },
    };
  }

  /**
   * Unlike a sound, a file has no second address for this device, so there is no preview to keep.
   */
  updateFileUrl(address: string): void {
    this.content.fileUrl = address;
  }

  /**
   * The address alone is not enough: a name and a size above 0 have to be there, too.
   */
  protected isUploaded(): boolean {
    const { fileUrl, fileName, fileSize } = this.content;
    return Boolean(fileUrl && fileName && fileSize > 0);
  }
}
