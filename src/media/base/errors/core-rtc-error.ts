import { CoreErrorCode } from "./error-codes.ts";

export interface CoreRtcErrorOptions {
  /** A `CoreErrorCode`. */
  code?: number;
  /** The sub-code of the failing module, or what a server answered. */
  extraCode?: number;
  message?: string;
  /** The platform's own name of a failed capture. */
  name?: string;
  /** What the device couldn't satisfy. */
  constraint?: string;
}

/** A failure inside the media client. Its message ends with the code, so that a log line says it all. */
export class CoreRtcError extends Error {
  readonly code: number;
  readonly extraCode: number;
  readonly originMessage: string;
  readonly constraint?: string;

  constructor({
    code = CoreErrorCode.UNKNOWN,
    extraCode = 0,
    message = "",
    name = "RtcError",
    constraint,
  }: CoreRtcErrorOptions) {
    super(composeMessage(message, code, constraint));
    this.code = code;
    this.extraCode = extraCode;
    this.originMessage = message;
    this.name = name;
    if (constraint) this.constraint = constraint;
  }

  getCode(): number {
    return this.code;
  }

  getExtraCode(): number {
    return this.extraCode;
  }

  /** A text built around this error shows the bare cause. */
  override toString(): string {
    return this.originMessage;
  }
}

function composeMessage(message: string, code: number, constraint: string | undefined): string {
  const tag = `<${CoreErrorCode[code] ?? "UNKNOWN"} 0x${code.toString(16)}>`;
  const cause = constraint ? `${message} constraint: ${constraint}` : message;
  return message.includes(tag) ? cause : `${cause} ${tag}`;
}
