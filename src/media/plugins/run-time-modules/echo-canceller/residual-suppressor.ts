import { BLOCK_LENGTH } from "./echo-filter.ts";
import { FourierTransform, type Spectrum } from "./fourier-transform.ts";

/** By level: how much more than the expected rest is taken away, and what stays of a frequency at least. */
const LEVELS = [
  { strength: 0, floor: 1 },
  { strength: 1, floor: 0.1 },
  { strength: 2, floor: 0.03 },
  { strength: 4, floor: 0.01 },
];
const DEFAULT_LEVEL = 2;

const SMOOTHING = 0.5;
/** The part of an echo that no filter takes out, since loudspeakers bend what they play. */
const UNLEARNABLE_SHARE = 0.003;
const TINY_POWER = 1e-12;

/** Lowers the frequencies in which more echo than voice is left. Its sound comes one block late. */
export class ResidualSuppressor {
  readonly output = new Float32Array(BLOCK_LENGTH);

  private settings = LEVELS[DEFAULT_LEVEL];
  private readonly transform = new FourierTransform(2 * BLOCK_LENGTH);
  /** Applied before and after, so that overlapping frames add up to the whole. */
  private readonly window = Float32Array.from({ length: 2 * BLOCK_LENGTH }, (_, index) =>
    Math.sin((Math.PI * (index + 0.5)) / (2 * BLOCK_LENGTH)),
  );
  private readonly remainder = new Float32Array(2 * BLOCK_LENGTH);
  private readonly echo = new Float32Array(2 * BLOCK_LENGTH);
  private readonly frame = new Float32Array(2 * BLOCK_LENGTH);
  private readonly overlap = new Float32Array(BLOCK_LENGTH);
  private readonly spectrum = this.transform.createSpectrum();
  private readonly echoSpectrum = this.transform.createSpectrum();
  private readonly powers = new Float32Array(this.transform.binCount);
  private readonly leftPowers = new Float32Array(this.transform.binCount);

  /** From 0, which leaves everything, to 3. */
  setLevel(level: number): void {
    this.settings = LEVELS[Math.round(Math.min(Math.max(level, 0), LEVELS.length - 1))];
  }

  process(remainder: Float32Array, echo: Float32Array, doubt: Float32Array): void {
    this.analyse(remainder, this.remainder, this.spectrum);
    this.analyse(echo, this.echo, this.echoSpectrum);
    this.lower(doubt);
    this.transform.inverse(this.spectrum, this.frame);

    const { output, overlap, frame, window } = this;
    for (let index = 0; index < BLOCK_LENGTH; index++) {
      const later = index + BLOCK_LENGTH;
      output[index] = overlap[index] + frame[index] * window[index];
      overlap[index] = frame[later] * window[later];
    }
  }

  private analyse(block: Float32Array, signal: Float32Array, spectrum: Spectrum): void {
    signal.copyWithin(0, BLOCK_LENGTH);
    signal.set(block, BLOCK_LENGTH);
    for (let index = 0; index < signal.length; index++)
      this.frame[index] = signal[index] * this.window[index];
    this.transform.forward(this.frame, spectrum);
  }

  private lower(doubt: Float32Array): void {
    const { powers, leftPowers } = this;
    const { strength, floor } = this.settings;
    const { real, imaginary } = this.spectrum;
    const echo = this.echoSpectrum;
    for (let bin = 0; bin < real.length; bin++) {
      const power = real[bin] ** 2 + imaginary[bin] ** 2 + TINY_POWER;
      const echoPower = echo.real[bin] ** 2 + echo.imaginary[bin] ** 2 + TINY_POWER;
      const leftPower = doubt[bin] + UNLEARNABLE_SHARE * echoPower;
      powers[bin] += SMOOTHING * (power - powers[bin]);
      leftPowers[bin] += SMOOTHING * (leftPower - leftPowers[bin]);
      const gain = Math.max(floor, 1 - (strength * leftPowers[bin]) / powers[bin]);
      real[bin] *= gain;
      imaginary[bin] *= gain;
    }
  }
}
