import { MutedFlag, type VideoCodec } from "./shared-values.ts";

/** What a member publishes. */
export interface PublishState {
  audio: boolean;
  bigVideo: boolean;
  smallVideo: boolean;
  auxVideo: boolean;
}

export type MediaKind = keyof PublishState;
export type PictureKind = Exclude<MediaKind, "audio">;

/** In the order of the sections that carry them in session descriptions. */
export const MEDIA_KINDS: readonly MediaKind[] = ["audio", "bigVideo", "smallVideo", "auxVideo"];

/** The `MutedFlag` bit that says that something is published. */
export const PUBLISH_BITS: Readonly<Record<MediaKind, number>> = {
  audio: MutedFlag.AUDIO,
  bigVideo: MutedFlag.VIDEO,
  smallVideo: MutedFlag.SMALL,
  auxVideo: MutedFlag.AUX,
};

export interface MuteState {
  audio: boolean;
  bigVideo: boolean;
  auxVideo: boolean;
}

/** Codecs, sizes and rates of what is sent, in bit/s and frames a second. */
export interface MediaSettings {
  videoCodec: VideoCodec;
  videoWidth: number;
  videoHeight: number;
  videoBps: number;
  videoFps: number;
  /** Over the shared connection only. */
  videoDecCodec?: VideoCodec;
  audioCodec: "opus";
  audioFs: number;
  audioChannel: number;
  audioBps: number;
  smallVideoWidth: number;
  smallVideoHeight: number;
  smallVideoFps: number;
  smallVideoBps: number;
  auxVideoWidth: number;
  auxVideoHeight: number;
  auxVideoFps: number;
  auxVideoBps: number;
}

/** "publish/v2": which SSRC of the shared connection carries what. 0 means none. */
export interface SharedPublishRequest {
  audioSsrc: number;
  audioRtxSsrc: number;
  bigVideoSsrc: number;
  bigVideoRtxSsrc: number;
  smallVideoSsrc: number;
  smallVideoRtxSsrc: number;
  auxVideoSsrc: number;
  auxVideoRtxSsrc: number;
  state: PublishState;
  muteState: MuteState;
}

/** "publish": the offer of a connection that only sends. */
export interface PublishRequest {
  type: RTCSdpType;
  sdp: string;
  screen: boolean;
  state: PublishState;
  constraintConfig: MediaSettings;
}

export interface PublishStateRequest {
  state: PublishState;
  constraintConfig: MediaSettings;
}

/** Only browsers without transceivers send it; our own service refuses it. */
export interface PublishChangeRequest {
  action: "add" | "remove";
  trackId: string;
  kind: string;
  type: "offer";
  sdp: string;
  constraintConfig: MediaSettings;
  state: PublishState;
}

export interface SessionAnswer {
  type: "answer";
  sdp: string;
}
