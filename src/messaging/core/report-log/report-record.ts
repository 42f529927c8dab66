import { ChatCore } from "../client-hub.ts";

/** How grave a record is, as the service counts it. */
export const ReportLevel = { Info: 4, Warning: 5, Error: 6 } as const;

/** The field of a record and its name on the wire. */
const WIRE_NAMES = {
  method: "extension",
  networkType: "network_type",
  eventType: "event_type",
  code: "error_code",
  message: "error_message",
  moreMessage: "more_message",
  duplicate: "duplicate",
  costTime: "cost_time",
  level: "level",
  uiPlatform: "ui_platform",
  timestamp: "timestamp",
} as const;

type ReportedField = keyof typeof WIRE_NAMES;
export type WireReportRecord = Record<string, unknown> & { readonly level: number };

/** Takes the records that are complete. */
interface ReportQueue {
  pushToLogQueue(record?: WireReportRecord): void;
  uploadSSOLogData(): Promise<void>;
}

export interface LogDetails {
  readonly error?: unknown;
  readonly costTime?: number;
  readonly eventType?: number;
  readonly code?: number;
  readonly message?: string;
  readonly moreMessage?: string;
  readonly uiPlatform?: number;
  readonly startTime?: number;
  readonly [field: string]: unknown;
}

export interface ReportRecordOptions extends LogDetails {
  readonly method?: string;
}

/** One line of what the client reports to the service about its work. */
export class SSOLogData {
  method: string;
  networkType = 8;
  eventType: number;
  code: number;
  message: string;
  moreMessage: string;
  duplicate = false;
  costTime: number;
  level: number = ReportLevel.Info;
  uiPlatform?: number;
  timestamp = 0;
  private hasEnded = false;

  constructor(
    private readonly queue: ReportQueue,
    options: ReportRecordOptions = {},
  ) {
    this.method = options.method ?? "";
    this.eventType = options.eventType ?? 0;
    this.code = options.code ?? 0;
    this.message = options.message ?? "";
    this.moreMessage = `${options.moreMessage ?? ""} startTime:${options.startTime ?? 0}`;
    this.costTime = options.costTime ?? 0;
    this.uiPlatform = options.uiPlatform || readScene();
    if (options.error) this.setError(options.error);
  }

  /** Takes those of the fields that are reported. */
  setLogInfo(fields: Readonly<Record<string, unknown>>): this {
    for (const [field, value] of Object.entries(fields)) {
      if (Object.hasOwn(WIRE_NAMES, field)) Object.assign(this, { [field]: value });
    }
    return this;
  }

  setMoreMessage(text: string): void {
    this.moreMessage += ` ${text}`;
  }

  /** Offline the code says nothing about the operation, so it stays 0. */
  setError(error: unknown): this {
    if (!(error instanceof Error)) {
      console.warn("SSOLogData.setError value not instanceof Error, please check!");
      return this;
    }
    if (this.hasEnded) return this;

    const { errorCode, errorMessage } = error as { errorCode?: number; errorMessage?: string };
    if (ChatCore.store.get("netWorkMonitor")?.isNetworkOnline) {
      if (errorCode) this.code = errorCode;
      if (errorMessage) this.setMoreMessage(errorMessage);
    }
    this.level = ReportLevel.Error;
    return this;
  }

  /** Hands the record over for upload. Only the first call counts. */
  end(shouldUploadNow = false): void {
    if (this.hasEnded) return;

    this.hasEnded = true;
    this.timestamp = ChatCore.timeManager.getServerTimeMs();
    this.queue.pushToLogQueue(this.toWireRecord());
    if (shouldUploadNow) void this.queue.uploadSSOLogData();
  }

  private toWireRecord(): WireReportRecord {
    const entries = Object.entries(WIRE_NAMES) as [ReportedField, string][];
    return Object.fromEntries(
      entries.map(([field, wireName]) => [wireName, this[field]]),
    ) as WireReportRecord;
  }
}

/** Whoever creates the client may say by a number in `scene` which user interface it serves. */
function readScene(): number | undefined {
  const scene = ChatCore.store.get("instance")?.scene;
  const number = typeof scene === "string" ? Number(scene) : NaN;
  return Number.isNaN(number) ? undefined : number;
}
