/*
 * Finds out whether the browser grants the microphone and the camera by opening each requested one
 * briefly. The page's address is tested first, then the devices are asked for one after the other,
 * and the outcome is kept in one shared record. Failures are logged and become engine errors whose
 * code tells a missing device from a refused one.
 */
import { isThisMachine } from "#common";

import { QEPCallEngineError } from "./errors/call-engine-error.ts";
import { CallEngineErrorCode } from "./errors/error-codes.ts";
import { buildErrorMessage } from "./errors/error-texts.ts";
import type { UsageLog } from "./module.ts";

type Kind = "audio" | "video";

export interface PermissionRequest {
  readonly audio?: boolean;
  readonly video?: boolean;
  /** Without it a refused camera is only noted. */
  readonly isThrowVideoError?: boolean;
}

const FUNCTION_NAME = "_getMediaDevicesAuth";

/** Whether the browser lets calls use microphone and camera, by the last time that it was asked. */
export class DevicePermissions {
  /**
   * `check` hands out this very object, so a result that a caller has kept changes with later
   * checks. A kind that isn't asked for keeps its earlier value.
   */
  readonly granted = { audio: false, video: false };

  constructor(private readonly logger: UsageLog) {}

  /**
   * The microphone comes first, and if it fails the check rejects without asking for the camera. A
   * failed camera rejects only with isThrowVideoError; otherwise the caller learns of it from
   * `video` being false.
   */
  async check(request: PermissionRequest): Promise<DevicePermissions["granted"]> {
    this.logger.info(`${FUNCTION_NAME}.start`, { type: "api", text: { data: request } });
    this.checkAddress();
    if (request.audio) await this.ask("audio");
    if (request.video) {
      await this.ask("video").catch((error: unknown) => {
        if (request.isThrowVideoError) throw error;
      });
    }
    return this.granted;
  }

  /** Browsers keep the devices from pages that come unencrypted from elsewhere. */
  private checkAddress(): void {
    // Where there is no location at all, the protocol is undefined and the check passes.
    const page = globalThis.location;
    if (page?.protocol !== "http:" || isThisMachine(page.hostname)) return;

    const code = CallEngineErrorCode.ERROR_HTTP;
    // The log gets the English text alone, while the error thrown next carries both languages.
    this.reportFailure(buildErrorMessage({ code, languageList: ["en"] }));
    throw new QEPCallEngineError({ code, fnName: FUNCTION_NAME });
  }

  private async ask(kind: Kind): Promise<void> {
    try {
      // One kind a request, so a missing camera can't spoil the answer for the microphone.
      const stream = await navigator.mediaDevices.getUserMedia({ [kind]: true });
      // The stream serves only to get the answer. Tracks left running would keep the device in
      // use.
      for (const track of stream.getTracks()) track.stop();
      this.granted[kind] = true;
    } catch (error) {
      this.granted[kind] = false;
      this.reportFailure(error);
      const code = toErrorCode((error as Error).name, kind);
      throw new QEPCallEngineError({ code, fnName: FUNCTION_NAME, messageParams: { error } });
    }
  }

  private reportFailure(error: unknown): void {
    this.logger.error(`${FUNCTION_NAME}.fail`, { type: "api", text: { error } });
  }
}

/**
 * Goes by the name of the browser's exception. NotFoundError depends on the kind that was asked
 * for; others, such as NotReadableError, end as UNKNOWN.
 */
function toErrorCode(browserError: string, kind: Kind): CallEngineErrorCode {
  const { NOT_MICROPHONE_LIST, NOT_CAMERA_LIST, ERROR_PERMISSION_DENIED, UNKNOWN } =
    CallEngineErrorCode;
  switch (browserError) {
    case "NotFoundError":
      return kind === "audio" ? NOT_MICROPHONE_LIST : NOT_CAMERA_LIST;
    case "NotAllowedError":
      return ERROR_PERMISSION_DENIED;
    default:
      return UNKNOWN;
  }
}
