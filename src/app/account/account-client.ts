import { isRecord, parseRecord, type JsonRecord } from "#common";

import { getPageLanguageTag, pageText } from "../languages/page-language.ts";
import { settings } from "../settings.ts";

/** It carries nothing of the request, which may hold a password or a token. */
export class AccountError extends Error {
  constructor(
    /** Meant for the user, as with errors of the messaging client. */
    readonly errorMessage: string,
    /** The service has decided against the request; asking again would change nothing. */
    readonly isRefusal: boolean,
  ) {
    super(errorMessage);
  }
}

export interface AccountRequest {
  readonly method?: "GET" | "POST";
  /** A record is sent as JSON, a form as it is. */
  readonly body?: JsonRecord | FormData;
  readonly token?: string;
}

/** Asks the account service and answers the `data` of its envelope. Fails with an `AccountError` only. */
export async function askAccountService(
  path: string,
  { method = "POST", body, token }: AccountRequest = {},
): Promise<JsonRecord> {
  // Refusals are read by the user.
  const headers = new Headers({ "Accept-Language": getPageLanguageTag() });
  // The browser alone knows the boundary that a form's header must name.
  if (body && !(body instanceof FormData)) headers.set("Content-Type", "application/json");
  if (token) headers.set("Authorization", `Bearer ${token}`);

  let response: Response;
  let text: string;
  try {
    response = await fetch(settings.accountServiceUrl + path, {
      method,
      headers,
      body: body instanceof FormData ? body : body && JSON.stringify(body),
      signal: AbortSignal.timeout(settings.accountRequestTimeoutMs),
    });
    text = await response.text();
  } catch {
    throw new AccountError(pageText("网络错误，请稍后重试"), false);
  }

  const envelope = parseRecord(text);
  if (response.ok && envelope?.ok === true && isRecord(envelope.data)) return envelope.data;

  const fallback = pageText(response.ok || envelope ? "请求失败" : "网络错误，请稍后重试");
  const message = typeof envelope?.message === "string" ? envelope.message : "";
  throw new AccountError(message || fallback, envelope !== undefined && response.status < 500);
}
