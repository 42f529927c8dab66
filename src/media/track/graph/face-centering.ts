import type { Size } from "../../base/pictures.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { FaceBox, FaceFinder } from "../../plugins/run-time-modules/vision/face-finder.ts";
import type { VisionTaskRegistry } from "../../plugins/run-time-modules/vision/vision-task-registry.ts";
import { BackgroundMode } from "./effect-contract.ts";

/** In pixels of the camera's picture. */
export interface CropPosition {
  /** The corner of the part that is shown; in front of a picture: the middle of the face. */
  sx: number;
  sy: number;
  cropWidth: number;
  cropHeight: number;
  /** In front of a picture: the surface holds so much of the camera's picture, from there on, in parts of its size. */
  scaleRatio: number;
  scaleOffsetX: number;
  scaleOffsetY: number;
}

const USAGE_KEYS = { [BackgroundMode.BLUR]: 570704, [BackgroundMode.PICTURE]: 570705 } as const;

const MOVE_MS = 3000;
/** A face that only passes by moves nothing. */
const PAUSE_BEFORE_MOVE_MS = 150;
const PAUSE_BETWEEN_LOOKS_MS = 400;
/** In widths of the frame; less is not worth a move. */
const SMALLEST_MOVE = 1 / 20;

const WIDEST_FACE_TO_CROP = 0.4;
const MAX_FACE_SHARE_OF_CROP = 0.3;
/** A face of this share of the frame is neither enlarged nor made smaller in front of a picture. */
const USUAL_FACE_SHARE = 0.1;
/** In front of a picture no face stands higher than this, in heights of the frame from the top. */
const HIGHEST_FACE = 0.6;

/**
 * Keeps the face in the middle: a blurred room is cropped around it, and in front of a picture the person is moved.
 */
export class FaceCentering {
  /** What is shown now. */
  current: CropPosition | undefined;
  /** How far the person has been moved in front of a picture, in pixels. */
  offsetX = 0;
  offsetY = 0;
  /** Of the part that is shown, its width by its height. */
  aspectRatio = 4 / 3;

  /** Until it has ended, other places of the face don't count. It may begin in a moment. */
  private move: { start: number; target: CropPosition } | undefined;
  private lastLook = -Infinity;

  constructor(
    private readonly mode: BackgroundMode,
    private readonly faceFinder: FaceFinder,
    private readonly registry: VisionTaskRegistry,
    private readonly log: ScopedLogger,
  ) {
    if (mode === BackgroundMode.BLUR || mode === BackgroundMode.PICTURE)
      kvStatManager.addSuccessEvent({ key: USAGE_KEYS[mode] });
  }

  /** One step, after each frame. */
  actionCentering(frame: Size): void {
    const now = performance.now();
    this.goOn(now);
    if (this.move || now - this.lastLook < PAUSE_BETWEEN_LOOKS_MS) return;

    try {
      const [face] = this.registry.getResult(this.faceFinder).detections;
      if (!face) {
        if (this.mode === BackgroundMode.BLUR) this.showWholeFrame(frame, now);
        return;
      }
      this.followFace(face.boundingBox, frame, now);
    } catch (error) {
      this.log.error("the face can't be centered", error);
    }
    this.lastLook = now;
  }

  private followFace(face: FaceBox, frame: Size, now: number): void {
    if (this.mode === BackgroundMode.BLUR) this.cropAround(face, frame, now);
    if (this.mode === BackgroundMode.PICTURE) this.movePerson(face, frame, now);
  }

  private cropAround(face: FaceBox, frame: Size, now: number): void {
    const crop = findCrop(face, frame, this.aspectRatio);
    if (!this.current) {
      this.current = getWholeFrame(frame);
    } else {
      const zoom = this.current.cropWidth / frame.width;
      if (getDistance(this.current, crop) > SMALLEST_MOVE * frame.width * zoom)
        this.move = { start: now + PAUSE_BEFORE_MOVE_MS, target: crop };
    }

    const share = (face.width * face.height) / (crop.cropWidth * crop.cropHeight);
    if (share > MAX_FACE_SHARE_OF_CROP) this.showWholeFrame(frame, now);
  }

  private showWholeFrame(frame: Size, now: number): void {
    this.move = { start: now, target: getWholeFrame(frame) };
  }

  private movePerson(face: FaceBox, frame: Size, now: number): void {
    const { sx, sy } = getMiddle(face);
    const whole = getWholeFrame(frame);
    const seen = { ...whole, ...this.current, sx: sx + this.offsetX, sy: sy + this.offsetY };
    const target = { ...whole, ...findScale(face, frame), sx: frame.width / 2, sy };
    const isOff = getDistance(target, seen) > SMALLEST_MOVE * frame.width;
    if (this.current && isOff) this.move = { start: now + PAUSE_BEFORE_MOVE_MS, target };
    if (!this.current || isOff) this.current = seen;
  }

  /** Each step goes a part of the way that is left, and the last step all of it. */
  private goOn(now: number): void {
    const { current, move } = this;
    if (!move || now < move.start) return;

    const progress = Math.min((now - move.start) / MOVE_MS, 1);
    if (progress === 1) this.move = undefined;
    if (!current) return;

    const part = ease(progress);
    this.offsetX += part * (move.target.sx - current.sx);
    this.offsetY += part * (move.target.sy - current.sy);
    for (const key of Object.keys(current) as (keyof CropPosition)[])
      current[key] += part * (move.target[key] - current[key]);
  }
}

/** As far from the face to all sides as the nearer edges of the frame are. */
function findCrop(face: FaceBox, frame: Size, aspectRatio: number): CropPosition {
  if (face.width > WIDEST_FACE_TO_CROP * frame.width) return getWholeFrame(frame);

  const middle = getMiddle(face);
  const marginX = findMargin(face.originX, face.width, frame.width);
  const marginY = findMargin(face.originY, face.height, frame.height);
  let cropWidth = 2 * marginX + face.width;
  let cropHeight = 2 * marginY + face.height;
  if (cropWidth / cropHeight > aspectRatio) cropWidth = cropHeight * aspectRatio;
  else cropHeight = cropWidth / aspectRatio;
  return {
    ...getWholeFrame(frame),
    sx: clamp(middle.sx - cropWidth / 2, 0, frame.width - cropWidth),
    sy: clamp(middle.sy - cropHeight / 2, 0, frame.height - cropHeight),
    cropWidth,
    cropHeight,
  };
}

/** A face may reach over the edge. */
function findMargin(start: number, length: number, frameLength: number): number {
  return Math.max(0, Math.min(start, frameLength - start - length));
}

/** The person stays on the lower edge, which cuts the body off, unless the face would be too high. */
function findScale(face: FaceBox, frame: Size) {
  const share = (face.width * face.height) / (frame.width * frame.height);
  const scaleRatio = Math.sqrt(share / USUAL_FACE_SHARE);
  const faceHeight = getMiddle(face).sy / frame.height;
  const scaleOffsetY = Math.min(1 - scaleRatio, faceHeight - HIGHEST_FACE * scaleRatio);
  return { scaleRatio, scaleOffsetX: (1 - scaleRatio) / 2, scaleOffsetY };
}

function getWholeFrame({ width, height }: Size): CropPosition {
  const position = { sx: 0, sy: 0, cropWidth: width, cropHeight: height };
  return { ...position, scaleRatio: 1, scaleOffsetX: 0, scaleOffsetY: 0 };
}

function getMiddle({ originX, originY, width, height }: FaceBox) {
  return { sx: originX + width / 2, sy: originY + height / 2 };
}

function getDistance(from: CropPosition, to: CropPosition): number {
  return Math.hypot(to.sx - from.sx, to.sy - from.sy);
}

function clamp(value: number, lowest: number, highest: number): number {
  return Math.max(lowest, Math.min(value, highest));
}

function ease(progress: number): number {
  return progress < 0.5 ? 2 * progress ** 2 : (4 - 2 * progress) * progress - 1;
}
