import { CallEngineErrorCode } from "#call-engine";

import { CallKitErrorCode, CallMediaType, errorTexts, LOG_PREFIX } from "../constants.ts";
import type { TextKey } from "../languages/text-lookup.ts";
import { CallStore } from "../store/call-store.ts";
import type { CallEngine } from "./call-engine.ts";

/** The user has ended the call, or the caller has: there is nothing to explain. */
const CODES_OF_ENDED_CALLS: readonly unknown[] = [
  CallEngineErrorCode.ERROR_REQUEST_REFUSED,
  CallEngineErrorCode.ERROR_INVALID_INVITE_ID,
];
/** No event of the engine tells of these. */
const CODES_OF_DEVICES: readonly unknown[] = [
  CallKitErrorCode.MICROPHONE_UNAVAILABLE,
  CallKitErrorCode.CAMERA_UNAVAILABLE,
  CallKitErrorCode.INSECURE_PAGE,
];

/** Tells the user why there is no camera or microphone, and how to allow it. Other errors are left alone. */
export function handleDevicePermissionError(
  error: unknown,
  mediaType: CallMediaType,
  engine: CallEngine | undefined,
): void {
  const text = findDeviceText(error, mediaType);
  if (text) showError(text);
  if (!isPermissionDeniedError(error)) return;

  if (!engine?.getDevicePermission().audio) {
    CallStore.getInstance().update("call", "SHOW_PERMISSION_TIP", true);
  }
  showError(mediaType === CallMediaType.AUDIO ? "no microphone access" : "no camera access");
  console.warn(`${LOG_PREFIX}call failed, error: `, error);
}

/** Tells the user why nobody is called, or why a call isn't answered. */
export function tellFailedCall(
  error: unknown,
  text: "call-error" | "accept-error",
  engine: CallEngine | undefined,
): void {
  handleDevicePermissionError(error, CallMediaType.AUDIO, engine);
  const code = codeOf(error);
  const isTold = findDeviceText(error, CallMediaType.AUDIO) || isPermissionDeniedError(error);
  if (isTold || CODES_OF_ENDED_CALLS.includes(code)) return;
  showError(errorTexts.get(code as number) ?? text);
}

/** For what keeps an allowed device from being used. */
function findDeviceText(error: unknown, mediaType: CallMediaType): TextKey | undefined {
  const code = codeOf(error);
  if (CODES_OF_DEVICES.includes(code)) return errorTexts.get(code as number);

  const isUsedElsewhere = error instanceof Error && error.message.includes("NotReadableError");
  if (!isUsedElsewhere) return undefined;
  return mediaType === CallMediaType.AUDIO ? "microphone-unavailable" : "camera-unavailable";
}

function showError(content: TextKey | undefined): void {
  CallStore.getInstance().update("call", "toastInfo", { content, type: "error" });
}

function isPermissionDeniedError(error: unknown): boolean {
  return codeOf(error) === CallEngineErrorCode.ERROR_PERMISSION_DENIED;
}

/** The engine does the same thing already. */
export function isRepeatedCallError(error: unknown): boolean {
  return codeOf(error) === CallEngineErrorCode.ERROR_REQUEST_REPEATED;
}

function codeOf(error: unknown): unknown {
  return error instanceof Object && "code" in error ? error.code : undefined;
}
