/*
 * Asks the browser how well it encodes and decodes each video codec and turns the answers into
 * numbers for the counters. `detectVideoCodecCapabilities` asks for both directions at once,
 * counts what came back, then counts the H.264 profiles read from the capabilities of sender and
 * receiver. `joinDigits` packs the answers and the numbers of system and browser into one value.
 * Failed queries are logged and leave gaps or false flags.
 */
import { kvStatManager } from "../reports/counters.ts";
import { loggerManager } from "../reports/logger.ts";
import { getBrowserNumber, getOsNumber } from "./system.ts";

interface ProfileLevels {
  base: boolean;
  main: boolean;
  high: boolean;
}

type Direction = "encodingInfo" | "decodingInfo";
type Capabilities = Map<string, MediaCapabilitiesInfo>;

const REPORTED_CODECS = ["H264", "VP8", "VP9", "AV1", "H265"];
const CODEC_NUMBERS = new Map([
  ["h264", 1],
  ["h265", 2],
  ["vp8", 3],
  ["vp9", 4],
  ["av1", 5],
]);
const ENCODER_KEY = 513707;
const DECODER_KEY = 514713;

/** How the first byte of a "profile-level-id" names the profile. */
const PROFILES = new Map<string | undefined, keyof ProfileLevels>([
  ["42", "base"],
  ["4d", "main"],
  ["64", "high"],
]);

let isReported = false;

/** Counts, once a page, what this system and browser encode and decode. */
export async function detectVideoCodecCapabilities(): Promise<void> {
  const isCountable = getOsNumber() > 0 && getBrowserNumber() > 0;
  // Without both numbers a count couldn't be told apart by system and browser, so nothing is sent,
  // and a later call may still report.
  if (isReported || !isCountable || !globalThis.navigator?.mediaCapabilities?.encodingInfo) return;

  // Set before the first await, so a call made meanwhile doesn't count twice. After a failure it
  // stays set, and there is no second try.
  isReported = true;
  try {
    const [encoders, decoders] = await Promise.all([
      detectVideoEncoderCapabilities(REPORTED_CODECS),
      detectVideoDecoderCapabilities(REPORTED_CODECS),
    ]);
    countCapabilities(ENCODER_KEY, encoders);
    countCapabilities(DECODER_KEY, decoders);

    const { sender, receiver } = getH264ProfileLevelIds();
    const profiles: [key: number, isSupported: boolean][] = [
      [513708, sender.high],
      [513709, sender.main],
      [514714, receiver.high],
      [514715, receiver.main],
    ];
    // Unsupported profiles are counted too, with a last digit of 0: system 2, browser 3 and false
    // give 230.
    for (const [key, isSupported] of profiles) {
      const value = joinDigits(getOsNumber(), getBrowserNumber(), isSupported);
      kvStatManager.addEnum({ key, value });
    }
  } catch (error) {
    loggerManager.info("detectVideoCodecCapabilities failed", error);
  }
}

/** What the browser says of encoding for a call, by the names of the codecs. */
export function detectVideoEncoderCapabilities(
  codecs: readonly string[],
  ...picture: PictureArguments
): Promise<Capabilities> {
  return askCapabilities("encodingInfo", codecs, picture);
}

export function detectVideoDecoderCapabilities(
  codecs: readonly string[],
  ...picture: PictureArguments
): Promise<Capabilities> {
  return askCapabilities("decodingInfo", codecs, picture);
}

type PictureArguments = [width?: number, height?: number, frameRate?: number, bitrate?: number];

/** A question that fails ends the series; what is known by then counts. */
async function askCapabilities(
  direction: Direction,
  codecs: readonly string[],
  [width = 1920, height = 1080, framerate = 30, bitrate = 3000]: PictureArguments,
): Promise<Capabilities> {
  const capabilities: Capabilities = new Map();
  try {
    // One after another, in the given order: if VP9 fails, the map holds H264 and VP8, and AV1 and
    // H265 aren't asked.
    for (const codec of codecs) {
      const video = { contentType: `video/${codec}`, width, height, framerate, bitrate };
      const info = await navigator.mediaCapabilities[direction]({ type: "webrtc", video });
      capabilities.set(codec, info);
    }
  } catch (error) {
    loggerManager.info(`${direction} failed`, error);
  }
  return capabilities;
}

/** The H.264 profiles that this browser sends and receives. */
export function getH264ProfileLevelIds(): { sender: ProfileLevels; receiver: ProfileLevels } {
  const sender: ProfileLevels = { base: false, main: false, high: false };
  const receiver: ProfileLevels = { base: false, main: false, high: false };
  try {
    markProfiles(sender, globalThis.RTCRtpSender?.getCapabilities?.("video"));
    markProfiles(receiver, globalThis.RTCRtpReceiver?.getCapabilities?.("video"));
  } catch (error) {
    loggerManager.warn("get H264 profile levelId failed", error);
  }
  return { sender, receiver };
}

function markProfiles(levels: ProfileLevels, capabilities?: RTCRtpCapabilities | null): void {
  for (const { mimeType, sdpFmtpLine = "" } of capabilities?.codecs ?? []) {
    if (mimeType.toLowerCase() !== "video/h264") continue;

    // Takes the first two hex digits: "42e01f" gives "42" and so `base`. An entry without the
    // parameter leaves `start` undefined, finds no profile and marks nothing.
    const [, start] = /profile-level-id=([\da-f]{2})/i.exec(sdpFmtpLine) ?? [];
    const profile = PROFILES.get(start?.toLowerCase());
    if (profile) levels[profile] = true;
  }
}

function countCapabilities(key: number, capabilities: Capabilities): void {
  for (const [codec, { supported, powerEfficient }] of capabilities) {
    const number = CODEC_NUMBERS.get(codec.toLowerCase()) ?? 0;
    const value = joinDigits(number, supported, powerEfficient, getOsNumber(), getBrowserNumber());
    kvStatManager.addEnum({ key, value, useUV: false });
  }
}

function joinDigits(...digits: (number | boolean)[]): number {
  // The order of the arguments is the format: codec 1, supported, not power efficient, system 2
  // and browser 3 give 11023. A leading 0 would vanish and shorten the number, so the first digit
  // should not be 0.
  return Number(digits.map(Number).join(""));
}
