/*
 * Sends a change of role to the service and turns its answer into success or an error.
 * `askForRole` only asks: it leaves the room's own `role` untouched, so that is up to the caller
 * once the promise resolves.
 */
import { UserRole, UserRoleNumber } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import { AnswerCode, SignalCommand, type ChangeRoleRequest } from "../protocol/index.ts";
import { roleRequestRule } from "./connection-rules.ts";
import type { Room } from "./room.ts";
import { SignalResponseEvent } from "./signal/commands.ts";

/**
 * Every role other than audience becomes anchor.
 */
export function toRoleNumber(role: UserRole): UserRoleNumber {
  return role === UserRole.AUDIENCE ? UserRoleNumber.AUDIENCE : UserRoleNumber.ANCHOR;
}

/** Asks the service to let the user speak, or only listen. */
export async function askForRole(room: Room, role: UserRole): Promise<void> {
  const log = room.getLogger();
  const { privateMapKey, latencyLevel } = room;
  const request: ChangeRoleRequest = { role: toRoleNumber(role), privateMapKey, latencyLevel };
  log.info("switchRole signal data:", request);
  try {
    const { data: frame } = await room.requireSignalChannel().sendWaitForResponseWithRetry({
      command: SignalCommand.CHANGE_ROLE,
      data: request,
      responseCommand: SignalResponseEvent.SWITCH_ROLE_RES,
      ...roleRequestRule,
    });
    // Thrown inside the `try` on purpose of one path: the `catch` logs it like other failures and
    // passes it on unchanged, since its code is not that of a time-out.
    if (frame.code !== AnswerCode.OK) throw createRefusal(frame.code, frame.message);
  } catch (error) {
    // A time-out gets the same code as a refusal, `SWITCH_ROLE_FAILED`, but its own text. Other
    // errors, such as an aborted call, keep their code.
    const failure = isTimeout(error) ? createTimeoutError() : error;
    log.error(failure);
    throw failure;
  }
}

function isTimeout(error: unknown): boolean {
  return error instanceof CoreRtcError && error.code === CoreErrorCode.API_CALL_TIMEOUT;
}

function createRefusal(code: number, message = ""): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.SWITCH_ROLE_FAILED,
    message: composeErrorMessage({ key: "SWITCH_ROLE_FAILED", data: { code, message } }),
  });
}

function createTimeoutError(): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.SWITCH_ROLE_FAILED,
    message: composeErrorMessage({ key: "SWITCH_ROLE_TIMEOUT" }),
  });
}
