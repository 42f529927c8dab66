/*
 * Makes file messages either from a file picked on this device, which `FilesToSend` keeps with its
 * message for the upload, or from an address that the application supplies, for which no file is
 * kept.
 */
import { getMiniApp } from "../../core/mini-app/mini-app.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import type { FileContent } from "../../payloads.ts";
import type { CreateFileMessageOptions, FilesToSend } from "../files-to-send.ts";
import { takePickedFile } from "../picked-files.ts";
import { FileElement } from "./file-element.ts";

/** A file that the application has uploaded itself. */
type UploadedFile = { readonly url: string } & Partial<
  Pick<FileContent, "uuid" | "fileName" | "fileSize">
>;

/** Makes messages with a file of any kind. */
export class FileMessageModule {
  constructor(private readonly files: FilesToSend) {}

  createFileMessage(options: CreateFileMessageOptions<unknown>): ChatMessage {
    // Comes before the file is taken, so a check that throws leaves no message behind. Without a
    // mini app it is skipped.
    getMiniApp()?.files.checkFilePicker();
    const file = takePickedFile(options.payload.file);
    // The address stays empty until `updateFileUrl` fills it in.
    const element = new FileElement({
      fileUrl: "",
      uuid: this.files.generateUUID(file),
      fileName: file.name,
      fileSize: file.size,
    });
    return this.files.createMessageWithFile(options, file, element);
  }

  createCustomUploadFileMessage(options: CreateFileMessageOptions<UploadedFile>): ChatMessage {
    // Only the address is required; an absent name or ID becomes empty text and an absent size 0.
    const { url, uuid = "", fileName = "", fileSize = 0 } = options.payload.file;
    if (!url) throw new Error("url is required");

    const element = new FileElement({ fileUrl: url, uuid, fileName, fileSize }, true);
    return this.files.createMessage(options, element);
  }
}
