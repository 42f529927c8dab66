import { ERROR_CODE } from "../errors/error-codes.ts";
import { ChatError } from "../errors/chat-error.ts";
import { getCurrentUserID } from "../shared/instance-options.ts";
import { type ApiRegistration, registerApi } from "./api-registry.ts";

type AsyncOperation = (...args: never[]) => Promise<unknown>;

/** The methods that answer later: one that answers at once cannot wait for its code. */
type AsyncMethodName<Owner> = {
  [Name in keyof Owner]: Owner[Name] extends AsyncOperation ? Name : never;
}[keyof Owner] &
  string;

interface LateRegistration<Owner> extends Pick<ApiRegistration, "matcher"> {
  readonly apiNames: readonly AsyncMethodName<Owner>[];
  /** Imports the module and makes the object that has these methods. */
  readonly load: () => Promise<Owner>;
}

/**
 * Registers operations whose code is loaded when one of them is first called. All else is as with `registerApi`:
 * login and parameters are checked at the call, and the first handler that takes the arguments runs.
 */
export function registerLateApi<Owner extends object>({
  apiNames,
  load,
  matcher,
}: LateRegistration<Owner>): void {
  let loading: Promise<Owner> | undefined;
  for (const apiName of apiNames) {
    const run = async (...args: never[]): Promise<unknown> => {
      const userID = getCurrentUserID();
      loading ??= load();
      const owner = await loading.catch((error: unknown) => {
        loading = undefined;
        throw new ChatError({
          functionName: apiName,
          code: ERROR_CODE.NETWORK_ERROR,
          message: "The code of this operation could not be loaded. Try again.",
          moreMessage: String(error),
        });
      });
      // What one user has asked for must not happen in the name of the next.
      if (userID && userID !== getCurrentUserID()) {
        throw new ChatError({ functionName: apiName, code: ERROR_CODE.USER_NOT_LOGGED_IN });
      }
      return (owner[apiName] as AsyncOperation)(...args);
    };
    registerApi({ apiName, matcher, context: { [apiName]: run } });
  }
}
