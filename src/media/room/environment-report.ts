/*
 * Gathers facts about the browser, its codecs and the devices, and uploads them as two events. The
 * codec support comes in through `detail`, while browser and devices are looked up here. The first
 * event is also written to the log, and a wider codec detection runs after both.
 */
import type { SystemDetail } from "../base/platform/capability-check.ts";
import { detectVideoCodecCapabilities } from "../base/platform/codec-report.ts";
import { basis } from "../base/platform/detection.ts";
import { eventLogger } from "../base/reports/event-log.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { getDevices } from "../track/devices.ts";

/** Tells the report service with which browser and devices somebody joins. */
export async function reportEnvironment(detail: SystemDetail): Promise<void> {
  const browser = basis();
  // The devices are counted while this object is built, so nothing is uploaded before that has
  // ended.
  const stats = JSON.stringify({
    browser: browser.browser,
    os: browser.os,
    qvmr: {
      webRTC: browser.isWebRTCSupported,
      getUserMedia: browser.isGetUserMediaSupported,
      webSocket: browser.isWebSocketsSupported,
      screenShare: browser.isScreenShareSupported,
      webAudio: browser.isWebAudioSupported,
      h264Encode: detail.isH264EncodeSupported,
      h264Decode: detail.isH264DecodeSupported,
      vp8Encode: detail.isVp8EncodeSupported,
      vp8Decode: detail.isVp8DecodeSupported,
      h265Encode: detail.isH265EncodeSupported,
      h265Decode: detail.isH265DecodeSupported,
    },
    devices: await countDevices(),
  });
  eventLogger.uploadEvent({ log: `qvmrstats-${stats}` });
  loggerManager.info(`QvmrStats-${stats}`);

  const { isWebCodecSupported, isMediaSessionSupported, isWebTransportSupported } = browser;
  const advanced = { isWebCodecSupported, isMediaSessionSupported, isWebTransportSupported };
  eventLogger.uploadEvent({ log: `qvmradvancedstats-${JSON.stringify(advanced)}` });
  // Comes last, so the events don't wait for it, though the returned promise does.
  await detectVideoCodecCapabilities();
}

async function countDevices(): Promise<{ microphone?: number; camera?: number }> {
  try {
    const devices = await getDevices();
    // Only inputs count: two microphones, a camera and a speaker give 2 and 1.
    const count = (kind: string) => devices.filter((device) => device.kind === kind).length;
    return { microphone: count("audioinput"), camera: count("videoinput") };
  } catch (error) {
    loggerManager.info("the devices can't be counted", error);
    // Empty rather than zeros, so "unknown" differs from "none", and the rest of the report still
    // goes out.
    return {};
  }
}
