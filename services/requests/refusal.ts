import { errorText } from "./error-texts.ts";

/** Thrown by a handler to answer with an error code; nothing of the request takes effect. */
export class Refusal extends Error {
  /** Details are for developers; users read the text of the code. They hold no message text and no secret. */
  constructor(
    readonly code: number,
    details = errorText(code),
  ) {
    super(details);
  }
}
