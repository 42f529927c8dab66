import { VideoContentHint } from "../base/enums.ts";
import { isSmallStreamSupported } from "../base/platform/features.ts";
import {
  defaultBigVideoProfile,
  defaultSmallVideoProfile,
  videoProfileMap,
  type VideoProfile,
} from "../base/profiles.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import { isPlainObject } from "../base/value-types.ts";
import type { LocalVideoOptions } from "./call-options.ts";

type ProfileOption = boolean | string | Partial<VideoProfile> | undefined;

/** Whatever names no profile gives the usual one. */
export function resolveVideoProfile(profile: ProfileOption, isSmall = false): VideoProfile {
  const usual = isSmall ? defaultSmallVideoProfile : defaultBigVideoProfile;
  if (typeof profile === "string") return { ...(videoProfileMap.get(profile) ?? usual) };
  return isPlainObject(profile) ? { ...usual, ...profile } : { ...usual };
}

/** Tells the encoder what matters more when it can't keep both. */
export function qosPreferenceToContentHint(preference: string | undefined): VideoContentHint {
  if (preference === "clear") return VideoContentHint.DETAIL;
  return preference === "smooth" ? VideoContentHint.MOTION : VideoContentHint.NONE;
}

/** Takes a small picture out of the options that can't be sent, or is larger than the big one. */
export function checkSmallStreamProfile(
  { option }: LocalVideoOptions,
  log: Pick<ScopedLogger, "warn">,
): void {
  if (!option?.small) return;

  if (!isSmallStreamSupported()) {
    log.warn("small stream is not supported");
    delete option.small;
    return;
  }
  const big = resolveVideoProfile(option.profile);
  const small = resolveVideoProfile(option.small, true);
  const isSmaller =
    big.width * big.height >= small.width * small.height &&
    big.frameRate >= small.frameRate &&
    big.bitrate >= small.bitrate;
  if (isSmaller) return;

  log.warn(
    `small stream profile must be less than big stream profile. Big: ${JSON.stringify(big)}, Small: ${JSON.stringify(small)}`,
  );
  delete option.small;
}
