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

export async function setSenderMaxBitrate(sender: RTCRtpSender, limit: BitrateLimit) {
  const { parameters, encoding } = readParameters(sender);
  const maxBitrate = limit === "unlimited" ? undefined : limit * BITS_IN_KILOBIT;
  if (encoding.maxBitrate === maxBitrate) return;

  if (maxBitrate === undefined) delete encoding.maxBitrate;
  else encoding.maxBitrate = maxBitrate;
  await sender.setParameters(parameters);
}

export async function setScaleResolutionDownBy(
  sender: RTCRtpSender,
  scale: number,
  streamType: string,
  log: ScopedLogger,
): Promise<void> {
  const { parameters, encoding } = readParameters(sender);
  const previous = encoding.scaleResolutionDownBy;
  if ((previous ?? 1) === scale) return;

  const past = previous === undefined ? "" : ` prevScale: ${previous}`;
  log.warn(`setScaleResolutionDownBy ${streamType} ${scale}${past}`);
  encoding.scaleResolutionDownBy = scale;
  await sender.setParameters(parameters);
}

/** What is given up first on a slow line. A browser that refuses decides for itself. */
export async function setDegradationPreference(
  sender: RTCRtpSender,
  contentHint: string,
  streamType: string,
  log: ScopedLogger,
): Promise<void> {
  if (!CAN_PREFER_DEGRADATION) return;

  const parameters: SenderParameters = sender.getParameters();
  const preference = DEGRADATION_PREFERENCES.get(contentHint) ?? "balanced";
  if (parameters.degradationPreference === preference) return;

  const change = `setDegradationPreference ${streamType} ${preference}`;
  log.info(change);
  parameters.degradationPreference = preference;
  try {
    await sender.setParameters(parameters);
  } catch (error) {
    log.warn(`${change} failed:`, error);
  }
}

export async function setPriority(sender: RTCRtpSender, priority: RTCPriorityType): Promise<void> {
  const parameters = sender.getParameters();
  const [encoding] = parameters.encodings;
  if (!encoding) return;

  Object.assign(encoding, { priority, networkPriority: priority });
  await sender.setParameters(parameters);
}

function readParameters(sender: RTCRtpSender) {
  const parameters = sender.getParameters();
  if (!parameters.encodings?.length) parameters.encodings = [{}];
  return { parameters, encoding: parameters.encodings[0] };
}
