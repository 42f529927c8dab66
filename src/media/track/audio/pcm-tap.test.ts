/*
 * Checks how blocks of samples are joined to frames and what the tap's stream does once its reader
 * has left. The audio context and the worklet node are fakes, so no sound thread runs and the test
 * itself sends the messages.
 */
import { expect, test, vi } from "vitest";

import { PcmFrameWriter, startGetPCM, type PcmFrame } from "./pcm-tap.ts";

vi.mock(import("./audio-context.ts"), async (importOriginal) => ({
  ...(await importOriginal()),
  requireAudioContext: () => ({ sampleRate: 48_000 }) as AudioContext,
  loadAudioWorkletModule: async () => {},
}));

test("joins blocks of any length to frames of 40 ms, without losing a sample", () => {
  const frames: PcmFrame[] = [];
  const format = { userId: "anna", sampleRate: 16_000, channelCount: 2 };
  const writer = new PcmFrameWriter(format, (frame) => frames.push(frame));
  let time = 0;
  // 31 blocks of 43 make 1333 samples: two frames of 0.04 * 16000 = 640, and 53 that wait in an
  // unfinished third.
  for (let block = 0; block < 31; block++) {
    const left = Float32Array.from({ length: 43 }, () => time++);
    writer.write([[left, left.map((sample) => -sample)]]);
  }

  expect(frames).toHaveLength(2);
  const [left, right] = frames[1].data as [Float32Array, Float32Array];
  expect([left.length, left[0], left.at(-1), right.at(-1)]).toEqual([640, 640, 1279, -1279]);
});

test("takes nothing more once nobody reads", async () => {
  const port = {
    postMessage() {},
    close() {},
    onmessage: null as ((event: unknown) => void) | null,
  };
  vi.stubGlobal("AudioWorkletNode", function createNode() {
    return { port };
  });
  const stream = await startGetPCM([]);
  const reader = stream.getReader();
  port.onmessage?.({ data: [[]] });
  expect(await reader.read()).toEqual({ done: false, value: [[]] });

  await reader.cancel();
  // Cancelling set the handler to null, so nothing is called here; enqueueing into a cancelled
  // stream would throw.
  port.onmessage?.({ data: [[]] });
});
