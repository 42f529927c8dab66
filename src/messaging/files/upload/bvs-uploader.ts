import { parseRecord } from "#common";

import { getMiniApp } from "../../core/mini-app/mini-app.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { ChatError } from "../../core/errors/chat-error.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import type {
  AnswerBody,
  CommandName,
  CommandRequest,
  UploadFileType,
} from "../../protocol/index.ts";
import type { FileToSend } from "../files-to-send.ts";
import { digestOf } from "./content-digest.ts";
import {
  FORBIDDEN,
  LOST_CONNECTION,
  type ProgressListener,
  putFile,
  UploadHttpError,
  type UploadTarget,
} from "./web-request.ts";

/** Or what a proxy answers in place of a storage that it doesn't reach, such as while that is started anew. */
const LOST_STORAGE: readonly number[] = [LOST_CONNECTION, 502, 503, 504];

const CLOCK_TOLERANCE_MS = 30_000;
const SIGNATURE_SECONDS = 900;
const BY_PUT = 0;
const BY_FORM = 1;
const ONE_TO_ONE = 1;
const GROUP = 2;
const RANDOM_BYTES = 16;
const RANDOM_NUMBERS = 1_000_000;

export interface UploadRequest extends FileToSend {
  readonly message: ChatMessage;
  readonly uploadFileType: UploadFileType;
  readonly onProgress: ProgressListener;
}

/** Where the storage takes a file, and where others find it. */
export interface UploadSignature {
  readonly uploadUrl: string;
  readonly downloadUrl: string;
  /** What the cover of a video is asked for with. */
  readonly requestSnapshotUrl: string;
  readonly thumbUrl: string;
  readonly largeUrl: string;
  readonly fileKey: string;
  readonly uploadIP: string;
  readonly isStored: boolean;
  readonly takesPieces: boolean;
}

interface UploadPlace {
  readonly signature: UploadSignature;
  readonly target: UploadTarget;
}

/** An upload that goes on where it stands after a break. */
interface Upload {
  /** What the storage calls the file. */
  readonly name: string;
  place?: UploadPlace;
}

/** Puts files into the storage. */
export class BvsUploader {
  /** The storage's clock minus that of this device. */
  private systemClockOffset = 0;
  /** By the message, which may be sent again. */
  private readonly uploads = new WeakMap<ChatMessage, Upload>();

  constructor(private readonly core: PluginCore) {}

  async uploadToBVS(request: UploadRequest): Promise<UploadSignature> {
    const startTime = Date.now();
    const signature = await this.uploadThroughBreaks(request);

    const cost = `size:${request.file.size} time:${Date.now() - startTime}ms`;
    this.core.ssoLog.debug("uploadToBVS", `uploadToBVS ok. ${cost} known:${signature.isStored}`);
    return signature;
  }

  /** Uploads are asked for under the user's own signature. */
  async request<Name extends CommandName>(
    servcmd: Name,
    data: CommandRequest<Name>,
  ): Promise<AnswerBody<Name>> {
    const { channel, helper } = this.core;
    const packet = helper.generateBvsSpecifiedData({ servcmd, data } as never);
    const requestId = helper.getRequestId(packet.head);
    return (await channel.sendPacket(packet, { requestId })) as AnswerBody<Name>;
  }

  /** A try that brings the file no further is followed by one more. */
  private async uploadThroughBreaks(request: UploadRequest): Promise<UploadSignature> {
    for (let isLastTry = false; ;) {
      const upload = await this.findUpload(request);
      const arrivedBefore = arrivedOf(upload);
      try {
        return await this.upload(upload, request);
      } catch (error) {
        const isLost = error instanceof UploadHttpError && LOST_STORAGE.includes(error.code);
        // Or back to its beginning, when the storage has forgotten it.
        const hasMoved = arrivedOf(upload) !== arrivedBefore;
        if (!isLost || (isLastTry && !hasMoved)) throw error;

        isLastTry = !hasMoved;
      }
    }
  }

  /** An interrupted one goes on, unless the file has been changed since, which some browsers don't tell. */
  private async findUpload({ file, message }: UploadRequest): Promise<Upload> {
    const name = await nameByContent(file);
    const interrupted = this.uploads.get(message);
    if (interrupted && (!name || name === interrupted.name)) return interrupted;

    const upload = { name: name || randomName(file) };
    this.uploads.set(message, upload);
    return upload;
  }

  private async upload(upload: Upload, request: UploadRequest): Promise<UploadSignature> {
    const { message, uploadFileType: kind } = request;
    // One repetition, whatever went wrong. Without a connection the request waits for the next one, and after a break it
    // tells whether the file has arrived after all: the storage's last answer may have been lost.
    const sign = () => this.fetchSignature(upload.name, kind, message);
    const signature = await sign().catch(sign);
    if (signature.isStored) return signature;

    // A whole file goes to a new address: the storage may still wait for the rest at the old one.
    if (!upload.place?.target.arrived) {
      upload.place = { signature, target: this.createTarget(signature) };
    }
    await this.uploadFile(request, upload.place);
    return upload.place.signature;
  }

  private async fetchSignature(
    name: string,
    kind: UploadFileType,
    message: ChatMessage,
  ): Promise<UploadSignature> {
    const { store, utils, OuterConstant } = this.core;
    const uploadMethod = getMiniApp() ? BY_FORM : BY_PUT;
    if (store.get("cloudConfig")?.get("simple_bvs") === "0") {
      const answer = await this.request("im_bvs_msg.pre_sig", {
        file_type: kind,
        file_name: name,
        upload_method: uploadMethod,
        Duration: SIGNATURE_SECONDS,
      });
      return {
        uploadUrl: answer.upload_url,
        downloadUrl: answer.download_url,
        requestSnapshotUrl: answer.snapshot_url ?? "",
        thumbUrl: answer.thumb_url ?? "",
        largeUrl: answer.large_url ?? "",
        fileKey: answer.file_key ?? "",
        uploadIP: "",
        isStored: false,
        takesPieces: false,
      };
    }

    const { sdkAppId, proxyServer } = store.get("instance") ?? {};
    const { rpt_pre_sig: signatures } = await this.request("im_bvs_msg.simple_sig", {
      uint32_upload_method: uploadMethod,
      uint32_platform: utils.platform,
      uint32_sdkappid: sdkAppId,
      str_user_id: message.from ?? "",
      uint32_scene: message.conversationType === OuterConstant.CONV_C2C ? ONE_TO_ONE : GROUP,
      rpt_upload_object: [{ uint32_file_id: 1, uint32_file_type: kind, str_file_name: name }],
    });
    const signature = signatures?.[0];
    return {
      uploadUrl: signature?.str_upload_url ?? "",
      downloadUrl: signature?.str_download_url ?? "",
      requestSnapshotUrl: signature?.str_snapshot_url ?? "",
      thumbUrl: "",
      largeUrl: "",
      fileKey: signature?.str_file_key ?? "",
      uploadIP: proxyServer ? "" : (signature?.str_final_ip ?? ""),
      isStored: signature?.uint32_exist_flag === 1,
      takesPieces: signature?.uint32_piece_flag === 1,
    };
  }

  private createTarget({ uploadUrl, uploadIP, takesPieces }: UploadSignature): UploadTarget {
    if (!uploadUrl) throw new ChatError({ message: "The service gave no address for the upload" });

    const { fileUploadProxy } = this.core.store.get("instance") ?? {};
    const url = fileUploadProxy
      ? uploadUrl.replace(/^https:\/\/[^/]*/, () => fileUploadProxy)
      : uploadUrl;
    return { url, uploadIP, takesPieces, arrived: 0 };
  }

  private async uploadFile(request: UploadRequest, place: UploadPlace): Promise<void> {
    const put = () => sendFile(request, place);
    try {
      await put().catch((error: unknown) => {
        if (!this.shouldRetry(error)) throw error;
        return put();
      });
    } catch (error) {
      if (!(error instanceof UploadHttpError) || error.code !== FORBIDDEN) throw error;
      throw new ChatError({ message: `Upload failed with status ${FORBIDDEN}` });
    }
  }

  /** A fault of the storage may pass, and a refusal for its time is none once the clocks agree. */
  private shouldRetry(error: unknown): boolean {
    if (!(error instanceof UploadHttpError)) return false;
    // One that was not reached may have forgotten the address, or have the file by now.
    if (LOST_STORAGE.includes(error.code)) return false;
    if (error.code >= 500 && error.code <= 599) return true;

    const { Code, Message, ServerTime } = parseRecord(error.responseText) ?? {};
    const isForTime =
      Code === "RequestTimeTooSkewed" ||
      (Code === "AccessDenied" && Message === "Request has expired");
    const serverTime = Date.parse(error.date ?? String(ServerTime));
    if (!isForTime || Number.isNaN(serverTime)) return false;

    const offset = serverTime - Date.now();
    if (Math.abs(offset - this.systemClockOffset) < CLOCK_TOLERANCE_MS) return false;
    this.systemClockOffset = offset;
    return true;
  }
}

function arrivedOf({ place }: Upload): number {
  return place?.target.arrived ?? 0;
}

/** Pages put the bytes, mini-apps have their host send a form. */
async function sendFile(
  { file, uploadFileType, onProgress }: UploadRequest,
  { signature, target }: UploadPlace,
): Promise<void> {
  if (!("path" in file)) return putFile(target, file, onProgress);

  const { url } = target;
  const { downloadUrl, fileKey } = signature;
  const upload = { file, uploadFileType, url, downloadUrl, fileKey, onProgress };
  const { status, text, date } = await getMiniApp()!.files.upload(upload);
  if (status !== 200) throw new UploadHttpError(status, text, date);
}

/** The same content has the same name. Empty when that is not found soon enough. */
async function nameByContent(file: FileToSend["file"]): Promise<string> {
  const digest = await ("path" in file ? getMiniApp()!.files.digest(file) : digestOf(file));
  return digest && digest + extensionOf(file);
}

function randomName(file: FileToSend["file"]): string {
  const bytes = crypto.getRandomValues(new Uint8Array(RANDOM_BYTES));
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return `${hex}-${Math.floor(Math.random() * RANDOM_NUMBERS)}${extensionOf(file)}`;
}

function extensionOf({ name }: FileToSend["file"]): string {
  const [extension = ""] = /\.[^.]*$/.exec(name) ?? [];
  return extension;
}
