import { extname } from "node:path";
import { UploadFileType } from "#messaging/protocol";

const AUDIO_TYPES = new Map([
  [".aac", "audio/aac"],
  [".amr", "audio/amr"],
  [".m4a", "audio/mp4"],
  [".mp3", "audio/mpeg"],
  [".mp4", "audio/mp4"],
  [".oga", "audio/ogg"],
  [".ogg", "audio/ogg"],
  [".opus", "audio/ogg"],
  [".wav", "audio/wav"],
  [".weba", "audio/webm"],
  [".webm", "audio/webm"],
]);

/** Begins with the length of its first part, which has one of these names. */
const VIDEO_START = /^[^]{4}(ftyp|moov|mdat|wide|free|skip)/;

export function isVideo(firstBytes: Uint8Array): boolean {
  return VIDEO_START.test(Buffer.from(firstBytes).toString("latin1"));
}

/** How videos and sounds are played. Empty for everything else: that can only be saved. */
export function playedMediaType(kind: number, name: string): string {
  // Browsers play both forms, but refuse the name of the older one.
  if (kind === UploadFileType.VIDEO) return "video/mp4";
  return kind === UploadFileType.AUDIO ? (AUDIO_TYPES.get(extname(name).toLowerCase()) ?? "") : "";
}
