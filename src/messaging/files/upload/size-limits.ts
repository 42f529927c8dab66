import { isRecord, parseRecord } from "#common";

import { ChatCore } from "../../core/client-hub.ts";
import { UploadFileType } from "../../protocol/index.ts";

const MEGABYTE = 1024 * 1024;

/** By the keys of the cloud setting "upload_size_limit", whose values are megabytes. */
const LIMITS = new Map<number, { readonly key: string; readonly megabytes: number }>([
  [UploadFileType.IMAGE, { key: "i", megabytes: 20 }],
  [UploadFileType.VIDEO, { key: "v", megabytes: 100 }],
  [UploadFileType.AUDIO, { key: "a", megabytes: 20 }],
  [UploadFileType.FILE, { key: "f", megabytes: 100 }],
]);

/** How many bytes a file of a kind may have. */
export function getCloudControlUploadSizeLimit(kind: number): number {
  const { key = "", megabytes = 0 } = LIMITS.get(kind) ?? {};
  const setting = ChatCore.store.get("cloudConfig")?.get("upload_size_limit");
  const limits = setting ? parseRecord(setting) : undefined;
  const configured = isRecord(limits) ? limits[key] : undefined;
  return (typeof configured === "number" && configured ? configured : megabytes) * MEGABYTE;
}
