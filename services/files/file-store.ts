import { createWriteStream } from "node:fs";
import { mkdir, open, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { UploadFileType } from "#messaging/protocol";
import type { FreeSpace } from "../free-space.ts";
import { useSpareThread } from "../spare-threads.ts";
import { isVideo, playedMediaType } from "./media-types.ts";
import { preparePicture } from "./renditions.ts";
import type { StoredFile, StoredFiles } from "./stored-files.ts";
import type { Upload } from "./uploads.ts";
import { makeVideoCover } from "./video-covers.ts";
import { WrongContent } from "./wrong-content.ts";

const WRITE_AT_ONCE_BYTES = 1024 * 1024;
const FIRST_BYTES = 16;

const PLAIN_DETAILS = { width: 0, height: 0, isScaled: false };

/**
 * The content of uploaded files: a folder for each, with whatever is made from it. A folder stays among the unfinished
 * ones until the database knows the file.
 */
export class FileStore {
  private readonly finished: string;
  private readonly unfinished: string;

  constructor(
    dataFolder: string,
    private readonly files: StoredFiles,
    private readonly freeSpace: FreeSpace,
  ) {
    this.finished = join(dataFolder, "files");
    this.unfinished = join(dataFolder, "files", "unfinished");
  }

  /** Settles what was under way when the service ended. */
  async open(): Promise<void> {
    await mkdir(this.unfinished, { recursive: true, mode: 0o700 });
    for (const fileId of await readdir(this.unfinished)) {
      if (this.files.find(fileId)) await this.finish(fileId);
      else await this.drop(fileId);
    }
  }

  folderOf(fileId: string): string {
    return join(this.finished, fileId);
  }

  /** Resolves when the whole file and what is known of it are on disk. */
  async receive(upload: Upload, size: number, content: Readable): Promise<void> {
    await this.freeSpace.demand(size);
    const { fileId, owner, name, kind } = upload;
    const folder = join(this.unfinished, fileId);
    try {
      await mkdir(folder);
      const path = contentPath(folder);
      await pipeline(
        content,
        (parts: AsyncIterable<Buffer>) => this.freeSpace.receive(parts, size),
        createWriteStream(path, { mode: 0o600, highWaterMark: WRITE_AT_ONCE_BYTES }),
      );
      const details = await examine(upload, path, folder);
      await useSpareThread(() => flush(path));
      await this.files.add({ fileId, owner, name, kind, size, ...details });
    } catch (error) {
      await this.drop(fileId);
      throw error;
    }
    await this.finish(fileId);
  }

  private async finish(fileId: string): Promise<void> {
    await rename(join(this.unfinished, fileId), this.folderOf(fileId));
  }

  private async drop(fileId: string): Promise<void> {
    await rm(join(this.unfinished, fileId), { recursive: true, force: true });
  }
}

export function contentPath(folder: string): string {
  return join(folder, "content");
}

/** Makes the smaller pictures and the cover, too. */
async function examine(
  { kind, name }: Upload,
  path: string,
  folder: string,
): Promise<Pick<StoredFile, "width" | "height" | "mediaType" | "isScaled">> {
  if (kind === UploadFileType.IMAGE) return preparePicture(path, folder);

  if (kind === UploadFileType.VIDEO) {
    if (!isVideo(await readFirstBytes(path))) throw new WrongContent("This is not a video");
    const coverSize = await makeVideoCover(path, folder);
    return { ...PLAIN_DETAILS, ...coverSize, mediaType: playedMediaType(kind, name) };
  }
  return { ...PLAIN_DETAILS, mediaType: playedMediaType(kind, name) };
}

async function readFirstBytes(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    return (await file.read(Buffer.alloc(FIRST_BYTES))).buffer;
  } finally {
    await file.close();
  }
}

async function flush(path: string): Promise<void> {
  const file = await open(path, "r+");
  try {
    await file.datasync();
  } finally {
    await file.close();
  }
}
