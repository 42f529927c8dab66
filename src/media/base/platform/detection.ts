/** What plug-ins can ask of this browser: their `core.rtcDectection` is all that stands here. */
import { currentBrowser } from "./browser.ts";
import { getDisplayResolution } from "./display.ts";
import {
  isGetUserMediaSupported,
  isMediaSessionSupported,
  isScreenCaptureApiAvailable,
  isWebAudioSupported,
  isWebRTCSupported,
  isWebSocketsSupported,
  isWebTransportSupported,
} from "./features.ts";
import { getPlatformName } from "./system.ts";

export { isSelectedCandidatePair } from "../candidate-pairs.ts";
export { getBrowserInfo } from "./browser.ts";
export {
  capabilityCheck,
  checkSystemRequirementsInternal,
  decodeSupportStatus,
  encodeSupportStatus,
  isQVMRSupported,
} from "./capability-check.ts";
export * from "./codec-report.ts";
export { getDisplayResolution } from "./display.ts";
export * from "./features.ts";
export { isHardwareEncoderUsed } from "./hardware-encoder.ts";
export { HTTPS_API, isMediaDevicesSupported, isUsedInHttpProtocol } from "./media-devices.ts";

/** What is told of every browser that joins. */
export function basis() {
  // Without a `navigator` this is undefined, which just leaves the prefix out. With name "Chrome"
  // and version "120.0" the text is "Chrome/120.0", or "mini/Chrome/120.0" when the user agent
  // holds "miniProgram".
  const isMiniProgram = globalThis.navigator?.userAgent.includes("miniProgram");
  const { name, version } = currentBrowser;
  // The flags come straight from the feature tests at the time of the call, not from the record of
  // the capability check, so no check has to run first.
  return {
    browser: `${isMiniProgram ? "mini/" : ""}${name}/${version}`,
    os: getPlatformName(),
    displayResolution: getDisplayResolution(),
    isScreenShareSupported: isScreenCaptureApiAvailable(),
    isWebRTCSupported: isWebRTCSupported(),
    isGetUserMediaSupported: isGetUserMediaSupported(),
    isWebAudioSupported: isWebAudioSupported(),
    isWebSocketsSupported: isWebSocketsSupported(),
    isWebCodecSupported: isWebCodecSupported(),
    isMediaSessionSupported: isMediaSessionSupported(),
    isWebTransportSupported: isWebTransportSupported(),
  };
}

/**
 * Tells of each interface by itself, where `isWebCodecsSupported` gives one answer for four and
 * leaves out `ImageDecoder`. The result is an object, truthy even if every field is false, so
 * callers must read the fields.
 */
export function isWebCodecSupported() {
  return {
    AudioDecoder: "AudioDecoder" in globalThis,
    AudioEncoder: "AudioEncoder" in globalThis,
    VideoDecoder: "VideoDecoder" in globalThis,
    VideoEncoder: "VideoEncoder" in globalThis,
    ImageDecoder: "ImageDecoder" in globalThis,
  };
}
