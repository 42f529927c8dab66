/*
 * Decides whether calls can run in this browser and keeps the verdict, with a flag for each
 * ability, in the shared `checkResult`. A check first sets the flags that can be read at once,
 * then awaits either `checkWebCodecs` or `checkWebRTC`, which add the codec flags and work out
 * `result`, and then stores the record for a later visit. `capabilityCheck` fills the record from
 * that store before it starts a check, so `isQVMRSupported` can answer early. The object is
 * changed in place and never replaced, because callers may already hold it.
 */
import { isRecord } from "#common";

import { FrameWorkType } from "../enums.ts";
import { expiringStorage } from "../expiring-storage.ts";
import { kvStatManager } from "../reports/counters.ts";
import { loggerManager } from "../reports/logger.ts";
import { stringifyIncludeValue } from "../text-forms.ts";
import { throttlePromise } from "../waiting.ts";
import { currentBrowser } from "./browser.ts";
import { findReceivedCodecs, findSentCodecs } from "./codec-probes.ts";
import { environment } from "./environment.ts";
import {
  isBrowserSupported,
  isScreenCaptureApiAvailable,
  isSmallStreamSupported,
  isWebCodecsSupported,
  isWebRTCSupported,
} from "./features.ts";
import { detectH264Supported } from "./h264-loopback.ts";
import { isMediaDevicesSupported, isUsedInHttpProtocol } from "./media-devices.ts";
import { detectWebCodecsSupported } from "./web-codecs-probe.ts";

/** What this browser can do, as far as the check has answered; true until then. */
export interface SystemDetail {
  /**
   * After a WebRTC check this tells of the browser's version limits; after a WebCodecs check,
   * whether the four codec interfaces exist.
   */
  isBrowserSupported: boolean;
  isWebRTCSupported: boolean;
  isWebCodecsSupported: boolean;
  isMediaDevicesSupported: boolean;
  isScreenShareSupported: boolean;
  isSmallStreamSupported: boolean;
  isH264EncodeSupported: boolean;
  isVp8EncodeSupported: boolean;
  isH264DecodeSupported: boolean;
  isVp8DecodeSupported: boolean;
  isH265EncodeSupported: boolean;
  isH265DecodeSupported: boolean;
}

export interface SystemCheckResult {
  /**
   * For WebRTC this needs at least one of H.264 and VP8 in each direction; `checkWebCodecs` asks
   * for media devices and the codec interfaces instead. H.265 never decides it.
   */
  result: boolean;
  detail: SystemDetail;
}

type EncodeSupport = Pick<
  SystemDetail,
  "isH264EncodeSupported" | "isVp8EncodeSupported" | "isH265EncodeSupported"
>;
type DecodeSupport = Pick<
  SystemDetail,
  "isH264DecodeSupported" | "isVp8DecodeSupported" | "isH265DecodeSupported"
>;

const CHECK_TIME_KEY = 523800;

/** The page's one record: whoever holds it sees what later checks find. */
const checkResult: SystemCheckResult = {
  result: false,
  detail: {
    isBrowserSupported: false,
    isWebRTCSupported: false,
    isWebCodecsSupported: false,
    isMediaDevicesSupported: false,
    isScreenShareSupported: false,
    isSmallStreamSupported: false,
    isH264EncodeSupported: false,
    isVp8EncodeSupported: false,
    isH265EncodeSupported: false,
    isH264DecodeSupported: false,
    isVp8DecodeSupported: false,
    isH265DecodeSupported: false,
  },
};

/** Finds out whether calls work here, and which codecs. Where everything works it costs nothing to ask again. */
export const checkSystemRequirementsInternal = throttlePromise(
  async (frameWorkType: number = FrameWorkType.WEBRTC): Promise<SystemCheckResult> => {
    const startTime = performance.now();
    const { detail } = checkResult;
    // Must come before either branch: both work out `result` from flags set here, such as
    // `isMediaDevicesSupported`.
    Object.assign(detail, {
      isWebRTCSupported: isWebRTCSupported(),
      isMediaDevicesSupported: isMediaDevicesSupported(),
      isWebCodecsSupported: isWebCodecsSupported(),
      isScreenShareSupported: isScreenCaptureApiAvailable(),
      isSmallStreamSupported: isSmallStreamSupported(),
    });
    const isForWebCodecs = frameWorkType === FrameWorkType.WASM;
    // Only a WebRTC check can end early, and then nothing is stored or timed. A browser without
    // H.265 never gets this shortcut, since `hasAllCodecs` wants all six flags.
    if (isForWebCodecs) await checkWebCodecs();
    else if (checkResult.result && hasAllCodecs(detail)) return checkResult;
    else await checkWebRTC();

    if (!checkResult.result) {
      loggerManager.error(`${navigator.userAgent} ${stringifyIncludeValue({ ...detail }, false)}`);
    }
    const storedType = isForWebCodecs ? FrameWorkType.WASM : FrameWorkType.WEBRTC;
    expiringStorage.setItem(getStorageKey(storedType), { ua: navigator.userAgent, checkResult });
    if (!isForWebCodecs) {
      kvStatManager.addNumber({ key: CHECK_TIME_KEY, value: performance.now() - startTime });
    }
    return checkResult;
  },
);

/** Begins with what the last visit found, and checks meanwhile. */
export function capabilityCheck(frameWorkType: number): void {
  isUsedInHttpProtocol();
  // Has to precede the check, which reads the adopted flags: a stored success with all six codecs
  // lets it return without a single probe.
  adoptStoredResult(expiringStorage.getItem(getStorageKey(frameWorkType)));
  void checkSystemRequirementsInternal(frameWorkType);
}

export function isQVMRSupported(): boolean {
  return checkResult.result;
}

export async function encodeSupportStatus(): Promise<EncodeSupport> {
  const { isH264EncodeSupported, isVp8EncodeSupported, isH265EncodeSupported } = checkResult.detail;
  // H.265 is left out of the condition, so a browser known to have H.264 and VP8 but not H.265 is
  // answered from the record, and no connection is opened for it.
  if (isH264EncodeSupported && isVp8EncodeSupported) {
    return { isH264EncodeSupported, isVp8EncodeSupported, isH265EncodeSupported };
  }
  // Probed values go into a new object and not into the record; `checkWebRTC` relies on that and
  // changes the object it gets before it writes the flags down.
  const { h264, vp8, h265 } = await findSentCodecs();
  return { isH264EncodeSupported: h264, isVp8EncodeSupported: vp8, isH265EncodeSupported: h265 };
}

export async function decodeSupportStatus(): Promise<DecodeSupport> {
  const { isH264DecodeSupported, isVp8DecodeSupported, isH265DecodeSupported } = checkResult.detail;
  if (isH264DecodeSupported && isVp8DecodeSupported) {
    return { isH264DecodeSupported, isVp8DecodeSupported, isH265DecodeSupported };
  }
  const { h264, vp8, h265 } = await findReceivedCodecs();
  return { isH264DecodeSupported: h264, isVp8DecodeSupported: vp8, isH265DecodeSupported: h265 };
}

async function checkWebRTC(): Promise<void> {
  const { detail } = checkResult;
  const [encode, decode] = await Promise.all([encodeSupportStatus(), decodeSupportStatus()]);
  if (!encode.isH264EncodeSupported || !encode.isVp8EncodeSupported) await encodeAgain(encode);
  // The loopback can only take H.264 away here, since it runs when both directions claim it. If
  // nothing was sent, it gives encode false and decode true, and a call then needs VP8 for
  // sending.
  if (encode.isH264EncodeSupported && decode.isH264DecodeSupported && isH264Doubtful()) {
    const loopback = await detectH264Supported();
    encode.isH264EncodeSupported = loopback.encode;
    decode.isH264DecodeSupported = loopback.decode;
  }

  Object.assign(detail, encode, decode, { isBrowserSupported: isBrowserSupported() });
  checkResult.result =
    detail.isBrowserSupported &&
    detail.isWebRTCSupported &&
    detail.isMediaDevicesSupported &&
    (detail.isH264EncodeSupported || detail.isVp8EncodeSupported) &&
    (detail.isH264DecodeSupported || detail.isVp8DecodeSupported);
}

/** Some browsers know their encoders only a moment after the page has begun. */
async function encodeAgain(first: EncodeSupport): Promise<void> {
  // The record still lacks H.264 or VP8 at this point, so this probes with a new connection
  // instead of repeating a known answer. H.265 keeps its first value.
  const { isH264EncodeSupported, isVp8EncodeSupported } = await encodeSupportStatus();
  const again = { isH264EncodeSupported, isVp8EncodeSupported };
  loggerManager.warn(
    `detect encode again h264:${first.isH264EncodeSupported} vp8:${first.isVp8EncodeSupported} result: ${JSON.stringify(again)}`,
  );
  Object.assign(first, again);
}

async function checkWebCodecs(): Promise<void> {
  const { detail } = checkResult;
  Object.assign(detail, await detectWebCodecsSupported(), {
    isBrowserSupported: isWebCodecsSupported(),
  });
  checkResult.result = detail.isMediaDevicesSupported && detail.isWebCodecsSupported;
}

/** On Android browsers offer H.264 also where the device can't do it. */
function isH264Doubtful(): boolean {
  const { IS_ANDROID, IS_CHROME, IS_PIMLO, IS_DRUBB, CHROME_MAJOR_VERSION } = environment;
  // The exception is for this one version: the same browser with 114 or 116 still counts as
  // doubtful.
  const isExcepted = currentBrowser.name === "OPPO" && CHROME_MAJOR_VERSION === 115;
  return IS_ANDROID && IS_CHROME && !IS_PIMLO && !IS_DRUBB && !isExcepted;
}

function hasAllCodecs(detail: SystemDetail): boolean {
  return (
    detail.isH264EncodeSupported &&
    detail.isVp8EncodeSupported &&
    detail.isH265EncodeSupported &&
    detail.isH264DecodeSupported &&
    detail.isVp8DecodeSupported &&
    detail.isH265DecodeSupported
  );
}

function getStorageKey(frameWorkType: number): string {
  return `checkResult${frameWorkType}`;
}

/** What another browser or an older client has stored says nothing of this one. */
function adoptStoredResult(stored: unknown): void {
  if (!isRecord(stored) || stored.ua !== navigator.userAgent || !isRecord(stored.checkResult)) {
    return;
  }
  const { result, detail } = stored.checkResult;
  const fields = Object.keys(checkResult.detail);
  // A record stored before a flag was added lacks that field and is dropped whole; otherwise the
  // new flag would become false without having been checked.
  if (!isRecord(detail) || !fields.every((field) => field in detail)) return;

  checkResult.result = Boolean(result);
  Object.assign(
    checkResult.detail,
    Object.fromEntries(fields.map((field) => [field, Boolean(detail[field])])),
  );
}
