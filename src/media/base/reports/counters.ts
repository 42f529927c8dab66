import { CoreErrorCode } from "../errors/error-codes.ts";
import { INNER_EVENT, innerEmitter } from "../internal-events.ts";
import { getUint32Version, version } from "../version.ts";
import { loggerManager } from "./logger.ts";

/** What is counted under a key follows from the key's last three digits. */
const KEY_KINDS = {
  count: { first: 0, last: 599, range: "0~599" },
  enum: { first: 700, last: 799, range: "700~799" },
  number: { first: 800, last: 899, range: "800~899" },
} as const;
type KeyKind = keyof typeof KEY_KINDS;

/** From the key of an outcome to that of the time it took. */
const TIME_KEY_DISTANCE = 100;
const DEFAULT_BUCKET_SIZE = 100;
const DEFAULT_HIGHEST_VALUE = 5000;
const TERMINAL_TYPE = 15;
const FRAMEWORK_WEBRTC = 30;

const AUDIO_CAPTURE_KEY = 501700;
const VIDEO_CAPTURE_KEY = 511700;
const ENVELOPE_SWITCH_KEY = 525701;

interface Counted {
  key: number | undefined;
  /** Whether it counts once in each report, however often it happens. */
  useUV?: boolean;
}

/** The size of all buckets, or the lower bound of each. */
type Split = number | readonly number[];

/** Holds the user signature and must be in no log. */
export type CounterReport = ReturnType<KVStatManager["getReportData"]>;

/** Counts what happens until the report at the end of a call takes the numbers along. */
export class KVStatManager {
  /** In place of the media client's own version. */
  version: string | undefined;
  readonly countMap = new Map<number, number>();
  readonly distributionMap = new Map<number, Map<number, number>>();
  private readonly log = loggerManager.createLogger({ id: "kv" });

  constructor(hasListeners = true) {
    if (hasListeners) this.listen();
  }

  addCount({ key, useUV = false }: Counted): void {
    if (this.accepts(key, "count", useUV)) this.count(key);
  }

  addEnum({ key, value, useUV = true }: Counted & { value: number }): void {
    if (this.accepts(key, "enum", useUV)) this.count(key, value);
  }

  addNumber({
    key,
    value,
    split = DEFAULT_BUCKET_SIZE,
    useUV = false,
    max = DEFAULT_HIGHEST_VALUE,
  }: Counted & { value: number; split?: Split; max?: number }): void {
    if (this.accepts(key, "number", useUV)) {
      this.count(key, findBucket(Math.min(value, max), split));
    }
  }

  addSuccessEvent({
    key,
    cost,
    timeKey,
    split,
  }: Counted & { cost?: number; timeKey?: number; split?: Split }): void {
    if (!key) return;

    this.addEnum({ key, value: 1, useUV: false });
    if (!cost) return;
    if (timeKey || isOfKind(key, "enum")) {
      this.addNumber({ key: timeKey ?? key + TIME_KEY_DISTANCE, value: cost, split });
    } else {
      this.log.debug(`time stat ignored, ${key}`);
    }
  }

  /** Counts twice: as a failure, and under the failure's code. */
  addFailedEvent({ key, error }: Counted & { error?: unknown }): void {
    if (!key) return;

    this.addEnum({ key, value: 0, useUV: false });
    this.addEnum({ key, value: Math.abs(getErrorCode(error)), useUV: false });
  }

  /** What was counted since the last report. */
  getReportData(userSig: string, reportToken: string) {
    const report = {
      msg_sdk_basic_info: {
        uint32_sdk_version: getUint32Version(this.version ?? version),
        uint32_terminal_type: TERMINAL_TYPE,
        bytes_device_name: "",
        bytes_os_version: "",
        uint32_framework: FRAMEWORK_WEBRTC,
        uint32_network_type: 0,
      },
      stats_count: [...this.countMap].map(([key, count]) => ({
        uint32_key: key,
        uint32_count: count,
      })),
      stats_distribution: [...this.distributionMap].map(([key, items]) => ({
        uint32_key: key,
        distribution_items: [...items].map(([item, count]) => ({
          uint32_item_key: item,
          uint32_item_value: count,
        })),
      })),
      str_user_sig: userSig,
      bytes_report_token: reportToken,
    };
    this.clear();
    return report;
  }

  clear(): void {
    this.countMap.clear();
    this.distributionMap.clear();
  }

  private listen(): void {
    const getCaptureKey = ({ kind }: { kind: string }) =>
      kind === "audio" ? AUDIO_CAPTURE_KEY : VIDEO_CAPTURE_KEY;
    innerEmitter.on(INNER_EVENT.LOCAL_TRACK_CAPTURE_SUCCESS, ({ track, cost }) =>
      this.addSuccessEvent({ key: getCaptureKey(track), cost }),
    );
    innerEmitter.on(INNER_EVENT.LOCAL_TRACK_CAPTURE_FAILED, ({ track, error }) =>
      this.addFailedEvent({ key: getCaptureKey(track), error }),
    );
    innerEmitter.on(INNER_EVENT.SSO_SWITCH, ({ enable }) => {
      this.log.info(`${enable ? "enable" : "disable"} sso`);
      if (enable) this.addSuccessEvent({ key: ENVELOPE_SWITCH_KEY });
      else this.addFailedEvent({ key: ENVELOPE_SWITCH_KEY });
    });
  }

  private accepts(key: number | undefined, kind: KeyKind, useUV: boolean): key is number {
    if (!key) return false;
    if (isOfKind(key, kind)) return !useUV || !this.countMap.has(key);

    const { range } = KEY_KINDS[kind];
    this.log.debug(`${key} is not ${kind} key, last 3 number should be ${range}`);
    return false;
  }

  private count(key: number, item?: number): void {
    this.countMap.set(key, (this.countMap.get(key) ?? 0) + 1);
    if (item === undefined) return;

    const items = this.distributionMap.get(key) ?? new Map<number, number>();
    this.distributionMap.set(key, items);
    items.set(item, (items.get(item) ?? 0) + 1);
  }
}

/** The number that says most about a failure. */
export function getErrorCode(error: unknown): number {
  if (typeof error === "number") return error;

  const { extraCode, code } = (error ?? {}) as { extraCode?: unknown; code?: unknown };
  const known = extraCode || code;
  return typeof known === "number" ? known : CoreErrorCode.UNKNOWN;
}

function isOfKind(key: number, kind: KeyKind): boolean {
  const { first, last } = KEY_KINDS[kind];
  const digits = key % 1000;
  return digits >= first && digits <= last;
}

function findBucket(value: number, split: Split): number {
  if (typeof split === "number") return Math.floor(value / split);
  return Math.max(
    0,
    split.findLastIndex((bound) => value > bound),
  );
}

export const kvStatManager = new KVStatManager();

/** For those who build on the media client: what they count goes out in a report of its own. */
export const externalKVStatManager = new KVStatManager(false);

/** Counts one result under several keys. */
export function countResult(keys: readonly (number | undefined)[], isGood: boolean): void {
  for (const key of keys) {
    if (isGood) kvStatManager.addSuccessEvent({ key });
    else kvStatManager.addFailedEvent({ key });
  }
}

/** Counts how something ends and how long it takes. */
export async function countOutcome<Result>(
  key: number,
  run: () => Promise<Result>,
  timeBucketMs?: number,
): Promise<Result> {
  const startTime = performance.now();
  try {
    const result = await run();
    const cost = performance.now() - startTime;
    kvStatManager.addSuccessEvent({ key, cost, split: timeBucketMs });
    return result;
  } catch (error) {
    kvStatManager.addFailedEvent({ key, error });
    throw error;
  }
}
