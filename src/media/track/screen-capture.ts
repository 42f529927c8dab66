import type { VideoContentHint } from "../base/enums.ts";
import { environment } from "../base/platform/environment.ts";
import { loggerManager } from "../base/reports/logger.ts";
import type { AudioProcessing } from "./capture.ts";
import { generateTrackId } from "./track-id.ts";

export interface ScreenCaptureOptions extends Partial<AudioProcessing> {
  /** What the caller has captured already: then nobody is asked. */
  videoTrack?: MediaStreamTrack;
  audioTrack?: MediaStreamTrack;
  contentHint?: VideoContentHint;
  /** Whether what the surface plays is captured too, where browsers can. */
  systemAudio?: boolean;
  /** The only part of the page that is seen, when the user chooses this page. */
  captureElement?: HTMLElement;
  /** "current-tab" or what browsers call a surface. */
  preferDisplaySurface?: string;
}

export interface DisplayCaptureOptions extends ScreenCaptureOptions {
  width?: number;
  height?: number;
  frameRate?: number;
}

/** What TypeScript doesn't know yet of screen capture. */
interface DisplayConstraints extends DisplayMediaStreamOptions {
  preferCurrentTab: boolean;
  systemAudio: "include";
  selfBrowserSurface: "include";
  surfaceSwitching: "include";
}
interface HandleOwner {
  setCaptureHandleConfig?(config: {
    handle: string;
    exposeOrigin: boolean;
    permittedOrigins: string[];
  }): void;
}
interface CapturedSurfaceTrack extends MediaStreamTrack {
  getCaptureHandle?(): { handle?: string } | null;
  cropTo?(target: object): Promise<void>;
}
declare const CropTarget: { fromElement(element: HTMLElement): Promise<object> };

const CURRENT_TAB = "current-tab";
const SYSTEM_AUDIO_SAMPLE_RATE = 48_000;
const FIRST_CHROME_WITH_SYSTEM_AUDIO = 74;

/** By it this page knows itself among captured surfaces. */
const pageHandle = generateTrackId();
declarePageHandle();

/** Lets the user choose what to share. Fails with the browser's own error. */
export async function getDisplayMediaStream(options: DisplayCaptureOptions): Promise<MediaStream> {
  const constraints = toConstraints(options);
  loggerManager.info(`getDisplayMedia with constraints: ${JSON.stringify(constraints)}`);
  const stream = await navigator.mediaDevices.getDisplayMedia(constraints);

  if (options.systemAudio && stream.getAudioTracks().length === 0 && !canCaptureSystemAudio())
    loggerManager.warn("Your browser not support capture system audio");
  const [track] = stream.getVideoTracks();
  if (track) {
    await limitFrameRate(track, options);
    await cropToElement(track, options.captureElement);
  }
  return stream;
}

/** Whether the track shows this page; nothing where the browser doesn't tell. */
export function isThisPageCaptured(track: MediaStreamTrack | null): boolean | undefined {
  const { getCaptureHandle } = (track ?? {}) as Partial<CapturedSurfaceTrack>;
  if (!getCaptureHandle) return undefined;

  try {
    return getCaptureHandle.call(track)?.handle === pageHandle;
  } catch {
    // Some surfaces refuse the question.
    return undefined;
  }
}

function declarePageHandle(): void {
  const devices = globalThis.navigator?.mediaDevices as HandleOwner | undefined;
  try {
    devices?.setCaptureHandleConfig?.({
      handle: pageHandle,
      exposeOrigin: true,
      permittedOrigins: ["*"],
    });
  } catch {
    // Pages inside other pages may not: nobody then knows what is captured.
  }
}

function toConstraints(options: DisplayCaptureOptions): DisplayConstraints {
  const { width, height, frameRate, preferDisplaySurface, captureElement } = options;
  return {
    preferCurrentTab: preferDisplaySurface === CURRENT_TAB || captureElement !== undefined,
    systemAudio: "include",
    selfBrowserSurface: "include",
    surfaceSwitching: "include",
    video: {
      width: toSizeConstraint(width),
      height: toSizeConstraint(height),
      frameRate,
      displaySurface: preferDisplaySurface ?? "monitor",
    },
    audio: options.systemAudio && {
      echoCancellation: options.echoCancellation ?? true,
      noiseSuppression: options.noiseSuppression ?? false,
      autoGainControl: options.autoGainControl ?? false,
      sampleRate: SYSTEM_AUDIO_SAMPLE_RATE,
    },
  };
}

function toSizeConstraint(size: number | undefined): ConstrainULongRange | undefined {
  if (size === undefined) return undefined;
  return environment.IS_SAFARI ? { max: size } : { ideal: size, max: size };
}

function canCaptureSystemAudio(): boolean {
  const { IS_CHROME, IS_SAFARI, IS_FIREFOX, CHROME_MAJOR_VERSION } = environment;
  const isOldChrome = IS_CHROME && CHROME_MAJOR_VERSION < FIRST_CHROME_WITH_SYSTEM_AUDIO;
  return !isOldChrome && !IS_SAFARI && !IS_FIREFOX;
}

/** Only a running capture takes a lower limit. */
async function limitFrameRate(
  track: MediaStreamTrack,
  { width, height, frameRate }: DisplayCaptureOptions,
): Promise<void> {
  if (!frameRate) return;

  try {
    const range = { min: frameRate, ideal: frameRate };
    await track.applyConstraints({ frameRate: range, width, height });
  } catch (error) {
    loggerManager.warn(`screen applyConstraints failed: ${String(error)}`);
  }
}

async function cropToElement(
  track: CapturedSurfaceTrack,
  element: HTMLElement | undefined,
): Promise<void> {
  const canCrop = "CropTarget" in globalThis && track.cropTo;
  if (!element || !canCrop || !isThisPageCaptured(track)) return;

  try {
    await track.cropTo!(await CropTarget.fromElement(element));
  } catch (error) {
    loggerManager.warn(`cropTo target failed ${String(error)}`);
  }
}
