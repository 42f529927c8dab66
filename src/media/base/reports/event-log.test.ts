/*
 * Checks which texts the event logger posts, with a faked clock, page address and fetch. Uploading
 * has to be started and the environment set first, or the logger discards the events.
 */
import { afterEach, expect, test, vi } from "vitest";

import { EventLogger } from "./event-log.ts";
import { loggerManager } from "./logger.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a failure is told with its code, and only of pages that others see", async () => {
  vi.useFakeTimers();
  const texts: string[] = [];
  vi.stubGlobal("fetch", async (_url: string, { body }: { body: string }) => {
    texts.push((JSON.parse(body) as { log: string }).log);
    return new Response("ok");
  });
  loggerManager.startUpload();
  const events = new EventLogger();
  events.setConfig({ sdkAppId: 1, userId: "anna", env: "vexcloud" });

  vi.stubGlobal("location", new URL("https://chat.example/"));
  events.logFailedEvent({ eventType: "rejoin", code: 5 });
  events.logSuccessEvent({ eventType: "delta-join", delta: 320 });
  await vi.advanceTimersByTimeAsync(2000);
  // The failure leaves two records, one without and one with its code. Nothing is sent before the
  // two seconds have passed.
  expect(texts).toEqual(["stat-rejoin-failed", "stat-rejoin-failed-5", "delta-join:320"]);

  vi.stubGlobal("location", new URL("http://localhost/"));
  events.logSuccessEvent({ eventType: "rejoin" });
  // A direct upload skips the check of the page, so this text goes out even from localhost.
  events.uploadEvent({ log: "always" });
  await vi.advanceTimersByTimeAsync(2000);
  expect(texts.slice(3)).toEqual(["always"]);
});
