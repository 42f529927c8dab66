/*
 * Turns the inbound statistics about one remote user into running totals for sound, camera and
 * shared screen. A read picks the user's reports by SSRC, notes the camera's codec and decoder,
 * and then builds the result. On the way the same figures are written into the `stat` of the
 * user's tracks, so a read also changes the downlink it is given. Between reads only the name of
 * each user's last decoder is kept, which is what lets a change be told once.
 */
import { VideoCodec } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { RemoteTrack } from "../track/remote-track.ts";
import type { RemoteVideoTrack } from "../track/remote-video-track.ts";
import { findMediaPath, isStream, type WebRtcReport } from "./webrtc-reports.ts";

/** Counters since the stream began. Times are seconds, but `p2pDelay` is milliseconds. */
interface ReceivedStream {
  bytesReceived: number;
  packetsReceived: number;
  packetsLost: number;
  /**
   * The sum of the waits of everything that has left the jitter buffer. Only divided by
   * `totalJitterCount` does it become a mean wait.
   */
  totalJitter: number;
  totalJitterCount: number;
  /**
   * Comes from the track's own `stat` and not from the report; 0 until something has been noted
   * there.
   */
  p2pDelay: number;
}

export interface ReceivedPicture extends ReceivedStream {
  framesReceived: number;
  framesDecoded: number;
  frameWidth: number;
  frameHeight: number;
  codec: VideoCodec;
  /** Frames a second that the player shows. */
  fpsRender: number;
}

export interface ReceivedSound extends ReceivedStream {
  audioLevel: number;
  totalAudioEnergy: number;
  totalSamplesReceived: number;
  concealedSamples: number;
  silentConcealedSamples: number;
}

/** A stream is missing when the user doesn't publish it or nothing of it has come. */
export interface ReceivedMedia {
  userId: string;
  tinyId: string;
  /**
   * In milliseconds and of the whole connection, not of this user; 0 when the browser doesn't
   * tell.
   */
  rtt: number;
  isSmallSubscribed: boolean;
  audio: ReceivedSound | undefined;
  video: ReceivedPicture | undefined;
  auxiliary: ReceivedPicture | undefined;
}

const VIDEO_CODECS = Object.values(VideoCodec);

/** Reads what comes from one user, notes it in the user's tracks, and tells when a decoder changes. */
export class ReceivedMediaReader {
  /** By remote user. */
  private readonly decoders = new Map<string, string>();

  constructor(
    private readonly ownUser: { readonly userId: string },
    private readonly log: ScopedLogger,
  ) {}

  /**
   * After this, the next decoder named for a user counts as a change again, with an empty previous
   * name.
   */
  reset(): void {
    this.decoders.clear();
  }

  read(downlink: Downlink, reports: readonly WebRtcReport[]): ReceivedMedia {
    const { userId, tinyId, muteState, subscribeState, ssrc } = downlink;
    // An SSRC of 0 stands for no stream, so it finds nothing, even if a report should carry a 0
    // itself.
    const find = (kind: string, wantedSsrc: number) =>
      reports.find(
        (report) =>
          isStream(report, "inbound-rtp", kind) && report.ssrc === wantedSsrc && wantedSsrc !== 0,
      );
    // The published state goes first: a report that lingers after the user has stopped publishing
    // is left out, and the stream is undefined instead of frozen at its last counters.
    const audio = muteState.hasAudio ? find("audio", ssrc.audio) : undefined;
    const video = muteState.hasVideo ? find("video", ssrc.video) : undefined;
    const auxiliary = muteState.hasAuxiliary ? find("video", ssrc.auxiliary) : undefined;
    // Has to come before the result is built, because the camera's picture takes its codec from
    // `downlink.videoCodec`, which is set in here. The shared screen's codec is looked up
    // separately and its decoder isn't watched.
    if (video) this.noteCodec(downlink, video, findCodec(video, reports));

    return {
      userId,
      tinyId,
      rtt: findMediaPath(reports).rtt,
      isSmallSubscribed: muteState.hasSmall && subscribeState.smallVideo,
      audio: audio && readSound(downlink, audio),
      video: video && readPicture(downlink.remoteVideoTrack, video, downlink.videoCodec),
      auxiliary:
        auxiliary &&
        readPicture(downlink.remoteAuxiliaryTrack, auxiliary, findCodec(auxiliary, reports)),
    };
  }

  private noteCodec(downlink: Downlink, report: WebRtcReport, codec: VideoCodec): void {
    const { userId: remoteUserId } = downlink;
    // Set on each read that finds the camera's stream, also when the decoder has stayed the same.
    downlink.videoCodec = codec;

    const { decoderImplementation: implementation, powerEfficientDecoder } = report;
    const previous = this.decoders.get(remoteUserId);
    // A browser that doesn't name its decoder causes no event, and the last known name stays for
    // the next comparison.
    if (!implementation || implementation === previous) return;

    this.log.info(
      `${remoteUserId} decoderImplementation change to ${implementation}(${codec}) HWDecoder: ${powerEfficientDecoder}`,
    );
    // Noted before the event goes out, so the change counts as told whatever the handlers do.
    this.decoders.set(remoteUserId, implementation);
    innerEmitter.emit(INNER_EVENT.VIDEO_CODEC_IMPLEMENTATION_CHANGED, {
      userId: this.ownUser.userId,
      remoteUserId,
      prevImplementation: previous ?? "",
      implementation,
      codec: downlink.videoCodec,
      isHWCodec: Boolean(powerEfficientDecoder),
    });
  }
}

/**
 * Follows the stream's `codecId` to its codec entry: "video/VP8" is cut to "vp8" and compared with
 * the known codecs. A missing entry or an unknown name ends up as H.264.
 */
function findCodec({ codecId }: WebRtcReport, reports: readonly WebRtcReport[]): VideoCodec {
  const report = reports.find(({ type, id }) => type === "codec" && id === codecId);
  const name = report?.mimeType?.split("/")[1]?.toLowerCase();
  return VIDEO_CODECS.find((codec) => codec === name) ?? VideoCodec.H264;
}

function readSound(downlink: Downlink, report: WebRtcReport): ReceivedSound {
  const { remoteAudioTrack, muteState } = downlink;
  const stream = readStream(remoteAudioTrack, report);
  // The track's own meter is the second choice for the level. With the sound muted both are passed
  // over and the level is 0. A reported level of 0 is also replaced by the meter's.
  const meterLevel = muteState.audioAvailable ? remoteAudioTrack.getInternalAudioLevel() : 0;
  return {
    ...stream,
    audioLevel: (muteState.audioAvailable && report.audioLevel) || meterLevel,
    totalAudioEnergy: report.totalAudioEnergy ?? 0,
    totalSamplesReceived: report.totalSamplesReceived ?? 0,
    concealedSamples: report.concealedSamples ?? 0,
    silentConcealedSamples: report.silentConcealedSamples ?? 0,
  };
}

function readPicture(
  track: RemoteVideoTrack,
  report: WebRtcReport,
  codec: VideoCodec,
): ReceivedPicture {
  const { framesReceived = 0, framesDecoded = 0, frameWidth = 0, frameHeight = 0 } = report;
  const { jitterBufferDelay = 0, jitterBufferEmittedCount = 0 } = report;
  const stream = readStream(track, report);
  Object.assign(track.stat, { framesReceived, framesDecoded, frameWidth, frameHeight });
  // Before anything has left the buffer there is nothing to divide by, and the track keeps its
  // former value. Otherwise it gets the mean since the stream began, in milliseconds: 12 seconds
  // over 300 frames make 40.
  if (jitterBufferEmittedCount > 0) {
    track.stat.jitterBufferDelay = Math.floor(
      (jitterBufferDelay / jitterBufferEmittedCount) * 1000,
    );
  }
  // Not every player counts its frames; without `stat` the rate is 0.
  const { stat } = track.player as Partial<{ stat: { fps: number } }>;
  return {
    ...stream,
    framesReceived,
    framesDecoded,
    frameWidth,
    frameHeight,
    codec,
    fpsRender: stat?.fps ?? 0,
  };
}

function readStream(track: RemoteTrack, report: WebRtcReport): ReceivedStream {
  const { bytesReceived = 0, packetsReceived = 0, packetsLost = 0 } = report;
  // Merged into the existing object and not put in its place, so that other figures there, such as
  // `end2EndDelay`, outlast the read.
  Object.assign(track.stat, { bytesReceived, packetsReceived, packetsLost });
  return {
    bytesReceived,
    packetsReceived,
    packetsLost,
    totalJitter: report.jitterBufferDelay ?? 0,
    totalJitterCount: report.jitterBufferEmittedCount ?? 0,
    p2pDelay: track.stat.end2EndDelay ?? 0,
  };
}
