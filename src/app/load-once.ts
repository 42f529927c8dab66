import { AccountError } from "./account/account-client.ts";
import { pageText } from "./languages/page-language.ts";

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
      throw new LostPart();
    }
  };
}

/** This page may never get the part, and the next one has it. */
export class LostPart extends AccountError {
  constructor() {
    super(pageText("网络错误，请稍后重试"), false);
  }
}
