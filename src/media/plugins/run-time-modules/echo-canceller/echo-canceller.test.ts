/*
 * Sends made-up noise through an EchoCanceller block by block and measures in decibels what is
 * left. The far end's noise, delayed and weakened, serves as the echo; a second noise serves as
 * the voice. Output is shifted back by the canceller's delay, so that samples with the same index
 * can be compared.
 */
import { expect, test } from "vitest";

import { EchoCanceller } from "./echo-canceller.ts";

const SECOND = 48_000;
const BLOCK = 128;
/** The canceller's own. */
const DELAY = 512;
const ECHO_DELAY = 2160;

let seed = 1;

/** The same in each run. */
function createNoise(seconds: number, level: number): Float32Array {
  return Float32Array.from({ length: seconds * SECOND }, () => {
    // The product stays below 2 ** 53, so it is exact. The seed runs on between calls, so that two
    // noises of one test differ.
    seed = (seed * 48_271) % 2_147_483_647;
    return (seed / 1_073_741_824 - 1) * level;
  });
}

/** What comes out, moved to where it came in. */
function process(captured: Float32Array, reference: Float32Array): Float32Array {
  const canceller = new EchoCanceller();
  const output = new Float32Array(captured.length);
  for (let start = 0; start < captured.length; start += BLOCK) {
    const end = start + BLOCK;
    canceller.process(
      captured.subarray(start, end),
      reference.subarray(start, end),
      output.subarray(start, end),
    );
  }
  return output.subarray(DELAY);
}

/** In decibels, over one second. */
function getLevel(sound: Float32Array, second: number): number {
  const part = sound.subarray(second * SECOND, (second + 1) * SECOND);
  // The small addend turns complete silence into -200 instead of minus infinity.
  return 10 * Math.log10(part.reduce((sum, sample) => sum + sample ** 2, 0) / part.length + 1e-20);
}

function delay(sound: Float32Array, samples: number): Float32Array {
  return sound.map((_sample, index) => 0.8 * (sound[index - samples] ?? 0));
}

test("an echo is gone after a second, and again after it has begun to come later", () => {
  const farEnd = createNoise(6, 0.2);
  // The late echo comes after 2860 samples, within the 9728 that the filter's 38 blocks of 256
  // cover.
  const [early, late] = [delay(farEnd, ECHO_DELAY), delay(farEnd, ECHO_DELAY + 700)];
  const echo = early.map((sample, index) => (index < 3 * SECOND ? sample : late[index]));
  const left = process(echo, farEnd);
  expect(getLevel(left, 1)).toBeLessThan(getLevel(echo, 1) - 40);
  expect(getLevel(left, 4)).toBeLessThan(getLevel(echo, 4) - 40);
});

test("who speaks at this end is heard unchanged, also while both speak", () => {
  const farEnd = createNoise(5, 0.2);
  const echo = delay(farEnd, ECHO_DELAY);
  // The voice begins after two seconds, when the filter has had time to learn the echo alone.
  const voice = createNoise(5, 0.2).map((sample, index) => (index < 2 * SECOND ? 0 : sample));
  const output = process(
    echo.map((sample, index) => sample + voice[index]),
    farEnd,
  );
  const difference = output.map((sample, index) => sample - voice[index]);
  expect(getLevel(difference, 3)).toBeLessThan(getLevel(voice, 3) - 12);

  const silence = new Float32Array(voice.length);
  const alone = process(voice, silence).map((sample, index) => sample - voice[index]);
  expect(getLevel(alone, 3)).toBeLessThan(getLevel(voice, 3) - 80);
});
