/*
 * Sends reports through the experimental API and looks at the records that reach the log's queue.
 * Only the queueing method is replaced, so the log module itself builds the records and the
 * mapping of fields is checked as well.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ApiManager } from "../api/api-registry.ts";
import { ChatCore } from "../client-hub.ts";
import { InnerEvent } from "../events/event-names.ts";
import { createPluginCore } from "../plugin-services.ts";
import { SSOLogModule } from "../report-log/report-log.ts";
import { DataReport } from "./usage-report.ts";

const queue = vi.fn();

beforeEach(() => {
  queue.mockReset();
  const log = Object.assign(new SSOLogModule(), { pushToLogQueue: queue });
  log.setLogLevel(4);
  ChatCore.ssoLog = log;
  DataReport.install(createPluginCore());
  // Vitest runs a function returned from `beforeEach` after the test, so each installation is
  // ended before the next.
  return () => ChatCore.notificationCenter.emitInnerEvent(InnerEvent.DESTROY);
});

function report(name: string, value: unknown): void {
  void ApiManager.getInstance().getApiMap().callExperimentalAPI(name, value);
}

test("a feature is told once for each login", () => {
  report("reportQEPFeatureUsage", { atomicStoreID: 12 });
  report("reportQEPFeatureUsage", { atomicStoreID: 12 });
  expect(queue).toHaveBeenCalledTimes(1);
  expect(queue).toHaveBeenCalledWith(expect.objectContaining({ event_type: 31, error_code: 12 }));
  // Logout empties the set of known IDs, so the same 12 is queued a second time.
  ChatCore.notificationCenter.emitInnerEvent(InnerEvent.LOGOUT);
  report("reportQEPFeatureUsage", { atomicStoreID: 12 });
  expect(queue).toHaveBeenCalledTimes(2);
});

test("dialogs and room events are told as they come, and wrong reports disturb nobody", () => {
  report("reportModalView", "a dialog");
  report("reportRoomEngineEvent", { eventId: 3, eventCode: 40, extensionMessage: "enter" });
  report("reportModalView", 5);
  report("reportRoomEngineEvent", undefined);
  // The last two reports leave no record: 5 is not a string, and `undefined` has no fields to
  // read.
  expect(queue.mock.calls.map(([record]) => record)).toMatchObject([
    { extension: "reportModalView", error_message: "a dialog", event_type: 30 },
    { extension: "enter", error_code: 3, cost_time: 40, event_type: 30 },
  ]);
});
