/*
 * Takes log lines, prints them to the console and turns all but debug lines into records for the
 * service. Printing and reporting are decided separately: the console has its own level, while
 * reports pass the configured levels and a throttle. Finished records gather in a queue, which is
 * uploaded when it reaches the threshold or when a timer finds the last upload too long ago. A
 * failed batch returns to the queue if the same user is still logged in. Call init to start the
 * timer and to follow the cloud settings; reset ends both.
 */
import { ChatCore } from "../client-hub.ts";
import { InnerEvent } from "../events/event-names.ts";
import {
  generateSSOLogProtocolData,
  getCommonHead,
  getRequestId,
} from "../packets/packet-builder.ts";
import { getMiniApp } from "../mini-app/mini-app.ts";
import { getSteadyTime } from "../timing/steady-clock.ts";
import { IN_BROWSER } from "../utils/platform.ts";
import { readPositiveNumber } from "../utils/positive-number.ts";
import { safeStringify } from "../utils/safe-json.ts";
import { LineThrottle, type ThrottleLimits } from "./line-throttle.ts";
import {
  type LogDetails,
  ReportLevel,
  type ReportRecordOptions,
  SSOLogData,
  type WireReportRecord,
} from "./report-record.ts";

/** What the console shows: the lines of this level and above. */
const LogLevel = { Debug: 0, Info: 1, Warn: 2, Error: 3, None: 4 } as const;
type PrintedLevel = Exclude<(typeof LogLevel)[keyof typeof LogLevel], typeof LogLevel.None>;

const CONSOLE_METHODS = ["debug", "info", "warn", "error"] as const;
/** Debug lines hold arguments, message texts among them: they never leave the device. */
const REPORT_LEVELS = [
  undefined,
  ReportLevel.Info,
  ReportLevel.Warning,
  ReportLevel.Error,
] as const;

const PREFIX = "Zorvik messaging";
const PREFIX_STYLE = "background:#0abf5b; padding:1px; border-radius:3px; color: #fff";

const TASK_ID = "report-logger";
/**
 * How often the time since the last upload is checked, not how often an upload starts.
 */
const TASK_INTERVAL_MS = 1000;
/**
 * Applied when a failed batch comes back, not when a record is added.
 */
const MAX_QUEUE_LENGTH = 200;

interface Settings {
  readonly threshold: number;
  readonly waitingMs: number;
  readonly levels: readonly number[];
  readonly suppressedApplications: readonly number[];
  readonly reportedTinyIDs: readonly string[];
  readonly throttleForAll: ThrottleLimits;
  readonly throttleForLine: ThrottleLimits;
}

/** The client's logger: prints to the console and reports to the service in batches. */
export class SSOLogModule {
  /**
   * An empty map yields the default for every setting, so the logger can work before any cloud
   * settings arrive.
   */
  private settings = readSettings(new Map());
  /** Unset until somebody chooses a level; then everything is printed. */
  private consoleLevel?: number;
  private queue: WireReportRecord[] = [];
  private lastUploadTime = getSteadyTime();
  private throttle = new LineThrottle();
  /**
   * Holds one record for each method name, replaced by the next of that name and kept until reset.
   */
  private readonly latestRecords = new Map<string, SSOLogData>();

  /** Begins to work for a client. Lines are also taken before. */
  init(): void {
    ChatCore.notificationCenter.subscribeInnerEvent(
      InnerEvent.CLOUD_CONFIG_UPDATE,
      this.handleCloudConfig,
      this,
    );
    // The callback is handed over without its object, so the context must go along for it to find
    // the queue and settings.
    ChatCore.taskScheduler.addTask({
      id: TASK_ID,
      intervalMs: TASK_INTERVAL_MS,
      callback: this.uploadWhenDue,
      context: this,
    });
    ChatCore.store.set("instance", readPageInformation());
  }

  /**
   * These four are arrow functions in fields, so they keep their logger even when passed around on
   * their own.
   */
  readonly debug = (method: string, message = "", details?: LogDetails): void =>
    this.write(LogLevel.Debug, method, message, details);
  readonly info = (method: string, message = "", details?: LogDetails): void =>
    this.write(LogLevel.Info, method, message, details);
  readonly warn = (method: string, message = "", details?: LogDetails): void =>
    this.write(LogLevel.Warn, method, message, details);
  readonly error = (method: string, message = "", details?: LogDetails): void =>
    this.write(LogLevel.Error, method, message, details);

  /** Only when somebody has asked for debug lines: printing one for each message costs more than the message. */
  isDebugOn(): boolean {
    return this.consoleLevel === LogLevel.Debug;
  }

  setLogLevel(level: number): void {
    // An unknown number, such as 5, is ignored and the former choice stays.
    if ((Object.values(LogLevel) as number[]).includes(level)) this.consoleLevel = level;
  }

  createSSOLogData(options: ReportRecordOptions = {}): SSOLogData {
    const record = new SSOLogData(this, options);
    this.latestRecords.set(record.method, record);
    return record;
  }

  /** The latest record of a method, or an empty one. */
  getSSOLogData(method: string): SSOLogData | Record<string, never> {
    return this.latestRecords.get(method) ?? {};
  }

  /** Reports what is left, and begins anew. */
  reset(): void {
    console.debug("SSO_LOG_MODULE.reset");
    const { notificationCenter, taskScheduler } = ChatCore;
    taskScheduler.removeTask(TASK_ID);
    notificationCenter.unSubscribeInnerEvent(
      InnerEvent.CLOUD_CONFIG_UPDATE,
      this.handleCloudConfig,
      this,
    );
    // This must come before the lines below: up to its first await, the upload takes the queue and
    // filters it by the current settings. Clearing the queue or the settings first would lose
    // records or apply the wrong rules.
    void this.uploadSSOLogData();
    this.queue = [];
    this.latestRecords.clear();
    this.settings = readSettings(new Map());
    this.consoleLevel = undefined;
    this.throttle = new LineThrottle();
  }

  pushToLogQueue(record?: WireReportRecord): void {
    if (!record) return;

    this.queue.push(record);
    // The queue may already be over the threshold after a failed batch has come back; then the
    // very next record starts another attempt.
    if (this.queue.length >= this.settings.threshold) void this.uploadSSOLogData();
  }

  async uploadSSOLogData(): Promise<void> {
    // The time of the last upload stays untouched here. After a long silence, a new record
    // therefore goes with the next check instead of waiting a full period.
    if (this.queue.length === 0) return;

    // The queue is exchanged before anything is awaited. Records that arrive during the sending go
    // into the new array, and a second upload cannot send this batch again.
    const batch = this.queue;
    this.queue = [];
    // Set before sending too, so that the timer doesn't start another upload every second while
    // this one is under way, and a failed one waits its full period.
    this.lastUploadTime = getSteadyTime();
    const header = getCommonHead();
    const events = this.isSuppressed()
      ? []
      : batch.filter(({ level }) => this.settings.levels.includes(level));
    // Whatever was taken from the queue is dropped here: records of a silenced application, of
    // levels not wanted, or without a user to report for.
    if (events.length === 0 || !header.user_id) return;

    try {
      const packet = generateSSOLogProtocolData({
        servcmd: "imopenstat.kov_web_report_v2",
        data: { Header: header, Event: events },
      });
      await ChatCore.channel.sendPacket(packet, { requestId: getRequestId(packet.head) });
    } catch (error) {
      // Whoever has logged in since must not report for somebody else.
      if (getCommonHead().user_id === header.user_id) this.takeBack(batch);
      // A debug line makes no record. At a higher level, each failed upload would put a new record
      // into the queue it failed to empty.
      this.debug("uploadSSOLogData", safeStringify(error));
    }
    this.lastUploadTime = getSteadyTime();
  }

  private write(
    level: PrintedLevel,
    method: string,
    message: string,
    details: LogDetails | undefined,
  ): void {
    // With the level at Warn (2), an info line (1) is not printed but goes on to the report below.
    if (level >= (this.consoleLevel ?? LogLevel.Debug)) print(level, method, message, details);

    const reportLevel = REPORT_LEVELS[level];
    // Lines that will not be reported leave before the throttle, so they don't use up its counts.
    if (!reportLevel || !this.settings.levels.includes(reportLevel)) return;

    const { throttleForAll, throttleForLine } = this.settings;
    const key = getLineKey(method, message, details);
    if (!this.throttle.accept(key, throttleForAll, throttleForLine)) return;

    // The order matters: details may replace the message, but the method given by the caller wins
    // over one in the details.
    const record = this.createSSOLogData({ message, ...details, method });
    // The line's level is only a lower bound. A warning (5) whose record already stands at 6 stays
    // at 6.
    record.level = Math.max(record.level, reportLevel);
    record.end();
  }

  private uploadWhenDue(): void {
    // By default this holds from 60 seconds after the last upload, so with a check each second a
    // waiting record goes at about that time.
    const isDue = getSteadyTime() - this.lastUploadTime >= this.settings.waitingMs;
    if (isDue) void this.uploadSSOLogData();
  }

  private isSuppressed(): boolean {
    const { suppressedApplications, reportedTinyIDs } = this.settings;
    const application = ChatCore.store.get("instance")?.sdkAppId ?? 0;
    // The list of IDs holds texts, so the ID is compared as text; the applications were turned
    // into numbers when the settings were read.
    const tinyID = String(ChatCore.store.get("login")?.tinyID);
    return suppressedApplications.includes(application) && !reportedTinyIDs.includes(tinyID);
  }

  private takeBack(batch: readonly WireReportRecord[]): void {
    // The batch goes in front and the cut below starts there as well. If 20 records return to 190
    // waiting ones, the total is 210, and the first 10 of the batch are dropped.
    this.queue.unshift(...batch);
    const surplus = this.queue.length - MAX_QUEUE_LENGTH;
    if (surplus <= 0) return;

    this.queue.splice(0, surplus);
    this.debug("uploadSSOLogData", `log queue overflow, dropped ${surplus} oldest logs`);
  }

  private handleCloudConfig(): void {
    // Reads the store and not the event's data, so the store must be updated before the event. All
    // settings are replaced together: a key no longer present falls back to its default.
    this.settings = readSettings(ChatCore.store.get("cloudConfig") ?? new Map());
  }
}

function print(
  level: PrintedLevel,
  method: string,
  message: string,
  details: LogDetails | undefined,
): void {
  const now = new Date();
  const time = `${now.getHours()}:${now.getMinutes()}:${now.getSeconds()}:${now.getMilliseconds()}`;
  const write = CONSOLE_METHODS[level];
  const text = `[${time}] <${write.toUpperCase()}> [${method}] ${message}`;
  // Mini-apps get one plain text without styles, and the details are left out.
  if (getMiniApp()) {
    console[write](`${PREFIX} ${text}`);
    return;
  }
  const params = details ? ` params: ${safeStringify(details)}` : "";
  // The text is passed as an argument for %s, so a percent sign within a message is not taken for
  // a format mark. The empty style ends the coloured prefix.
  console[write]("%c%s%c%s", PREFIX_STYLE, PREFIX, "", ` ${text}${params}`);
}

/** The same for two lines that differ only in how long something took. */
function getLineKey(method: string, message: string, details?: LogDetails): string {
  // The blank duration is added even without details, so a line with no details and one with only
  // a duration share a key.
  return method + message + safeStringify({ ...details, costTime: "" });
}

/** The service's settings are texts: whatever is no number above 0 there leaves the default. */
function readSettings(config: ReadonlyMap<string, string>): Settings {
  const readNumber = (key: string, byDefault: number) =>
    readPositiveNumber(config.get(key), byDefault);
  // Splitting an empty text gives one empty piece, which would become application 0, the number
  // assumed when none is known. Dropping empty pieces prevents that match.
  const readList = (key: string) => (config.get(key) || "").split(",").filter(Boolean);
  // "5,x" leaves only 5. If nothing usable remains, every report level is allowed.
  const levels = readList("evt_rpt_level").map(Number).filter(Number.isFinite);
  return {
    threshold: readNumber("evt_rpt_threshold", 20),
    waitingMs: readNumber("evt_rpt_waiting", 60_000),
    levels: levels.length > 0 ? levels : Object.values(ReportLevel),
    suppressedApplications: readList("evt_rpt_sdkappid_bl").map(Number),
    reportedTinyIDs: readList("evt_rpt_tinyid_wl"),
    throttleForAll: {
      windowMs: readNumber("evt_rpt_global_throttle_time", 60_000),
      maxCount: readNumber("evt_rpt_global_throttle_count", 200),
    },
    throttleForLine: {
      windowMs: readNumber("evt_rpt_single_throttle_time", 60_000),
      maxCount: readNumber("evt_rpt_single_throttle_count", 5),
    },
  };
}

/** The address goes without query and fragment: they may hold what nobody else should know. */
function readPageInformation(): { appId?: string; envVersion?: string; href?: string } {
  if (IN_BROWSER) return { href: location.origin + location.pathname };
  // Where there is neither a browser nor a mini-app, the result is an empty object.
  return getMiniApp()?.getAccount() ?? {};
}
