/*
 * Holds one offset for the whole page and adds it to this machine's clock, so that times can
 * follow the service's.
 */
import type { ScopedLogger } from "./reports/logger.ts";

let serverTimeOffset: number | undefined;

/** The service's time in milliseconds; until it is known, this machine's. */
export function networkNow(): number {
  return Date.now() + getNetworkTimeOffset();
}

export function getNetworkTimeOffset(): number {
  return serverTimeOffset ?? 0;
}

export function setServerTimeOffset(
  offset: number,
  log: Pick<ScopedLogger, "info" | "debug">,
): void {
  // Must be read before the assignment: the first offset is logged as info, later ones as debug.
  // The logged time already includes the new offset.
  const level = serverTimeOffset === undefined ? "info" : "debug";
  serverTimeOffset = offset;
  log[level](`baseTime from server: ${new Date(networkNow()).toLocaleString()} offset: ${offset}`);
}

export function networkTimeString(): string {
  return new Date(networkNow()).toLocaleString();
}

/** Such as "09:05:03:027". */
export function clockText(date: Date): string {
  const parts = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) =>
    String(part).padStart(2, "0"),
  );
  return [...parts, String(date.getMilliseconds()).padStart(3, "0")].join(":");
}
