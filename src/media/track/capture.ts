/*
 * Turns a record of wishes into constraints and asks the browser for a stream. captureDevices
 * checks the platform, then runs getUserMedia under runWithRetry; after a failure worth retrying,
 * onError lets relax loosen the same record, and the next attempt builds its constraints from it
 * afresh. That shared record carries the changes from one attempt to the next. Device lists are
 * read beforehand to explain a missing device and to pick a front camera.
 */
import { runWithRetry } from "../base/retry.ts";
import type { FacingMode, VideoContentHint } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import { environment } from "../base/platform/environment.ts";
import { isMediaDevicesSupported, isUsedInHttpProtocol } from "../base/platform/media-devices.ts";
import { eventLogger, KIBANA_EVENT } from "../base/reports/event-log.ts";
import { loggerManager } from "../base/reports/logger.ts";
import { stringify } from "../base/text-forms.ts";
import { resumeAudioContext } from "./audio/audio-context.ts";
import { getCameras, getMicrophones, type DeviceRecord } from "./devices.ts";

export interface CaptureOptions {
  deviceId?: string;
  customSource?: MediaStreamTrack;
  useExactDeviceId?: boolean;
  retryWhenExactFailed?: boolean;
}

export interface AudioProcessing {
  echoCancellation: boolean;
  noiseSuppression: boolean;
  autoGainControl: boolean;
}

export interface VideoCaptureOptions extends CaptureOptions {
  facingMode?: FacingMode;
  contentHint?: VideoContentHint;
}

type EchoCancellation = boolean | "remote-only" | "all";

/** What to capture, and how. A device that refuses is asked for less and less: the record changes meanwhile. */
export interface DeviceCaptureOptions {
  audio?: boolean;
  video?: boolean;
  microphoneId?: string;
  cameraId?: string;
  /** Chooses the camera when no ID does. */
  facingMode?: FacingMode;
  width?: number;
  height?: number;
  frameRate?: number;
  /** Whether the picture may not be larger than wanted either; true when not given. */
  maxResolution?: boolean;
  echoCancellation?: EchoCancellation;
  noiseSuppression?: boolean;
  autoGainControl?: boolean;
  sampleRate?: number;
  channelCount?: number;
  /** Whether no other device will do. */
  useExactDeviceId?: boolean;
  /** Whether another device will do after all, once this one has failed. */
  retryWhenExactFailed?: boolean;
  /** Asks for the device and hardly anything else. */
  useDeviceIdOnly?: boolean;
  /** Asks for any device of the kind. */
  useTrueAsConstraint?: boolean;
}

/** What logs say of a device. */
export const CAPABILITIES_KEYS = [
  "width",
  "height",
  "frameRate",
  "facingMode",
  "sampleRate",
  "sampleSize",
  "channelCount",
  "deviceId",
  "min",
  "max",
] as const;

/** As long as a microphone is in use, Chromium takes a mere `false` for a wish and goes on as before. */
const OFF = { exact: false } as const;

/**
 * Counted after the first attempt, so a device is asked at most four times.
 */
const RETRIES = 3;
const RETRY_PAUSE_MS = 500;
/**
 * Other errors end the capture at once; a refused permission (NotAllowedError), for example, would
 * not change by asking again.
 */
const RETRIED_ERRORS = new Set(["NotReadableError", "OverconstrainedError", "AbortError"]);

const LOWERED_FRAME_RATE = 10;
const LOWEST_FRAME_RATE = 5;
const FULL_HD_PIXELS = 1920 * 1080;
/** Firefox on a Mac scales no picture that is smaller than this. */
const SMALLEST_SCALED_PIXELS = 352 * 288;

export function buildAudioConstraints(
  options: DeviceCaptureOptions,
): boolean | MediaTrackConstraints {
  if (!options.audio) return false;
  if (options.useTrueAsConstraint) return true;

  const { microphoneId, sampleRate, channelCount, echoCancellation } = options;
  // The DOM type of echoCancellation is replaced here because "all" and "remote-only" may be
  // passed too; the cast at the end restores the usual type.
  const constraints: Omit<MediaTrackConstraints, "echoCancellation"> & {
    echoCancellation: EchoCancellation | { exact: false };
  } = { echoCancellation: true, noiseSuppression: true, autoGainControl: true };
  if (sampleRate) constraints.sampleRate = sampleRate;
  if (microphoneId) constraints.deviceId = toDeviceConstraint(microphoneId, options);
  // With an ID and useDeviceIdOnly the three defaults above stay true, even where false was asked
  // for. Without an ID the flag changes nothing for a microphone.
  if (!microphoneId || !options.useDeviceIdOnly) {
    if (channelCount !== undefined) constraints.channelCount = channelCount;
    // False becomes exact, undefined becomes true, and a mode such as "all" goes through as it is.
    constraints.echoCancellation = echoCancellation === false ? OFF : (echoCancellation ?? true);
    constraints.noiseSuppression = options.noiseSuppression === false ? OFF : true;
    constraints.autoGainControl = options.autoGainControl === false ? OFF : true;
  }
  return constraints as MediaTrackConstraints;
}

export function buildVideoConstraints(
  options: DeviceCaptureOptions,
): boolean | MediaTrackConstraints {
  if (!options.video) return false;
  if (options.useTrueAsConstraint) return true;

  const { cameraId, facingMode, width, height, frameRate } = options;
  const constraints: MediaTrackConstraints = {};
  if (cameraId) constraints.deviceId = toDeviceConstraint(cameraId, options);
  else if (facingMode) constraints.facingMode = facingMode;
  // Needs an ID or a side to hold on to; with neither, the size wishes are still sent.
  if (options.useDeviceIdOnly && (cameraId || facingMode)) return constraints;

  // A width of 1280 gives ideal and max 1280, or ideal alone in Firefox and once relaxPicture has
  // lifted the maximum.
  const hasMaximum = options.maxResolution !== false && !environment.IS_FIREFOX;
  const toSize = (size: number) => (hasMaximum ? { ideal: size, max: size } : { ideal: size });
  // On such a browser 320x240 (76,800 pixels, below 101,376) is asked for as plain numbers;
  // 640x480 gets the usual form. Both sides must be known.
  const isUnscaled =
    environment.IS_FIREFOX &&
    environment.IS_MAC &&
    width &&
    height &&
    width * height < SMALLEST_SCALED_PIXELS;
  if (width) constraints.width = isUnscaled ? width : toSize(width);
  if (height) constraints.height = isUnscaled ? height : toSize(height);
  if (frameRate) constraints.frameRate = frameRate;
  // With no wish left, true asks for any camera.
  return Object.keys(constraints).length > 0 ? constraints : true;
}

/** Captures a microphone, a camera or both. Devices that are busy get some time and simpler wishes. */
export async function captureDevices(options: DeviceCaptureOptions): Promise<MediaStream> {
  if (isMediaDevicesSupported()) return getUserMediaWithRetry(options);

  const key = isUsedInHttpProtocol() ? "NOT_SUPPORTED_HTTP" : "NOT_SUPPORTED_MEDIA";
  throw new CoreRtcError({
    code: CoreErrorCode.NOT_SUPPORTED,
    message: composeErrorMessage({ key }),
  });
}

/**
 * Each attempt gets the same options object, which relax changes. The caller's record is therefore
 * altered after a failure and shouldn't be reused for another capture.
 */
const getUserMediaWithRetry = runWithRetry({
  retryFunction: getUserMedia,
  settings: { retries: RETRIES, timeout: RETRY_PAUSE_MS },
  onError({ error, retry, reject, retryFuncArgs: [options], retriedCount }) {
    // Not awaited: logging must not hold up the retry.
    void logWantedDevices(options);
    if (!RETRIED_ERRORS.has((error as Error).name)) {
      reject(error);
      return;
    }
    // retriedCount is 0 at the first failure, so relax counts from 1. It must run before retry,
    // which would otherwise send the same wishes again.
    relax(options, retriedCount + 1);
    retry();
  },
  onRetrying: (count) =>
    loggerManager.warn(`getUserMedia NotReadableError observed, retrying [${count}/${RETRIES}]`),
  onRetryFailed: (error) =>
    eventLogger.logFailedEvent({ eventType: KIBANA_EVENT.GET_USER_MEDIA_RETRY, error }),
  onRetrySuccess(count) {
    const eventType = KIBANA_EVENT.GET_USER_MEDIA_RETRY;
    eventLogger.logSuccessEvent({ eventType });
    eventLogger.uploadEvent({ log: `stat-${eventType}-success-${count}` });
  },
});

async function getUserMedia(options: DeviceCaptureOptions): Promise<MediaStream> {
  const constraints = {
    audio: buildAudioConstraints(options),
    video: buildVideoConstraints(options),
  };
  loggerManager.info("getUserMedia with constraints: ", JSON.stringify(constraints));
  // Listed before the device is asked, so that an empty list can explain a NotFoundError below.
  const microphones = options.audio ? await getMicrophones() : [];
  if (options.audio) loggerManager.info("microphones: ", describeDevices(microphones, 8));
  const cameras = options.video ? await getCameras() : [];
  if (options.video) loggerManager.info("cameras: ", describeDevices(cameras));
  // Changes the constraints in place, so it has to come before the call to the browser.
  if (typeof constraints.video === "object") avoidInfraredCamera(constraints.video, cameras);

  let stream: MediaStream;
  try {
    stream = await navigator.mediaDevices.getUserMedia(constraints);
  } catch (error) {
    const isMissing = (error as Error).name === "NotFoundError";
    const hasNoMicrophone = isMissing && options.audio && microphones.length === 0;
    const hasNoCamera = isMissing && options.video && cameras.length === 0;
    throw toCaptureError(error as OverconstrainedError, hasNoMicrophone, hasNoCamera);
  }
  for (const track of stream.getTracks()) checkCapabilities(track, options);
  if (options.audio) void resumeAudioContext();
  return stream;
}

/** What the next attempt may do without. A device that was asked for by name stays the only one. */
function relax(options: DeviceCaptureOptions, failures: number): void {
  // An exact device loses its exactness at the first failure if retryWhenExactFailed is set, and
  // the third can then drop the ID. Without that flag it stays exact, and the last attempt repeats
  // the wishes of the one before.
  if (failures === 1) {
    if (options.video) relaxPicture(options);
    if (options.retryWhenExactFailed && options.useExactDeviceId) options.useExactDeviceId = false;
  } else if (failures === 2) {
    options.useDeviceIdOnly = true;
  } else if (failures === 3 && !options.useExactDeviceId) {
    options.useTrueAsConstraint = true;
  }
}

function relaxPicture(options: DeviceCaptureOptions): void {
  options.maxResolution = false;
  const { frameRate, width = 0, height = 0 } = options;
  // Safari keeps its frame rate above 1920x1080 (2,073,600 pixels); an unknown size counts as 0
  // and is lowered.
  const canLower = !environment.IS_SAFARI || width * height <= FULL_HD_PIXELS;
  // 30 becomes 10, while 10 or 8 becomes 5. Without a frame rate there is nothing to lower.
  if (frameRate && canLower)
    options.frameRate = frameRate > LOWERED_FRAME_RATE ? LOWERED_FRAME_RATE : LOWEST_FRAME_RATE;
}

function toDeviceConstraint(
  deviceId: string,
  { useExactDeviceId }: DeviceCaptureOptions,
): ConstrainDOMString {
  // A bare ID is a preference, and the browser may open another device; exact makes it fail
  // instead.
  return useExactDeviceId ? { exact: deviceId } : deviceId;
}

/** Some laptops have a second front camera that only logs people in. */
function avoidInfraredCamera(constraints: MediaTrackConstraints, cameras: DeviceRecord[]): void {
  // Only a front camera chosen by side is looked at; an ID is left as it is.
  if (constraints.facingMode !== "user" || constraints.deviceId) return;

  const camera = cameras.find(
    ({ label }) => label.includes("facing front") && !label.includes("infrared"),
  );
  if (!camera) return;

  // Given as a preference and not as exact, so the browser may still open another camera if this
  // one can't be had.
  constraints.deviceId = camera.deviceId;
  loggerManager.info("exclude infrared camera: ", JSON.stringify(constraints));
}

function toCaptureError(
  { name, message, constraint }: OverconstrainedError,
  hasNoMicrophone: boolean | undefined,
  hasNoCamera: boolean | undefined,
): CoreRtcError {
  // When both are missing, the microphone is the one named.
  const missing =
    (hasNoMicrophone && "MICROPHONE_NOT_FOUND") || (hasNoCamera && "CAMERA_NOT_FOUND");
  return new CoreRtcError({
    code: CoreErrorCode.INITIALIZE_FAILED,
    name,
    message: missing ? composeErrorMessage({ key: missing }) : message,
    constraint,
  });
}

function checkCapabilities(track: MediaStreamTrack, { echoCancellation }: DeviceCaptureOptions) {
  // Some browsers have no getCapabilities; the check is then left out.
  const capabilities = track.getCapabilities?.();
  if (!capabilities) return;

  loggerManager.info(`${track.kind} capabilities: `, describeCapabilities(capabilities));
  const modes = capabilities.echoCancellation as EchoCancellation[] | undefined;
  // Only a warning: the stream is already open. With modes [true, false], a wish for "all" is
  // logged.
  if (modes && echoCancellation !== undefined && !modes.includes(echoCancellation))
    loggerManager.warn(
      `Invalid argument for 'echoCancellation'. Expected one of ${JSON.stringify(modes)}, but received '${echoCancellation}'`,
    );
}

async function logWantedDevices({ microphoneId, cameraId }: DeviceCaptureOptions): Promise<void> {
  const microphones = microphoneId ? await getMicrophones() : [];
  const cameras = cameraId ? await getCameras() : [];
  for (const device of [...microphones, ...cameras]) {
    const isWanted = device.deviceId === microphoneId || device.deviceId === cameraId;
    if (isWanted && device.getCapabilities)
      loggerManager.warn(describeCapabilities(device.getCapabilities()));
  }
}

function describeCapabilities(capabilities: MediaTrackCapabilities): string {
  return stringify(capabilities, { keysToInclude: CAPABILITIES_KEYS });
}

function describeDevices(devices: DeviceRecord[], groupIdLength?: number): string {
  // slice with an undefined end keeps the whole group ID; microphones are logged with 8 characters
  // of it.
  return devices
    .map(
      ({ label, deviceId, groupId }) => `${label} ${deviceId} ${groupId.slice(0, groupIdLength)}`,
    )
    .join(", ");
}
