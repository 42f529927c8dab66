import { CoreRtcError } from "./errors/core-rtc-error.ts";
import { CoreErrorCode } from "./errors/error-codes.ts";
import type { VideoProfile } from "./profiles.ts";

/** In pixels. */
export interface Size {
  width: number;
  height: number;
}

export async function loadImage(source: string | HTMLImageElement): Promise<HTMLImageElement> {
  const image = typeof source === "string" ? new Image() : source;
  if (image.complete && image.naturalWidth > 0) return image;

  return new Promise((resolve, reject) => {
    image.addEventListener("load", () => resolve(image), { once: true });
    image.addEventListener(
      "error",
      () =>
        reject(
          new CoreRtcError({
            code: CoreErrorCode.INVALID_PARAMETER,
            message: `load image failed, url: ${describeSource(source)}`,
          }),
        ),
      { once: true },
    );
    if (typeof source !== "string") return;

    image.crossOrigin = "anonymous";
    image.src = source;
  });
}

/** A silent, endless video, once it plays. */
export async function loadVideo(address: string): Promise<HTMLVideoElement> {
  const video = document.createElement("video");
  Object.assign(video, { crossOrigin: "anonymous", muted: true, loop: true, playsInline: true });
  video.src = address;
  try {
    await video.play();
  } catch (error) {
    throw video.error ?? error;
  }
  return video;
}

export function isRotate90Or270(degrees: number): boolean {
  return degrees === 90 || degrees === 270;
}

/** How large a picture is once it has been turned. */
export function turnSize({ width, height }: Size, degrees: number): Size {
  return isRotate90Or270(degrees) ? { width: height, height: width } : { width, height };
}

/** Whether the device is held upright. */
export function isPortrait(): boolean {
  const orientation = globalThis.screen?.orientation?.type;
  if (orientation) return orientation.includes("portrait");

  const { orientation: degrees } = window as { orientation?: number };
  return degrees === 0 || degrees === 180;
}

/** The factor by which the encoder shrinks a captured picture to the profile's size. It never enlarges. */
export function calculateScaleResolutionDownNumber(
  settings: Pick<MediaTrackSettings, "width" | "height">,
  profile: Pick<VideoProfile, "width" | "height">,
): number {
  const { width = profile.width, height = profile.height } = settings;
  const captured = [width, height].toSorted((a, b) => a - b);
  const wanted = [profile.width, profile.height].toSorted((a, b) => a - b);
  return Math.max(1, Math.min(captured[0] / wanted[0], captured[1] / wanted[1]));
}

/** A picture that is in the address itself may be megabytes long. */
function describeSource(source: string | HTMLImageElement): string {
  const address = typeof source === "string" ? source : source.src;
  return address.startsWith("data:") ? address.slice(0, address.search(/[;,]|$/)) : address;
}
