/*
 * Fetches the schedule result for a room by posting the same form to a main and a backup host and
 * taking the first good answer. `sendScheduleRequest` leads: it returns the kept answer while that
 * is allowed, otherwise `askFirst` races two `askHost` loops, each with its own retries. The kept
 * answer, its expiry and the flag belong to the module, so a change made for one room affects the
 * others. Loading the module also has effects: it subscribes to failure events that force a new
 * request, and adds DNS hints where there is a document.
 */
import { runWithRetry } from "../base/retry.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import { INNER_EVENT, innerEmitter, type ScheduleCost } from "../base/internal-events.ts";
import { getDeviceModel, getOsString } from "../base/platform/system.ts";
import { mediaHttpRequest } from "../base/reports/http.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { getWebScheme, SCHEDULE_DOMAIN, setLoggerProxy } from "../base/settings.ts";
import { SCHEDULE_PATH, type ScheduleAnswer, type ScheduleResult } from "../protocol/index.ts";
import { scheduleRule } from "./connection-rules.ts";
import { measureScheduleCost } from "./schedule-cost.ts";

export interface ScheduleRequest {
  userId: string;
  sdkAppId: number;
  useStringRoomId: boolean;
  roomId: string;
  userSig: string;
  version: string;
  frameWorkType?: number;
  /** For the live scene alone. */
  role?: number;
  latencyLevel?: number;
}

/**
 * `detailCost` is there only after a real request; an answer from the cache has none.
 */
export interface ScheduledRoom {
  isCached: boolean;
  result: ScheduleResult;
  detailCost?: ScheduleCost;
}

type Slot = "main" | "backup";

const CACHE_LIFETIME_MS = 172_800_000;
/** Application IDs below this belong overseas. */
const FIRST_DOMESTIC_APP_ID = 1_400_000_000;

/** Shared by all rooms of the page. */
let lastResult: ScheduleResult | undefined;
let cacheExpiry = 0;
export let isNeedToSchedule = true;
export let scheduleProxy: Readonly<Record<Slot, string>> = { main: "", backup: "" };

/** One text stands for the main host alone. */
export function setScheduleProxy(hosts: string | [main: string, backup: string]): void {
  // A single text keeps the backup host that was set before; a pair replaces both.
  const [main, backup] = typeof hosts === "string" ? [hosts, scheduleProxy.backup] : hosts;
  scheduleProxy = { main, backup };
}

/** False lets the last answer serve again for two days. */
export function setIsNeedToSchedule(isNeeded: unknown): void {
  if (typeof isNeeded !== "boolean" || isNeeded === isNeedToSchedule) return;

  isNeedToSchedule = isNeeded;
  loggerManager.info(`setIsNeedToSchedule ${isNeeded}`);
  if (!isNeeded) cacheExpiry = Date.now() + CACHE_LIFETIME_MS;
}

/** Asks the main and the backup host at the same time where a room is; the first answer counts. */
export async function sendScheduleRequest(request: ScheduleRequest): Promise<ScheduledRoom> {
  // The flag alone is not enough: before the first answer there is no `lastResult` to give, and
  // after the expiry the old one no longer counts.
  if (!isNeedToSchedule && lastResult && Date.now() < cacheExpiry) {
    return { isCached: true, result: lastResult };
  }

  const form = createForm(request);
  const startTime = performance.now();
  const result = await askFirst(request.sdkAppId, form);
  if (result.config?.loggerDomain) setLoggerProxy(result.config.loggerDomain);
  const { scheduleCache } = result.config ?? {};
  // The two flags are opposites: `scheduleCache: true` turns asking off and so starts the cache's
  // lifetime. If the service sends no boolean, the flag stays as it was.
  if (typeof scheduleCache === "boolean") setIsNeedToSchedule(!scheduleCache);

  lastResult = result;
  const { sdkAppId, userId } = request;
  const addresses = {
    main: getAddress(sdkAppId, "main"),
    backup: getAddress(sdkAppId, "backup"),
  };
  return { isCached: false, result, detailCost: measureScheduleCost(addresses, startTime, userId) };
}

export function getScheduleDomain(
  sdkAppId: number,
  slot: Slot = "main",
  isAlternate = false,
): string {
  const { MAIN, BACKUP, MAIN_OVERSEA, BACKUP_OVERSEA, MAIN_OVERSEA_BACKUP } = SCHEDULE_DOMAIN;
  // The limit itself is domestic: 1_400_000_000 gets MAIN or BACKUP, 1_399_999_999 gets an
  // overseas host. `isAlternate` matters only for the overseas main host.
  if (sdkAppId >= FIRST_DOMESTIC_APP_ID) return slot === "main" ? MAIN : BACKUP;
  if (slot === "backup") return BACKUP_OVERSEA;
  return isAlternate ? MAIN_OVERSEA_BACKUP : MAIN_OVERSEA;
}

function createForm(request: ScheduleRequest): FormData {
  const form = new FormData();
  const fields = {
    userId: request.userId,
    sdkAppId: request.sdkAppId,
    isStrGroupId: request.useStringRoomId,
    groupId: request.roomId,
    sdkVersion: request.version,
    userSig: request.userSig,
    model: getDeviceModel() || undefined,
    osString: getOsString() || undefined,
    role: request.role,
    latencyLevel: request.latencyLevel,
    frameWorkType: request.frameWorkType,
  };
  for (const [name, value] of Object.entries(fields)) {
    // Without this check a missing field would be sent as the text "undefined". A role of 0 or a
    // `false` is still sent.
    if (value !== undefined) form.append(name, String(value));
  }
  return form;
}

async function askFirst(sdkAppId: number, form: FormData): Promise<ScheduleResult> {
  let isAnswered = false;
  const ask = async (slot: Slot) => {
    const result = await askHost(sdkAppId, slot, form, () => isAnswered);
    // Set on success only, so a host that fails does not stop the other one's retries.
    isAnswered = true;
    return result;
  };
  try {
    return await Promise.any([ask("main"), ask("backup")]);
  } catch (error) {
    // `errors` keeps the order of the promises passed to `Promise.any`, not the order of failure,
    // so the first is the main host's.
    const [firstError] = (error as AggregateError).errors as unknown[];
    throw createFailure(firstError);
  }
}

function askHost(
  sdkAppId: number,
  slot: Slot,
  form: FormData,
  isAnswered: () => boolean,
): Promise<ScheduleResult> {
  let attempt = 0;
  const post = async (address: string) => {
    // Counted before the request, so the first try gets the wait for attempt 1.
    attempt++;
    const { data: answer } = await mediaHttpRequest<ScheduleAnswer>({
      url: address,
      body: form,
      timeout: scheduleRule.getLongestWait(attempt),
      priority: "high",
    });
    // A refusal arrives as a normal response; throwing makes it count as a failure to retry. The
    // code travels on the error and becomes `extraCode` if this host's error is reported.
    if (answer.code !== 0) throw Object.assign(new Error(answer.msg), { code: answer.code });
    return answer.data;
  };
  const postWithRetry = runWithRetry({
    retryFunction: post,
    settings: scheduleRule,
    onError: ({ error, retry, reject, retryFuncArgs, retriedCount }) => {
      // Once the other host has answered, further tries are pointless. This rejection does no
      // harm, as `Promise.any` has already resolved.
      if (isAnswered()) {
        reject(error);
        return;
      }
      // After the slot's number of retries, the address argument of `post` is replaced for the
      // tries that follow. With a proxy, a domestic ID or the backup slot, `getAddress` yields the
      // same address as before.
      if (retriedCount >= scheduleRule.retriesPerHost[slot]) {
        retryFuncArgs[0] = getAddress(sdkAppId, slot, true);
      }
      retry();
    },
    onRetrying: (_count, stopRetry) => {
      if (isAnswered()) stopRetry();
    },
  });
  return postWithRetry(getAddress(sdkAppId, slot));
}

function getAddress(sdkAppId: number, slot: Slot, isAlternate = false): string {
  // A proxy set for the slot wins over the alternate host as well.
  const host = scheduleProxy[slot] || getScheduleDomain(sdkAppId, slot, isAlternate);
  return `${getWebScheme(host)}://${host}${SCHEDULE_PATH}`;
}

function createFailure(cause: unknown): CoreRtcError {
  const { code, message } = (cause ?? {}) as { code?: unknown; message?: string };
  // Errors without a numeric code, such as a network failure, are reported with 0. A refusal with
  // code 12 and "main is busy" gives 12 and "schedule failed: main is busy".
  const extraCode = typeof code === "number" ? code : 0;
  const text = message ? `schedule failed: ${message}` : "schedule failed";
  loggerManager.error(text, extraCode);
  return new CoreRtcError({
    code: CoreErrorCode.SCHEDULE_FAILED,
    extraCode,
    message: composeErrorMessage({
      key: "JOIN_ROOM_FAILED",
      data: { error: text, code: extraCode },
    }),
  });
}

/** Whatever went wrong, the next room asks anew. */
const forgetLastResult = () => setIsNeedToSchedule(true);
/**
 * Other state changes leave the kept answer usable.
 */
const forgetWhenReconnecting = ({ state }: { state: string }) => {
  if (state === "RECONNECTING") forgetLastResult();
};
innerEmitter.on(INNER_EVENT.JOIN_FAILED, forgetLastResult);
innerEmitter.on(INNER_EVENT.PUBLISH_FAILED, forgetLastResult);
innerEmitter.on(INNER_EVENT.SUBSCRIBE_FAILED, forgetLastResult);
innerEmitter.on(INNER_EVENT.SIGNAL_CONNECTION_STATE_CHANGED, forgetWhenReconnecting);
innerEmitter.on(INNER_EVENT.PEER_CONNECTION_STATE_CHANGED, forgetWhenReconnecting);

/** By the time of the first call, the browser knows where a service elsewhere is. */
function lookUpHosts(): void {
  // The set keeps a host that stands under several names from getting several hints.
  for (const host of new Set(Object.values(SCHEDULE_DOMAIN))) {
    const hint = document.createElement("link");
    hint.rel = "dns-prefetch";
    hint.href = `//${host}`;
    document.head.append(hint);
  }
}
// Guards the import where there is no document, as in a worker.
if (globalThis.document?.head) lookUpHosts();
