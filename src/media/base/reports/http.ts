export interface MediaHttpRequest {
  url: string;
  body?: BodyInit;
  /** In milliseconds; without one the browser decides. */
  timeout?: number;
  priority?: RequestPriority;
}

/** Posts, and answers the body: a value when it is JSON, else the text. Fails without an answer in time and on a status of failure. */
export async function mediaHttpRequest<Data = unknown>({
  url,
  body,
  timeout,
  priority,
}: MediaHttpRequest): Promise<{ data: Data }> {
  const response = await fetch(url, {
    method: "POST",
    body,
    priority,
    signal: timeout ? AbortSignal.timeout(timeout) : undefined,
  });
  if (!response.ok) throw new Error(`The request failed with status ${response.status}.`);

  return { data: parse(await response.text()) as Data };
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
