import { ChatError } from "../core/errors/chat-error.ts";
import { getMiniApp } from "../core/mini-app/mini-app.ts";
import { getType, isPlainObject } from "../core/utils/value-kinds.ts";
import type { PageFile, PickedFile } from "./files-to-send.ts";

/** The file to upload, out of a file or the input in which one was chosen. Throws when there is none. */
export function takePickedFile(input: unknown): PickedFile {
  const file = extractFileFromInput(input);
  if (file) return file;

  throw new ChatError({
    message: "Invalid file. Pass either `e.target` (from file input) or a File object",
  });
}

export function extractFileFromInput(input: unknown): PickedFile | undefined {
  const miniApp = getMiniApp();
  if (miniApp) return miniApp.files.take(input);

  if (getType(input) === "file") return input as PageFile;
  if (typeof input !== "object" || input === null || isPlainObject(input)) return undefined;
  const { files } = input as { readonly files?: ArrayLike<PageFile> };
  return files?.[0];
}
