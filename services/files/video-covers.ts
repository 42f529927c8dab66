import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { join } from "node:path";
import sharp from "sharp";
import { useSpareThread } from "../spare-threads.ts";

export const COVER_MEDIA_TYPE = "image/jpeg";

const TIME_LIMIT_MS = 10_000;

/** Not wider than what a chat shows. */
const SCALE = "scale='min(1280,iw)':-2";

const PLAIN_COVER = { width: 480, height: 270, channels: 3, background: "#2b2f36" } as const;

const run = promisify(execFile);

export function coverPath(folder: string): string {
  return join(folder, "cover.jpg");
}

/** Writes the first frame of a video, or a plain picture where `ffmpeg` is missing or can't read it. */
export async function makeVideoCover(video: string, folder: string): Promise<void> {
  const cover = coverPath(folder);
  try {
    await useSpareThread(() => takeFirstFrame(video, cover));
  } catch {
    await sharp({ create: PLAIN_COVER }).jpeg().toFile(cover);
  }
}

async function takeFirstFrame(video: string, cover: string): Promise<void> {
  const options = ["-nostdin", "-v", "error", "-y", "-threads", "1"];
  // With the format given, a file can't be a list that names other files or addresses.
  const input = ["-protocol_whitelist", "file", "-f", "mov", "-i", video];
  const output = ["-frames:v", "1", "-vf", SCALE, "-f", "image2", "-c:v", "mjpeg", cover];
  await run("ffmpeg", [...options, ...input, ...output], {
    timeout: TIME_LIMIT_MS,
    killSignal: "SIGKILL",
  });
  // A video without a frame is no failure to the program.
  await sharp(cover).metadata();
}
