import { ChatCore } from "../client-hub.ts";

export type Site =
  | "CHINA"
  | "OVERSEA"
  | "SINGAPORE"
  | "KOREA"
  | "GERMANY"
  | "IND"
  | "JPN"
  | "USA"
  | "INDONESIA"
  | "KSA";

/** Each of these sites holds two ranges of application IDs; the upper bounds are not included. */
const FIRST_RANGE_START = 20_000_000;
const FIRST_RANGE_SIZE = 10_000_000;
const SECOND_RANGE_START = 1_720_000_000;
const SECOND_RANGE_SIZE = 10_000_000;
const SITES_BY_RANGE: readonly Site[] = [
  "SINGAPORE",
  "KOREA",
  "GERMANY",
  "IND",
  "JPN",
  "USA",
  "INDONESIA",
  "KSA",
];

/** The regional site of the messaging service that an application belongs to. */
export function getHostSite(sdkAppId: number): Site {
  if (ChatCore.store.get("instance")?.oversea) return "OVERSEA";

  return (
    SITES_BY_RANGE[Math.floor((sdkAppId - FIRST_RANGE_START) / FIRST_RANGE_SIZE)] ??
    SITES_BY_RANGE[Math.floor((sdkAppId - SECOND_RANGE_START) / SECOND_RANGE_SIZE)] ??
    "CHINA"
  );
}

export function isInternational(): boolean {
  return getHostSite(ChatCore.store.get("instance")?.sdkAppId ?? 0) !== "CHINA";
}
