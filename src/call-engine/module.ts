import type { QVMRCloud } from "#media-cloud";
import type * as messaging from "#messaging";
import type { ChatInstance } from "#messaging";

import type { RtcDetect } from "./browser-support/rtc-detect.ts";
import type { CallCoreEdge } from "./call-core/edge.ts";
import type { FRAMEWORK } from "./call-core/values.ts";
import type { JSKov } from "./services/chat-bridge.ts";
import type { JSQVMR } from "./services/media-bridge.ts";
import type { JSSystemInfo } from "./services/system-info.ts";
import type { JSTimer } from "./services/timers.ts";

/** What the engine, its call core and the core's services share. A page has one. */
export interface CallEngineModule {
  readonly KOV: Pick<typeof messaging, "create" | "EVENT" | "TYPES" | "VERSION" | "QSignaling">;
  readonly KOVDefine: typeof messaging.TYPES;
  readonly QVMRCloud: Pick<typeof QVMRCloud, "getQVMRShareInstance">;
  /** The classes and numbers of the media cloud that the core may use. */
  readonly QVMRDefine: Readonly<Record<string, unknown>>;
  readonly FRAMEWORK: typeof FRAMEWORK;
  readonly currentFrameWork: FRAMEWORK;
  readonly loggerManager: ReportLog;
  readonly logger: ReportLog;
  readonly rtcDetect: Pick<RtcDetect, "getSystem">;
  /** The messaging client in use. */
  kov?: ChatInstance;
  /** Ends when the core can run. */
  ready?: Promise<unknown>;

  /** From here on the core's start fills in. */
  JSTimer?: typeof JSTimer;
  JSSystemInfo?: typeof JSSystemInfo;
  JSKov?: typeof JSKov;
  JSQVMR?: typeof JSQVMR;
  QEPCallEngineWASM?: new (isSharedInstance: boolean) => CallCoreEdge<QVMRCloud>;
}

/** Reports what the engine does. The name says what has happened. */
export type UsageLog = Readonly<
  Record<"debug" | "info" | "warn" | "error", (name: string, data?: object) => void>
>;

export interface ReportLog extends UsageLog {
  /** Where the reports go. Without an address nothing is sent. */
  updateEsConfig(config: { readonly url: string; readonly table: string }): void;
  /** Asked at every report for what all of them say. */
  updateGetReportData(provider: () => object): void;
}
