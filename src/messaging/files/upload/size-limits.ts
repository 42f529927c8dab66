import { isRecord, parseRecord } from "#common";

import { ChatCore } from "../../core/client-hub.ts";
import { MAX_FILE_BYTES, MEGABYTE, UploadFileType } from "../../protocol/index.ts";

/** In the cloud setting "upload_size_limit", whose values are megabytes. */
const SETTING_KEYS = {
  [UploadFileType.IMAGE]: "i",
  [UploadFileType.VIDEO]: "v",
  [UploadFileType.AUDIO]: "a",
  [UploadFileType.FILE]: "f",
} as const satisfies Record<UploadFileType, string>;

/** How many bytes a file of a kind may have. */
export function getCloudControlUploadSizeLimit(kind: UploadFileType): number {
  const setting = ChatCore.store.get("cloudConfig")?.get("upload_size_limit");
  const limits = setting ? parseRecord(setting) : undefined;
  const configured = isRecord(limits) ? limits[SETTING_KEYS[kind]] : undefined;
  return typeof configured === "number" && configured
    ? configured * MEGABYTE
    : MAX_FILE_BYTES[kind];
}
