/*
 * Drives the logger with fake timers and a fake channel, and reads the reported records from the
 * packets given to that channel. Each test starts with a new logger, a cleared store and a
 * logged-in user, because an upload needs a user in its header. The cases cover batching, the
 * return of failed batches, throttling and the service's settings.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import type { ChatChannel } from "../connection/channel.ts";
import { ChatError } from "../errors/chat-error.ts";
import { InnerEvent } from "../events/event-names.ts";
import { SSOLogModule } from "./report-log.ts";

interface Upload {
  readonly body: { readonly Event: readonly Record<string, unknown>[] };
}

const sendPacket = vi.fn<(packet: Upload) => Promise<unknown>>();
let log: SSOLogModule;

beforeEach(() => {
  vi.useFakeTimers();
  sendPacket.mockReset().mockResolvedValue({});
  ChatCore.channel = { sendPacket } as unknown as ChatChannel;
  ChatCore.store.clear();
  ChatCore.store.set("login", { userId: "ann", tinyID: "7" });
  ChatCore.store.set("instance", { sdkAppId: 1400000001 });
  log = new SSOLogModule();
  log.init();
  // Level 4 silences the console only; reports are made as before.
  log.setLogLevel(4);
  // Vitest runs a function returned from beforeEach as the clean-up after the test.
  return () => {
    ChatCore.taskScheduler.clearAllTasks();
    vi.useRealTimers();
  };
});

test("the twentieth record starts an upload, a single one goes after a minute", async () => {
  for (let line = 0; line < 19; line++) log.info("send", `line ${line}`);
  log.debug("send", "a private text");
  expect(sendPacket).not.toHaveBeenCalled();
  log.info("send", "line 19");
  // No waiting is needed: an upload runs up to the sending of its packet within the call that
  // started it.
  expect(sendPacket.mock.calls[0][0].body.Event).toHaveLength(20);

  log.warn("send", "slow");
  // The wait counts from the upload above. At 59 seconds the single record is not yet due; by 61
  // seconds a check after the full minute has run.
  await vi.advanceTimersByTimeAsync(59_000);
  expect(sendPacket).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(2_000);
  const [event] = sendPacket.mock.calls[1][0].body.Event;
  expect(event).toMatchObject({ extension: "send", error_message: "slow", level: 5 });
});

test("a failed batch is kept, up to two hundred records", async () => {
  sendPacket.mockRejectedValue(new Error("offline"));
  const addRecords = (count: number) => {
    // Records made directly bypass the throttle, which by default would stop everything after 200
    // lines in a minute.
    for (let index = 0; index < count; index++) log.createSSOLogData({ code: index }).end();
  };
  // Twelve batches of 20 go out and fail while 10 records still wait. Together they would be 250,
  // and the limit leaves 200.
  addRecords(250);
  await vi.advanceTimersByTimeAsync(1);
  sendPacket.mockReset().mockResolvedValue({});
  await log.uploadSSOLogData();
  const events = sendPacket.mock.calls[0][0].body.Event;
  expect(events).toHaveLength(200);
});

test("an error offline keeps its code to itself; repeated lines are left out", async () => {
  const error = new ChatError({ code: 2801, message: "NETWORK_TIMEOUT" });
  log.error("send", "fail", { error });
  ChatCore.store.set("netWorkMonitor", { isNetworkOnline: true });
  // The ten lines differ only in their duration, so they count as one repeated line and five pass.
  // With the first "fail" that makes six.
  for (let time = 0; time < 10; time++) log.error("send", "fail again", { error, costTime: time });
  await log.uploadSSOLogData();
  const events = sendPacket.mock.calls[0][0].body.Event;
  expect(events.slice(0, 2)).toMatchObject([
    { error_code: 0, level: 6 },
    { error_code: 2801, level: 6 },
  ]);
  expect(events).toHaveLength(6);
});

test("the service may silence an application, and broken settings change nothing", async () => {
  const configure = (config: Record<string, string>) => {
    ChatCore.store.set("cloudConfig", new Map(Object.entries(config)));
    ChatCore.notificationCenter.emitInnerEvent(InnerEvent.CLOUD_CONFIG_UPDATE, config);
  };
  // The threshold "soon" is no number and leaves the default. The listed application's record is
  // taken from the queue but not sent.
  configure({ evt_rpt_sdkappid_bl: "1400000001", evt_rpt_threshold: "soon" });
  log.info("send");
  await log.uploadSSOLogData();
  expect(sendPacket).not.toHaveBeenCalled();

  // The application is still listed, but the user's ID "7" on the second list lifts the silence.
  configure({ evt_rpt_sdkappid_bl: "1400000001", evt_rpt_tinyid_wl: "7" });
  log.info("send");
  await log.uploadSSOLogData();
  expect(sendPacket).toHaveBeenCalledTimes(1);
});
