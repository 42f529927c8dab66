import { CallEngineErrorCode } from "#call-engine";

import { CallKitErrorCode, CallMediaType, errorTexts, LOG_PREFIX } from "../constants.ts";
import { CallStore } from "../store/call-store.ts";
import type { CallEngine } from "./call-engine.ts";

/** Tells the user that the browser gives no camera or microphone, and how to allow it. Other errors are left alone. */
export function handleDevicePermissionError(
  error: unknown,
  mediaType: CallMediaType,
  engine: CallEngine | undefined,
): void {
  const store = CallStore.getInstance();
  // No event of the engine tells of it.
  if (codeOf(error) === CallKitErrorCode.MICROPHONE_UNAVAILABLE) {
    const content = errorTexts.get(CallKitErrorCode.MICROPHONE_UNAVAILABLE);
    store.update("call", "toastInfo", { content, type: "error" });
  }
  if (!isPermissionDeniedError(error)) return;

  if (!engine?.getDevicePermission().audio) store.update("call", "SHOW_PERMISSION_TIP", true);
  const isAudio = mediaType === CallMediaType.AUDIO;
  const content = isAudio ? "no microphone access" : "no camera access";
  store.update("call", "toastInfo", { content, type: "error" });
  console.warn(`${LOG_PREFIX}call failed, error: `, error);
}

/** The user has ended the call, or the caller has: there is nothing to explain. */
const CODES_OF_ENDED_CALLS: readonly unknown[] = [
  CallEngineErrorCode.ERROR_REQUEST_REFUSED,
  CallEngineErrorCode.ERROR_INVALID_INVITE_ID,
];
/** These have texts of their own. */
const CODES_OF_DEVICES: readonly unknown[] = [
  CallEngineErrorCode.ERROR_PERMISSION_DENIED,
  CallKitErrorCode.MICROPHONE_UNAVAILABLE,
];

/** Tells the user why a call hasn't begun. */
export function tellFailedCall(
  error: unknown,
  text: "call-error" | "accept-error",
  engine: CallEngine | undefined,
): void {
  handleDevicePermissionError(error, CallMediaType.AUDIO, engine);
  const code = codeOf(error);
  if (CODES_OF_ENDED_CALLS.includes(code) || CODES_OF_DEVICES.includes(code)) return;
  CallStore.getInstance().update("call", "toastInfo", { content: text, type: "error" });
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
