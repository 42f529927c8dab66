/*
 * Sends a request through the mini app when there is one, else with `fetch`; a script host that
 * can't send gets `undefined`. What fails around `fetch` is thrown as one of two errors, timeout
 * or network.
 */
import { ERROR_CODE } from "../errors/error-codes.ts";
import { getMiniApp } from "../mini-app/mini-app.ts";
import { IN_NODE } from "./platform.ts";

const DEFAULT_TIMEOUT_MS = 15_000;
const CONTENT_TYPE = "application/x-www-form-urlencoded";
const NOT_MODIFIED = 304;

interface HttpRequest {
  readonly method?: string;
  readonly url: string;
  readonly data?: unknown;
  readonly timeout?: number;
}

/** Resolves with the answer's value when it is JSON, else with its text. */
export async function httpRequest(request: HttpRequest): Promise<unknown> {
  const { method = "GET", url, data, timeout = DEFAULT_TIMEOUT_MS } = request;
  const header = { "content-type": CONTENT_TYPE };
  const miniApp = getMiniApp();
  if (miniApp) return miniApp.request({ method, url, data, timeout, header });
  if (IN_NODE) return undefined;

  try {
    const response = await fetch(url, {
      method,
      body: (data as BodyInit | undefined) || undefined,
      headers: header,
      signal: AbortSignal.timeout(timeout),
    });
    // Lands in the `catch` below, which makes a network error of it again.
    if (response.status !== 200 && response.status !== NOT_MODIFIED) throw networkError();

    return parseAnswer(await response.text());
  } catch (error) {
    // The signal also runs while the body is read, so a slow body counts as a timeout too.
    const isLate = error instanceof DOMException && error.name === "TimeoutError";
    throw isLate ? requestError("Request timeout", ERROR_CODE.NETWORK_TIMEOUT) : networkError();
  }
}

function parseAnswer(text: string): unknown {
  // Without this an empty body would fail to parse and come back as "".
  if (!text) return null;

  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export function networkError(): Error {
  return requestError("Network error", ERROR_CODE.NETWORK_ERROR);
}

/**
 * The code is inside the message, so a caller has to parse that as JSON to read it.
 */
function requestError(message: string, code: number): Error {
  return new Error(JSON.stringify({ message, code }));
}
