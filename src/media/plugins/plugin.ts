import type { ScopedLogger } from "../base/reports/logger.ts";
import type { QVMR } from "../client/media-client.ts";
import type { Room } from "../room/room.ts";
import type { FileDownloader } from "./file-downloader.ts";

/** What every plug-in is built with. */
export interface PluginCore {
  /** The client that it belongs to. */
  qvmr: QVMR;
  room: Room;
  log: ScopedLogger;
  /** Where the files lie that plug-ins load at run time: the page's own, unless `use` names another place. */
  assetsPath: string;
  fileDownloader: FileDownloader;
  initVisionTaskRegistry(assetsPath: string, name?: string): Promise<void>;
  /** For a plug-in that ended by itself: it can then be started again. */
  clearStarted(plugin: Plugin, group?: string): void;
  /** Fails where the microphone gives no sound to the page's audio context. */
  validateSourceNode(): void;
  [service: string]: unknown;
}

export interface PluginClass {
  readonly Name: string;
  readonly autoStart?: boolean;
  isSupported?(): boolean;
  new (core: PluginCore): Plugin;
}

export interface Plugin {
  readonly disableRandomCall?: boolean;
  getName(): string;
  getAlias(): string;
  /** With the alias it names one running use of the plug-in. */
  getGroup(options: unknown): string;
  getValidateRule(phase: "start" | "update" | "stop"): object;
  start(options?: unknown): unknown;
  update(options?: unknown): unknown;
  stop(options?: unknown): unknown;
  afterStart?(options?: unknown): unknown;
  destroy?(): void;
}
