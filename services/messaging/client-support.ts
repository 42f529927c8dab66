import type { WebReply, WebRequest } from "../web/web-request.ts";
import { errorTextTable } from "../requests/error-texts.ts";

const ERROR_TEXTS_PATH = /^\/im\/download\/error-message\/.+\.txt$/;
const NETWORK_CHECK_PATH = "/v3/netcheck/getconninfo";

/** The page may ask from another host name of this machine. */
const OPEN_HEADERS = { "Access-Control-Allow-Origin": "*", "Cache-Control": "no-cache" };

/** What messaging clients ask over plain HTTP: the texts of error codes, and whether the network works. */
export async function answerClientSupport({ path }: WebRequest): Promise<WebReply | undefined> {
  if (path === NETWORK_CHECK_PATH) return { headers: OPEN_HEADERS, body: "{}" };
  if (!ERROR_TEXTS_PATH.test(path)) return undefined;
  return {
    headers: { ...OPEN_HEADERS, "Content-Type": "text/plain; charset=utf-8" },
    body: errorTextTable(),
  };
}
