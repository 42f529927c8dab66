import type { ParameterRule } from "../client/calls/argument-check.ts";
import { ErrorCode, ErrorCodeDictionary } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";

/** What a plug-in that works on captured sound is started with. Without such sound it can't begin. */
export function createSoundStartRule(hasSound: () => boolean): ParameterRule {
  return {
    name: "options",
    required: true,
    type: "object",
    validate: (_options, _key, fnName) => {
      if (hasSound()) return;

      const extraCode = ErrorCodeDictionary.INVALID_OPERATION_NEED_AUDIO;
      throw new RtcError({ code: ErrorCode.INVALID_OPERATION, extraCode, fnName });
    },
  };
}
