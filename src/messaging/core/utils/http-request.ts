import { ERROR_CODE } from "../errors/error-codes.ts";
import { IN_MINI_APP, IN_NODE, MINI_APP_NAMESPACE } from "./platform.ts";

const DEFAULT_TIMEOUT_MS = 15_000;
const CONTENT_TYPE = "application/x-www-form-urlencoded";
const NOT_MODIFIED = 304;

export interface HttpRequest {
  readonly method?: string;
  readonly url: string;
  readonly data?: unknown;
  readonly timeout?: number;
}

/** Resolves with the answer's value when it is JSON, else with its text. */
export async function httpRequest(request: HttpRequest): Promise<unknown> {
  if (IN_MINI_APP) return requestThroughHost(request);
  if (IN_NODE) return undefined;

  const { method = "GET", url, data, timeout = DEFAULT_TIMEOUT_MS } = request;
  try {
    const response = await fetch(url, {
      method,
      body: (data as BodyInit | undefined) || undefined,
      headers: { "Content-type": CONTENT_TYPE },
      signal: AbortSignal.timeout(timeout),
    });
    if (response.status !== 200 && response.status !== NOT_MODIFIED) throw networkError();

    return parseAnswer(await response.text());
  } catch (error) {
    const isLate = error instanceof DOMException && error.name === "TimeoutError";
    throw isLate ? requestError("Request timeout", ERROR_CODE.NETWORK_TIMEOUT) : networkError();
  }
}

function requestThroughHost({
  method = "GET",
  url,
  data,
  timeout = DEFAULT_TIMEOUT_MS,
}: HttpRequest): Promise<unknown> {
  return new Promise((resolve, reject) => {
    MINI_APP_NAMESPACE.request({
      url,
      data,
      method,
      timeout,
      header: { "content-type": CONTENT_TYPE },
      success: (answer) => resolve(answer.data),
      fail: () => reject(networkError()),
    });
  });
}

function parseAnswer(text: string): unknown {
  if (!text) return null;

  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

function networkError(): Error {
  return requestError("Network error", ERROR_CODE.NETWORK_ERROR);
}

function requestError(message: string, code: number): Error {
  return new Error(JSON.stringify({ message, code }));
}
