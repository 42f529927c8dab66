/*
 * Fetches a connection's statistics as a flat list, reduced to the types named here, and offers
 * the lookups that the readers of sent and received media share. Since browsers leave fields out,
 * the lookups put 0 for what is missing.
 */
import { isSelectedCandidatePair } from "../base/candidate-pairs.ts";

/** One entry of a connection's statistics, with the fields that are read. Browsers differ in which they have. */
export interface WebRtcReport extends RTCStats {
  kind?: string;
  /**
   * An older name for `kind`, which some browsers have used.
   */
  mediaType?: string;
  ssrc?: number;
  trackIdentifier?: string;
  codecId?: string;
  mimeType?: string;

  bytesSent?: number;
  packetsSent?: number;
  framesEncoded?: number;
  framesSent?: number;
  qpSum?: number;
  /**
   * In bits a second.
   */
  targetBitrate?: number;
  keyFramesEncoded?: number;
  nackCount?: number;
  pliCount?: number;
  retransmittedPacketsSent?: number;
  totalEncodeTime?: number;
  totalPacketSendDelay?: number;
  encoderImplementation?: string;
  powerEfficientEncoder?: boolean;
  qualityLimitationReason?: string;

  bytesReceived?: number;
  packetsReceived?: number;
  /**
   * Can be negative, because duplicates count as received.
   */
  packetsLost?: number;
  framesReceived?: number;
  framesDecoded?: number;
  /**
   * In seconds, summed over all that has left the buffer.
   */
  jitterBufferDelay?: number;
  jitterBufferEmittedCount?: number;
  totalSamplesReceived?: number;
  concealedSamples?: number;
  silentConcealedSamples?: number;
  decoderImplementation?: string;
  powerEfficientDecoder?: boolean;

  frameWidth?: number;
  frameHeight?: number;
  framesPerSecond?: number;
  audioLevel?: number;
  totalAudioEnergy?: number;
  totalSamplesDuration?: number;
  synthesizedSamplesDuration?: number;

  state?: string;
  nominated?: boolean;
  selected?: boolean;
  currentRoundTripTime?: number;
}

/**
 * An entry of another type never reaches the readers, so a reader that needs a new type needs it
 * listed here too.
 */
const READ_TYPES = new Set([
  "inbound-rtp",
  "outbound-rtp",
  "track",
  "candidate-pair",
  "media-source",
  "codec",
  "media-playout",
]);

export async function readReports(connection: RTCPeerConnection): Promise<WebRtcReport[]> {
  const reports: WebRtcReport[] = [];
  (await connection.getStats()).forEach((report: WebRtcReport) => {
    if (READ_TYPES.has(report.type)) reports.push(report);
  });
  return reports;
}

/** The way that the media take: its bytes and its round-trip time in milliseconds, if it is known. */
export function findMediaPath(reports: readonly WebRtcReport[]) {
  // If several pairs count as selected, the last one wins. Without one, all three figures are 0,
  // which callers take for unknown. A round trip of 0.0534 seconds becomes 53 milliseconds.
  const path = reports.findLast(isSelectedCandidatePair);
  return {
    bytesSent: path?.bytesSent ?? 0,
    bytesReceived: path?.bytesReceived ?? 0,
    rtt: Math.floor((path?.currentRoundTripTime ?? 0) * 1000),
  };
}

export function isStream(report: WebRtcReport, type: string, kind: string): boolean {
  // Where both names exist, `mediaType` decides.
  return report.type === type && (report.mediaType ?? report.kind) === kind;
}
