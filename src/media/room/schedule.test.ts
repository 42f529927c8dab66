/*
 * Runs the schedule request against a stubbed `fetch`. `serve` decides for each host what comes
 * back and notes the host in `asked`, so a test can check both the result and who was asked. The
 * schedule module keeps its answer and flag between tests, hence the reset before each one.
 */
import { beforeEach, expect, it, vi } from "vitest";

import { loggerManager } from "../base/reports/logger.ts";
import { SCHEDULE_DOMAIN } from "../base/settings.ts";
import type { ScheduleConfig } from "../protocol/index.ts";
import { sendScheduleRequest, setIsNeedToSchedule } from "./schedule.ts";

loggerManager.setLogLevel(5);
const request = {
  userId: "ben",
  sdkAppId: 1_400_000_000,
  useStringRoomId: false,
  roomId: "5",
  userSig: "secret",
  version: "5.14.1",
};
const asked: string[] = [];

beforeEach(() => {
  // The host in each URL now equals its slot. The request's `sdkAppId`, 1_400_000_000, is the
  // lowest that uses these two entries.
  Object.assign(SCHEDULE_DOMAIN, { MAIN: "main", BACKUP: "backup" });
  asked.length = 0;
  setIsNeedToSchedule(true);
});

function serve(answer: (host: string) => object | undefined): void {
  vi.stubGlobal("fetch", (url: string) => {
    const { host } = new URL(url);
    asked.push(host);
    const body = answer(host);
    // No body means a host out of reach. A body with a nonzero `code` still resolves, as the
    // refusal is inside the answer.
    return body ? Promise.resolve(Response.json(body)) : Promise.reject(new Error("unreachable"));
  });
}

function succeed(config: ScheduleConfig = {}): object {
  return { code: 0, msg: "", data: { domains: ["signal"], config } };
}

it("takes the answer of the host that can be reached", async () => {
  serve((host) => (host === "backup" ? succeed() : undefined));
  const { result, isCached } = await sendScheduleRequest(request);
  expect(result.domains).toEqual(["signal"]);
  expect(isCached).toBe(false);
});

it("uses an answer again for as long as the service and all rooms agree", async () => {
  serve(() => succeed({ scheduleCache: true }));
  await sendScheduleRequest(request);
  asked.length = 0;
  expect(await sendScheduleRequest(request)).toMatchObject({ isCached: true });
  expect(asked).toEqual([]);

  setIsNeedToSchedule(true);
  expect(await sendScheduleRequest(request)).toMatchObject({ isCached: false });
});

it("tries each host four times, and tells the main one's reason", async () => {
  serve((host) => ({ code: host === "main" ? 12 : 34, msg: `${host} is busy` }));
  // Both hosts refuse, with 12 and 34; the main host's 12 must come out, whichever gave up first.
  await expect(sendScheduleRequest(request)).rejects.toMatchObject({
    extraCode: 12,
    message: expect.stringContaining("main is busy"),
  });
  expect(asked.filter((host) => host === "main")).toHaveLength(4);
  expect(asked.filter((host) => host === "backup")).toHaveLength(4);
});
