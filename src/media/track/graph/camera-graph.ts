import type { EffectOptions, WatermarkPicture } from "./effect-contract.ts";
import type { NodeInfo } from "./video-node.ts";

export interface CapturedPicture {
  track: MediaStreamTrack;
  width: number;
  height: number;
}

/** What plug-ins ask for. */
export type EffectLook = Omit<
  EffectOptions,
  "input" | "width" | "height" | "mirror" | "rotation" | "waterMark"
>;

/** All that decides what others see of a camera. */
export interface CameraLook {
  camera: CapturedPicture;
  frameRate: number;
  mirror: boolean;
  /** In degrees, clockwise. */
  rotation: number;
  watermark?: WatermarkPicture;
  /** Drawn behind the camera's picture. */
  screen?: CapturedPicture;
  effects?: EffectLook;
}

/** Draws the camera's picture anew, and makes a live track of it. */
export interface CameraGraph {
  readonly kind: "2d" | "webgl";
  readonly isAvailable: boolean;
  readonly canvas: HTMLCanvasElement | undefined;
  readonly videoTrack: MediaStreamTrack | undefined;
  /** Settles once the track shows it. */
  show(look: CameraLook): Promise<void>;
  getInfo(): NodeInfo;
  close(): void;
}
