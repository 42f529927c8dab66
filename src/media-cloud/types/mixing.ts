import type { QVMRVideoFillMode, QVMRVideoMirrorType, QVMRVideoRotation } from "./enumerations.ts";
import type { QVMRVideoEncParam, Rect } from "./records.ts";
import type { QVMRVideoResolution } from "./video-resolution.ts";

export enum QVMRMediaSourceType {
  kCamera = 0,
  kScreen = 1,
  kImage = 2,
  kPhoneMirror = 4,
  kText = 5,
  kVideo = 6,
}

export enum QVMRMediaMixingEvent {
  onSourceSelected = "onSourceSelected",
  onSourceMoved = "onSourceMoved",
  onSourceResized = "onSourceResized",
  onRightButtonClicked = "onRightButtonClicked",
  onError = "onError",
  onSourcePlugged = "onSourcePlugged",
  onSourceConnected = "onSourceConnected",
  onSourceDisconnected = "onSourceDisconnected",
  onSourceUnplugged = "onSourceUnplugged",
  onMediaSourceSizeChanged = "onMediaSourceSizeChanged",
}

export enum QVMRMediaMixingErrorCode {
  Success = 0,
  Error = -1,
  InvalidParams = -2,
  NotFoundSource = -3,
  ImageSourceLoadFailed = -4,
  CameraNotAuthorized = -5,
  CameraIsOccupied = -6,
  CameraDisconnected = -7,
}

/** One of the pictures that a mix is made of. Its record is always given whole. */
export interface QVMRMediaSource {
  readonly id: string;
  readonly type: QVMRMediaSourceType;
  readonly isSelected?: boolean;
  readonly layout?: {
    /** In pixels of the mix, as the picture lies before it is turned. */
    readonly rect?: Rect;
    /** Higher ones lie on top. No two sources have the same. */
    readonly zOrder?: number;
    readonly fillMode?: QVMRVideoFillMode;
    readonly mirror?: QVMRVideoMirrorType;
    readonly rotation?: QVMRVideoRotation;
  };
  readonly camera?: CaptureSettings & {
    readonly cameraId?: string;
    /** Is shown in place of a captured camera. */
    readonly videoTrack?: MediaStreamTrack;
  };
  readonly screen?: CaptureSettings;
  readonly text?: { readonly content: string; readonly font?: string; readonly color?: string };
  readonly image?: { readonly url: string };
  readonly video?: { readonly url: string };
}

export interface CaptureSettings {
  readonly resolution?: QVMRVideoResolution;
  readonly fps?: number;
}

export interface MixPublishParams {
  readonly videoEncoderParams: QVMRVideoEncParam;
  /** Lies behind the sources: a colour as style sheets write it. */
  readonly canvasColor: unknown;
}

/** What the mixing tells, each event with its arguments. Sources are told as they were before. */
export interface MixingEvents {
  onSourceSelected: [source: QVMRMediaSource | null];
  onSourceMoved: [source: QVMRMediaSource, rect: Rect];
  onSourceResized: [source: QVMRMediaSource, rect: Rect];
  onRightButtonClicked: [source: QVMRMediaSource | undefined];
  /** The user has stopped sharing a screen, which is no source any more. */
  onSourceDisconnected: [source: QVMRMediaSource | null];
}
