/*
 * Runs the upload queue against a fake clock and a fake fetch that records each request. The cases
 * cover who receives a line, what is skipped or dropped, how lines return after a failure, and the
 * plain repeat after a refused envelope. Timers must be faked before an upload starts, since its
 * passes hang on an interval.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { setLoggerProxy, setReportKey } from "../settings.ts";
import { ssoSwitch } from "../sso-switch.ts";
import { LogUpload } from "./log-upload.ts";
import type { LogRecord } from "./logger.ts";

/**
 * The default threshold of the upload, so lines made with it are just high enough to be queued.
 */
const INFO = 2;

let requests: { url: URL; body: string | Uint8Array }[];
let answer: () => Response;

beforeEach(() => {
  vi.useFakeTimers();
  setLoggerProxy("https://reports.example");
  requests = [];
  // Looked up anew for each request, so a test can change the answer while an upload is running.
  answer = () => new Response("ok");
  vi.stubGlobal("fetch", async (url: string, { body }: { body: string }) => {
    requests.push({ url: new URL(url), body });
    return answer();
  });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  ssoSwitch.enable = false;
});

const lineFor = (log: string, owner: Partial<LogRecord> = {}): LogRecord => ({
  log,
  level: INFO,
  forAllJoinedClients: true,
  ...owner,
});

/**
 * A line with its own user and app, which needs no joined user to be sent.
 */
const ownLine = (log: string, userId: string) =>
  lineFor(log, { userId, sdkAppId: 1, forAllJoinedClients: false });

/**
 * Reads plain bodies only; an envelope is bytes and can't be parsed here.
 */
const getSentLines = () =>
  requests.map(({ url, body }) => {
    const { userId, log } = JSON.parse(body as string) as { userId: string; log: string };
    return [url.searchParams.get("sdkappid"), userId, log];
  });

test("lines wait for the first join and go to everybody they concern", async () => {
  const upload = new LogUpload();
  upload.add(lineFor("start"));
  upload.start();
  // Level 1 is below the threshold, so this line never enters the queue.
  upload.add(lineFor("detail", { level: 1 }));
  await vi.advanceTimersByTimeAsync(5000);
  expect(requests).toEqual([]);

  upload.add(ownLine("left before", "carl"));
  upload.addJoinedUser({ userId: "anna", sdkAppId: 1 });
  upload.addJoinedUser({ userId: "ben", sdkAppId: 2 });
  await vi.advanceTimersByTimeAsync(5000);
  // The shared line goes once to each joined user. Carl never joined, but his line names its own
  // receiver.
  expect(getSentLines()).toEqual([
    ["1", "anna", "start"],
    ["2", "ben", "start"],
    ["1", "carl", "left before"],
  ]);
  expect(requests[0]?.url.href).toMatch(
    /^https:\/\/reports\.example\/v5\/RURovozavUvavevEva\/C2S\?random=\d+&sdkappid=1&cmdtype=jssdk_log$/,
  );
  expect(upload.queue).toEqual([]);
});

test("lines of nobody hold up no others, and the queue has an end", async () => {
  const upload = new LogUpload();
  // More than the 50 lines of one pass: if they took up places, the line behind them would have to
  // wait.
  for (let count = 0; count < 60; count++) {
    upload.add(lineFor("nobody's", { forAllJoinedClients: false }));
  }
  upload.add(ownLine("hers", "anna"));
  upload.start();
  await vi.advanceTimersByTimeAsync(0);
  expect(getSentLines()).toEqual([["1", "anna", "hers"]]);

  for (let count = 0; count < 3000; count++) upload.add(lineFor(`line ${count}`));
  // The 60 lines from before are among the oldest and are dropped with the first thousand of the
  // new ones.
  expect(upload.queue).toHaveLength(2000);
  expect(upload.queue.at(-1)?.log).toBe("line 2999");
});

test("lines that couldn't be sent return to the head of the queue", async () => {
  const upload = new LogUpload();
  answer = () => new Response("", { status: 503 });
  upload.add(ownLine("first", "anna"));
  upload.start();
  await vi.advanceTimersByTimeAsync(4000);
  upload.add(ownLine("second", "anna"));
  await vi.advanceTimersByTimeAsync(2000);
  expect(requests.length).toBeGreaterThanOrEqual(4);
  // The failed line was never marked as uploaded, so it went back into the queue.
  expect(upload.queue.map(({ log }) => log)).toContain("first");

  answer = () => new Response("ok");
  requests = [];
  await vi.advanceTimersByTimeAsync(10_000);
  // Both lines may share a request or travel apart, so the texts are split and their order is left
  // open.
  expect(getSentLines().flatMap(([, , log]) => log!.split("\n"))).toEqual(
    expect.arrayContaining(["first", "second"]),
  );
  expect(upload.queue).toEqual([]);
});

test("a refused envelope is followed by the plain lines", async () => {
  setReportKey(new Uint8Array(16));
  ssoSwitch.enable = true;
  const failures = ssoSwitch.ssoFailCount;
  // The status is fine, but an envelope counts as accepted only when the answer is "ok".
  answer = () => new Response("what?");
  const upload = new LogUpload();
  upload.add(ownLine("hello", "anna"));
  upload.start();
  await vi.advanceTimersByTimeAsync(0);
  // The envelope goes out as bytes, then the same lines follow as JSON text.
  expect(requests.map(({ body }) => typeof body)).toEqual(["object", "string"]);
  expect(ssoSwitch.ssoFailCount).toBe(failures + 1);
});
