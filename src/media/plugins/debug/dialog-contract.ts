import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { PluginCore } from "../plugin.ts";

/** The frames of one stream while they are recorded. The dialog makes it, the plug-in fills it. */
export interface FrameDump {
  readonly data: ArrayBuffer[];
  /** In seconds; 0 for no end. */
  readonly duration: number;
  /** In milliseconds since the epoch. */
  readonly startTimestamp: number;
  /** Told with each frame that comes after the end. */
  readonly onDumpEnd: () => void;
}

export interface DebugDialog {
  closeDialog(): void;
}

/** What the dialog's script leaves on the page as `QVMRDebugDialog`. */
export type DebugDialogClass = new (
  core: PluginCore,
  log: ScopedLogger,
  /** By "main" or "sub". */
  localDumps: Map<string, FrameDump>,
  /** By user ID, "-" and "main" or "auxiliary". */
  remoteDumps: Map<string, FrameDump>,
) => DebugDialog;
