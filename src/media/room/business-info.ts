/*
 * Merges the app's own JSON text with three separate options into one text. The text is parsed
 * first, then each option that is set gets checked and written over its field, so an option wins
 * over the text. The first invalid option throws, and nothing is returned.
 */
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import type { ErrorMessageKey } from "../base/errors/error-texts.ts";
import type { RoomOptions } from "./room-base.ts";

const RECORD_ID = /^[\w-]{1,64}$/;
const MAX_PUSH_ARGUMENT_BYTES = 256;

interface BusinessInfo {
  Str_uc_params?: Record<string, unknown>;
  userdefine_record_id?: string;
  userdefine_push_args?: string;
}

/** What the app tells the service about recording and relaying, as one text; none when there is nothing to tell. */
export function writeBusinessInfo(options: RoomOptions): string | undefined {
  const { businessInfo, pureAudioPushMode, userDefineRecordId, userDefinePushArgs } = options;
  const info = (businessInfo ? JSON.parse(businessInfo) : {}) as BusinessInfo;

  if (pureAudioPushMode !== undefined) {
    const mode = Number(pureAudioPushMode);
    ensure(mode === 1 || mode === 2, "INVALID_PURE_AUDIO");
    // Keeps the other entries that the app's text has under this key.
    info.Str_uc_params = { ...info.Str_uc_params, pure_audio_push_mod: mode };
  }
  if (userDefineRecordId !== undefined) {
    ensure(RECORD_ID.test(userDefineRecordId), "INVALID_USER_DEFINE_RECORDID");
    info.userdefine_record_id = userDefineRecordId;
  }
  if (userDefinePushArgs !== undefined) {
    // Counts UTF-8 bytes, not characters: 100 characters of three bytes each make 300 and are
    // refused.
    const { length } = new TextEncoder().encode(userDefinePushArgs);
    ensure(length > 0 && length <= MAX_PUSH_ARGUMENT_BYTES, "INVALID_USER_DEFINE_PUSH_ARGS");
    info.userdefine_push_args = userDefinePushArgs;
  }
  // With no field to send, the input goes back as it came: undefined stays undefined.
  return Object.keys(info).length > 0 ? JSON.stringify(info) : businessInfo;
}

function ensure(isValid: boolean, key: ErrorMessageKey): void {
  if (isValid) return;

  throw new CoreRtcError({
    code: CoreErrorCode.INVALID_PARAMETER,
    message: composeErrorMessage({ key }),
  });
}
