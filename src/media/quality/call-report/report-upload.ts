import { gzipSync, strToU8 } from "fflate";

import { runWithRetry } from "../../base/retry.ts";
import { getNumNetworkType } from "../../base/platform/network-type.ts";
import { getDeviceModel, getOsString } from "../../base/platform/system.ts";
import type { KVStatManager } from "../../base/reports/counters.ts";
import { mediaHttpRequest } from "../../base/reports/http.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { getLoggerUrl, LOGGER_CMD_TYPE } from "../../base/reports/report-address.ts";
import { buildSSOPackage, REPORT_TYPE } from "../../base/reports/report-envelope.ts";
import { ssoSwitch } from "../../base/sso-switch.ts";
import { stringify } from "../../base/text-forms.ts";
import type { KeyPointReport } from "./report-record.ts";

const RETRIES = { retries: 3, timeout: 500 };
const SECRETS = ["str_user_sig", "bytes_report_token"];

interface Letter {
  url: string;
  body: Uint8Array<ArrayBuffer> | string;
}

/**
 * Done when the report service has it, or the browser will take it there. Up to the first attempt nothing
 * waits: a page that closes has no time left.
 */
export async function uploadKeyPointReport(report: KeyPointReport): Promise<void> {
  const { uint32_sdk_app_id: sdkAppId } = report;
  await sendWithRetry(pack(report, sdkAppId, LOGGER_CMD_TYPE.KEY_POINT, REPORT_TYPE.END_REPORT));
}

/** What was counted since the last report. Nobody waits for it: if it gets lost, it is. */
export function uploadKVStat(
  counters: KVStatManager,
  { uint32_sdk_app_id: sdkAppId, msg_basic_info, ...report }: KeyPointReport,
  log: ScopedLogger,
): void {
  const counted = counters.getReportData(report.str_user_sig, report.bytes_report_token ?? "");
  if (counted.stats_count.length === 0 && counted.stats_distribution.length === 0) return;

  const statistics = {
    ...counted,
    msg_sdk_basic_info: {
      ...counted.msg_sdk_basic_info,
      bytes_device_name: getDeviceModel() || getOsString(),
      bytes_os_version: getOsString(),
      uint32_framework: msg_basic_info.uint32_framework,
      uint32_network_type: getNumNetworkType(),
    },
  };
  log.debug(`uploadKVStat ${stringify(statistics, { keysToExclude: SECRETS })}`);
  const { KV_STAT } = LOGGER_CMD_TYPE;
  send(pack(statistics, sdkAppId, KV_STAT, REPORT_TYPE.KEY_METRIC_REPORT)).catch(() => {});
}

const sendWithRetry = runWithRetry({
  retryFunction: (letter: Letter) => send(letter, "low"),
  settings: RETRIES,
});

/** A beacon survives the page, but browsers take only so much at a time. */
async function send({ url, body }: Letter, priority?: RequestPriority): Promise<void> {
  const isTaken = (navigator as Partial<Navigator>).sendBeacon?.call(navigator, url, body);
  if (!isTaken) await mediaHttpRequest({ url, body, priority });
}

function pack(
  record: object,
  sdkAppId: number,
  command: Parameters<typeof getLoggerUrl>[1],
  type: number,
): Letter {
  const body = ssoSwitch.enable
    ? buildSSOPackage(record, type, sdkAppId)
    : compressReportBody(record);
  const isBinary = typeof body !== "string";
  return { url: `${getLoggerUrl(sdkAppId, command)}&gzip=${isBinary ? 1 : 0}`, body };
}

/** At once: the browser's own compression would answer when a closing page is gone. */
function compressReportBody(record: object): Uint8Array<ArrayBuffer> {
  return gzipSync(strToU8(JSON.stringify(record))) as Uint8Array<ArrayBuffer>;
}
