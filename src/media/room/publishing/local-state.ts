/*
 * Answers questions about the user's own tracks by matching the bits of their media types against
 * a mask. Nothing is kept between calls: both state functions walk the tracks anew, so their
 * results are snapshots.
 */
import { MediaType } from "../../base/enums.ts";
import type { MuteState, PublishState } from "../../protocol/index.ts";
import type { LocalTrack } from "../../track/local-track.ts";

/**
 * Sharing one bit is enough, so a track whose type carries several bits is found under each of
 * them. The first match in iteration order wins.
 */
export function findTrack(tracks: Iterable<LocalTrack>, mediaType: number): LocalTrack | undefined {
  return [...tracks].find((track) => (track.mediaType & mediaType) !== 0);
}

/** What is published, or about to be. */
export function getPublishState(tracks: Iterable<LocalTrack>): PublishState {
  const sentTracks = [...tracks].filter((track) => track.isPublished || track.isPublishing);
  const picture = findTrack(sentTracks, MediaType.BIG_VIDEO);
  return {
    audio: findTrack(sentTracks, MediaType.AUDIO) !== undefined,
    bigVideo: picture !== undefined,
    smallVideo: picture?.hasSmall ?? false,
    auxVideo: findTrack(sentTracks, MediaType.AUX_VIDEO) !== undefined,
  };
}

/** Microphone and shared sound are heard as one: while one of them speaks, there is something to hear. */
export function getMuteState(tracks: Iterable<LocalTrack>): MuteState {
  const isMuted = (mediaType: number) => {
    const sources = [...tracks].filter((track) => (track.mediaType & mediaType) !== 0);
    // `every` is true for an empty list, so without the length check a missing source would count
    // as muted.
    return sources.length > 0 && sources.every((track) => track.isOff);
  };
  return {
    audio: isMuted(MediaType.AUDIO),
    bigVideo: isMuted(MediaType.BIG_VIDEO),
    auxVideo: isMuted(MediaType.AUX_VIDEO),
  };
}
