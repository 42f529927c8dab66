/*
 * Translates the room's quality record, with its protocol field names, into the plain report that
 * callers get. createStatisticsReport picks the round trip, copies the traffic counts and hands
 * each stream to small helpers for sound, picture and delay. The helpers keep no state and turn
 * missing rates, levels and delays into 0, so callers needn't check those for gaps.
 */
import { AUDIO_LEVEL_SCALE, MULTI_VIDEO_DATA_TYPE, type VideoCodec } from "../base/enums.ts";
import type { HeartbeatReportWithTraffic } from "../quality/heartbeat-record.ts";
import type { NetworkQualityEvent } from "../quality/network-quality.ts";

type VideoType = "big" | "small" | "sub";

/** Rates in kbit/s, times in milliseconds. */
export interface StatisticsReport {
  /**
   * At most LONGEST_RTT_MS, and 0 when no source knows it.
   */
  rtt: number;
  /**
   * Both losses come from the network quality alone and are 0 as long as there is none.
   */
  upLoss: number;
  downLoss: number;
  bytesSent: number;
  bytesReceived: number;
  /** Without signals, which may take another way. Whoever sends gets some for it on a line that works. */
  mediaBytesReceived: number;
  localStatistics: {
    audio: AudioStatistics;
    video: (PictureStatistics & { videoType: VideoType })[];
  };
  remoteStatistics: RemoteStatistics[];
}

interface AudioStatistics {
  bitrate: number;
  /** 0 to 1. */
  audioLevel: number;
}

interface PictureStatistics {
  bitrate: number;
  width: number;
  height: number;
  frameRate: number;
}

interface PlaybackDelay {
  /** From the other's device to this one's. */
  point2pointDelay: number;
  /**
   * Already contained in point2pointDelay, so the two must not be added up.
   */
  jitterBufferDelay: number;
}

interface RemoteStatistics {
  userId: string;
  audio: AudioStatistics & PlaybackDelay;
  /**
   * The type is optional here because a received stream of an unknown type stays in the list,
   * whereas a sent one is left out.
   */
  video: (PictureStatistics & PlaybackDelay & { videoType?: VideoType; codec: VideoCodec })[];
}

export const LONGEST_RTT_MS = 10_000;

/**
 * Types without an entry here give undefined, which the sent and the received side treat
 * differently.
 */
const VIDEO_TYPES: ReadonlyMap<number, VideoType> = new Map([
  [MULTI_VIDEO_DATA_TYPE.MULTI_DATA_BIG_IMG, "big"],
  [MULTI_VIDEO_DATA_TYPE.MULTI_DATA_SMALL_IMG, "small"],
  [MULTI_VIDEO_DATA_TYPE.MULTI_DATA_AUX_IMG, "sub"],
]);

/** What callers learn every 2 s, from the room's quality record. */
export function createStatisticsReport(
  report: HeartbeatReportWithTraffic,
  quality?: NetworkQualityEvent,
): StatisticsReport {
  const { msg_up_stream_info: sent, msg_down_stream_info: received } = report;
  // The operator is || because a 0 means "not measured" here and must fall through to the next
  // source; ?? would stop at it. Of the received streams the first one alone is asked, and there
  // may be none.
  const rtt =
    sent.msg_network_status.uint32_rtt ||
    received[0]?.msg_network_status.uint32_rtt ||
    quality?.uplinkRTT ||
    quality?.downlinkRTT ||
    0;
  return {
    rtt: Math.min(rtt, LONGEST_RTT_MS),
    upLoss: quality?.uplinkLoss ?? 0,
    downLoss: quality?.downlinkLoss ?? 0,
    bytesSent: report.bytes_sent || 0,
    bytesReceived: report.bytes_received || 0,
    mediaBytesReceived: report.media_bytes_received || 0,
    localStatistics: {
      audio: describeAudio(sent.msg_audio_status),
      video: sent.msg_video_status.flatMap((video) => {
        // flatMap drops a stream by returning an empty array, so the list can be shorter than the
        // record's.
        const videoType = VIDEO_TYPES.get(video.uint32_video_stream_type);
        return videoType
          ? { ...describePicture(video, video.uint32_video_enc_fps), videoType }
          : [];
      }),
    },
    remoteStatistics: received.map(({ msg_user_info, msg_audio_status, msg_video_status }) => ({
      userId: msg_user_info.str_identifier,
      audio: {
        ...describeAudio(msg_audio_status),
        ...describeDelay(
          msg_audio_status.uint32_audio_p2p_delay,
          msg_audio_status.uint32_audio_cache_ms,
        ),
      },
      video: msg_video_status.map((video) => ({
        ...describePicture(video, video.uint32_video_dec_fps),
        ...describeDelay(video.uint32_video_p2p_delay, video.uint32_video_cache_ms),
        videoType: VIDEO_TYPES.get(video.uint32_video_stream_type),
        codec: video.uint32_video_codec,
      })),
    })),
  };
}

/**
 * The default covers a record without any audio status; a status with missing fields is caught by
 * the || 0 below.
 */
function describeAudio(
  audio: { uint32_audio_codec_bitrate?: number; uint32_audio_level?: number } = {},
): AudioStatistics {
  return {
    bitrate: (audio.uint32_audio_codec_bitrate || 0) / 1000,
    audioLevel: (audio.uint32_audio_level || 0) / AUDIO_LEVEL_SCALE,
  };
}

function describePicture(
  video: {
    uint32_video_codec_bitrate: number;
    uint32_video_width: number;
    uint32_video_height: number;
  },
  frameRate: number,
): PictureStatistics {
  // Just the bitrate has a fallback; size and frame rate pass through as they come.
  return {
    bitrate: (video.uint32_video_codec_bitrate || 0) / 1000,
    width: video.uint32_video_width,
    height: video.uint32_video_height,
    frameRate,
  };
}

/**
 * A transport of 30 and a buffer of 20 give point2pointDelay 50 and jitterBufferDelay 20. The
 * defaults stand in for undefined, so a missing half counts as 0 and doesn't make the sum NaN.
 */
function describeDelay(transport = 0, jitterBufferDelay = 0): PlaybackDelay {
  return { point2pointDelay: transport + jitterBufferDelay, jitterBufferDelay };
}
