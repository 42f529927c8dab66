/*
 * Turns the service's answer to a publish request into a quiet return or a thrown CoreRtcError.
 * Missing H.264 support gets its own code through an exported builder, so other callers can raise
 * the same error.
 */
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import { AnswerCode } from "../../protocol/index.ts";

/** Fails when the service refused what was to be published. */
export function checkPublishResultCode({ code, message }: { code: number; message?: string }) {
  if (code === AnswerCode.OK) return;
  if (code === AnswerCode.NOT_SUPPORTED_H264) throw createH264Error();

  // All other refusals share UNKNOWN, so extraCode is what tells them apart.
  throw new CoreRtcError({
    code: CoreErrorCode.UNKNOWN,
    extraCode: code,
    message: composeErrorMessage({
      key: "SIGNAL_RESPONSE_FAILED",
      data: { signalResponse: "publish-result", code, message },
    }),
  });
}

export function createH264Error(): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.NOT_SUPPORTED_H264,
    message: composeErrorMessage({ key: "NOT_SUPPORTED_H264ENCODE" }),
  });
}
