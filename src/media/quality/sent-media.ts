/*
 * Turns the outbound statistics of an uplink into running totals for the sound and the three
 * pictures, and watches the encoders as it goes. Each picture is found by its SSRC; capture rates
 * are added afterwards from the media sources and from the camera track itself. The state between
 * reads is the last implementation and limitation of each watched encoder, the judgement of the
 * line, and the captured frames in the main track's `stat`, which the caller has to store there
 * after each read.
 */
import { MULTI_VIDEO_DATA_TYPE } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import type { Uplink } from "../room/transport/uplink.ts";
import type { LocalVideoTrack } from "../track/camera-track.ts";
import type { LocalTrack } from "../track/local-track.ts";
import { OutgoingLine } from "./outgoing-line.ts";
import { findMediaPath, isStream, type WebRtcReport } from "./webrtc-reports.ts";

/** Counters since the stream began; `fpsCapture` is a rate. Times are seconds. */
export type SentPicture = {
  bytesSent: number;
  packetsSent: number;
  framesEncoded: number;
  framesSent: number;
  frameWidth: number;
  frameHeight: number;
  /**
   * 0 until the media sources have been gone through, and it stays 0 for a picture without one.
   */
  fpsCapture: number;
  keyFramesEncoded: number;
  nackCount: number;
  pliCount: number;
  retransmittedPacketsSent: number;
  totalEncodeTime: number;
  totalPacketSendDelay: number;
  /**
   * Filled only for the main picture, and only where the browser counts delivered frames. The next
   * read needs it as its starting point.
   */
  framesCaptured: number;
};

export type SentSound = {
  bytesSent: number;
  packetsSent: number;
  audioLevel: number;
  totalAudioEnergy: number;
  totalSamplesDuration: number;
  /**
   * From the track's own meter; it also stands in when the browser reports no level.
   */
  micAudioLevel: number;
};

export interface SentMedia {
  rtt: number;
  audio: SentSound;
  /** How loud the microphone is behind what plug-ins do to it; missing without plug-ins. */
  processedAudioLevel: number | undefined;
  video: SentPicture;
  small: SentPicture;
  auxiliary: SentPicture;
}

type PictureName = "video" | "small" | "auxiliary";

/** Chromium counts what a captured track has delivered. */
type CountingTrack = MediaStreamTrack & {
  /**
   * The duration is in milliseconds, unlike the seconds in the connection's reports.
   */
  stats?: { deliveredFrames?: number; deliveredFramesDuration?: number };
};

interface EncoderState {
  implementation: string;
  limitation: string;
}

/**
 * The small picture has no entry, as its encoder isn't watched.
 */
const STREAM_TYPES = {
  video: MULTI_VIDEO_DATA_TYPE.MULTI_DATA_BIG_IMG,
  auxiliary: MULTI_VIDEO_DATA_TYPE.MULTI_DATA_AUX_IMG,
} as const;

/** Reads what an uplink sends, and tells when an encoder changes or has to do with less. */
export class SentMediaReader {
  /**
   * Replaced on reset, so ask for it through the reader each time instead of keeping it.
   */
  line = new OutgoingLine();
  private readonly encoders = new Map<PictureName, EncoderState>();

  constructor(private readonly log: ScopedLogger) {}

  /**
   * Afterwards the first implementation and the first limitation are told again as changes from an
   * empty name.
   */
  reset(): void {
    this.encoders.clear();
    this.line = new OutgoingLine();
  }

  /** `seconds` have passed since the last time. */
  read(uplink: Uplink, reports: readonly WebRtcReport[], seconds: number): SentMedia {
    const ssrcs = uplink.getSSRC();
    const readStream = (name: PictureName) => {
      const report = reports.find(
        (entry) => isStream(entry, "outbound-rtp", "video") && entry.ssrc === ssrcs[name],
      );
      if (report && name !== "small") this.watchEncoder(uplink, name, report);
      // Runs without a report too. It then hands over zeros and no limit, which ends a spell of
      // coarse pictures instead of leaving the old verdict standing.
      if (name === "video") this.watchLine(uplink, report);
      return readPicture(report);
    };
    const media = {
      rtt: findMediaPath(reports).rtt,
      audio: readSound(uplink, reports),
      processedAudioLevel: uplink.localMainAudioTrack?.getInternalAudioLevelAfter3A(),
      video: readStream("video"),
      small: readStream("small"),
      auxiliary: readStream("auxiliary"),
    };
    // Needs the finished pictures, since it writes into them. It must also run before the caller
    // puts the new picture on the track, because the previous count of frames is read from there.
    readCaptureRates(uplink, reports, media, seconds);
    return media;
  }

  /** Codecs differ in how they count. Firefox doesn't tell what it takes its line for. */
  private watchLine(
    { videoCodec, mainPictureKilobits: wanted }: Uplink,
    { framesEncoded = 0, qpSum = 0, targetBitrate = Infinity }: Partial<WebRtcReport> = {},
  ): void {
    // A codec other than H.264 hands over a sum of 0 and so never counts as coarse. A missing
    // target stays infinite after the division and is never below a limit, so such a browser's
    // line isn't blamed. A target of 130000 bits becomes 130 kilobits.
    this.line.handlePictures({
      framesEncoded,
      qpSum: videoCodec === "h264" ? qpSum : 0,
      allowed: targetBitrate / 1000,
      wanted,
    });
  }

  private watchEncoder(
    uplink: Uplink,
    name: "video" | "auxiliary",
    { encoderImplementation, powerEfficientEncoder, ...report }: WebRtcReport,
  ): void {
    const { userId, videoCodec } = uplink;
    const streamType = STREAM_TYPES[name];
    const prefix = name === "auxiliary" ? "aux " : "";
    const encoder = this.encoders.get(name) ?? { implementation: "", limitation: "" };
    // The same object stays in the map and is changed below, so the new names are there at the
    // next read.
    this.encoders.set(name, encoder);

    // Browsers that don't name the encoder are passed over. The stored name is replaced only after
    // the event, which still has to carry it as the previous one.
    if (encoderImplementation && encoderImplementation !== encoder.implementation) {
      this.log.info(
        `${prefix}encoderImplementation change to ${encoderImplementation}(${videoCodec}) HWEncoder: ${powerEfficientEncoder}`,
      );
      innerEmitter.emit(INNER_EVENT.VIDEO_CODEC_IMPLEMENTATION_CHANGED, {
        userId,
        streamType,
        prevImplementation: encoder.implementation,
        implementation: encoderImplementation,
        codec: videoCodec,
        isHWCodec: Boolean(powerEfficientEncoder),
      });
      encoder.implementation = encoderImplementation;
    }

    const reason = report.qualityLimitationReason;
    // A reason counts only once bytes have gone out. The first one is told even if it is "none",
    // because it differs from the empty name at the start.
    if (reason && report.bytesSent && reason !== encoder.limitation) {
      this.log.info(`${prefix}qualityLimitationReason change to ${reason}`);
      // The hint "detail" asks for sharp pictures before smooth ones, and the event passes that
      // on.
      const track = name === "video" ? uplink.localMainVideoTrack : uplink.localAuxVideoTrack;
      innerEmitter.emit(INNER_EVENT.QUALITY_LIMITATION_CHANGED, {
        userId,
        reason,
        prevReason: encoder.limitation,
        streamType,
        isQosClearFirst: track?.contentHint === "detail",
      });
      encoder.limitation = reason;
    }
  }
}

/**
 * Without a report, as for a picture that isn't sent, each figure is 0, so callers needn't check.
 * The two capture figures are only placeholders here.
 */
function readPicture(report: Partial<WebRtcReport> = {}): SentPicture {
  return {
    bytesSent: report.bytesSent ?? 0,
    packetsSent: report.packetsSent ?? 0,
    framesEncoded: report.framesEncoded ?? 0,
    framesSent: report.framesSent ?? 0,
    frameWidth: report.frameWidth ?? 0,
    frameHeight: report.frameHeight ?? 0,
    fpsCapture: 0,
    keyFramesEncoded: report.keyFramesEncoded ?? 0,
    nackCount: report.nackCount ?? 0,
    pliCount: report.pliCount ?? 0,
    retransmittedPacketsSent: report.retransmittedPacketsSent ?? 0,
    totalEncodeTime: report.totalEncodeTime ?? 0,
    totalPacketSendDelay: report.totalPacketSendDelay ?? 0,
    framesCaptured: 0,
  };
}

function readSound(uplink: Uplink, reports: readonly WebRtcReport[]): SentSound {
  // Sound is found by kind alone, not by SSRC: the first outbound audio entry is taken.
  const stream = reports.find((report) => isStream(report, "outbound-rtp", "audio"));
  const source = reports.find((report) => isStream(report, "media-source", "audio"));
  const track = uplink.localMainAudioTrack;
  const micAudioLevel = track?.getInternalAudioLevel() ?? 0;
  // What the track has delivered goes before the source's own duration: 48000 milliseconds become
  // 48 seconds. If it is 0 or missing, the source's figure is used.
  const deliveredMs = getDelivered(track)?.deliveredFramesDuration;
  return {
    bytesSent: stream?.bytesSent ?? 0,
    packetsSent: stream?.packetsSent ?? 0,
    audioLevel: source?.audioLevel || micAudioLevel,
    totalAudioEnergy: source?.totalAudioEnergy ?? 0,
    totalSamplesDuration: deliveredMs ? deliveredMs / 1000 : (source?.totalSamplesDuration ?? 0),
    micAudioLevel,
  };
}

function readCaptureRates(
  uplink: Uplink,
  reports: readonly WebRtcReport[],
  { video, small, auxiliary }: SentMedia,
  seconds: number,
): void {
  const mainId = uplink.getVideoTrackId("video");
  const auxiliaryId = uplink.getVideoTrackId("auxiliary");
  for (const source of reports.filter((report) => isStream(report, "media-source", "video"))) {
    const { trackIdentifier, framesPerSecond = 0 } = source;
    const isMain = trackIdentifier === mainId;
    // Sources carry no SSRC, so the track's id decides. A source that is neither the main nor the
    // shared track counts as the small picture.
    const picture = isMain ? video : trackIdentifier === auxiliaryId ? auxiliary : small;
    picture.fpsCapture = framesPerSecond;
    // Comes after the source's rate is set, so that it can replace it with a better one.
    if (isMain) countCapturedFrames(video, uplink.localMainVideoTrack, seconds);
  }
}

/** What the camera has delivered says more than what reached the encoder. */
function countCapturedFrames(
  video: SentPicture,
  track: LocalVideoTrack | undefined,
  seconds: number,
): void {
  const captured = getDelivered(track)?.deliveredFrames;
  // Without a count, the rate that the source reported stays.
  if (!captured) return;

  const previous = track?.stat.framesCaptured ?? 0;
  video.framesCaptured = captured;
  // A difference needs an earlier count that isn't higher than the new one; a counter that began
  // again, as with another track, gives none. From 300 to 360 frames in 2 seconds makes 30 a
  // second. The new count is stored in either case, so the next read can reckon with it.
  if (previous > 0 && previous <= captured) {
    video.fpsCapture = Math.floor((captured - previous) / seconds);
  }
}

function getDelivered(track: LocalTrack | undefined): CountingTrack["stats"] {
  return (track?.sourceTrack as CountingTrack | undefined)?.stats;
}
