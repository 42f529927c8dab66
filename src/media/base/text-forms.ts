import { isPlainObject } from "./value-types.ts";

interface KeyFilter {
  keysToInclude?: readonly string[];
  keysToExclude?: readonly string[];
}

/** JSON with only the wanted keys, at every level. */
export function stringify(value: unknown, filter: KeyFilter = {}): string {
  try {
    const { keysToInclude = [], keysToExclude = [] } = filter;
    const isKept = (key: string) =>
      (keysToExclude.length === 0 && keysToInclude.includes(key)) ||
      (keysToInclude.length === 0 && !keysToExclude.includes(key));
    return JSON.stringify(value, (_key, item: unknown) =>
      isPlainObject(item)
        ? Object.fromEntries(Object.entries(item).filter(([key]) => isKept(key)))
        : item,
    );
  } catch {
    return "{}";
  }
}

/** Only the keys with that value; all of them when there is none. */
export function stringifyIncludeValue(
  record: Record<string, unknown>,
  value: unknown = false,
): string {
  const keysToInclude = Object.keys(record).filter((key) => record[key] === value);
  return stringify(record, { keysToInclude });
}

/** One line for the log. */
export function getMediaStreamTrackInfo(track: MediaStreamTrack & { stats?: unknown }): string {
  try {
    const { id, readyState, muted, kind, label, stats } = track;
    const settings = track.getSettings();
    const format =
      kind === "audio"
        ? `${settings.sampleRate}x${settings.sampleSize}@${settings.channelCount}`
        : `${settings.width}x${settings.height}@${settings.frameRate}`;
    const line = `${id} ${readyState} muted:${muted} ${kind} ${label} ${format}`;
    return stats ? `${line} stats: ${JSON.stringify(stats).replaceAll('"', "")}` : line;
  } catch {
    return "";
  }
}

/** Rounds down, in place, every number under a name that begins with "uint" or "int". */
export function convertObjectNumberToInt<Record extends object>(record: Record): Record {
  for (const [key, value] of Object.entries(record)) {
    if (typeof value === "number" && /^u?int/.test(key))
      Reflect.set(record, key, Math.floor(value));
    else if (Array.isArray(value) || isPlainObject(value)) convertObjectNumberToInt(value);
  }
  return record;
}

/** Such as "2027/1/9 08:05:03". */
export function formatedTime(date = new Date()): string {
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) =>
    String(part).padStart(2, "0"),
  );
  return `${date.getFullYear()}/${date.getMonth() + 1}/${date.getDate()} ${clock.join(":")}`;
}

/** The length of a text, Chinese characters counted twice. */
export function getStringByteLength(text: string): number {
  return text.length + (text.match(/[\u4e00-\u9fa5]/g)?.length ?? 0);
}

export function normalizeUrl(address: string): string {
  return address.replace(/(?<!:)\/{2,}/g, "/");
}
