/*
 * Checks room IDs given as numbers or texts and throws an invalid-parameter error that names the
 * function, the key and the value.
 */
import { ErrorCode, ErrorCodeDictionary } from "../../base/errors/error-codes.ts";
import { RtcError } from "../../base/errors/public-error.ts";

/**
 * The comparison is a strict one, so 4294967294 is the largest number that passes.
 */
const FIRST_TOO_LARGE_ID = 4_294_967_295;
/**
 * One to 64 characters from the listed set, whitespace included.
 */
const ROOM_NAME = /^[A-Za-z\d\s!#$%&()+\-:;<=.>?@[\]^_{}|~,]{1,64}$/;

interface RoomName {
  roomId?: unknown;
  strRoomId?: unknown;
}

/** A number wins over a text; one of them has to be there. */
export function checkRoomName({ roomId, strRoomId }: RoomName, fnName: string): void {
  // Tested for truth, so 0 and an empty text count as not given: a room ID of 0 next to a text
  // leads to the check of the text.
  if (roomId) checkIntegerRoomId(roomId, fnName, "roomId");
  else if (strRoomId) checkStringRoomId(strRoomId, fnName, "strRoomId");
  else throw createRoomIdError("INVALID_ROOM_ID_REQUIRED", fnName, "strRoomId", strRoomId);
}

export function checkIntegerRoomId(value: unknown, fnName: string, key: string): void {
  // Works on the written form, so the text "123" passes like the number, while 0, "007", 1.5 and
  // -3 do not.
  if (/^[1-9]\d*$/.test(String(value)) && Number(value) < FIRST_TOO_LARGE_ID) return;
  throw createRoomIdError("INVALID_ROOM_ID_INTEGER", fnName, key, value);
}

export function checkStringRoomId(value: unknown, fnName: string, key: string): void {
  if (ROOM_NAME.test(String(value))) return;
  throw createRoomIdError("INVALID_ROOM_ID_STRING", fnName, key, value);
}

/**
 * The type of the failure admits only keys of the dictionary with this beginning, so a misspelt
 * one does not compile.
 */
export function createRoomIdError(
  failure: Extract<keyof typeof ErrorCodeDictionary, `INVALID_ROOM_ID_${string}`>,
  fnName: string,
  key: string,
  value?: unknown,
): RtcError {
  return new RtcError({
    code: ErrorCode.INVALID_PARAMETER,
    extraCode: ErrorCodeDictionary[failure],
    fnName,
    messageParams: { key, value },
  });
}
