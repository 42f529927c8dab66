import { SCHEDULE_PATH, type ScheduleAnswer } from "#media/protocol";
import type { WebReply, WebRequest } from "../web/web-request.ts";

const REPORT_PATH = /^\/v5\/[^/]+\/C2S$/;

const JSON_HEADERS = { "Content-Type": "application/json", "Cache-Control": "no-store" };

const MAX_BODY_BYTES = 1024 * 1024;

/** Attempts until a client that has a connection for each stream gives a lost one up. */
const RETRY_COUNT = 30;

/** Whoever gave up sooner and asked again would be as late, and never get in while the service or the line is slow. */
const ENTRANCE_TIMEOUT_SECONDS = 10;

/** Answers what the media client asks outside of its socket. */
export function answerMediaRequest(request: WebRequest): Promise<WebReply> | undefined {
  if (request.method !== "POST") return undefined;
  if (request.path === SCHEDULE_PATH) return answerSchedule(request);
  if (REPORT_PATH.test(request.path)) return takeReport(request);
  return undefined;
}

/** Never refuses: only the answer to a join brings its reason to the user. */
async function answerSchedule(request: WebRequest): Promise<WebReply> {
  await readAway(request);
  const answer: ScheduleAnswer = {
    code: 0,
    msg: "",
    data: {
      // One entry means one socket, and no race between two.
      domains: [request.headers.host ?? ""],
      iceServers: [],
      iceTransportPolicy: "all",
      qvmrAutoConf: {},
      config: {
        scheduleCache: false,
        switchRoom: true,
        retryCount: RETRY_COUNT,
        enterRoomTimeout: ENTRANCE_TIMEOUT_SECONDS,
      },
    },
  };
  return { headers: JSON_HEADERS, body: JSON.stringify(answer) };
}

/** Reports hold signatures, so none is kept. A refused one would come again and again. */
async function takeReport(request: WebRequest): Promise<WebReply> {
  await readAway(request);
  return { headers: { "Content-Type": "text/plain" }, body: "ok" };
}

/** A client that is still writing would miss the answer. */
async function readAway({ body }: WebRequest): Promise<void> {
  let length = 0;
  for await (const part of body as AsyncIterable<Buffer>) {
    length += part.length;
    if (length > MAX_BODY_BYTES) return;
  }
}
