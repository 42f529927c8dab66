import type { CostReport } from "./messages.ts";

const SECONDS_IN_REPORT = 10;

/** Finds out how busy a processor is. Its thread has only a clock of milliseconds, so many short turns are added up. */
export class CostMeter {
  private turnStart = 0;
  private busyMs = 0;
  private samples = 0;
  private percentages: number[] = [];
  private max = 0;
  private maxTime = 0;

  startTurn(): void {
    this.turnStart = Date.now();
  }

  /** Answers a report now and then. */
  endTurn(sampleCount: number): CostReport | undefined {
    const now = Date.now();
    this.busyMs += now - this.turnStart;
    this.samples += sampleCount;
    if (this.samples < sampleRate) return undefined;

    const percentage = Math.round((this.busyMs / 10) * (sampleRate / this.samples));
    this.busyMs = 0;
    this.samples = 0;
    this.percentages.push(percentage);
    if (percentage >= this.max) {
      this.max = percentage;
      this.maxTime = now;
    }
    return this.percentages.length < SECONDS_IN_REPORT ? undefined : this.takeReport();
  }

  private takeReport(): CostReport {
    const { percentages: hist, max, maxTime: maxCostTimestamp } = this;
    const value = Math.round(hist.reduce((sum, percentage) => sum + percentage) / hist.length);
    this.percentages = [];
    this.max = 0;
    return { type: "cost", value, max, maxCostTimestamp, hist };
  }
}
