import type { ScheduleCost } from "../base/internal-events.ts";
import { loggerManager } from "../base/reports/logger.ts";

const NO_COST: ScheduleCost = {
  totalCost: 0,
  local: 0,
  dns: 0,
  tcp: 0,
  tls: 0,
  request: 0,
  response: 0,
};

/** What the browser says about the first answer from one of the addresses. */
export function measureScheduleCost(addresses: string[], startTime: number): ScheduleCost {
  try {
    const timing = (performance.getEntriesByType("resource") as PerformanceResourceTiming[]).find(
      (entry) =>
        entry.startTime >= startTime && addresses.includes(entry.name) && entry.transferSize > 0,
    );
    if (!timing) return NO_COST;

    // Zero on a connection without TLS.
    const tlsStart = timing.secureConnectionStart || timing.connectEnd;
    return {
      totalCost: Math.round(timing.duration),
      local: Math.round(timing.domainLookupStart - timing.startTime),
      dns: Math.round(timing.domainLookupEnd - timing.domainLookupStart),
      tcp: Math.round(tlsStart - timing.connectStart),
      tls: Math.round(timing.requestStart - tlsStart),
      request: Math.round(timing.responseStart - timing.requestStart),
      response: Math.round(timing.responseEnd - timing.responseStart),
    };
  } catch (error) {
    loggerManager.error("getScheduleDetailCost error", error);
    return NO_COST;
  }
}
