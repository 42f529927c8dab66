import { createHash } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import type { Readable } from "node:stream";
import { finished } from "node:stream/promises";
import { MAX_FILE_BYTES, UploadFileType } from "#messaging/protocol";
import { DiskNearlyFull } from "../free-space.ts";
import type { StorageAllowance } from "../storage-allowance.ts";
import type { WebReply, WebRequest } from "../web/web-request.ts";
import { type FilePiece, isLastPiece, readByteRange, readPiece } from "./byte-range.ts";
import { readFileId } from "./file-address.ts";
import { contentPath, type FileStore } from "./file-store.ts";
import { RENDITION_PIXELS } from "./rendition-sizes.ts";
import { RENDITION_MEDIA_TYPE, renditionPath } from "./renditions.ts";
import type { StoredFile, StoredFiles } from "./stored-files.ts";
import type { Upload, Uploads } from "./uploads.ts";
import { COVER_MEDIA_TYPE, coverPath } from "./video-covers.ts";
import { WrongContent } from "./wrong-content.ts";

const LARGEST_BODY_BYTES = Math.max(...Object.values(MAX_FILE_BYTES));

const SCALED = /^imageView2\/3\/w\/(\d+)\/h\/\1(?:&|$)/;
const COVER = /^cover(?:&|$)/;

/**
 * Takes uploads and serves what was uploaded. Whoever knows an address may read: nobody can guess one. On this machine
 * the page asks under another host name. Elsewhere there is none, and so no file is ever served as what could run.
 */
export class FileRoutes {
  /** The newest request with content of each file. */
  private readonly arriving = new Map<string, { body: Readable; reply: Promise<WebReply> }>();

  constructor(
    private readonly uploads: Uploads,
    private readonly files: StoredFiles,
    private readonly store: FileStore,
    private readonly allowance: StorageAllowance,
  ) {}

  async answer(request: WebRequest): Promise<WebReply | undefined> {
    const { headers, path } = request;
    const fileId = readFileId(path);
    if (!fileId) return undefined;

    const reply = await this.answerFor(fileId, request).catch((error: unknown) => {
      console.error(`${request.method} of file ${fileId} failed:`, error);
      return refuse(500, "InternalError", "The service has failed");
    });
    // The page has another host name. Without these it would not even learn of an error.
    const { origin } = headers;
    const permission = origin && {
      "Access-Control-Allow-Origin": origin,
      "Access-Control-Expose-Headers": "Date",
    };
    // A picture that is shown is asked for without an origin, and kept. To be saved it is asked for with one.
    return { ...reply, headers: { ...reply.headers, ...permission, Vary: "Origin" } };
  }

  private async answerFor(fileId: string, request: WebRequest): Promise<WebReply> {
    switch (request.method) {
      case "OPTIONS":
        return {
          headers: {
            "Access-Control-Allow-Methods": "GET, PUT",
            "Access-Control-Allow-Headers": "Content-Type, Content-Range, Range",
            "Access-Control-Max-Age": "600",
          },
          body: "",
        };
      case "PUT":
        return this.receiveNewest(fileId, request);
      case "GET":
      case "HEAD":
        return this.serve(fileId, request);
      default:
        return refuse(405, "MethodNotAllowed", "Files are read and written, nothing else");
    }
  }

  /**
   * Whoever sends again has lost the line of the request before, and the service may not know that yet. Two at a time
   * would write into the same file.
   */
  private async receiveNewest(fileId: string, request: WebRequest): Promise<WebReply> {
    const before = this.arriving.get(fileId);
    before?.body.destroy();
    const reply = Promise.allSettled([before?.reply]).then(() => this.receive(fileId, request));
    const arrival = { body: request.body, reply };
    this.arriving.set(fileId, arrival);
    try {
      return await reply;
    } finally {
      if (this.arriving.get(fileId) === arrival) this.arriving.delete(fileId);
    }
  }

  private async receive(fileId: string, { headers, body }: WebRequest): Promise<WebReply> {
    const length = Number(headers["content-length"]);
    const piece = readPiece(headers["content-range"], length);
    const upload = piece && this.uploads.take(fileId);
    if (!upload && piece && (await this.isStored(fileId, piece, body))) return { body: "" };

    const refusal =
      upload && piece ? await this.receivePiece(upload, piece, body) : refuseUnexpected();
    if (refusal && length <= LARGEST_BODY_BYTES) await readAway(body);
    return refusal ?? { body: "" };
  }

  /** Gives nothing when all went well. Unless the file is complete or no good, it may be sent again. */
  private async receivePiece(
    upload: Upload,
    piece: FilePiece,
    body: Readable,
  ): Promise<WebReply | undefined> {
    const { fileId, owner } = upload;
    let isCharged = this.store.countArrived(fileId, piece) > 0;
    let isSettled = false;
    try {
      if (!this.store.expects(fileId, piece)) return refuseUnexpected();
      // The first piece tells how large the file will be.
      const refusal = isCharged ? undefined : this.charge(upload, piece);
      if (refusal) return refusal;

      isCharged = true;
      await this.store.receive(upload, piece, body);
      isSettled = isLastPiece(piece);
      return undefined;
    } catch (error) {
      if (error instanceof WrongContent) {
        isSettled = true;
        return refuse(415, "UnsupportedMediaType", error.message);
      }
      if (error instanceof DiskNearlyFull) {
        return refuse(507, "InsufficientStorage", "The disk is nearly full");
      }
      // Whoever has lost the connection hears no answer.
      if (!body.readableEnded) return refuse(400, "IncompleteBody", "The file was cut off");
      throw error;
    } finally {
      if (!isSettled) {
        this.uploads.giveBack(upload);
        // Where nothing of it stays, the next try is charged again.
        const isGone = this.store.countArrived(fileId, piece) === 0;
        if (isCharged && isGone) this.allowance.giveBack(owner, piece.size);
      }
    }
  }

  /** Browsers send once more by themselves what got no answer, and the file may be complete by then. */
  private async isStored(fileId: string, piece: FilePiece, body: Readable): Promise<boolean> {
    const { start, length, size } = piece;
    if (this.files.find(fileId)?.size !== size) return false;

    // What is cut off on its way is no fault of the service, and costs it nothing more.
    const sentDigest = await digestOf(body).catch(() => undefined);
    if (!sentDigest) return false;

    const path = contentPath(this.store.folderOf(fileId));
    const stored = createReadStream(path, { start, end: start + length - 1 });
    return sentDigest === (await digestOf(stored));
  }

  /** Takes the whole file from its sender's allowance, or tells why not. */
  private charge({ kind, owner }: Upload, { size }: FilePiece): WebReply | undefined {
    if (!(size > 0)) return refuse(400, "MissingContentLength", "The file is empty");
    if (size > MAX_FILE_BYTES[kind]) {
      return refuse(413, "EntityTooLarge", "The file is too large");
    }
    if (!this.allowance.take(owner, size)) {
      return refuse(429, "QuotaExceeded", "So much can't be stored within an hour");
    }
    return undefined;
  }

  private async serve(fileId: string, { query, headers }: WebRequest): Promise<WebReply> {
    const stored = this.files.find(fileId);
    if (!stored) return refuse(404, "NoSuchKey", "There is no such file");

    const { path, mediaType } = chooseForm(stored, this.store.folderOf(fileId), query);
    // Not every video has a cover.
    if (!existsSync(path)) return refuse(404, "NoSuchKey", "There is no such form of the file");
    const { size } = await stat(path);
    const range = readByteRange(headers.range, size);
    if (range === "none") {
      const { headers: errorHeaders, ...reply } = refuse(
        416,
        "InvalidRange",
        "The file is shorter",
      );
      return { ...reply, headers: { ...errorHeaders, "Content-Range": `bytes */${size}` } };
    }

    const { start, length } = range ?? { start: 0, length: size };
    return {
      status: range ? 206 : 200,
      headers: {
        "Accept-Ranges": "bytes",
        "Cache-Control": "private, max-age=31536000, immutable",
        ...(mediaType
          ? { "Content-Type": mediaType }
          : { "Content-Type": "application/octet-stream", "Content-Disposition": "attachment" }),
        ...(range && { "Content-Range": `bytes ${start}-${start + length - 1}/${size}` }),
      },
      body: { file: path, start, length },
    };
  }
}

/** The file itself, a smaller form of a picture, or the cover of a video. */
function chooseForm(
  { kind, mediaType, isScaled }: StoredFile,
  folder: string,
  query: string,
): { path: string; mediaType: string } {
  const pixels = Number(SCALED.exec(query)?.[1]);
  if (isScaled && RENDITION_PIXELS.includes(pixels)) {
    return { path: renditionPath(folder, pixels), mediaType: RENDITION_MEDIA_TYPE };
  }
  if (kind === UploadFileType.VIDEO && COVER.test(query)) {
    return { path: coverPath(folder), mediaType: COVER_MEDIA_TYPE };
  }
  return { path: contentPath(folder), mediaType };
}

async function digestOf(content: Readable): Promise<string> {
  const hash = createHash("sha256");
  for await (const part of content) hash.update(part as Buffer);
  return hash.digest("hex");
}

/** Browsers hear an answer only when they have sent everything. */
async function readAway(body: Readable): Promise<void> {
  await finished(body.resume()).catch(() => {});
}

function refuseUnexpected(): WebReply {
  return refuse(403, "AccessDenied", "Request has expired");
}

/** In the form in which clients look for the reason. */
function refuse(status: number, code: string, message: string): WebReply {
  const ServerTime = new Date().toISOString();
  return {
    status,
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ Code: code, Message: message, ServerTime }),
  };
}
