import { externalKVStatManager } from "./counters.ts";

export interface ExternalCount {
  /** "count", "enum" or "number"; nothing else is counted. */
  type: string;
  key?: number;
  value?: number;
  /** Of whoever counts. */
  version?: string;
  /** Whether it counts once in each report, however often it happens. */
  useUV?: boolean;
  /** The size of the ranges into which numbers are sorted. */
  base?: number;
  max?: number;
}

/** Counts for those who build on the media client. */
export function addExternalCount(count: ExternalCount): void {
  const { type, key, value = 0, version, useUV, base: split, max } = count;
  if (version) externalKVStatManager.version = version;
  if (type === "count") externalKVStatManager.addCount({ key, useUV });
  if (type === "enum") externalKVStatManager.addEnum({ key, value, useUV });
  if (type === "number") externalKVStatManager.addNumber({ key, value, split, max });
}
