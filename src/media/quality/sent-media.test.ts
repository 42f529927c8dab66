/*
 * Feeds the reader uniformly coarse H.264 pictures under a fake clock and checks its verdict on
 * the line. The clock has to be fake because that verdict depends on how long the pictures have
 * been coarse.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";

import { loggerManager } from "../base/reports/logger.ts";
import type { Uplink } from "../room/transport/uplink.ts";
import { SentMediaReader } from "./sent-media.ts";
import type { WebRtcReport } from "./webrtc-reports.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  { name: "reckons with little", figures: { targetBitrate: 130_000 }, isPoor: true },
  { name: "doesn't tell what it reckons with, as Firefox", figures: {}, isPoor: false },
])(
  "blames the line for coarse pictures of a browser that $name: $isPoor",
  ({ figures, isPoor }) => {
    const reader = new SentMediaReader(loggerManager.createLogger({ id: "r" }));
    const uplink = {
      videoCodec: "h264",
      mainPictureKilobits: 1200,
      getSSRC: () => ({ video: 1 }),
      getVideoTrackId: () => "camera",
    };
    // Five reads, two seconds apart, each with 30 more frames at a mean of 34, above the limit of
    // 28. At the fourth they have been coarse for 6 seconds, longer than the 5 that a beginning
    // may take. Only 130 kilobits are allowed, under the limit of 400.
    for (let framesEncoded = 30; framesEncoded <= 150; framesEncoded += 30) {
      const picture = { type: "outbound-rtp", kind: "video", ssrc: 1, ...figures };
      const reports = [{ ...picture, framesEncoded, qpSum: 34 * framesEncoded }];
      reader.read(uplink as unknown as Uplink, reports as WebRtcReport[], 2);
      vi.advanceTimersByTime(2000);
    }
    expect(reader.line.isPoor).toBe(isPoor);
  },
);
