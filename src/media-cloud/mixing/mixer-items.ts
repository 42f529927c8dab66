/*
 * Turns the mixing records that callers write into the items, boxes and canvas that the media
 * client's mixer takes. A source's type picks its kind, then its layout and the settings of that
 * kind are merged into one flat item. Sizes taken from a resolution pass one check against a fixed
 * set, so any other resolution throws here. Nothing is remembered between calls.
 */
import type { MixItems } from "#media";

import { toObjectFit } from "../cloud/picture-settings.ts";
import { QVMRVideoMirrorType, QVMRVideoRotation } from "../types/enumerations.ts";
import {
  type CaptureSettings,
  type MixPublishParams,
  type QVMRMediaSource,
  QVMRMediaSourceType,
} from "../types/mixing.ts";
import type { Rect } from "../types/records.ts";
import {
  orientSize,
  QVMRVideoResolution,
  sizeOfResolution,
  type VideoSize,
} from "../types/video-resolution.ts";

export type MixKind = keyof MixItems;

const {
  QVMRVideoResolution_480_270,
  QVMRVideoResolution_640_360,
  QVMRVideoResolution_960_540,
  QVMRVideoResolution_1280_720,
  QVMRVideoResolution_1920_1080,
} = QVMRVideoResolution;

const RESOLUTIONS: ReadonlySet<QVMRVideoResolution> = new Set([
  QVMRVideoResolution_480_270,
  QVMRVideoResolution_640_360,
  QVMRVideoResolution_960_540,
  QVMRVideoResolution_1280_720,
  QVMRVideoResolution_1920_1080,
]);
const CAPTURE_FRAME_RATE = 15;
const CAPTURE_BITRATE = 1000;
/**
 * Shared by all calls that leave out the box, and turnRect can hand out this very object, so a
 * result must not be changed in place.
 */
const EMPTY_RECT: Rect = { left: 0, top: 0, right: 0, bottom: 0 };

/**
 * A type without an entry, such as kPhoneMirror, has no kind.
 */
const KINDS: ReadonlyMap<QVMRMediaSourceType, MixKind> = new Map([
  [QVMRMediaSourceType.kCamera, "camera"],
  [QVMRMediaSourceType.kScreen, "screen"],
  [QVMRMediaSourceType.kImage, "image"],
  [QVMRMediaSourceType.kText, "text"],
  [QVMRMediaSourceType.kVideo, "video"],
]);

/** Nothing for sources that can't be mixed. */
export function getKind({ type }: QVMRMediaSource): MixKind | undefined {
  return KINDS.get(type);
}

/** The source in the words of the media client's mixer. */
export function toMixerItem(source: QVMRMediaSource): MixItems[MixKind] {
  const { id, camera = {}, screen = {}, text, image, video } = source;
  const item = { id, layout: toMixLayout(source) };
  switch (getKind(source)) {
    case "camera": {
      const { cameraId, videoTrack } = camera;
      const profile = toProfile(camera, QVMRVideoResolution_1280_720);
      return { ...item, cameraId, videoTrack, profile };
    }
    case "screen":
      return { ...item, profile: toProfile(screen, QVMRVideoResolution_1920_1080) };
    case "text":
      return { ...item, ...text };
    // Spreading undefined adds nothing, so a source with neither record yields just its id and
    // layout.
    default:
      return { ...item, ...(image ?? video) };
  }
}

/** Landscape, however the mix is held. */
export function getSize(resolution: QVMRVideoResolution): VideoSize {
  if (RESOLUTIONS.has(resolution)) return sizeOfResolution(resolution);
  throw new RangeError(
    `A mix has no resolution ${resolution}. Use one from 480 x 270 to 1920 x 1080.`,
  );
}

export function getCanvas({ videoEncoderParams, canvasColor }: MixPublishParams) {
  const { videoResolution, resMode } = videoEncoderParams;
  // The size is checked while still landscape, and only then oriented by resMode.
  const size = orientSize(getSize(videoResolution), resMode);
  return { ...size, canvasColor: String(canvasColor) };
}

/** The box that the source covers. The same turns such a box back into the source's own. */
export function turnRect(
  rect: Rect = EMPTY_RECT,
  rotation: QVMRVideoRotation = QVMRVideoRotation.QVMRVideoRotation0,
): Rect {
  const { left, top, right, bottom } = rect;
  const { QVMRVideoRotation90, QVMRVideoRotation270 } = QVMRVideoRotation;
  if (rotation !== QVMRVideoRotation90 && rotation !== QVMRVideoRotation270) return rect;
  // A quarter turn swaps width and height around a fixed left top corner: 10, 20, 110, 70 (100 x
  // 50) becomes 10, 20, 60, 120 (50 x 100), and a second pass restores it.
  return { left, top, right: left + bottom - top, bottom: top + right - left };
}

export function scaleRect(rect: Rect = EMPTY_RECT, from: VideoSize, to: VideoSize): Rect {
  // Each axis has its own factor, so differing proportions stretch the box. From 1280 x 720 to 640
  // x 360 both are 0.5; results are not rounded.
  const [x, y] = [to.width / from.width, to.height / from.height];
  return {
    left: rect.left * x,
    top: rect.top * y,
    right: rect.right * x,
    bottom: rect.bottom * y,
  };
}

function toProfile(
  { resolution, fps }: CaptureSettings,
  usual: QVMRVideoResolution,
): Record<"width" | "height" | "frameRate" | "bitrate", number> {
  // A rate of 0 also falls back to 15, whereas a resolution gives way only when null or undefined.
  const frameRate = fps || CAPTURE_FRAME_RATE;
  return { ...getSize(resolution ?? usual), frameRate, bitrate: CAPTURE_BITRATE };
}

function toMixLayout({ layout = {} }: QVMRMediaSource): MixItems[MixKind]["layout"] {
  const { rect, zOrder = 0, fillMode, mirror, rotation } = layout;
  const { QVMRVideoMirrorType_Disable } = QVMRVideoMirrorType;
  // Without a rect the four box fields are absent, not zero. Auto counts as mirrored, since only
  // Disable gives false, and rotation 3 becomes 270 degrees.
  return {
    ...(rect && {
      x: rect.left,
      y: rect.top,
      width: rect.right - rect.left,
      height: rect.bottom - rect.top,
    }),
    zIndex: zOrder,
    fillMode: fillMode === undefined ? undefined : toObjectFit(fillMode),
    mirror: mirror === undefined ? undefined : mirror !== QVMRVideoMirrorType_Disable,
    rotation: rotation === undefined ? undefined : rotation * 90,
  };
}
