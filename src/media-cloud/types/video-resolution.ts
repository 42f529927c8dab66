import { QVMRVideoResolutionMode } from "./enumerations.ts";

/** Named after width and height, in pixels and always landscape. */
export enum QVMRVideoResolution {
  QVMRVideoResolution_120_120 = 1,
  QVMRVideoResolution_160_160 = 3,
  QVMRVideoResolution_270_270 = 5,
  QVMRVideoResolution_480_480 = 7,
  QVMRVideoResolution_160_120 = 50,
  QVMRVideoResolution_240_180 = 52,
  QVMRVideoResolution_280_210 = 54,
  QVMRVideoResolution_320_240 = 56,
  QVMRVideoResolution_400_300 = 58,
  QVMRVideoResolution_480_360 = 60,
  QVMRVideoResolution_640_480 = 62,
  QVMRVideoResolution_960_720 = 64,
  QVMRVideoResolution_160_90 = 100,
  QVMRVideoResolution_256_144 = 102,
  QVMRVideoResolution_320_180 = 104,
  QVMRVideoResolution_480_270 = 106,
  QVMRVideoResolution_640_360 = 108,
  QVMRVideoResolution_960_540 = 110,
  QVMRVideoResolution_1280_720 = 112,
  QVMRVideoResolution_1920_1080 = 114,
}

export interface VideoSize {
  readonly width: number;
  readonly height: number;
}

/** As a picture lies that is held in this mode. */
export function orientSize({ width, height }: VideoSize, mode: QVMRVideoResolutionMode): VideoSize {
  const isPortrait = mode === QVMRVideoResolutionMode.QVMRVideoResolutionModePortrait;
  return isPortrait ? { width: height, height: width } : { width, height };
}

/** A number that is no resolution has no size: 0 by 0. */
export function sizeOfResolution(resolution: QVMRVideoResolution): VideoSize {
  const [, width = 0, height = 0] = (QVMRVideoResolution[resolution] ?? "").split("_").map(Number);
  return { width, height };
}
