import type { RefusalText } from "./refusal-texts.ts";

/** Refuses a request to the account service with a text that users read. */
export class AccountRefusal extends Error {
  constructor(
    readonly status: number,
    readonly text: RefusalText,
  ) {
    super(text);
  }
}
