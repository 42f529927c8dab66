/*
 * Checks how createStatisticsReport turns the room's raw record into the caller's report, once
 * compared field by field and once for the round trip alone. Both tests feed it from createReport,
 * whose single argument is the sending side's round trip. The receiving side's is fixed at 0, so
 * that createReport(0) leaves the answer to the network quality.
 */
import { expect, test } from "vitest";
import type { HeartbeatReportWithTraffic } from "../quality/heartbeat-record.ts";
import type { NetworkQualityEvent } from "../quality/network-quality.ts";

import { createStatisticsReport } from "./statistics-report.ts";

const PICTURE = {
  uint32_video_codec_bitrate: 900_000,
  uint32_video_width: 640,
  uint32_video_height: 480,
};

/**
 * The cast lets the record leave out fields such as bytes_received, which the report then has to
 * give as 0.
 */
function createReport(rtt: number): HeartbeatReportWithTraffic {
  return {
    bytes_sent: 10,
    msg_up_stream_info: {
      msg_network_status: { uint32_rtt: rtt },
      msg_audio_status: { uint32_audio_codec_bitrate: 40_000, uint32_audio_level: 50_000_000 },
      msg_video_status: [
        { ...PICTURE, uint32_video_stream_type: 7, uint32_video_enc_fps: 5 },
        { ...PICTURE, uint32_video_stream_type: 12, uint32_video_enc_fps: 15 },
      ],
    },
    msg_down_stream_info: [
      {
        msg_user_info: { str_identifier: "ben" },
        msg_network_status: { uint32_rtt: 0 },
        msg_audio_status: {},
        msg_video_status: [
          {
            ...PICTURE,
            uint32_video_stream_type: 2,
            uint32_video_dec_fps: 14,
            uint32_video_p2p_delay: 30,
            uint32_video_cache_ms: 20,
            uint32_video_codec: "h264",
          },
        ],
      },
    ],
  } as HeartbeatReportWithTraffic;
}

// The local stream of type 12 has no entry in VIDEO_TYPES and drops out, so one of two is left.
// For ben the delay is 30 + 20 = 50, and his empty audio status becomes zeros.
test("callers get the room's record in their words", () => {
  // 900,000 bit/s divided by 1000 gives the 900 here.
  const picture = { bitrate: 900, width: 640, height: 480 };
  expect(createStatisticsReport(createReport(12))).toEqual({
    rtt: 12,
    upLoss: 0,
    downLoss: 0,
    bytesSent: 10,
    bytesReceived: 0,
    mediaBytesReceived: 0,
    localStatistics: {
      audio: { bitrate: 40, audioLevel: 0.5 },
      video: [{ ...picture, frameRate: 5, videoType: "sub" }],
    },
    remoteStatistics: [
      {
        userId: "ben",
        audio: { bitrate: 0, audioLevel: 0, point2pointDelay: 0, jitterBufferDelay: 0 },
        video: [
          {
            ...picture,
            frameRate: 14,
            videoType: "big",
            codec: "h264",
            point2pointDelay: 50,
            jitterBufferDelay: 20,
          },
        ],
      },
    ],
  });
});

// Both streams say 0, so the uplink's 12,000 is taken before the downlink's 5 and then cut to
// 10,000.
test("a round trip that no stream tells comes from the network's quality, up to a limit", () => {
  const quality = { uplinkRTT: 12_000, downlinkRTT: 5, uplinkLoss: 3 } as NetworkQualityEvent;
  expect(createStatisticsReport(createReport(0), quality)).toMatchObject({
    rtt: 10_000,
    upLoss: 3,
  });
});
