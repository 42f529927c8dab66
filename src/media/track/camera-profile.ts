import { environment } from "../base/platform/environment.ts";
import type { VideoProfile } from "../base/profiles.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";

/** Android's Chrome encodes nothing smaller than this well. */
const SMALLEST_ON_ANDROID = { width: 240, height: 180, bitrate: 150 };
const BROKEN_ON_ANDROID = 160 * 120;
const HD = { width: 1280, height: 720 };
const VGA = { width: 640, height: 480 };
const SMALL_WIDE = { width: 640, height: 360 };

/** The profile, or what the platform manages in its place. */
export function fallbackProfile(
  profile: VideoProfile,
  log: ScopedLogger,
  isSmall = false,
): VideoProfile {
  const { IS_ANDROID, IS_CHROME, IS_IOS_13_OR_14 } = environment;
  const { width, height } = profile;
  if (IS_ANDROID && IS_CHROME && countPixels(profile) <= BROKEN_ON_ANDROID) {
    const stream = isSmall ? "small " : "";
    log.warn(`${stream}resolution is ${width}*${height}, fallback to 240*180 for android chrome`);
    const bitrate = Math.max(profile.bitrate, SMALLEST_ON_ANDROID.bitrate);
    return { ...resize(profile, SMALLEST_ON_ANDROID), bitrate };
  }
  if (IS_IOS_13_OR_14 && countPixels(profile) > countPixels(HD)) {
    log.warn("reset to 1280 * 720 on iOS 13~14");
    return resize(profile, HD);
  }
  return { ...profile };
}

/** Cameras cut small wide pictures out of their middle: by this factor the encoder shrinks a large one. */
export function findUncroppedScale(profile: VideoProfile): number | undefined {
  const { IS_CHROME, IS_FIREFOX, isMobileDevice } = environment;
  const isWide = profile.width * 9 === profile.height * 16;
  const isSmall = countPixels(profile) <= countPixels(SMALL_WIDE);
  const canShrink = (IS_CHROME || IS_FIREFOX) && !isMobileDevice;
  return canShrink && isWide && isSmall ? HD.width / profile.width : undefined;
}

export function enlargeToHd(profile: VideoProfile): VideoProfile {
  return { ...profile, ...HD };
}

/** iOS 14.0 to 14.2 ends the capture of pictures that it finds too large. */
export function stepDownAfterEnd(profile: VideoProfile, log: ScopedLogger): VideoProfile {
  if (!/^14(\.[0-2](\.|$)|$)/.test(environment.IOS_VERSION)) return profile;

  if (countPixels(profile) > countPixels(VGA)) {
    log.warn("reduce the resolution to 480p on iOS 14.0 ~ 14.2");
    return resize(profile, VGA);
  }
  if (countPixels(profile) > countPixels(SMALL_WIDE)) {
    log.warn("reduce the resolution to 360p on iOS 14.0 ~ 14.2");
    return resize(profile, SMALL_WIDE);
  }
  return profile;
}

function countPixels({ width, height }: Pick<VideoProfile, "width" | "height">): number {
  return width * height;
}

/** A picture that stands upright stays so. */
function resize(profile: VideoProfile, { width, height }: typeof HD): VideoProfile {
  const isUpright = profile.width <= profile.height;
  return isUpright ? { ...profile, width: height, height: width } : { ...profile, width, height };
}
