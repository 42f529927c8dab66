import type { ValueOf } from "../../protocol/index.ts";
import { LOGGER_DOMAIN, LOGGER_DOMAIN_OVERSEA, loggerProxy } from "../settings.ts";

/** What kind of report it is. */
export const LOGGER_CMD_TYPE = {
  LOG: "jssdk_log",
  EVENT: "jssdk_event",
  KEY_POINT: "jssdk_new_endreport",
  KV_STAT: "jssdk_key_metrics_report",
} as const;

const REPORT_PATH = "/v5/RURovozavUvavevEva/C2S";
const FIRST_APP_ID_OF_MAIN_REGION = 1_400_000_000;

/** Where the report service takes that kind of report. */
export function getLoggerUrl(
  sdkAppId: number | string,
  command: ValueOf<typeof LOGGER_CMD_TYPE>,
): string {
  const domain = isOverseaSdkAppId(sdkAppId) ? LOGGER_DOMAIN_OVERSEA : LOGGER_DOMAIN;
  const random = Math.floor(Math.random() * 2 ** 31);
  return `${loggerProxy || domain}${REPORT_PATH}?random=${random}&sdkappid=${sdkAppId}&cmdtype=${command}`;
}

export function isOverseaSdkAppId(sdkAppId: number | string): boolean {
  return Number(sdkAppId) < FIRST_APP_ID_OF_MAIN_REGION;
}
