import { twoWayTable } from "../two-way-table.ts";

/** Nothing is written at `NONE`: as a threshold it silences everything. */
export const LOG_LEVEL = twoWayTable({ TRACE: 0, DEBUG: 1, INFO: 2, WARN: 3, ERROR: 4, NONE: 5 });

export function isLogLevel(value: unknown): value is number {
  return typeof value === "number" && LOG_LEVEL[value] !== undefined;
}
