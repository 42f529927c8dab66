/*
 * Gives engine failures one shape: a number to test for and a text to read. A given message is
 * used as it is, otherwise the text is built from the code and the parameters.
 */
import { CallEngineErrorCode } from "./error-codes.ts";
import { buildErrorMessage, type MessageParams } from "./error-texts.ts";

export interface CallEngineErrorOptions {
  readonly name?: string;
  readonly code?: number;
  readonly message?: string;
  readonly messageParams?: MessageParams;
  readonly fnName?: string;
}

/** What the call engine's operations fail with. */
export class QEPCallEngineError extends Error {
  override readonly name: string;
  readonly code: number;
  readonly functionName: string;

  constructor({ name, code, message, messageParams, fnName = "" }: CallEngineErrorOptions) {
    // Only a missing code becomes UNKNOWN; with `??` a code of 0 would stay.
    const knownCode = code ?? CallEngineErrorCode.UNKNOWN;
    // The spread comes last, so an fnName within messageParams wins in the text, while
    // functionName below keeps the outer one.
    const params = { fnName, ...messageParams };
    // An empty message counts as none and is replaced by the built text.
    super(message || buildErrorMessage({ code: knownCode, params }));
    this.name = name || "QEPCallEngineError";
    this.code = knownCode;
    this.functionName = fnName;
  }

  getCode(): number {
    return this.code;
  }
}
