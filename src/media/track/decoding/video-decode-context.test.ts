/*
 * Drives VideoDecodeContext with a fake decoder and a stub of the track, while DecodeAttempt and
 * DecodeEffort are the real ones. startContext() records each state reported to the track and each
 * decoder asked for, and the tests compare these lists with the expected order of retries.
 * Configuring and retrying go on asynchronously, so the tests wait for a state before they take
 * the next step.
 */
import { Emitter } from "#common";
import { expect, test, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";
import type { RemoteVideoTrack } from "../remote-video-track.ts";
import { VideoDecodeContext, type VideoDecodeOptions } from "./video-decode-context.ts";
import type { EncodedPicture, PluginVideoDecoder } from "./video-decoder.ts";

/**
 * The low five bits give the unit type: 0x65 & 0x1f is 5, a key frame, and 0x41 & 0x1f is 1, which
 * is none.
 */
const KEY = 0x65;
const DELTA = 0x41;

// An output without a `track`, together with the stub's null `mediaTrack`, keeps DecodeAttempt
// from setting an input or a canvas, which the stub doesn't offer.
vi.mock("./picture-output.ts", () => ({
  createPictureOutput: () => ({ show() {}, close() {} }),
}));

class FakeDecoder extends Emitter<Record<string, [never]>> {
  state = "unconfigured";
  readonly decoded: number[] = [];
  readonly initialize = async () => {};

  configure(): void {
    this.state = "configured";
  }

  decode({ timestamp }: EncodedPicture): void {
    this.decoded.push(timestamp);
  }

  close(): void {
    this.state = "closed";
  }

  show(timestamp: number): void {
    this.emit("videoFrame", { timestamp, close() {} } as never);
  }
}

function startContext(createDecoder: () => unknown, options: Partial<VideoDecodeOptions> = {}) {
  const states: string[] = [];
  const track = {
    userId: "anna",
    mediaTrack: null,
    log: loggerManager.createLogger({ id: "vt" }),
    player: { handlePlaying() {} },
    on() {},
    off() {},
    stat: { framesDecoded: 0 },
    onDecodeDowngradeStateChanged: ({ state }: { state: string }) => states.push(state),
  } as unknown as RemoteVideoTrack;
  const attempts: string[] = [];
  const context = new VideoDecodeContext({
    track,
    type: "auto",
    config: { codec: "avc1.420028" },
    ...options,
    createDecoder(type, wasmOption) {
      // "in parts" marks the wasm decoder that is asked for separate planes, as the WebGL renderer
      // needs them.
      attempts.push(wasmOption?.yuvMode ? `${type} in parts` : type);
      return createDecoder() as PluginVideoDecoder;
    },
  });
  return { context, states, attempts };
}

function encode(unit: number, timestamp: number, startCode = [0, 0, 0, 1]): EncodedFrame {
  const data = Uint8Array.of(...startCode, unit, 0).buffer;
  return { data, timestamp } as EncodedFrame;
}

test("a decoder that never works is replaced, and given up after six attempts", async () => {
  let decoder: FakeDecoder | undefined;
  const { context, states, attempts } = startContext(() => {
    if (decoder) return decoder;
    throw new Error("there is no such decoder");
  });
  await vi.waitFor(() => expect(states).toEqual(["STARTING", "FAILED"]));
  // The first attempt has retry count 0 and the last has 5, which makes six. Repeated starts don't
  // show in `states`, because only a change of state is reported.
  expect(attempts).toEqual(["webCodecs", "wasm in parts", "wasm", "wasm", "wasm", "wasm"]);
  expect(context.failedReason).toBe(6);
  expect(context.decode(encode(KEY, 1))).toBeUndefined();

  decoder = new FakeDecoder();
  // No attempt is left after the last failure, so this starts a seventh with the count at 0 and
  // the type still "wasm".
  context.mock(10);
  await vi.waitFor(() => expect(context.decode(encode(KEY, 2))).toBeUndefined());
  expect(decoder.decoded).toContain(2);

  context.close("test");
  context.mock(10);
  // A closed context ignores mock(), so the number of attempts stays at 7.
  expect(attempts).toHaveLength(7);
});

test("a decoder that has worked gets another try, but not for ever", async () => {
  const decoders: FakeDecoder[] = [];
  const { attempts, states } = startContext(() => {
    if (decoders.length === 2) throw new Error("the decoder is gone");
    decoders.push(new FakeDecoder());
    return decoders.at(-1);
  });
  await vi.waitFor(() => expect(decoders[0].state).toBe("configured"));
  // The picture shown before the error is what earns the same type another try without raising the
  // retry count.
  decoders[0].show(1);
  decoders[0].emit("error", new Error("broken") as never);
  await vi.waitFor(() => expect(decoders[1]?.state).toBe("configured"));
  expect(decoders[0].state).toBe("closed");

  decoders[1].show(2);
  decoders[1].emit("error", new Error("broken") as never);
  await vi.waitFor(() => expect(states.at(-1)).toBe("FAILED"));
  expect(attempts.slice(0, 4)).toEqual(["webCodecs", "webCodecs", "webCodecs", "wasm in parts"]);
  // Two decoders that worked and a third webCodecs attempt that throws make three. Only then does
  // the count rise from 1 to 5, with five wasm attempts: eight in all.
  expect(attempts).toHaveLength(8);
});

test("what came since the last key frame is decoded first, once the decoder is ready", async () => {
  const decoder = new FakeDecoder();
  const { context } = startContext(() => decoder);
  const early = [encode(KEY, 1), encode(DELTA, 2), encode(KEY, 3), encode(DELTA, 4)];
  // Until the decoder is ready each frame is also handed back for the browser. The key frame 3
  // throws away 1 and 2, which nothing after it needs.
  expect(early.map((frame) => context.decode(frame))).toEqual(early);

  await vi.waitFor(() => expect(decoder.state).toBe("configured"));
  await vi.waitFor(() => expect(context.decode(encode(DELTA, 5))).toBeUndefined());
  // Only the first three are compared, since waitFor may offer frame 5 more than once.
  expect(decoder.decoded.slice(0, 3)).toEqual([3, 4, 5]);
});

test("pictures of another kind are left to the browser", async () => {
  const { context, states } = startContext(() => new FakeDecoder());
  const frame = encode(KEY, 1, [0, 0, 1, 9]);
  expect(context.decode(frame)).toBe(frame);
  expect(states.at(-1)).toBe("FAILED");
  const next = encode(KEY, 2);
  // The first bad frame has closed the context, so even a well-formed one is now handed back.
  expect(context.decode(next)).toBe(next);
});
