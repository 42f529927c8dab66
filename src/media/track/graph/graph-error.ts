import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";

/** What went wrong with the drawing of pictures; the extra code of a `VIDEO_MANAGER_ERROR`. */
export const GraphFailure = {
  NO_DRAWING_CONTEXT: 2,
  NODE_NOT_CREATED: 3,
  CONTEXT_LOST: 4,
  FRAME_NOT_DRAWN: 5,
  EFFECT_NOT_CREATED: 6,
  TRACK_MUTED: 7,
  TRACK_ENDED: 8,
} as const;

export function createGraphError(
  extraCode: (typeof GraphFailure)[keyof typeof GraphFailure],
  message: string,
): CoreRtcError {
  return new CoreRtcError({ code: CoreErrorCode.VIDEO_MANAGER_ERROR, extraCode, message });
}
