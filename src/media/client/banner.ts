/*
 * Introduces the client to developers with a framed text on the console, then logs the version,
 * the page and the machine. A flag shared by the whole module lets only the first call through,
 * and details of the machine follow later, from an idle callback and a promise.
 */
import { requestIdle } from "../base/idle-callback.ts";
import { getGpuInfo } from "../base/platform/display.ts";
import { getUserAgentData, userAgentDataText } from "../base/platform/user-agent-data.ts";
import { LOG_LEVEL } from "../base/reports/log-levels.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { BASE_DOC_URL } from "../base/settings.ts";
import { version } from "../base/version.ts";

const LINE = "*".repeat(78);

let isPrinted = false;

/** Says once in each page which client runs here, and on what. */
export function printBanner(): void {
  if (isPrinted) return;

  isPrinted = true;
  // This level drops only the framed text; the logger calls below are made at every level.
  if (loggerManager.getLogLevel() !== LOG_LEVEL.NONE) {
    for (const line of [
      LINE,
      "*   QVMR Web SDK",
      `*   API Document: ${BASE_DOC_URL}/en/index.html`,
      `*   Changelog: ${BASE_DOC_URL}/en/changelog.html`,
      `*   Report issues: ${BASE_DOC_URL}/en/issues.html`,
      LINE,
    ])
      console.info(line);
  }
  loggerManager.info("QVMR Web SDK Version:", version);
  // Inside a frame, `window.top` is a different window from `window.self`.
  const place = window.self === window.top ? "" : " in iframe";
  loggerManager.info(`URL: ${location.href}${place}`);
  // Asking for the graphics processor takes a moment that a call's beginning needs.
  requestIdle(() => loggerManager.info(describeMachine()));
  void getUserAgentData().then((data) => data && loggerManager.info(userAgentDataText));
}

function describeMachine(): string {
  const { userAgent, hardwareConcurrency, deviceMemory } = navigator as Navigator & {
    deviceMemory?: number;
  };
  // Not every browser tells its memory; without a figure this part is left out.
  const memory = deviceMemory ? `, minRAM: ${deviceMemory}GB` : "";
  return `UA: ${userAgent}\nCPU core: ${hardwareConcurrency}, GPU: ${getGpuInfo()}${memory}`;
}
