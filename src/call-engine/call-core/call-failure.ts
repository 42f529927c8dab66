import { CallEngineErrorCode } from "../errors/error-codes.ts";

/** Why something with a call didn't work. Without a message the code says it all. */
export class CallFailure extends Error {
  constructor(
    readonly code: number,
    message = "",
  ) {
    super(message);
  }
}

/** What others throw may have no code. */
export function toFailure(error: unknown, codeWithoutOne: CallEngineErrorCode): CallFailure {
  if (error instanceof CallFailure) return error;

  const { code, message } = error as { code?: number; message?: string };
  return new CallFailure(code ?? codeWithoutOne, message);
}
