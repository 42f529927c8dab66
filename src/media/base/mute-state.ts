/*
 * Unpacks the bit flags of a remote user into separate booleans.
 */
import { MutedFlag } from "../protocol/index.ts";

/** What a remote user publishes, and what of it can be heard and seen. */
export interface RemoteMuteState {
  userId: string;
  hasAudio: boolean;
  hasVideo: boolean;
  hasSmall: boolean;
  hasAuxiliary: boolean;
  audioMuted: boolean;
  audioAvailable: boolean;
  videoAvailable: boolean;
}

/**
 * Being published and being available differ: with both `VIDEO` and `VIDEO_MUTE` set, `hasVideo`
 * is true but `videoAvailable` false. A mute bit without its medium makes nothing available.
 */
export function getMuteStateFromFlag(flag: number, userId: string): RemoteMuteState {
  const has = (bit: number) => (flag & bit) !== 0;
  const hasAudio = has(MutedFlag.AUDIO);
  const hasVideo = has(MutedFlag.VIDEO);
  const audioMuted = has(MutedFlag.AUDIO_MUTE);
  return {
    userId,
    hasAudio,
    hasVideo,
    hasSmall: has(MutedFlag.SMALL),
    hasAuxiliary: has(MutedFlag.AUX),
    audioMuted,
    audioAvailable: hasAudio && !audioMuted,
    videoAvailable: hasVideo && !has(MutedFlag.VIDEO_MUTE),
  };
}
