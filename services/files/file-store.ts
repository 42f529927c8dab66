import { createWriteStream } from "node:fs";
import { mkdir, open, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { UploadFileType } from "#messaging/protocol";
import { DiskNearlyFull, type FreeSpace } from "../free-space.ts";
import { useSpareThread } from "../spare-threads.ts";
import { setTimeout } from "../unattended.ts";
import { type FilePiece, isLastPiece } from "./byte-range.ts";
import { isVideo, playedMediaType } from "./media-types.ts";
import { preparePicture } from "./renditions.ts";
import type { StoredFile, StoredFiles } from "./stored-files.ts";
import { type Upload, UPLOAD_LIFETIME_MS } from "./uploads.ts";
import { makeVideoCover } from "./video-covers.ts";
import { WrongContent } from "./wrong-content.ts";

const WRITE_AT_ONCE_BYTES = 1024 * 1024;
const FIRST_BYTES = 16;

const PLAIN_DETAILS = { width: 0, height: 0, isScaled: false };

/** A file of which only the first pieces are here. */
interface BegunFile {
  readonly arrived: number;
  readonly size: number;
  readonly giveUp: NodeJS.Timeout;
}

/**
 * The content of uploaded files: a folder for each, with whatever is made from it. A folder stays among the unfinished
 * ones until the database knows the file.
 */
export class FileStore {
  private readonly finished: string;
  private readonly unfinished: string;
  private readonly begun = new Map<string, BegunFile>();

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

  /** Whether a piece begins a file, or goes on with it. One whose answer was lost may come again. */
  expects(fileId: string, piece: FilePiece): boolean {
    return piece.start <= this.countArrived(fileId, piece);
  }

  /** So many bytes are here of the file that a piece belongs to. */
  countArrived(fileId: string, { size }: FilePiece): number {
    const begun = this.begun.get(fileId);
    return begun?.size === size ? begun.arrived : 0;
  }

  /** Resolves when the piece and, after the last one, what is known of the file are on disk. */
  async receive(upload: Upload, piece: FilePiece, content: Readable): Promise<void> {
    const { fileId, owner, name, kind } = upload;
    const { start, length, size } = piece;
    const folder = join(this.unfinished, fileId);
    // A piece from before a break, also the first, can still come when later ones are here.
    const arrived = this.countArrived(fileId, piece);
    this.forgetBegun(fileId);
    try {
      await this.freeSpace.demand(size - start);
      await mkdir(folder, { recursive: true });
      const path = contentPath(folder);
      await pipeline(
        content,
        (parts: AsyncIterable<Buffer>) => this.freeSpace.receive(parts, length),
        createWriteStream(path, {
          flags: arrived === 0 ? "w" : "r+",
          start,
          mode: 0o600,
          highWaterMark: WRITE_AT_ONCE_BYTES,
        }),
      );
      if (!isLastPiece(piece)) {
        this.keepBegun(fileId, Math.max(arrived, start + length), size);
        return;
      }

      const details = await examine(upload, path, folder);
      await useSpareThread(() => flush(path));
      await this.files.add({ fileId, owner, name, kind, size, ...details });
    } catch (error) {
      const isRefused = error instanceof WrongContent || error instanceof DiskNearlyFull;
      // The pieces before stay for whoever tries again. On a full disk others need the room.
      if (arrived > 0 && !isRefused) this.keepBegun(fileId, arrived, size);
      else await this.drop(fileId);
      throw error;
    }
    await this.finish(fileId);
  }

  private async finish(fileId: string): Promise<void> {
    await rename(join(this.unfinished, fileId), this.folderOf(fileId));
  }

  private keepBegun(fileId: string, arrived: number, size: number): void {
    const giveUp = setTimeout(() => this.drop(fileId), UPLOAD_LIFETIME_MS).unref();
    this.begun.set(fileId, { arrived, size, giveUp });
  }

  private forgetBegun(fileId: string): void {
    clearTimeout(this.begun.get(fileId)?.giveUp);
    this.begun.delete(fileId);
  }

  private async drop(fileId: string): Promise<void> {
    this.forgetBegun(fileId);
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
