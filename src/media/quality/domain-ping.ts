import { loggerManager } from "../base/reports/logger.ts";
import { describeTiming, type RequestTiming } from "../base/request-timing.ts";
import { getWebScheme } from "../base/settings.ts";

const TIMEOUT_MS = 10_000;

const NO_TIMING: RequestTiming = {
  totalCost: 0,
  local: 0,
  redirect: 0,
  httpCache: 0,
  dns: 0,
  tcp: 0,
  tls: 0,
  request: 0,
  response: 0,
};

/** Times a plain request to the host. Never fails: who doesn't answer took until the failure, or the whole 10 s. */
export async function pingDomain(domain: string): Promise<RequestTiming> {
  const startTime = Date.now();
  const address = `${getWebScheme(domain)}://${domain}/?t=${startTime}`;
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  // Only the time counts, not what is answered.
  await fetch(address, { mode: "no-cors", credentials: "omit", signal }).catch(() => undefined);
  if (signal.aborted) return { ...NO_TIMING, totalCost: TIMEOUT_MS };

  const timing = findTiming(address);
  return { ...timing, totalCost: timing.totalCost || Date.now() - startTime };
}

function findTiming(address: string): RequestTiming {
  try {
    const entries = performance.getEntriesByName(address) as PerformanceResourceTiming[];
    const newest = entries.at(-1);
    return newest ? describeTiming(newest) : NO_TIMING;
  } catch (error) {
    loggerManager.debug("the browser tells no request times", error);
    return NO_TIMING;
  }
}
