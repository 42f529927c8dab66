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

export function setSenderMaxBitrate(sender: RTCRtpSender, limit: BitrateLimit): Promise<void> {
  return change(sender, ({ encodings: [encoding] }) => {
    const maxBitrate = limit === "unlimited" ? undefined : limit * BITS_IN_KILOBIT;
    if (encoding.maxBitrate === maxBitrate) return false;

    if (maxBitrate === undefined) delete encoding.maxBitrate;
    else encoding.maxBitrate = maxBitrate;
    return true;
  });
}

export function setScaleResolutionDownBy(
  sender: RTCRtpSender,
  scale: number,
  streamType: string,
  log: ScopedLogger,
): Promise<void> {
  return change(sender, ({ encodings: [encoding] }) => {
    const previous = encoding.scaleResolutionDownBy;
    if ((previous ?? 1) === scale) return false;

    const past = previous === undefined ? "" : ` prevScale: ${previous}`;
    log.warn(`setScaleResolutionDownBy ${streamType} ${scale}${past}`);
    encoding.scaleResolutionDownBy = scale;
    return true;
  });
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
