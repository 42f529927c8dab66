/*
 * Turns the local tracks into one flat record of sizes, frame rates and bitrates. The main and
 * auxiliary pictures are measured on their live output tracks, while the small one is read from
 * its configured profile. Both ways end in the same four fields, so the caller needs no special
 * case for a missing track.
 */
import type { VideoProfile } from "../../base/profiles.ts";
import type { MediaSettings } from "../../protocol/index.ts";
import type { LocalVideoTrack } from "../../track/camera-track.ts";
import type { LocalAudioTrack } from "../../track/microphone-track.ts";

const BITS_IN_KILOBIT = 1000;

export interface SentTracks {
  audio?: LocalAudioTrack;
  video?: LocalVideoTrack;
  auxVideo?: LocalVideoTrack;
}

/** Sizes and rates of what is sent, as the service is told. What isn't sent counts 0. */
export function describeSentMedia({
  audio,
  video,
  auxVideo,
}: SentTracks): Omit<MediaSettings, "videoCodec" | "videoDecCodec"> {
  // Settings may come without a channel count; such sound is reported as 1 channel, and 0 is kept
  // for no output track.
  const sound = audio?.outMediaTrack?.getSettings() as
    | (MediaTrackSettings & { channelCount?: number })
    | undefined;
  const big = describePicture(video);
  const small = describeProfile(video?.small);
  const screen = describePicture(auxVideo);
  return {
    videoWidth: big.width,
    videoHeight: big.height,
    videoBps: big.bps,
    videoFps: big.fps,
    audioCodec: "opus",
    audioFs: sound?.sampleRate ?? 0,
    audioChannel: sound ? (sound.channelCount ?? 1) : 0,
    audioBps: sound ? audio!.profile.bitrate * BITS_IN_KILOBIT : 0,
    smallVideoWidth: small.width,
    smallVideoHeight: small.height,
    smallVideoFps: small.fps,
    smallVideoBps: small.bps,
    auxVideoWidth: screen.width,
    auxVideoHeight: screen.height,
    auxVideoFps: screen.fps,
    auxVideoBps: screen.bps,
  };
}

function describePicture(track: LocalVideoTrack | undefined) {
  const settings = track?.outMediaTrack?.getSettings();
  // A track without an output is reported as zeros, although its profile still names a bitrate.
  if (!track || !settings) return describeProfile(undefined);

  const { width = 0, height = 0, frameRate = 0 } = settings;
  // `||` turns 0 into 1 too, so the division can't give Infinity. A 1280x720 output with scale 2
  // is told as 640x360; the bitrate isn't scaled.
  const scale = track.scaleResolutionDownBy || 1;
  return {
    width: Math.round(width / scale),
    height: Math.round(height / scale),
    fps: frameRate,
    bps: track.profile.bitrate * BITS_IN_KILOBIT,
  };
}

function describeProfile(profile: VideoProfile | undefined) {
  return {
    width: profile?.width ?? 0,
    height: profile?.height ?? 0,
    fps: profile?.frameRate ?? 0,
    bps: (profile?.bitrate ?? 0) * BITS_IN_KILOBIT,
  };
}
