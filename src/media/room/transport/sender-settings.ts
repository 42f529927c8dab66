import { environment } from "../../base/platform/environment.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";

/** In kbit/s. */
export type BitrateLimit = number | "unlimited";

const BITS_IN_KILOBIT = 1000;

/** Browsers below these versions know no degradation preference, or fail on it. */
const CAN_PREFER_DEGRADATION = !(
  (environment.IS_CHROME && environment.CHROME_MAJOR_VERSION < 83) ||
  (environment.IS_FIREFOX && environment.FIREFOX_MAJOR_VERSION < 138) ||
  (environment.IS_IOS && Number.parseFloat(environment.IOS_VERSION) <= 12.1)
);

const DEGRADATION_PREFERENCES: ReadonlyMap<string, RTCDegradationPreference> = new Map([
  ["motion", "maintain-framerate"],
  ["detail", "maintain-resolution"],
]);

type SenderParameters = RTCRtpSendParameters & {
  degradationPreference?: RTCDegradationPreference;
};

/** By sender: its last change. */
const changes = new WeakMap<RTCRtpSender, Promise<void>>();

/** What the lines of those carry who watch. */
export interface LineLimit {
  /** In kbit/s. */
  readonly bitrate: BitrateLimit;
  /** How many times smaller the picture is to be for that. */
  readonly scale: number;
}

/** By sender: what was asked for, and what the lines leave of it, whichever is said first. */
const wantedBitrates = new WeakMap<RTCRtpSender, BitrateLimit>();
const wantedScales = new WeakMap<RTCRtpSender, number>();
const lineLimits = new WeakMap<RTCRtpSender, LineLimit>();

export function setSenderMaxBitrate(sender: RTCRtpSender, limit: BitrateLimit): Promise<void> {
  wantedBitrates.set(sender, limit);
  return change(sender, (parameters) => limitBitrate(sender, parameters));
}

export function setScaleResolutionDownBy(
  sender: RTCRtpSender,
  scale: number,
  streamType: string,
  log: ScopedLogger,
): Promise<void> {
  wantedScales.set(sender, scale);
  return change(sender, (parameters) => {
    const previous = parameters.encodings[0].scaleResolutionDownBy;
    const isChanged = scalePicture(sender, parameters);
    const past = previous === undefined ? "" : ` prevScale: ${previous}`;
    if (isChanged) log.warn(`setScaleResolutionDownBy ${streamType} ${scale}${past}`);
    return isChanged;
  });
}

export function setLineLimit(sender: RTCRtpSender, limit: LineLimit): Promise<void> {
  lineLimits.set(sender, limit);
  return change(sender, (parameters) => {
    const isLimited = limitBitrate(sender, parameters);
    return scalePicture(sender, parameters) || isLimited;
  });
}

/** Answers whether that is new. */
function limitBitrate(sender: RTCRtpSender, { encodings: [encoding] }: SenderParameters): boolean {
  const limits = [wantedBitrates.get(sender), lineLimits.get(sender)?.bitrate];
  const limit = Math.min(...limits.map((each) => (typeof each === "number" ? each : Infinity)));
  const maxBitrate = limit === Infinity ? undefined : limit * BITS_IN_KILOBIT;
  if (encoding.maxBitrate === maxBitrate) return false;

  if (maxBitrate === undefined) delete encoding.maxBitrate;
  else encoding.maxBitrate = maxBitrate;
  return true;
}

/** Answers whether that is new. */
function scalePicture(sender: RTCRtpSender, { encodings: [encoding] }: SenderParameters): boolean {
  const scale = (wantedScales.get(sender) ?? 1) * (lineLimits.get(sender)?.scale ?? 1);
  if ((encoding.scaleResolutionDownBy ?? 1) === scale) return false;

  encoding.scaleResolutionDownBy = scale;
  return true;
}

/** What is given up first on a slow line. A browser that refuses decides for itself. */
export async function setDegradationPreference(
  sender: RTCRtpSender,
  contentHint: string,
  streamType: string,
  log: ScopedLogger,
): Promise<void> {
  if (!CAN_PREFER_DEGRADATION) return;

  const preference = DEGRADATION_PREFERENCES.get(contentHint) ?? "balanced";
  const name = `setDegradationPreference ${streamType} ${preference}`;
  try {
    await change(sender, (parameters) => {
      if (parameters.degradationPreference === preference) return false;

      log.info(name);
      parameters.degradationPreference = preference;
      return true;
    });
  } catch (error) {
    log.warn(`${name} failed:`, error);
  }
}

export function setPriority(sender: RTCRtpSender, priority: RTCPriorityType): Promise<void> {
  return change(sender, ({ encodings: [encoding] }) => {
    Object.assign(encoding, { priority, networkPriority: priority });
    return true;
  });
}

/** One after the other: a browser refuses parameters that were read before another change was done. */
function change(
  sender: RTCRtpSender,
  edit: (parameters: SenderParameters) => boolean,
): Promise<void> {
  const previous = changes.get(sender) ?? Promise.resolve();
  const next = previous
    .catch(() => {})
    .then(async () => {
      const parameters: SenderParameters = sender.getParameters();
      if (!parameters.encodings?.length) parameters.encodings = [{}];
      if (edit(parameters)) await sender.setParameters(parameters);
    });
  changes.set(sender, next);
  return next;
}
