/*
 * Queues log lines and posts them in passes, one request per receiving user. A pass takes lines
 * out of the queue, sorts them into batches by user, sends these one after another and puts back
 * what no request has carried. Passes begin with the first join or an explicit start and then
 * repeat on an interval. Joins and leaves on the internal bus keep the list of users who receive
 * the shared lines.
 */
import { runWithRetry } from "../retry.ts";
import { INNER_EVENT, innerEmitter } from "../internal-events.ts";
import { networkTimeString } from "../network-clock.ts";
import { ssoSwitch } from "../sso-switch.ts";
import { version } from "../version.ts";
import { mediaHttpRequest } from "./http.ts";
import { isLogLevel, LOG_LEVEL } from "./log-levels.ts";
import type { LogRecord } from "./logger.ts";
import { getLoggerUrl, LOGGER_CMD_TYPE } from "./report-address.ts";
import { buildSSOPackage, REPORT_TYPE } from "./report-envelope.ts";

interface JoinedUser {
  userId: string;
  sdkAppId: number;
}

interface Batch extends JoinedUser {
  lines: LogRecord[];
}

const UPLOAD_INTERVAL_MS = 5000;
const REQUEST_TIMEOUT_MS = 5000;
const RETRIES = { retries: 3, timeout: 2000 };
const LINES_IN_PASS = 50;
const MAX_WAITING_LINES = 2000;
const ACCEPTED = "ok";

/** Sends log lines to the report service, as soon as somebody has begun to join a room. */
export class LogUpload {
  isEnabled = true;
  /** The lowest level that is sent. */
  level: number = LOG_LEVEL.INFO;
  /** Oldest first. */
  readonly queue: LogRecord[] = [];
  /**
   * Keyed by user ID, so joining again under the same ID replaces the entry instead of doubling
   * the lines.
   */
  private readonly joinedUsers = new Map<string, JoinedUser>();
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor() {
    const wantedLevel = new URLSearchParams(globalThis.location?.search).get("logLevelToUpload");
    // The text is tested before it is converted: Number(null) is 0, itself a valid level, and
    // would let every line through.
    if (wantedLevel && isLogLevel(Number(wantedLevel))) this.level = Number(wantedLevel);

    innerEmitter.on(INNER_EVENT.JOIN_START, ({ params }) => this.addJoinedUser(params));
    innerEmitter.on(INNER_EVENT.JOIN_SCHEDULE_SUCCESS, ({ schedule }) => {
      const { logLevelToUpload } = schedule.config ?? {};
      if (logLevelToUpload && isLogLevel(logLevelToUpload)) this.level = logLevelToUpload;
    });
    innerEmitter.on(INNER_EVENT.LEAVE_SUCCESS, ({ room }) => this.deleteJoinedUser(room.userId));
  }

  get isStarted(): boolean {
    return this.timer !== undefined;
  }

  addJoinedUser({ userId, sdkAppId }: JoinedUser): void {
    this.joinedUsers.set(userId, { userId, sdkAppId });
    this.start();
  }

  deleteJoinedUser(userId: string): void {
    this.joinedUsers.delete(userId);
  }

  /**
   * Later calls change nothing, so each join can call it. The first pass runs at once instead of
   * after the first interval.
   */
  start(): void {
    if (this.isStarted) return;

    this.timer = setInterval(() => void this.upload(), UPLOAD_INTERVAL_MS);
    void this.upload();
  }

  add(line: LogRecord): void {
    // While disabled, new lines are discarded, but those already queued stay.
    if (!this.isEnabled || line.level < this.level) return;

    this.queue.push(line);
    this.dropOldest();
  }

  private async upload(): Promise<void> {
    if (!this.isEnabled) return;

    // The lines leave the queue before the first await, so a pass that starts while this one is
    // still sending can't take them too.
    const lines = this.takeLines();
    try {
      for (const batch of this.sortByUser(lines)) {
        await this.send(batch);
        // Marked after each batch: if a later one fails, lines that already reached somebody
        // aren't queued again.
        for (const line of batch.lines) line.uploaded = true;
      }
    } catch {
      // A line about it would only wait with the others; the next pass tries again.
    }
    // A failure ends the loop, so the batches behind it come back as well, ahead of lines added
    // meanwhile.
    this.queue.unshift(...lines.filter(({ uploaded }) => !uploaded));
    this.dropOldest();
  }

  /** Lines that belong to nobody stay, and hold up no others. */
  private takeLines(): LogRecord[] {
    // With a shared line at the head and nobody joined, the whole pass waits, including lines
    // behind it that name their own user.
    if (this.queue[0]?.forAllJoinedClients && this.joinedUsers.size === 0) return [];

    // Filtering comes before the cut to 50, so lines without a receiver use up no places.
    const lines = this.queue
      .filter((line) => this.getReaders(line).length > 0)
      .slice(0, LINES_IN_PASS);
    const taken = new Set(lines);
    // Emptied and refilled in place, because the logger hands out this same array.
    this.queue.splice(0, Infinity, ...this.queue.filter((line) => !taken.has(line)));
    return lines;
  }

  /**
   * A shared line goes into the batch of each joined user: with two of them, one line makes two
   * batches.
   */
  private sortByUser(lines: LogRecord[]): Iterable<Batch> {
    const batches = new Map<string, Batch>();
    for (const line of lines) {
      for (const { userId, sdkAppId } of this.getReaders(line)) {
        const batch = batches.get(userId) ?? { userId, sdkAppId, lines: [] };
        batches.set(userId, batch);
        batch.lines.push(line);
      }
    }
    return batches.values();
  }

  /**
   * Shared lines go to whoever is joined at the time of the pass, not when the line was written.
   */
  private getReaders({ forAllJoinedClients, userId, sdkAppId }: LogRecord): JoinedUser[] {
    if (forAllJoinedClients) return [...this.joinedUsers.values()];
    return userId !== undefined && sdkAppId !== undefined ? [{ userId, sdkAppId }] : [];
  }

  private async send({ userId, sdkAppId, lines }: Batch): Promise<void> {
    const record = {
      timestamp: networkTimeString(),
      sdkAppId: String(sdkAppId),
      userId,
      version,
      log: lines.map(({ log }) => log).join("\n"),
    };
    const text = JSON.stringify(record);
    const body = ssoSwitch.enable ? buildSSOPackage(record, REPORT_TYPE.LOG, sdkAppId) : text;
    const answer = await post(sdkAppId, body);
    // A plain body is done once the request succeeds; only an envelope needs the answer "ok".
    if (typeof body === "string" || answer === ACCEPTED) return;

    ssoSwitch.handleUploadFailed();
    // The service can't read the envelope: the lines go out plain, and nobody waits for them.
    post(sdkAppId, text).catch(() => {});
  }

  private dropOldest(): void {
    // With 2030 lines the oldest 30 go. Below the limit the count is negative, which splice treats
    // as 0.
    this.queue.splice(0, this.queue.length - MAX_WAITING_LINES);
  }
}

/**
 * The address is built inside the retried function, so each attempt gets its own.
 */
const post = runWithRetry({
  retryFunction: async (sdkAppId: number, body: string | Uint8Array<ArrayBuffer>) => {
    const url = getLoggerUrl(sdkAppId, LOGGER_CMD_TYPE.LOG);
    const { data } = await mediaHttpRequest({
      url,
      body,
      timeout: REQUEST_TIMEOUT_MS,
      priority: "low",
    });
    return data;
  },
  settings: RETRIES,
});
