import { Emitter } from "#common";

import type { QVMRCloudEvents } from "../types/events.ts";

/** Stands in for the media cloud where a test only wants to tell its events. */
export class SilentCloud extends Emitter<QVMRCloudEvents> {
  createSubCloud(): SilentCloud {
    return new SilentCloud();
  }

  async callExperimentalAPI(): Promise<void> {}

  getSDKVersion(): string {
    return "";
  }

  destroy(): void {
    this.removeAllListeners();
  }
}
