/** Refuses a request to the account service with a text that users read. */
export class AccountRefusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}
