/*
 * Checks the figures that two samples of counters give for an interval of 2 seconds. The builders
 * fill in harmless counters, so each case names just the numbers it is about, and `describe`
 * supplies an empty sample for whatever is left out. The cases cover rates of sent media, streams
 * without a usable earlier sample, remote users and concealed sound.
 */
import { expect, it } from "vitest";

import { describeInterval, type MediaSample } from "./heartbeat-figures.ts";
import type { ReceivedMedia, ReceivedPicture, ReceivedSound } from "./received-media.ts";
import type { SentMedia, SentPicture } from "./sent-media.ts";

/**
 * The key has to equal the one made for anna's main stream; otherwise her block time would be 0
 * instead of 300.
 */
const freezeMap = new Map([["anna_main", { duration: 300 }]]);

function sent(picture: Partial<SentPicture>, sentSoundBytes = 0): SentMedia {
  const audio = { bytesSent: sentSoundBytes, audioLevel: 0.5, totalAudioEnergy: 0 };
  // No bytes sent means no entry, so the small and the auxiliary picture stay out of the expected
  // lists.
  const none = { bytesSent: 0 } as SentPicture;
  const counters = { keyFramesEncoded: 0, nackCount: 0, framesSent: 0, framesEncoded: 0 };
  const video = { ...counters, ...picture } as SentPicture;
  return { rtt: 20, audio, video, small: none, auxiliary: none } as SentMedia;
}

function received(
  audio: Partial<ReceivedSound> | undefined,
  video?: Partial<ReceivedPicture>,
): ReceivedMedia {
  const stream = { bytesReceived: 0, packetsReceived: 0, packetsLost: 0, totalJitter: 0 };
  const base = { ...stream, totalJitterCount: 0, framesReceived: 0, framesDecoded: 0 };
  return {
    userId: "anna",
    tinyId: "1",
    rtt: 30,
    isSmallSubscribed: false,
    audio: audio && ({ ...base, ...audio } as ReceivedSound),
    video: video && ({ ...base, ...video } as ReceivedPicture),
    auxiliary: undefined,
  };
}

function describe(previous: Partial<MediaSample>, current: Partial<MediaSample>) {
  const nothing: MediaSample = { sent: undefined, received: [], playout: undefined };
  return describeInterval({
    previous: { ...nothing, ...previous },
    current: { ...nothing, ...current },
    seconds: 2,
    freezeMap,
  });
}

it("tells rates of what was sent since the last time", () => {
  const { msg_up_stream_info: up } = describe(
    { sent: sent({ bytesSent: 1000, framesEncoded: 10, nackCount: 3 }, 500) },
    { sent: sent({ bytesSent: 3000, framesEncoded: 40, nackCount: 4 }, 1500) },
  );
  // Sound grew by 1000 bytes, 8 * 1000 / 2 = 4000, and the picture by 2000 bytes, which makes
  // 8000. The network rate is their sum.
  expect(up.msg_network_status).toMatchObject({ uint32_bitrate: 12_000, uint32_rtt: 20 });
  expect(up.msg_audio_status).toMatchObject({ uint32_audio_codec_bitrate: 4000 });
  // Encoded frames grew by 30 in 2 seconds, hence 15 each second. The nack count is a plain
  // difference, 4 - 3, and not divided by the time.
  expect(up.msg_video_status).toMatchObject([
    { uint32_video_codec_bitrate: 8000, uint32_video_enc_fps: 15, uint32_nack_count: 1 },
  ]);
});

// In the second case the counter falls from 9000 to 3000, so all 3000 bytes count as new: 8 * 3000
// / 2 = 12,000.
it.each([
  { name: "a stream that has just begun has no rate", before: undefined, bitrate: 0 },
  { name: "a stream on a new connection counts from 0", before: 9000, bitrate: 12_000 },
])("$name", ({ before, bitrate }) => {
  const { msg_up_stream_info: up } = describe(
    { sent: before ? sent({ bytesSent: before }) : undefined },
    { sent: sent({ bytesSent: 3000 }) },
  );
  expect(up.msg_video_status[0]?.uint32_video_codec_bitrate).toBe(bitrate);
});

it("tells of a remote user from the second time on", () => {
  const first = received({ bytesReceived: 100, packetsReceived: 10 }, { framesReceived: 5 });
  // One sample of a user gives nothing to compare, so there is no entry at all.
  expect(describe({}, { received: [first] }).msg_down_stream_info).toEqual([]);

  const second = received(
    {
      bytesReceived: 600,
      packetsReceived: 50,
      packetsLost: 2,
      totalJitter: 4,
      totalJitterCount: 80,
    },
    { framesReceived: 35, bytesReceived: 1000, frameWidth: 640 },
  );
  const [anna] = describe({ received: [first] }, { received: [second] }).msg_down_stream_info;
  // Sound grew by 500 bytes, so 2000 bits a second. The 42 are 40 packets that came and 2 lost
  // ones, and the 50 ms are 1000 * 4 / 80.
  expect(anna?.msg_audio_status).toMatchObject({
    uint32_audio_codec_bitrate: 2000,
    uint32_audio_receive: 42,
    uint32_audio_origin_lost: 2,
    uint32_audio_cache_ms: 50,
  });
  // The frames grew by 30 in 2 seconds. The width is told because the stream is alive.
  expect(anna?.msg_video_status).toMatchObject([
    { uint32_video_receive_fps: 15, uint32_video_width: 640, uint32_video_block_time: 300 },
  ]);

  // Here the user was known before but had no media, so there is an entry without figures.
  const silent = describe({ received: [received(undefined)] }, { received: [second] });
  expect(silent.msg_down_stream_info[0]).toMatchObject({
    msg_audio_status: {},
    msg_video_status: [],
  });
});

it("tells only made-up sound that can be heard", () => {
  // The counters start at 1 because an earlier concealed count of 0 gives no block time.
  const before = received({ concealedSamples: 1, totalSamplesReceived: 1 });
  const blockTime = (concealedSamples: number) => {
    const now = received({ concealedSamples, totalSamplesReceived: 96_001 });
    // The builder has no silent samples. Left undefined, they would make the result NaN, which
    // passes no threshold.
    const silentBefore = { ...before.audio!, silentConcealedSamples: 0 };
    const silentNow = { ...now.audio!, silentConcealedSamples: 0 };
    const [anna] = describe(
      { received: [{ ...before, audio: silentBefore }] },
      { received: [{ ...now, audio: silentNow }] },
    ).msg_down_stream_info;
    return anna?.msg_audio_status.uint32_audio_block_time;
  };
  // Half of the 96,000 new samples were concealed, so 1000 of the 2000 ms. That is above the limit
  // of 400 ms.
  expect(blockTime(48_001)).toBe(1000);
  // 9600 samples are a tenth, or 200 ms, which is below the limit, so the field is left out.
  expect(blockTime(9601)).toBeUndefined();
});
