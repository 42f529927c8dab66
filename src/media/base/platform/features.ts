/*
 * Tests what the browser offers, mostly by looking whether a global or a member of a prototype
 * exists, without calling it. Where presence isn't enough, version limits from `environment` are
 * added, and `isUnifiedPlanDefault` opens a connection to find out. Constants are worked out once
 * when the module loads; the functions look again when called, though the versions they compare
 * stay fixed. Larger answers are built from smaller ones, so a changed limit in
 * `isAddTransceiverSupported` also changes `IS_SPC_SUPPORTED` and `isUnifiedPlanDefault`.
 */
import { environment } from "./environment.ts";

/**
 * Has to stay above the constants: some of them call functions declared further down, which read
 * these names while the module loads and would throw if they weren't set yet.
 */
const {
  IS_EDGE_LEGACY,
  IS_EDGE,
  IS_FIREFOX,
  IS_IOS,
  IS_PIMLO,
  IS_CHROME_IOS_ON_SAFARI_11_1_1,
  EDGE_MAJOR_VERSION,
  FIREFOX_MAJOR_VERSION,
  CHROME_MAJOR_VERSION,
  IOS_MAJOR_VERSION,
} = environment;

const AUDIO_CONTEXTS = ["AudioContext", "webkitAudioContext", "mozAudioContext", "msAudioContext"];
const PEER_CONNECTIONS = ["RTCPeerConnection", "webkitRTCPeerConnection", "RTCIceGatherer"];
const CODEC_INTERFACES = ["VideoDecoder", "VideoEncoder", "AudioEncoder", "AudioDecoder"];

/** A module with a function of 128-bit instructions. */
const SIMD_MODULE = Uint8Array.of(
  ...[0, 97, 115, 109, 1, 0, 0, 0, 1, 5, 1, 96, 0, 1, 123, 3],
  ...[2, 1, 0, 10, 10, 1, 8, 0, 65, 0, 253, 15, 253, 98, 11],
);

// What stays the same as long as the page is open.
export const isSetSinkIdSupported = hasMember("HTMLMediaElement", "setSinkId");
export const IS_SPC_SUPPORTED = isAddTransceiverSupported() && !isChromeBefore(86);
export const IS_RTC_RTP_SENDER_SUPPORTED = hasGlobal("RTCRtpSender");
export const IS_GET_SYNCHRONIZATION_SOURCES_SUPPORTED = hasMember(
  "RTCRtpReceiver",
  "getSynchronizationSources",
);
export const IS_JITTER_BUFFER_TARGET_SUPPORTED = hasMember("RTCRtpReceiver", "jitterBufferTarget");
export const IS_GET_SETTINGS_SUPPORTED = hasMember("MediaStreamTrack", "getSettings");
export const IS_GET_CAPABILITIES_SUPPORTED = hasMember("MediaStreamTrack", "getCapabilities");
export const IS_GET_CAPABILITIES_FROM_INPUTDEVICE_SUPPORTED = hasMember(
  "InputDeviceInfo",
  "getCapabilities",
);
/**
 * Where the user agent names no Chrome the major version is 0, so the member alone isn't enough
 * there.
 */
export const IS_INSERTABLE_STREAM_SUPPORTED =
  hasMember("RTCRtpSender", "createEncodedStreams") && CHROME_MAJOR_VERSION >= 86;
export const IS_SCRIPT_TRANSFORM_SUPPORTED = hasGlobal("RTCRtpScriptTransform");
/** Whether messages can travel inside a picture: for that, encoded frames have to be changed. */
export const IS_SEI_SUPPORTED =
  IS_RTC_RTP_SENDER_SUPPORTED && (IS_INSERTABLE_STREAM_SUPPORTED || IS_SCRIPT_TRANSFORM_SUPPORTED);

export function isBrowserSupported(): boolean {
  // The version is compared only where Edge is named, since `EDGE_MAJOR_VERSION` is 0 elsewhere
  // and would pass as old.
  const isOldEdge = IS_EDGE && EDGE_MAJOR_VERSION < 80;
  return !IS_EDGE_LEGACY && !isOldEdge && !isFirefoxBefore(56);
}

export function isWebRTCSupported(): boolean {
  return PEER_CONNECTIONS.some(hasGlobal);
}

export function isWebCodecsSupported(): boolean {
  return CODEC_INTERFACES.every(hasGlobal);
}

export function isGetUserMediaSupported(): boolean {
  // The older form of `getUserMedia` sits on `navigator` itself; either place counts.
  const page = globalThis.navigator as { getUserMedia?: unknown } | undefined;
  return Boolean(page?.getUserMedia) || canMediaDevices("getUserMedia");
}

export function isScreenCaptureApiAvailable(): boolean {
  return canMediaDevices("getDisplayMedia");
}

export function isWebAudioSupported(): boolean {
  return AUDIO_CONTEXTS.some(hasGlobal);
}

export function isAudioWorkletSupported(): boolean {
  return hasGlobal("AudioWorkletNode");
}

export function isWebSocketsSupported(): boolean {
  // `CLOSING` is 2 by the standard, so a missing `WebSocket`, or one without that constant, fails
  // the test.
  return globalThis.WebSocket?.CLOSING === 2;
}

export function isCanvasCaptureStreamAPISupported(): boolean {
  return hasMember("HTMLCanvasElement", "captureStream");
}

export function isCanvasSmallStreamSupported(): boolean {
  const canBeTrusted = !IS_PIMLO && !IS_IOS && !isChromeBefore(63);
  return canBeTrusted && isBrowserSupported() && isCanvasCaptureStreamAPISupported();
}

export function isScaleResolutionDownBySupported(): boolean {
  const isOldIos = IS_IOS && IOS_MAJOR_VERSION < 11;
  return !isChromeBefore(74) && !IS_EDGE_LEGACY && !isOldIos && !isFirefoxBefore(46);
}

/** Whether a second, smaller picture can be sent: drawn on a canvas, or shrunk by its sender. */
export function isSmallStreamSupported(): boolean {
  // Chrome 70 on a desktop shows why both are asked: the canvas is allowed from 63, shrinking by
  // the sender only from 74.
  return isCanvasSmallStreamSupported() || isScaleResolutionDownBySupported();
}

export function isAddTransceiverSupported(): boolean {
  // iOS 11 is refused even if the member exists, unless the flag for Chrome on iOS is set.
  const isIos11 = IS_IOS && IOS_MAJOR_VERSION === 11 && !IS_CHROME_IOS_ON_SAFARI_11_1_1;
  return !isIos11 && hasMember("RTCPeerConnection", "addTransceiver");
}

export function isUnifiedPlanDefault(): boolean {
  const hasDirections = hasMember("RTCRtpTransceiver", "currentDirection");
  if (!hasDirections || !isAddTransceiverSupported()) return false;

  let probe: RTCPeerConnection | undefined;
  try {
    const configuration: RTCConfiguration & { sdpSemantics: string } = {
      sdpSemantics: "unified-plan",
    };
    probe = new RTCPeerConnection(configuration);
    // Throws where the connection doesn't follow the unified plan, and the catch turns that into
    // false.
    probe.addTransceiver("audio");
    return true;
  } catch {
    return false;
  } finally {
    probe?.close();
  }
}

export function isGetReceiversSupported(): boolean {
  return hasMember("RTCPeerConnection", "getReceivers");
}

export function isGetSendersSupported(): boolean {
  return hasMember("RTCPeerConnection", "getSenders");
}

export function isGetTransceiversSupported(): boolean {
  return hasMember("RTCPeerConnection", "getTransceivers");
}

export function isStopTransceiverSupported(): boolean {
  return hasMember("RTCRtpTransceiver", "stop");
}

export function isReplaceTrackSupported(): boolean {
  return hasMember("RTCRtpSender", "replaceTrack");
}

export function isSetParametersSupported(): boolean {
  return hasMember("RTCRtpSender", "setParameters") && isGetSendersSupported();
}

export function isMediaStreamTrackProcessorSupported(): boolean {
  const canProcess = ["OffscreenCanvas", "MediaStreamTrackProcessor"].every(hasGlobal);
  return canProcess && isMediaStreamTrackGeneratorSupported();
}

export function isMediaStreamTrackGeneratorSupported(): boolean {
  return hasGlobal("MediaStreamTrackGenerator");
}

export function isRequestVideoFrameCallbackSupported(): boolean {
  return hasMember("HTMLVideoElement", "requestVideoFrameCallback");
}

export function isMediaSessionSupported(): boolean {
  return Boolean(globalThis.navigator?.mediaSession?.setActionHandler);
}

export function isWebTransportSupported(): boolean {
  return hasGlobal("WebTransport");
}

export function isSIMDSupported(): boolean {
  // `validate` checks the bytes without running them. The global is tested first, since naming a
  // missing `WebAssembly` would throw.
  return hasGlobal("WebAssembly") && WebAssembly.validate(SIMD_MODULE);
}

function hasGlobal(name: string): boolean {
  return name in globalThis;
}

function hasMember(interfaceName: string, member: string): boolean {
  // A missing interface becomes an empty object without a prototype, and so false. `in` also finds
  // inherited members and doesn't read them; reading a getter on a bare prototype could throw.
  const { prototype } = (Reflect.get(globalThis, interfaceName) ?? {}) as { prototype?: object };
  return prototype !== undefined && member in prototype;
}

function canMediaDevices(operation: keyof MediaDevices): boolean {
  // Browsers leave `mediaDevices` out on pages without a secure context.
  const devices: MediaDevices | undefined = globalThis.navigator?.mediaDevices;
  return devices !== undefined && operation in devices;
}

/** False where the browser isn't built on Chrome. */
function isChromeBefore(version: number): boolean {
  return CHROME_MAJOR_VERSION > 0 && CHROME_MAJOR_VERSION < version;
}

function isFirefoxBefore(version: number): boolean {
  // Needs `IS_FIREFOX`, because the version is 0 in other browsers, which would be below the
  // limits asked for here.
  return IS_FIREFOX && FIREFOX_MAJOR_VERSION < version;
}
