/*
 * Collects what the browser can do into a report, and judges from it whether calls work. Four
 * steps find the system, the interfaces, the codecs and the devices; each leaves its result in a
 * field of the instance as well as returning it. The verdict takes a new report every time and
 * gives the first hindrance found in it.
 */
import { browserSupport } from "#media-cloud";

import { type DeviceLists, listDevices } from "./device-lists.ts";

export interface SystemRecord {
  readonly UA: string;
  readonly OS: string;
  readonly browser: { readonly name: string; readonly version: string };
  readonly displayResolution: string;
  /** The number of processors, where the browser tells it. */
  readonly hardwareConcurrency?: number;
}

/**
 * Taken from the function, so a query added there is part of the report's type too.
 */
type Interfaces = ReturnType<typeof findInterfaces>;

interface Codecs {
  readonly isH264EncodeSupported: boolean;
  readonly isVp8EncodeSupported: boolean;
  readonly isH264DecodeSupported: boolean;
  readonly isVp8DecodeSupported: boolean;
}

interface Report {
  readonly system: SystemRecord;
  readonly APISupported: Interfaces;
  readonly codecsSupported: Codecs;
  readonly devices: DeviceLists;
}

const VIDEO_CAPTURES = ["captureStream", "mozCaptureStream", "webkitCaptureStream"];

/** Finds out what this browser offers for calls. Each field holds what was found last. */
export class RtcDetect {
  /**
   * Null until the method that fills it has run for the first time, like the fields below.
   */
  system: SystemRecord | null = null;
  APISupported: Interfaces | null = null;
  codecsSupported: Codecs | null = null;
  devices: DeviceLists | null = null;
  report: Report | null = null;

  /** Whether calls work here, and if not, why. */
  async isQVMRSupported(): Promise<{ result: boolean; reason?: string }> {
    // This goes through the whole report, so permitted cameras are opened for a moment too, though
    // the verdict doesn't depend on devices.
    const reason = findHindrance(await this.getReportAsync());
    return reason ? { result: false, reason } : { result: true };
  }

  async getReportAsync(): Promise<Report> {
    const system = this.getSystem();
    const APISupported = this.getAPISupported();
    const codecsSupported = await this.getCodecAsync();
    const devices = await this.getDevicesAsync();
    // Stored only when all four steps have succeeded. If one fails, the former report stays, while
    // the steps before it have already renewed their fields.
    this.report = { system, APISupported, codecsSupported, devices };
    return this.report;
  }

  getSystem(): SystemRecord {
    const { userAgent, hardwareConcurrency } = navigator;
    const { os, displayResolution } = browserSupport.basis();
    const { browserName, browserVersion } = browserSupport.getBrowserInfo();
    this.system = {
      UA: userAgent,
      OS: os,
      browser: { name: browserName, version: browserVersion },
      displayResolution,
      hardwareConcurrency,
    };
    return this.system;
  }

  getAPISupported(): Interfaces {
    this.APISupported = findInterfaces();
    return this.APISupported;
  }

  async getCodecAsync(): Promise<Codecs> {
    const { detail } = await browserSupport.checkSystemRequirementsInternal();
    const { isH264EncodeSupported, isVp8EncodeSupported } = detail;
    const { isH264DecodeSupported, isVp8DecodeSupported } = detail;
    this.codecsSupported = {
      isH264EncodeSupported,
      isVp8EncodeSupported,
      isH264DecodeSupported,
      isVp8DecodeSupported,
    };
    return this.codecsSupported;
  }

  /** Opens each camera for a moment if the user has allowed that already. */
  async getDevicesAsync(): Promise<DeviceLists> {
    // On an unencrypted page, or without media devices, this is an empty object: its lists are
    // then undefined, not empty.
    this.devices = await listDevices();
    return this.devices;
  }

  /** Fails where the browser doesn't tell. */
  isHardWareAccelerationEnabled(): Promise<boolean> {
    return browserSupport.isHardwareEncoderUsed();
  }
}

/**
 * One of the three capture names is enough. Without MediaStreamTrack the lookup falls back to an
 * empty object and gives false; HTMLVideoElement has to exist.
 */
function findInterfaces() {
  return {
    isUserMediaSupported: browserSupport.isMediaDevicesSupported(),
    isWebRTCSupported: browserSupport.isWebRTCSupported(),
    isWebSocketSupported: browserSupport.isWebSocketsSupported(),
    isWebAudioSupported: browserSupport.isWebAudioSupported(),
    isScreenCaptureAPISupported: browserSupport.isScreenCaptureApiAvailable(),
    isCanvasCapturingSupported: browserSupport.isCanvasCaptureStreamAPISupported(),
    isVideoCapturingSupported: VIDEO_CAPTURES.some((name) => name in HTMLVideoElement.prototype),
    isRTPSenderReplaceTracksSupported: browserSupport.isReplaceTrackSupported(),
    isApplyConstraintsSupported:
      "applyConstraints" in (globalThis.MediaStreamTrack?.prototype ?? {}),
  };
}

/** The first thing that calls can't do without. */
function findHindrance({ APISupported, codecsSupported }: Report): string | undefined {
  // The order decides which reason is told: with both WebRTC and WebSocket missing, only WebRTC is
  // named.
  if (!APISupported.isWebRTCSupported) return "Your browser does not support WebRTC.";
  if (!APISupported.isWebSocketSupported) return "Your browser does not support WebSocket.";
  if (!APISupported.isUserMediaSupported) return "Your browser does not support getUserMedia.";

  const { isH264EncodeSupported, isVp8EncodeSupported } = codecsSupported;
  // One encoder is enough: without H264 but with VP8 the check goes on to the decoders, where the
  // same holds.
  if (!isH264EncodeSupported && !isVp8EncodeSupported)
    return `isH264EncodeSupported: ${isH264EncodeSupported} isVp8EncodeSupported: ${isVp8EncodeSupported} `;
  const { isH264DecodeSupported, isVp8DecodeSupported } = codecsSupported;
  if (!isH264DecodeSupported && !isVp8DecodeSupported)
    return `isH264DecodeSupported: ${isH264DecodeSupported} isVp8DecodeSupported: ${isVp8DecodeSupported} `;

  // Asked last, so a browser that lacks something particular is told that instead.
  if (!browserSupport.isBrowserSupported())
    return "your browser does not qualify, it is recommended to use Chrome and firefox.";
  return undefined;
}
