import { noAnswer } from "./account/account-client.ts";

/**
 * Loads a part of the app when it is first asked for, and only once. A failure has a text for the user, and
 * the next request tries again.
 */
export function loadOnce<Part>(load: () => Promise<Part>): () => Promise<Part> {
  let loading: Promise<Part> | undefined;

  return async () => {
    try {
      return await (loading ??= load());
    } catch (error) {
      loading = undefined;
      console.warn("A part of the app could not be loaded.", error);
      throw noAnswer();
    }
  };
}
