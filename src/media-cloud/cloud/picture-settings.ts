import {
  QVMRVideoFillMode,
  QVMRVideoMirrorType,
  QVMRVideoQosPreference,
  QVMRVideoResolutionMode,
  QVMRVideoStreamType,
} from "../types/enumerations.ts";
import type { QVMRVideoEncParam } from "../types/records.ts";
import { sizeOfResolution } from "../types/video-resolution.ts";

/** How a picture is sent. `bitrate` in kbit/s. */
export interface PictureProfile {
  readonly width: number;
  readonly height: number;
  readonly frameRate: number;
  readonly bitrate: number;
}

export interface EncoderParams extends Partial<QVMRVideoEncParam> {
  readonly videoWidth?: number;
  readonly videoHeight?: number;
  readonly resolutionMode?: QVMRVideoResolutionMode;
}

/** Callers that speak JSON write null for what they leave open. */
export interface RenderParams {
  readonly mirrorType?: QVMRVideoMirrorType | null;
  readonly fillMode?: QVMRVideoFillMode | null;
}

/** What isn't asked for stays as it is. */
export function changeProfile(profile: PictureProfile, params: EncoderParams): PictureProfile {
  const { videoResolution, videoWidth, videoHeight, videoFps, videoBitrate } = params;
  const { width, height } =
    videoResolution === undefined
      ? { width: videoWidth ?? profile.width, height: videoHeight ?? profile.height }
      : sizeOfResolution(videoResolution);
  const { QVMRVideoResolutionModePortrait: portrait } = QVMRVideoResolutionMode;
  const isTurned = params.resMode === portrait || params.resolutionMode === portrait;
  return {
    width: isTurned ? height : width,
    height: isTurned ? width : height,
    frameRate: videoFps || profile.frameRate,
    bitrate: videoBitrate || profile.bitrate,
  };
}

/** What the media client calls the ways to fill a view. Other numbers leave it the choice. */
export function toObjectFit(fillMode: QVMRVideoFillMode) {
  if (fillMode === QVMRVideoFillMode.QVMRVideoFillMode_Fill) return "cover";
  return fillMode === QVMRVideoFillMode.QVMRVideoFillMode_Fit ? "contain" : undefined;
}

export function toQosPreference(preference: QVMRVideoQosPreference | undefined) {
  if (preference === QVMRVideoQosPreference.QVMRVideoQosPreferenceSmooth) return "smooth";
  return preference === QVMRVideoQosPreference.QVMRVideoQosPreferenceClear ? "clear" : undefined;
}

/** The small picture of a camera belongs to its main stream. */
export function toStreamName(streamType: QVMRVideoStreamType): "main" | "sub" {
  return streamType === QVMRVideoStreamType.QVMRVideoStreamTypeSub ? "sub" : "main";
}
