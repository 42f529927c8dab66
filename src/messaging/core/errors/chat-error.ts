import { getErrorMessage } from "./error-text-lookup.ts";

export interface ChatErrorOptions {
  readonly functionName?: string;
  readonly code?: number;
  /** Stands in for `code`, as the service's answers call it. */
  readonly errorCode?: number;
  readonly message?: string;
  readonly errorMessage?: string;
  readonly data?: unknown;
  readonly moreMessage?: string;
  readonly replacement1?: string;
  readonly replacement2?: string;
}

/** Every failure that the client reports to its callers. */
export class ChatError extends Error {
  override readonly name = "ChatError";
  readonly code?: number;
  readonly errorCode?: number;
  /** The text for people: from the table of error texts when it knows the code. */
  readonly errorMessage: string;
  readonly data: unknown;

  constructor({
    functionName = "Unknown",
    code,
    errorCode,
    message = "",
    errorMessage = "",
    data = "",
    moreMessage = "",
    replacement1,
    replacement2,
  }: ChatErrorOptions = {}) {
    const finalCode = code || errorCode;
    const storedText = finalCode
      ? getErrorMessage({ code: finalCode, replacement1, replacement2 })
      : "";
    const text = storedText || errorMessage || message;
    const codePart = finalCode ? `, "code": ${finalCode}` : "";
    super(`${functionName} failed. error: {"message": ${text}${codePart}} ${moreMessage}`);

    this.code = finalCode;
    this.errorCode = finalCode;
    this.errorMessage = text;
    this.data = data;
  }
}
