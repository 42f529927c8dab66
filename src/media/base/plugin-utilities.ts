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
} from "./bytes.ts";
export { getMuteStateFromFlag } from "./mute-state.ts";
export {
  copyProperties,
  deepClone,
  deepClone as deepCloneBasic,
  deepMerge,
} from "./object-copies.ts";
export {
  calculateScaleResolutionDownNumber,
  isPortrait,
  isRotate90Or270,
  loadImage,
  loadVideo,
} from "./pictures.ts";
export { isAudioWorkletSupported, isSetSinkIdSupported } from "./platform/features.ts";
export {
  getNetworkType,
  getNumNetworkType,
  setNetworkTypeFromWebRTC,
} from "./platform/network-type.ts";
export { isLangChinese } from "./platform/system.ts";
export { getReconnectionTimeout } from "./reconnection-pause.ts";
export { getTurnServer } from "./relay-servers.ts";
export { getLoggerUrl, isOverseaSdkAppId } from "./reports/report-address.ts";
export { buildSSOPackage, REPORT_TYPE } from "./reports/report-envelope.ts";
export { getEnv } from "./settings.ts";
export {
  convertObjectNumberToInt,
  formatedTime,
  getMediaStreamTrackInfo,
  getStringByteLength,
  normalizeUrl,
  stringify,
  stringifyIncludeValue,
} from "./text-forms.ts";
export * from "./type-tests.ts";
export { getValueType, isPlainObject } from "./value-types.ts";
export { getInternalVersion, getUint32Version } from "./version.ts";
export { getContainerFromElement, getViewListFromView } from "./views.ts";
export { delay, fibonacci, performanceNow, throttlePromise } from "./waiting.ts";

/** The first result that succeeds. */
export const promiseAny = Promise.any.bind(Promise);

/** The page may listen to plug-ins through a function of this name. */
export const glog: (...parts: unknown[]) => void =
  (globalThis as { glog?: (...parts: unknown[]) => void }).glog ?? (() => {});
