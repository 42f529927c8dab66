/*
 * Turns usage reports that arrive through the experimental API into entries of the client's log.
 * Installing creates one reporter, which registers its report methods and forgets the features it
 * has told at logout. Each report runs inside a common guard, which hands it the log and catches
 * what it throws. Dialogs and room events are recorded each time, features once per ID.
 */
import type { SSOLogModule } from "../report-log/report-log.ts";
import { InnerEvent } from "../events/event-names.ts";
import { safeStringify } from "../utils/safe-json.ts";
import type { PluginCore } from "../plugin-services.ts";

const EVENT_TYPE_SCREENS = 30;
const EVENT_TYPE_FEATURES = 31;

interface RoomEngineEvent {
  readonly eventId?: number;
  readonly eventCode?: number;
  readonly eventResult?: number;
  readonly eventMessage?: string;
  readonly moreMessage?: string;
  readonly extensionMessage?: string;
}

/** Puts what people open and use in the screens into the client's reports. */
class UsageReport {
  /** Each feature is told once for each login. */
  private readonly _reportedAtomicStoreIDs = new Set<string | number>();

  constructor(private readonly core: PluginCore) {}

  start(): void {
    const { notificationCenter, helper } = this.core;
    for (const name of ["reportModalView", "reportQEPFeatureUsage", "reportRoomEngineEvent"]) {
      // The helper gets a name and this object but no function, so the names in the list must
      // match the methods below.
      helper.registerExperimentalAPI(name, this);
    }
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
  }

  reportModalView(text: unknown): void {
    this.attempt("reportModalView", (ssoLog) => {
      // Caught in `attempt`, where it becomes a debug line.
      if (typeof text !== "string") throw new Error("reportModalView data is not a string");

      ssoLog
        .createSSOLogData({
          method: "reportModalView",
          message: text,
          eventType: EVENT_TYPE_SCREENS,
        })
        .end(true);
    });
  }

  reportQEPFeatureUsage(usage: { readonly atomicStoreID?: string | number }): void {
    this.attempt("reportQEPFeatureUsage", (ssoLog) => {
      const { atomicStoreID } = usage;
      // A missing ID, 0 included, is passed over in silence. The set compares without conversion,
      // so 12 and "12" count as two features.
      if (!atomicStoreID || this._reportedAtomicStoreIDs.has(atomicStoreID)) return;

      ssoLog.info("reportQEPFeatureUsage", `atomicStoreID: ${atomicStoreID}`, {
        method: "reportQEPFeatureUsage",
        eventType: EVENT_TYPE_FEATURES,
        code: atomicStoreID as number,
      });
      // Remembered only after the log call: if that throws, the next report of this feature tries
      // again.
      this._reportedAtomicStoreIDs.add(atomicStoreID);
    });
  }

  reportRoomEngineEvent(event: RoomEngineEvent): void {
    this.attempt("reportRoomEngineEvent", (ssoLog) => {
      ssoLog.debug(
        "reportRoomEngineEvent",
        `reportRoomEngineEvent Report: ${safeStringify(event)}`,
      );
      // Several fields travel under other names: an event with `eventId` 3 and `eventCode` 40 is
      // queued with error code 3 and cost time 40.
      ssoLog
        .createSSOLogData({
          method: event.extensionMessage,
          code: event.eventId,
          message: event.eventMessage,
          costTime: event.eventCode,
          uiPlatform: event.eventResult,
          moreMessage: event.moreMessage,
          eventType: EVENT_TYPE_SCREENS,
        })
        .end(true);
    });
  }

  /** A report that fails must not disturb what it reports on. */
  private attempt(method: string, report: (ssoLog: SSOLogModule) => void): void {
    // Read from the core at each report, not kept from the start.
    const { ssoLog } = this.core;
    try {
      report(ssoLog);
    } catch (error) {
      ssoLog.debug(method, `${method} Report failed: ${safeStringify(error)}`);
    }
  }

  private reset(): void {
    this._reportedAtomicStoreIDs.clear();
  }
}

export const DataReport = {
  name: "DataReport",

  install: (core: PluginCore): void => new UsageReport(core).start(),
};
