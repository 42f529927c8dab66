import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import sharp from "sharp";
import { useSpareThread } from "../spare-threads.ts";
import type { StoredFile } from "./stored-files.ts";

export const COVER_MEDIA_TYPE = "image/jpeg";

const TIME_LIMIT_MS = 10_000;

/** Not wider than what a chat shows. */
const SCALE = "scale='min(1280,iw)':-2";

type Size = Pick<StoredFile, "width" | "height">;

const run = promisify(execFile);

export function coverPath(folder: string): string {
  return join(folder, "cover.jpg");
}

/**
 * Writes the first frame of a video and answers its size. Where `ffmpeg` is missing or can't read the video there is no
 * cover, its size is 0, and the page takes the frame itself.
 */
export async function makeVideoCover(video: string, folder: string): Promise<Size> {
  const cover = coverPath(folder);
  try {
    return await useSpareThread(() => takeFirstFrame(video, cover));
  } catch {
    await rm(cover, { force: true });
    return { width: 0, height: 0 };
  }
}

async function takeFirstFrame(video: string, cover: string): Promise<Size> {
  const options = ["-nostdin", "-v", "error", "-y", "-threads", "1"];
  // With the format given, a file can't be a list that names other files or addresses.
  const input = ["-protocol_whitelist", "file", "-f", "mov", "-i", video];
  const output = ["-frames:v", "1", "-vf", SCALE, "-f", "image2", "-c:v", "mjpeg", cover];
  await run("ffmpeg", [...options, ...input, ...output], {
    timeout: TIME_LIMIT_MS,
    killSignal: "SIGKILL",
  });
  // A video without a frame is no failure to the program.
  const { width, height } = await sharp(cover).metadata();
  return { width, height };
}
