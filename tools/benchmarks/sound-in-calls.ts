/**
 * What it costs to take noise and echoes out of a call's sound, as a share of one core, and how much of an echo is left
 * after a while. The echo comes 45 ms after what the far end says, as that of a shared screen does.
 */
import { NoiseSuppressor } from "../../src/media/plugins/run-time-modules/denoiser/noise-suppressor.ts";
import { EchoCanceller } from "../../src/media/plugins/run-time-modules/echo-canceller/echo-canceller.ts";

const SAMPLE_RATE = 48_000;
const SECONDS = 10;
const BLOCK_LENGTH = 128;
const ECHO_DELAY = 0.045 * SAMPLE_RATE;
const ECHO_VOLUME = 0.8;
const MEASURED_SECONDS = [1, 2, 4];

const farEnd = Float32Array.from(
  { length: SECONDS * SAMPLE_RATE },
  () => Math.random() * 0.4 - 0.2,
);
const echo = farEnd.map((_sample, index) => ECHO_VOLUME * (farEnd[index - ECHO_DELAY] ?? 0));

const suppressor = new NoiseSuppressor();
const noise = run((start, end, output) => suppressor.process(farEnd.subarray(start, end), output));
console.log(
  `noise suppression: ${noise.cost} of a core, noise lowered by ${lowered(noise.output, farEnd, 2)} dB`,
);

const canceller = new EchoCanceller();
const left = run((start, end, output) =>
  canceller.process(echo.subarray(start, end), farEnd.subarray(start, end), output),
);
const figures = MEASURED_SECONDS.map(
  (second) => `${lowered(left.output, echo, second)} dB after ${second} s`,
);
console.log(`echo cancelling: ${left.cost} of a core, echo lowered by ${figures.join(", ")}`);

function run(process: (start: number, end: number, output: Float32Array) => void) {
  const output = new Float32Array(farEnd.length);
  const startTime = performance.now();
  for (let start = 0; start < output.length; start += BLOCK_LENGTH) {
    const end = start + BLOCK_LENGTH;
    process(start, end, output.subarray(start, end));
  }
  const share = (performance.now() - startTime) / 1000 / SECONDS;
  return { output, cost: `${(share * 100).toFixed(1)} %` };
}

/** Over half a second from then on. */
function lowered(output: Float32Array, input: Float32Array, second: number): number {
  const [start, end] = [second * SAMPLE_RATE, (second + 0.5) * SAMPLE_RATE];
  const getPower = (sound: Float32Array) =>
    sound.subarray(start, end).reduce((power, sample) => power + sample ** 2, 1e-12);
  return Math.round(10 * Math.log10(getPower(input) / getPower(output)));
}
