/*
 * Turns the browser's resource timing into the cost of one schedule request. It takes the first
 * entry since the start that matches one of the addresses, uploads its breakdown as an event and
 * returns the figures. Without such an entry, or when something throws, the caller gets zeros, so
 * a failed measurement does not fail the request it measures.
 */
import type { ScheduleCost } from "../base/internal-events.ts";
import { eventLogger } from "../base/reports/event-log.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { describeTiming } from "../base/request-timing.ts";

const NO_COST: ScheduleCost = {
  totalCost: 0,
  local: 0,
  dns: 0,
  tcp: 0,
  tls: 0,
  request: 0,
  response: 0,
};

/** What the browser says about the first answer from one of the addresses. The report service learns it, too. */
export function measureScheduleCost(
  addresses: { main: string; backup: string },
  startTime: number,
  userId: string,
): ScheduleCost {
  try {
    const known = Object.values(addresses);
    // A cross-origin entry has a `transferSize` of 0 unless the server permits timing, and so has
    // a cache hit; neither would give useful network figures.
    const entry = (performance.getEntriesByType("resource") as PerformanceResourceTiming[]).find(
      ({ name, startTime: begin, transferSize }) =>
        begin >= startTime && known.includes(name) && transferSize > 0,
    );
    if (!entry) return NO_COST;

    const { redirect, httpCache, ...cost } = describeTiming(entry);
    const { totalCost, local, dns, tls, tcp, request, response } = cost;
    const slot = entry.name === addresses.main ? "main" : "backup";
    eventLogger.uploadEvent({
      log: `stat-schedule-net:${totalCost}(${local}(${redirect}->${httpCache})->${dns}->${tls}->${tcp}->${request}->${response}) ${slot}`,
      userId,
    });
    return cost;
  } catch (error) {
    loggerManager.error("getScheduleDetailCost error", error);
    return NO_COST;
  }
}
