/*
 * Turns whatever was thrown inside the client into the one error type that callers receive.
 * `convertFrom` returns public errors untouched, wraps foreign values as unknown, and maps inner
 * errors by their code through `describeCoreError`. The constructor composes a text from the codes
 * where no message was given, and adds a `handler` when the system itself refused a device.
 * Converted inner errors finally get the stack lines of their cause.
 */
import { environment } from "../platform/environment.ts";
import { CoreRtcError } from "./core-rtc-error.ts";
import { CoreErrorCode, ErrorCode, ErrorCodeDictionary } from "./error-codes.ts";
import {
  ErrorCodeMessages,
  ErrorMessageDictionary,
  fillErrorText,
  type ErrorTextData,
} from "./error-texts.ts";

export interface RtcErrorOptions {
  /** An `ErrorCode`, the group of the failure. */
  code: number;
  /** A detailed code of the group, or what the server answered. */
  extraCode?: number;
  /** Without one the text is composed from the codes. */
  message?: string;
  /**
   * Spread last into the values for the text, so an entry here replaces `fnName` or `error` of the
   * same name.
   */
  messageParams?: ErrorTextData;
  /**
   * The public method that failed; it also selects the privacy page to open.
   */
  fnName?: string;
  originError?: unknown;
  data?: unknown;
}

/**
 * Keyed by the `name` that browsers give to capture exceptions. A name that is not listed falls
 * back to `DEVICE_ERROR` itself.
 */
const EXTRA_CODE_OF_CAPTURE_FAILURE: ReadonlyMap<string, number> = new Map([
  ["NotFoundError", ErrorCodeDictionary.DEVICE_NOT_FOUND_ERROR],
  ["NotAllowedError", ErrorCodeDictionary.DEVICE_NOT_ALLOWED_ERROR],
  ["NotReadableError", ErrorCodeDictionary.DEVICE_NOT_READABLE_ERROR],
  ["OverconstrainedError", ErrorCodeDictionary.DEVICE_OVERCONSTRAINED_ERROR],
  ["InvalidStateError", ErrorCodeDictionary.DEVICE_INVALID_STATE_ERROR],
  ["SecurityError", ErrorCodeDictionary.DEVICE_SECURITY_ERROR],
  ["AbortError", ErrorCodeDictionary.DEVICE_ABORT_ERROR],
]);

/**
 * Keyed by public method. One without an entry, such as `startScreenShare` on Windows, opens
 * nothing.
 */
const PRIVACY_PAGES_OF_WINDOWS = new Map([
  ["startLocalVideo", "ms-settings:privacy-webcam"],
  ["startLocalAudio", "ms-settings:privacy-microphone"],
]);
const MAC_PRIVACY = "x-apple.systempreferences:com.apple.preference.security?Privacy_";
const PRIVACY_PAGES_OF_MAC = new Map([
  ["startLocalVideo", `${MAC_PRIVACY}Camera`],
  ["startLocalAudio", `${MAC_PRIVACY}Microphone`],
  ["startScreenShare", `${MAC_PRIVACY}ScreenCapture`],
]);

/** What callers of the media client see of a failure. */
export class RtcError extends Error {
  readonly code: number;
  readonly extraCode?: number;
  readonly functionName: string;
  readonly data?: unknown;
  readonly originError?: unknown;
  /** Opens the system's settings where the user can lift what caused the failure. */
  readonly handler?: () => void;

  constructor(options: RtcErrorOptions) {
    // With `||` an empty message is composed as well, not only a missing one.
    super(options.message || composeMessage(options));
    const { code, extraCode, fnName = "", data, originError } = options;
    this.name = ErrorCodeDictionary[code] ?? "";
    this.code = code;
    this.extraCode = extraCode;
    this.functionName = fnName;
    this.data = data;
    this.originError = originError;
    // Stays undefined otherwise, so callers can test for it before offering the settings.
    if (isRefusedBySystem(extraCode, originError)) this.handler = () => openPrivacyPage(fnName);
  }

  /** Turns whatever was thrown into a public error. `params` is what the failed method was called with. */
  static convertFrom(error: unknown, fnName?: string, params?: unknown): RtcError {
    // The first conversion wins: `fnName` and `params` of an outer method are ignored.
    if (error instanceof RtcError) return error;
    if (!(error instanceof CoreRtcError)) {
      return new RtcError({ code: ErrorCode.UNKNOWN_ERROR, fnName, originError: error });
    }

    const converted = new RtcError({
      ...describeCoreError(error, params),
      fnName,
      originError: error,
    });
    return appendTrace(converted, error);
  }
}

/** Lets the public error tell where its cause was thrown, too. */
export function appendTrace(error: RtcError, cause: Error): RtcError {
  // Skips the first line, where Chrome repeats name and message. A stack of one line, or none,
  // adds nothing.
  const trace = cause.stack?.split("\n").slice(1).join("\n");
  if (trace) error.stack = `${error.stack}\n${trace}`;
  return error;
}

/**
 * Only an invalid parameter keeps its own message; the other cases leave the text to
 * `composeMessage`.
 */
function describeCoreError(error: CoreRtcError, params: unknown): RtcErrorOptions {
  switch (error.code) {
    case CoreErrorCode.INVALID_PARAMETER:
      return { code: ErrorCode.INVALID_PARAMETER, message: error.message };
    case CoreErrorCode.INVALID_OPERATION:
      return { code: ErrorCode.INVALID_OPERATION };
    case CoreErrorCode.NOT_SUPPORTED:
      return { code: ErrorCode.ENV_NOT_SUPPORTED };
    case CoreErrorCode.NOT_SUPPORTED_H264:
      // Only the wording tells encoding from decoding: a message without the encode phrase counts
      // as decoding, so whoever throws must use the dictionary's text.
      return {
        code: ErrorCode.ENV_NOT_SUPPORTED,
        extraCode: error.message.includes(ErrorMessageDictionary.NOT_SUPPORTED_H264ENCODE)
          ? ErrorCodeDictionary.NOT_SUPPORTED_H264_ENCODE
          : ErrorCodeDictionary.NOT_SUPPORTED_H264_DECODE,
      };
    case CoreErrorCode.JOIN_ROOM_FAILED:
      return {
        code: ErrorCode.SERVER_ERROR,
        extraCode: error.extraCode,
        messageParams: { fnParams: params },
      };
    case CoreErrorCode.SERVER_TIMEOUT:
    case CoreErrorCode.SWITCH_ROLE_FAILED:
    case CoreErrorCode.SWITCH_ROOM_FAILED:
      return { code: ErrorCode.SERVER_ERROR, extraCode: error.extraCode };
    case CoreErrorCode.API_CALL_ABORTED:
      return { code: ErrorCode.OPERATION_ABORT };
    case CoreErrorCode.DEVICE_NOT_FOUND:
    case CoreErrorCode.DEVICE_AUTO_RECOVER_FAILED:
    case CoreErrorCode.INITIALIZE_FAILED:
      // The error's name picks the detail, not its code: "NotAllowedError" gives 5302, an unlisted
      // name 5300, the same as `code`.
      return {
        code: ErrorCode.DEVICE_ERROR,
        extraCode: EXTRA_CODE_OF_CAPTURE_FAILURE.get(error.name) ?? ErrorCode.DEVICE_ERROR,
      };
    case CoreErrorCode.VIDEO_ENCODE_FAILED:
      return {
        code: ErrorCode.OPERATION_FAILED,
        extraCode: ErrorCodeDictionary.VIDEO_ENCODE_FAILED,
      };
    case CoreErrorCode.AUDIO_ENCODE_FAILED:
      return {
        code: ErrorCode.OPERATION_FAILED,
        extraCode: ErrorCodeDictionary.AUDIO_ENCODE_FAILED,
      };
    case CoreErrorCode.UNKNOWN:
      return { code: ErrorCode.UNKNOWN_ERROR };
    // Timeouts of a call end here too, as 5500.
    default:
      return { code: ErrorCode.OPERATION_FAILED };
  }
}

/** A server's own number never selects a text: it could mean anything here. */
function composeMessage(options: RtcErrorOptions): string {
  const { code, extraCode, fnName = "", originError, messageParams } = options;
  // The detail goes first: 5300 with 5302 looks up 5302. For 5400 with 70120 it looks up 5400, and
  // a missing or zero detail leaves `code`.
  const name = ErrorCodeDictionary[code === ErrorCode.SERVER_ERROR ? code : extraCode || code];
  const text = fillErrorText(name ? ErrorCodeMessages[name] : undefined, {
    fnName,
    error: originError,
    ...messageParams,
  });
  // A text that already names the method, such as "'enterRoom' got server error", gets no second
  // mention.
  if (!fnName || text.includes(fnName)) return text;
  return `${text}${text.endsWith(".") ? "" : "."} thrown from ${fnName}()`;
}

/**
 * Chrome words a refusal by the operating system as "Permission denied by system". A plain
 * "Permission denied" is the user's choice in the page and gets no handler.
 */
function isRefusedBySystem(extraCode: number | undefined, originError: unknown): boolean {
  return (
    extraCode === ErrorCodeDictionary.DEVICE_NOT_ALLOWED_ERROR &&
    originError instanceof Error &&
    originError.message.includes("system")
  );
}

function openPrivacyPage(functionName: string): void {
  // Every system but Windows gets the Mac table here; the check below then stops those that are
  // neither.
  const pages = environment.IS_WINDOWS ? PRIVACY_PAGES_OF_WINDOWS : PRIVACY_PAGES_OF_MAC;
  const address = pages.get(functionName);
  if (!address || !(environment.IS_WINDOWS || environment.IS_MAC)) return;

  const link = document.createElement("a");
  link.href = address;
  link.click();
}
