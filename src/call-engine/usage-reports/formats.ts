import { isPlainObject, mapValues } from "es-toolkit";

/** What is told of one thing that has happened. `time` is in milliseconds. */
export type ReportRecord = Readonly<Record<string, unknown>>;

const MAX_LOG_LENGTH = 102_400;

/** For a log service: texts alone. */
export function formatVrkLog(records: readonly ReportRecord[]): object {
  const logs = records.map((record) => ({
    contents: mapValues(toPlainValues(record), (value) => String(value).slice(0, MAX_LOG_LENGTH)),
    time: record.time,
  }));
  return { logs, source: "" };
}

/** For a service for statistics: rows of a table. */
export function formatESLog(table: string, records: readonly ReportRecord[]): object {
  const report = records.map((record) => ({
    ...toPlainValues(record),
    level: String(record.level),
  }));
  return { table, report, logs: [] };
}

/** Errors keep their text, and what was told before isn't told again. */
function stringifyPlus(value: unknown): string {
  if (typeof value === "string") return value;

  const seen = new Set<unknown>();
  const text = JSON.stringify(value, (key, inner: unknown) => {
    if (inner instanceof Error) {
      return `Error.message: ${inner.message} \n  Error.stack: ${inner.stack}`;
    }
    if (typeof inner !== "object" || inner === null) return inner;
    if (seen.has(inner)) return `[Circular ${key || "root"}]`;

    seen.add(inner);
    return inner;
  });
  if (text === undefined) return "undefined";
  return value instanceof Error ? text.replaceAll('"', "") : text;
}

function toPlainValues(record: ReportRecord): ReportRecord {
  return {
    ...mapValues(record, (value) => (isPlainObject(value) ? stringifyPlus(value) : value)),
    time: new Date(record.time as number).toISOString(),
  };
}
