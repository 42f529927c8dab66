/*
 * Checks with made-up sound that the suppressor silences noise, and that the reducer tells near
 * voices from far ones by level.
 */
import { expect, test } from "vitest";

import { FarVoiceReducer } from "./far-voice-reducer.ts";
import { NoiseSuppressor } from "./noise-suppressor.ts";

const FRAME = 480;

function getPeak(sound: Float32Array): number {
  return sound.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);
}

test("noise is gone after a second", () => {
  const suppressor = new NoiseSuppressor();
  const output = new Float32Array(128);
  // 400 blocks of 128 samples are 51200, a little over a second at 48000 Hz.
  for (let block = 0; block < 400; block++) {
    suppressor.process(
      output.map(() => Math.random() * 0.2 - 0.1),
      output,
    );
  }
  expect(getPeak(output)).toBeLessThan(0.01);
});

test("a voice far from the microphone is lowered, a near one and its pauses are not", () => {
  const reducer = new FarVoiceReducer();
  reducer.isEnabled = true;
  const speak = (level: number, frames: number) => {
    const frame = new Float32Array(FRAME);
    for (let count = 0; count < frames; count++) reducer.process(frame.fill(level), 1);
    return getPeak(frame) / level;
  };
  expect(speak(0.3, 100)).toBeCloseTo(1);
  // Nearness has fallen to 0.97 ** 10, about 0.74, still over the threshold of 0.5; it takes 23
  // frames to get below.
  expect(speak(0.01, 10)).toBeCloseTo(1);
  expect(speak(0.05, 200)).toBeLessThan(0.2);
  expect(speak(0.3, 20)).toBeCloseTo(1);
});
