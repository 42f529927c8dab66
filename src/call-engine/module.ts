import type { QVMRCloudEvents } from "#media-cloud";
import type * as messaging from "#messaging";
import type { ChatInstance } from "#messaging";
import type EventEmitter from "eventemitter3";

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
  readonly QVMRCloud: MediaCloudClass;
  /** The classes and numbers of the media cloud that the core may use. */
  readonly QVMRDefine: Readonly<Record<string, unknown>>;
  readonly FRAMEWORK: typeof FRAMEWORK;
  readonly currentFrameWork: FRAMEWORK;
  readonly loggerManager: UsageLog;
  readonly logger: UsageLog;
  readonly rtcDetect: { getSystem(): SystemRecord };
  /** The messaging client in use. */
  kov?: ChatInstance;
  /** Ends when the core can run. */
  ready?: Promise<unknown>;

  /** From here on the core's start fills in. */
  JSTimer?: typeof JSTimer;
  JSSystemInfo?: typeof JSSystemInfo;
  JSKov?: typeof JSKov;
  JSQVMR?: typeof JSQVMR;
  QEPCallEngineWASM?: new (isSharedInstance: boolean) => CallCoreEdge<MediaCloud>;
}

/** Reports what the engine does. The name says what has happened. */
export type UsageLog = Readonly<
  Record<"debug" | "info" | "warn" | "error", (name: string, data?: object) => void>
>;

/** What the engine's services need of a `QVMRCloud`. All its other methods are called by their names. */
export interface MediaCloud extends Pick<EventEmitter<QVMRCloudEvents>, "on" | "off"> {
  createSubCloud(): MediaCloud | undefined;
  callExperimentalAPI(text: string): Promise<unknown>;
  getSDKVersion(): string;
  destroy(): void;
}

export interface MediaCloudClass {
  getQVMRShareInstance(): MediaCloud;
}

interface SystemRecord {
  readonly OS: string;
  readonly browser: { readonly name: string; readonly version: string };
}
