/*
 * Watches the processor load through the browser's PressureObserver and keeps the latest level.
 * Starting creates the observer, whose batches of records then update the level and go out as
 * "state-changed" events. Where the interface is missing, and on Android, a start does nothing and
 * the level stays "nominal".
 */
import { Emitter } from "#common";

import { environment } from "../base/platform/environment.ts";
import { eventLogger } from "../base/reports/event-log.ts";
import { loggerManager } from "../base/reports/logger.ts";

const LEVELS = { nominal: 1, fair: 2, serious: 3, critical: 4 } as const;
type Pressure = keyof typeof LEVELS;

interface PressureRecord {
  source: string;
  state: Pressure;
}

interface PressureObserver {
  observe(source: string, options: { sampleInterval: number }): Promise<void>;
  disconnect(): void;
}

/**
 * Only a declaration for the compiler. Whether the browser has the class is checked before it is
 * used.
 */
declare const PressureObserver: {
  new (handleRecords: (records: PressureRecord[]) => void): PressureObserver;
};

const SAMPLE_INTERVAL_MS = 2000;

/** Tells how hard the processor works during calls, where browsers say so. */
export class CpuPressureObserver extends Emitter<{
  "state-changed": [change: { type: string; state: Pressure }];
}> {
  state: Pressure = "nominal";
  /**
   * Set before the wait in the start, so a second start during that time returns early.
   */
  private observer: PressureObserver | undefined;

  get stateNum(): number {
    return LEVELS[this.state];
  }

  async start(): Promise<void> {
    if (this.observer || !("PressureObserver" in globalThis) || environment.IS_ANDROID) return;

    try {
      this.observer = new PressureObserver((records) => this.handleRecords(records));
      await this.observer.observe("cpu", { sampleInterval: SAMPLE_INTERVAL_MS });
    } catch (error) {
      // Lets a later start try again. The failure is reported but not thrown, so callers need not
      // handle it.
      this.observer = undefined;
      eventLogger.uploadEvent({ log: "stat-pressure-detector-start-failed", error });
    }
  }

  /**
   * Leaves the last level as it is; a later start makes a new observer.
   */
  destroy(): void {
    this.observer?.disconnect();
    this.observer = undefined;
  }

  private handleRecords(records: PressureRecord[]): void {
    // Of a batch only the last record counts.
    const record = records.at(-1);
    if (!record) return;

    const { source: type, state } = record;
    // Compares with the old level, so it has to come before the assignment. Going from fair to
    // critical and back to fair is logged both times.
    if (state === "critical" || this.state === "critical") loggerManager.info(`${type}: ${state}`);
    this.state = state;
    this.emit("state-changed", { type, state });
  }
}

/** The page's one. */
export const cpuPressureObserver = new CpuPressureObserver();
