/** A captured and sent picture. `bitrate` in kbit/s. */
export interface VideoProfile {
  width: number;
  height: number;
  frameRate: number;
  bitrate: number;
}

/** `bitrate` in kbit/s. */
export interface AudioProfile {
  sampleRate: number;
  channelCount: number;
  bitrate: number;
}

export const audioProfileMap: ReadonlyMap<string, AudioProfile> = new Map([
  ["standard", { sampleRate: 48_000, channelCount: 1, bitrate: 40 }],
  ["standard-stereo", { sampleRate: 48_000, channelCount: 2, bitrate: 64 }],
  ["high", { sampleRate: 48_000, channelCount: 1, bitrate: 128 }],
  ["high-stereo", { sampleRate: 48_000, channelCount: 2, bitrate: 192 }],
]);

/**
 * The arguments are width, height, frames per second and kbit/s. These three stand before the maps
 * because the maps hold the same objects: "480p" in `videoProfileMap` is this one.
 */
export const defaultBigVideoProfile: VideoProfile = picture(640, 480, 15, 900);
export const defaultSmallVideoProfile: VideoProfile = picture(160, 120, 15, 100);
export const defaultScreenProfile: VideoProfile = picture(1920, 1080, 5, 1600);

/** Profiles by the name that callers give. */
export const videoProfileMap: ReadonlyMap<string, VideoProfile> = new Map([
  ["120p", defaultSmallVideoProfile],
  ["180p", picture(320, 180, 15, 200)],
  ["240p", picture(320, 240, 15, 250)],
  ["360p", picture(640, 360, 15, 600)],
  ["480p", defaultBigVideoProfile],
  ["540p", picture(960, 540, 15, 1100)],
  ["720p", picture(1280, 720, 15, 1500)],
  ["1080p", picture(1920, 1080, 15, 2500)],
]);

/**
 * The names overlap with `videoProfileMap` but the values don't: "720p" means 5 frames per second
 * at 1000 kbit/s here, and 15 at 1500 there.
 */
export const screenProfileMap: ReadonlyMap<string, VideoProfile> = new Map([
  ["480p", picture(640, 480, 5, 500)],
  ["720p", picture(1280, 720, 5, 1000)],
  ["1080p", defaultScreenProfile],
]);

function picture(width: number, height: number, frameRate: number, bitrate: number): VideoProfile {
  // Frozen because the default constants and the map entries share objects: a write through one
  // would show in the other. Copy a profile to change it.
  return Object.freeze({ width, height, frameRate, bitrate });
}
