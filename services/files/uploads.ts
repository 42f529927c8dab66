import { randomBytes } from "node:crypto";
import { ErrorCode, ImageSize, UploadFileType } from "#messaging/protocol";
import { command, type Topic } from "../messaging/commands.ts";
import { Refusal } from "../requests/refusal.ts";
import {
  isListOf,
  isOneOf,
  isRecordOf,
  isShortText,
  isWholeNumber,
} from "../requests/request-checks.ts";
import { FILE_HOST } from "../web/own-page.ts";
import { readFileId } from "./file-address.ts";
import { LARGE_PIXELS, renditionSize, THUMBNAIL_PIXELS } from "./rendition-sizes.ts";
import type { StoredFile, StoredFiles } from "./stored-files.ts";

/**
 * Messages keep their addresses for years, while the service moves to other ports and names. So this one leads nowhere:
 * each client puts in its place what leads to the service from where it is.
 */
const FILE_ADDRESS = `https://${FILE_HOST}`;

/** After each piece anew. */
export const UPLOAD_LIFETIME_MS = 15 * 60 * 1000;
/** Of each account. */
const MAX_OPEN_UPLOADS = 1000;

/** What speech-to-text and players go by; the address keeps it. */
const EXTENSION = /\.[A-Za-z0-9]{1,10}$/;

const isFileType = isOneOf(...Object.values(UploadFileType));

/** A file that a user may send, once and soon. */
export type Upload = Pick<StoredFile, "fileId" | "owner" | "name" | "kind"> & {
  readonly expiresAt: number;
};

/** Gives out addresses for uploads, and tells what became of the uploaded files. */
export class Uploads implements Topic {
  readonly commands = [
    command(
      "im_bvs_msg.simple_sig",
      {
        rpt_upload_object: isListOf(
          isRecordOf({
            uint32_file_id: isWholeNumber,
            uint32_file_type: isFileType,
            str_file_name: isShortText,
          }),
        ),
      },
      ({ rpt_upload_object: files }, { userId }) => ({
        rpt_pre_sig: files.map(({ uint32_file_type: kind, str_file_name: name }) => {
          const { address, isStored } = this.admit(userId, name, kind);
          return {
            str_upload_url: address,
            str_download_url: address,
            str_snapshot_url: address,
            str_file_key: name,
            str_final_ip: "",
            uint32_exist_flag: isStored ? 1 : 0,
            uint32_piece_flag: 1,
          };
        }),
      }),
    ),
    command(
      "im_bvs_msg.pre_sig",
      { file_type: isFileType, file_name: isShortText },
      ({ file_type: kind, file_name: name }, { userId }) => {
        const { address } = this.open(userId, name, kind);
        return {
          upload_url: address,
          download_url: address,
          snapshot_url: address,
          thumb_url: scaledAddress(address, THUMBNAIL_PIXELS),
          large_url: scaledAddress(address, LARGE_PIXELS),
          file_key: name,
        };
      },
    ),
    command(
      "im_bvs_msg.get_imageinfo",
      { str_image_url: isShortText },
      ({ str_image_url: address }) => {
        const picture = this.findFile(address, UploadFileType.IMAGE);
        const sizes = [
          { type: ImageSize.ORIGINAL, url: address, ...picture },
          ...[
            { type: ImageSize.LARGE, pixels: LARGE_PIXELS },
            { type: ImageSize.THUMBNAIL, pixels: THUMBNAIL_PIXELS },
          ].map(({ type, pixels }) => ({
            type,
            url: scaledAddress(address, pixels),
            ...(picture.isScaled ? renditionSize(picture, pixels) : picture),
          })),
        ];
        return {
          rpt_msg_image_info: sizes.map(({ type, url, width, height }) => ({
            uint32_image_type: type,
            str_url: url,
            uint32_width: width,
            uint32_height: height,
            str_image_format: picture.mediaType.replace("image/", ""),
          })),
        };
      },
    ),
    command(
      "im_bvs_msg.video_cover",
      { snapshot_url: isShortText },
      ({ snapshot_url: address }) => {
        const { width } = this.findFile(address, UploadFileType.VIDEO);
        return { download_url: width > 0 ? `${address}?cover` : "" };
      },
    ),
  ];

  /** By file ID, the oldest first. */
  private readonly openUploads = new Map<string, Upload>();
  private readonly openCounts = new Map<string, number>();

  constructor(private readonly files: StoredFiles) {}

  /** The upload that an address was given out for. It can be taken once, until it is too late. */
  take(fileId: string): Upload | undefined {
    this.forgetExpired();
    const upload = this.openUploads.get(fileId);
    if (upload) this.forget(upload);
    return upload;
  }

  /** The next piece comes to the same address, and after a failure the whole file once more. */
  giveBack(upload: Upload): void {
    this.keep({ ...upload, expiresAt: performance.now() + UPLOAD_LIFETIME_MS });
  }

  /** A file that the user has sent before need not travel again. */
  private admit(
    owner: string,
    name: string,
    kind: UploadFileType,
  ): { address: string; isStored: boolean } {
    const stored = this.files.findOwn(owner, name, kind);
    return stored
      ? { address: this.addressOf(stored), isStored: true }
      : { ...this.open(owner, name, kind), isStored: false };
  }

  private open(owner: string, name: string, kind: UploadFileType): { address: string } {
    this.forgetExpired();
    if (this.countOf(owner) >= MAX_OPEN_UPLOADS) throw new Refusal(ErrorCode.TOO_MUCH_STORED);

    const fileId = randomBytes(16).toString("hex");
    const expiresAt = performance.now() + UPLOAD_LIFETIME_MS;
    const upload = { fileId, owner, name, kind, expiresAt };
    this.keep(upload);
    return { address: this.addressOf(upload) };
  }

  private forgetExpired(): void {
    for (const upload of this.openUploads.values()) {
      if (upload.expiresAt > performance.now()) return;
      this.forget(upload);
    }
  }

  private keep(upload: Upload): void {
    const { fileId, owner } = upload;
    this.openUploads.set(fileId, upload);
    this.openCounts.set(owner, this.countOf(owner) + 1);
  }

  private forget({ fileId, owner }: Upload): void {
    this.openUploads.delete(fileId);
    const count = this.countOf(owner) - 1;
    if (count > 0) this.openCounts.set(owner, count);
    else this.openCounts.delete(owner);
  }

  private countOf(owner: string): number {
    return this.openCounts.get(owner) ?? 0;
  }

  private addressOf({ fileId, name }: Pick<StoredFile, "fileId" | "name">): string {
    const [extension = ""] = EXTENSION.exec(name) ?? [];
    return `${FILE_ADDRESS}/files/${fileId}${extension}`;
  }

  private findFile(address: string, kind: UploadFileType): StoredFile {
    const file = this.files.find(readFileId(address) ?? "");
    if (file?.kind === kind) return file;
    throw new Refusal(ErrorCode.BAD_REQUEST, "No such file has been uploaded");
  }
}

/** The form in which clients ask for a smaller picture. */
function scaledAddress(address: string, pixels: number): string {
  return `${address}?imageView2/3/w/${pixels}/h/${pixels}`;
}
