import { FourierTransform, type Spectrum } from "./fourier-transform.ts";

/** Samples that are treated at a time: 5 ms. */
export const BLOCK_LENGTH = 256;
/** Blocks that an echo may be late: together 200 ms. */
const PART_COUNT = 38;

/** How unsure the filter is of each part before it has heard anything, as a share of the source's power. */
const FIRST_UNCERTAINTY = 0.3;
/** How much of what was learned still holds a block later: rooms and delays change. */
const PERSISTENCE = 0.9995 ** 2;
/** Keeps a part that was empty able to learn. */
const LEAST_DRIFT = 1e-9;
const NEAR_END_SMOOTHING = 0.3;
const TINY_POWER = 1e-9;

/** How many parts a block are freed of what a circular filter learns wrongly; all have their turn. */
const CLEANED_PARTS = 4;

/** When the filter leaves so much more power than came in, it follows an echo that has changed. */
const MISLED_RATIO = 1.4;
const MISLED_SMOOTHING = 0.1;
/** Of a block; what is more quiet proves nothing. */
const AUDIBLE_POWER = 1e-3;

/**
 * Learns how the far end's sound comes back, and takes that out. Each frequency learns as fast as it is unsure,
 * compared with everything else that is heard there: while somebody speaks at this end the filter hardly changes.
 */
export class EchoFilter {
  /** What the far end's sound made of the last block. */
  readonly echo = new Float32Array(BLOCK_LENGTH);
  /** The last block without it. */
  readonly remainder = new Float32Array(BLOCK_LENGTH);
  /** By frequency: the power of echo that may be left in the remainder, as far as the filter knows itself. */
  readonly doubt: Float32Array;

  private readonly transform = new FourierTransform(2 * BLOCK_LENGTH);
  private readonly signal = new Float32Array(2 * BLOCK_LENGTH);
  private readonly spectrum = this.transform.createSpectrum();
  /** The last two blocks of the far end. */
  private readonly reference = new Float32Array(2 * BLOCK_LENGTH);
  /** The one of the newest block stands at `newest`, older ones follow, and start again at 0. */
  private readonly references = this.createParts();
  private newest = 0;
  private readonly weights = this.createParts();
  private readonly uncertainties = this.weights.map(({ real }) =>
    new Float32Array(real.length).fill(FIRST_UNCERTAINTY),
  );
  private readonly nearEnd: Float32Array;
  private nextToClean = 0;
  private capturedPower = 0;
  private remainderPower = 0;

  constructor() {
    const { binCount } = this.transform;
    this.doubt = new Float32Array(binCount);
    this.nearEnd = new Float32Array(binCount);
  }

  /** Takes one block of what was captured, and what the far end said meanwhile. */
  process(captured: Float32Array, reference: Float32Array): void {
    this.addReference(reference);
    this.estimateEcho();
    for (let index = 0; index < BLOCK_LENGTH; index++)
      this.remainder[index] = captured[index] - this.echo[index];

    if (this.isMisled(captured)) this.forget();
    else this.learn();
  }

  private addReference(block: Float32Array): void {
    this.reference.copyWithin(0, BLOCK_LENGTH);
    this.reference.set(block, BLOCK_LENGTH);
    this.newest = (this.newest + PART_COUNT - 1) % PART_COUNT;
    this.transform.forward(this.reference, this.references[this.newest]);
  }

  private estimateEcho(): void {
    const { real, imaginary } = this.spectrum;
    real.fill(0);
    imaginary.fill(0);
    for (const [part, weight] of this.weights.entries()) {
      const far = this.getReference(part);
      for (let bin = 0; bin < real.length; bin++) {
        const farReal = far.real[bin];
        const farImaginary = far.imaginary[bin];
        real[bin] += farReal * weight.real[bin] - farImaginary * weight.imaginary[bin];
        imaginary[bin] += farReal * weight.imaginary[bin] + farImaginary * weight.real[bin];
      }
    }
    this.transform.inverse(this.spectrum, this.signal);
    this.echo.set(this.signal.subarray(BLOCK_LENGTH));
  }

  private isMisled(captured: Float32Array): boolean {
    this.capturedPower += MISLED_SMOOTHING * (getPower(captured) - this.capturedPower);
    this.remainderPower += MISLED_SMOOTHING * (getPower(this.remainder) - this.remainderPower);
    return this.remainderPower > MISLED_RATIO * this.capturedPower + AUDIBLE_POWER;
  }

  private forget(): void {
    for (const { real, imaginary } of this.weights) {
      real.fill(0);
      imaginary.fill(0);
    }
    for (const uncertainty of this.uncertainties) uncertainty.fill(FIRST_UNCERTAINTY);
    this.capturedPower = 0;
    this.remainderPower = 0;
  }

  private learn(): void {
    const { signal, spectrum, nearEnd, doubt } = this;
    signal.fill(0, 0, BLOCK_LENGTH);
    signal.set(this.remainder, BLOCK_LENGTH);
    this.transform.forward(signal, spectrum);
    for (let bin = 0; bin < nearEnd.length; bin++) {
      const power = spectrum.real[bin] ** 2 + spectrum.imaginary[bin] ** 2 + TINY_POWER;
      nearEnd[bin] += NEAR_END_SMOOTHING * (power - nearEnd[bin]);
    }
    this.updateDoubt();
    for (const [part, weight] of this.weights.entries())
      this.learnPart(weight, this.uncertainties[part], this.getReference(part));

    for (let count = 0; count < CLEANED_PARTS; count++) this.cleanNextPart();
    for (let bin = 0; bin < doubt.length; bin++) doubt[bin] /= 2;
  }

  private updateDoubt(): void {
    const { doubt } = this;
    doubt.fill(0);
    for (const [part, uncertainty] of this.uncertainties.entries()) {
      const { real, imaginary } = this.getReference(part);
      for (let bin = 0; bin < doubt.length; bin++)
        doubt[bin] += uncertainty[bin] * (real[bin] ** 2 + imaginary[bin] ** 2);
    }
  }

  private learnPart(weight: Spectrum, uncertainty: Float32Array, far: Spectrum): void {
    const { spectrum, nearEnd, doubt } = this;
    for (let bin = 0; bin < uncertainty.length; bin++) {
      const errorReal = spectrum.real[bin];
      const errorImaginary = spectrum.imaginary[bin];
      const gain = uncertainty[bin] / (doubt[bin] + nearEnd[bin]);
      const stepReal = gain * far.real[bin];
      const stepImaginary = gain * far.imaginary[bin];
      weight.real[bin] += stepReal * errorReal + stepImaginary * errorImaginary;
      weight.imaginary[bin] += stepReal * errorImaginary - stepImaginary * errorReal;

      const learned = (stepReal * far.real[bin] + stepImaginary * far.imaginary[bin]) / 2;
      const size = weight.real[bin] ** 2 + weight.imaginary[bin] ** 2;
      uncertainty[bin] =
        PERSISTENCE * (1 - learned) * uncertainty[bin] + (1 - PERSISTENCE) * size + LEAST_DRIFT;
    }
  }

  /** What a part makes of a sound lasts no longer than a block. */
  private cleanNextPart(): void {
    const weight = this.weights[this.nextToClean];
    this.transform.inverse(weight, this.signal);
    this.signal.fill(0, BLOCK_LENGTH);
    this.transform.forward(this.signal, weight);
    this.nextToClean = (this.nextToClean + 1) % PART_COUNT;
  }

  private getReference(part: number): Spectrum {
    return this.references[(this.newest + part) % PART_COUNT];
  }

  private createParts(): Spectrum[] {
    return Array.from({ length: PART_COUNT }, () => this.transform.createSpectrum());
  }
}

function getPower(block: Float32Array): number {
  let power = 0;
  for (let index = 0; index < block.length; index++) power += block[index] ** 2;
  return power;
}
