/*
 * Works out which media of a remote user are wanted and reshapes that answer for logs and for the
 * service. getSubscribeState reads the tracks once; the other functions that take its result work
 * on plain booleans, so they don't see later changes of the tracks.
 */
import { MediaType, RemoteStreamType } from "../../base/enums.ts";
import type { RemoteMuteState } from "../../base/mute-state.ts";
import type { WantedMedia } from "../../protocol/index.ts";
import type { RemoteAudioTrack } from "../../track/remote-audio-track.ts";
import type { RemoteTrack } from "../../track/remote-track.ts";
import type { RemoteVideoTrack } from "../../track/remote-video-track.ts";
import type { Downlink } from "./downlink.ts";

export interface SubscribeState {
  audio: boolean;
  video: boolean;
  smallVideo: boolean;
  auxiliary: boolean;
}

/** What one remote user may send. */
export interface ReceivedTracks {
  readonly remoteAudioTrack: RemoteAudioTrack;
  readonly remoteVideoTrack: RemoteVideoTrack;
  readonly remoteAuxiliaryTrack: RemoteVideoTrack;
}

export type CreateReceivedTracks = (downlink: Downlink) => ReceivedTracks;

export function getSubscribeState({
  remoteAudioTrack,
  remoteVideoTrack,
  remoteAuxiliaryTrack,
}: ReceivedTracks): SubscribeState {
  // A subscription still under way counts as wanted, just like a finished one.
  const isWanted = (track: RemoteTrack) => track.isSubscribed || track.isSubscribing;
  // Big and small video share one track, whose media type decides which flag is set, so a fresh
  // state never has both.
  const isSmall = remoteVideoTrack.mediaType === MediaType.SMALL_VIDEO;
  return {
    audio: isWanted(remoteAudioTrack),
    video: isWanted(remoteVideoTrack) && !isSmall,
    smallVideo: isWanted(remoteVideoTrack) && isSmall,
    auxiliary: isWanted(remoteAuxiliaryTrack),
  };
}

/**
 * The auxiliary stream is left out: a state with nothing but auxiliary gives false.
 */
export function isMainSubscribed(state: SubscribeState): boolean {
  return state.audio || state.video || state.smallVideo;
}

const SUBSCRIBED_KINDS: ReadonlyMap<number, keyof SubscribeState> = new Map([
  [MediaType.AUDIO, "audio"],
  [MediaType.BIG_VIDEO, "video"],
  [MediaType.SMALL_VIDEO, "smallVideo"],
  [MediaType.AUX_VIDEO, "auxiliary"],
]);

/** What stays wanted without these tracks. */
export function withoutTracks(
  state: SubscribeState,
  tracks: readonly RemoteTrack[],
): SubscribeState {
  // Works on a copy, so the caller's state stays as it was. With audio and video set, taking away
  // a BIG_VIDEO track leaves audio; a media type outside the map changes nothing.
  const rest = { ...state };
  for (const { mediaType } of tracks) {
    const kind = SUBSCRIBED_KINDS.get(mediaType);
    if (kind) rest[kind] = false;
  }
  return rest;
}

export function isStreamUnpublished(
  { hasAudio, hasVideo, hasAuxiliary }: RemoteMuteState,
  streamType: RemoteStreamType,
): boolean {
  // The main stream counts as unpublished only when audio and video are both gone; either one
  // keeps it alive.
  return streamType === RemoteStreamType.Aux ? !hasAuxiliary : !hasAudio && !hasVideo;
}

/**
 * For logs: audio and auxiliary give "audio,auxiliary", and nothing wanted gives an empty string.
 */
export function listWanted(state: SubscribeState): string {
  return Object.entries(state)
    .filter(([, isWanted]) => isWanted)
    .map(([name]) => name)
    .join();
}

/** The service's names for what is wanted. */
export function toWantedMedia({
  audio,
  video,
  smallVideo,
  auxiliary,
}: SubscribeState): WantedMedia {
  return { audio, bigVideo: video, smallVideo, auxVideo: auxiliary };
}
