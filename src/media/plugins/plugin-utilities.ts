/** The helpers that plug-ins are given: their `core.utils` is all that stands here. */
export {
  bytes2ms,
  concatArrayBuffers,
  getFirst16Bits,
  getLast16Bits,
  ipv4ToUint32,
  ms2bytes,
  ms2samples,
  samples2ms,
} from "../base/bytes.ts";
export { getMuteStateFromFlag } from "../base/mute-state.ts";
export {
  copyProperties,
  deepClone,
  deepClone as deepCloneBasic,
  deepMerge,
} from "../base/object-copies.ts";
export {
  calculateScaleResolutionDownNumber,
  isPortrait,
  isRotate90Or270,
  loadImage,
  loadVideo,
} from "../base/pictures.ts";
export { isAudioWorkletSupported, isSetSinkIdSupported } from "../base/platform/features.ts";
export {
  getNetworkType,
  getNumNetworkType,
  setNetworkTypeFromWebRTC,
} from "../base/platform/network-type.ts";
export { isLangChinese } from "../base/platform/system.ts";
export { getReconnectionTimeout } from "../room/connection-rules.ts";
export { getTurnServer } from "../base/relay-servers.ts";
export { getLoggerUrl, isOverseaSdkAppId } from "../base/reports/report-address.ts";
export { buildSSOPackage, REPORT_TYPE } from "../base/reports/report-envelope.ts";
export { getEnv } from "../base/settings.ts";
export {
  convertObjectNumberToInt,
  formatedTime,
  getMediaStreamTrackInfo,
  getStringByteLength,
  normalizeUrl,
  stringify,
  stringifyIncludeValue,
} from "../base/text-forms.ts";
export * from "../base/type-tests.ts";
export { getValueType, isPlainObject } from "../base/value-types.ts";
export { getInternalVersion, getUint32Version } from "../base/version.ts";
export { getContainerFromElement, getViewListFromView } from "../base/views.ts";
export { delay, fibonacci, performanceNow, throttlePromise } from "../base/waiting.ts";

/** The first result that succeeds. */
export const promiseAny = Promise.any.bind(Promise);

/** The page may listen to plug-ins through a function of this name. */
export const glog: (...parts: unknown[]) => void =
  (globalThis as { glog?: (...parts: unknown[]) => void }).glog ?? (() => {});
