/*
 * Turns a success or a failure into a short text, puts it in a record with time, app, user and
 * version, and posts it after a delay. The two log methods first ask whether the event is wanted
 * and then hand over to the upload method, which asks nothing and can be called directly. The
 * configuration has to be set before the first event, because app, user and environment are read
 * at each call.
 */
import { networkTimeString } from "../network-clock.ts";
import { isLocalPage } from "../platform/system.ts";
import { ssoSwitch } from "../sso-switch.ts";
import { version } from "../version.ts";
import { getErrorCode } from "./counters.ts";
import { mediaHttpRequest } from "./http.ts";
import { loggerManager } from "./logger.ts";
import { getLoggerUrl, LOGGER_CMD_TYPE } from "./report-address.ts";
import { buildSSOPackage, REPORT_TYPE } from "./report-envelope.ts";

export const ENV_NAME = {
  VEXCLOUD: "vexcloud",
  OLD_CLOUD_LADDER: "qvmr",
  WEBRTC: "webrtc",
} as const;

/** What the event logger tells of. */
export const KIBANA_EVENT = {
  GET_USER_MEDIA_RETRY: "getUserMediaRetry",
  LOAD_WORKLET: "loadWorklet",
  PLAYER_ERROR: "playerError",
  ICE_CONNECTION_STATE: "iceConnectionState",
  AUDIO_ENCODE_FAILED_DURING_CALL: "audioEncodeFailedDuringCall",
  VIDEO_ENCODE_FAILED_DURING_CALL: "videoEncodeFailedDuringCall",
  REJOIN: "rejoin",
} as const;

interface SuccessEvent {
  eventType: string;
  userId?: string;
  /** How long it took, for the types that tell of a duration. */
  delta?: number;
}

interface FailedEvent {
  eventType: string;
  userId?: string;
  code?: number;
  error?: unknown;
}

interface EventText {
  log: string;
  userId?: string;
  error?: unknown;
}

const SEND_DELAY_MS = 2000;
/**
 * These types carry their duration: a delta of 320 gives "delta-join:320", where another type
 * gives "stat-rejoin-success".
 */
const TIMED_TYPES = new Set(["delta-join", "delta-leave", "delta-publish"]);

/** Tells the report service of single events, each in a request of its own. One that is lost stays lost. */
export class EventLogger {
  private sdkAppId = "";
  private userId = "";
  private env: string = ENV_NAME.VEXCLOUD;

  setConfig({ sdkAppId, env, userId }: { sdkAppId: number; env: string; userId: string }): void {
    this.sdkAppId = String(sdkAppId);
    this.env = env;
    this.userId = userId;
  }

  logSuccessEvent({ eventType, userId, delta }: SuccessEvent): void {
    if (!this.isWanted()) return;

    const log = TIMED_TYPES.has(eventType) ? `${eventType}:${delta}` : `stat-${eventType}-success`;
    this.uploadEvent({ log, userId });
  }

  /**
   * Leaves two records: "rejoin" with code 5 gives "stat-rejoin-failed" and
   * "stat-rejoin-failed-5". A given code wins, even 0; without one it is derived from the error.
   */
  logFailedEvent({ eventType, userId, code, error }: FailedEvent): void {
    if (!this.isWanted()) return;

    const log = `stat-${eventType}-failed`;
    this.uploadEvent({ log, userId });
    this.uploadEvent({ log: `${log}-${code ?? getErrorCode(error)}`, userId, error });
  }

  /**
   * An undefined user falls back to the configured one, so the log methods pass theirs on
   * unchecked.
   */
  uploadEvent({ log, userId = this.userId, error }: EventText): void {
    const { sdkAppId } = this;
    const record = {
      timestamp: networkTimeString(),
      sdkAppId,
      userId,
      version,
      log,
      errorInfo: error ? describeError(error) : undefined,
    };
    // Built before the delay, so the timestamp and the choice of envelope belong to the moment of
    // the event.
    const body = ssoSwitch.enable
      ? buildSSOPackage(record, REPORT_TYPE.LOG, Number(sdkAppId))
      : JSON.stringify(record);
    setTimeout(() => {
      const url = getLoggerUrl(sdkAppId, LOGGER_CMD_TYPE.LOG);
      // Without the catch, a failed request would surface as an unhandled rejection in the page.
      mediaHttpRequest({ url, body, priority: "low" }).catch(() => {});
    }, SEND_DELAY_MS);
  }

  private isWanted(): boolean {
    return !isLocalPage() && loggerManager.isAbleToUpload && this.env === ENV_NAME.VEXCLOUD;
  }
}

/**
 * Anything can be thrown, so other values are turned into text. The message goes ahead of the
 * stack because some browsers leave it out there.
 */
function describeError(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.stack ? `${error.message}\n${error.stack}` : error.message;
}

export const eventLogger = new EventLogger();
