import { FourierTransform, type Spectrum } from "./fourier-transform.ts";

/** Samples that are treated at a time: 5 ms. */
export const BLOCK_LENGTH = 256;
/** Together 200 ms: as late as an echo may come. */
const PART_COUNT = 38;

/** How unsure the filter is of itself before it has heard anything, as the power of an echo as loud as its source. */
const FIRST_UNCERTAINTY = 1;
/** How much of what was learned still holds a block later: rooms and delays change. */
const PERSISTENCE = 0.9995;
/** Keeps a filter that has learned an empty part able to learn again. */
const LEAST_DRIFT = 1e-9;
const NEAR_END_SMOOTHING = 0.7;
const TINY_POWER = 1e-9;

/** As many parts a block are freed of what a circular filter wrongly learns; all have their turn. */
const CLEANED_PARTS = 4;

/**
 * Learns how the far end's sound comes back, and takes that out. It weighs each frequency by how unsure it still is
 * there against how loud everything else is: while somebody speaks here it hardly learns, and forgets nothing.
 */
export class EchoFilter {
  /** What the far end's sound makes of the last block. */
  readonly echo = new Float32Array(BLOCK_LENGTH);
  /** The block without it. */
  readonly remainder = new Float32Array(BLOCK_LENGTH);
  /** By frequency: the power of echo that may be left, since the filter isn't sure. */
  readonly doubt: Float32Array;

  private readonly transform = new FourierTransform(2 * BLOCK_LENGTH);
  private readonly signal = new Float32Array(2 * BLOCK_LENGTH);
  private readonly reference = new Float32Array(2 * BLOCK_LENGTH);
  private readonly spectrum: Spectrum = this.transform.createSpectrum();
  /** The newest reference has the place `newest`, older ones follow. */
  private readonly references = this.createParts();
  private newest = 0;
  private readonly weights = this.createParts();
  private readonly uncertainties = this.weights.map(
    () => new Float32Array(this.transform.binCount),
  );
  private readonly nearEnd = new Float32Array(this.transform.binCount);
  private nextToClean = 0;

  constructor() {
    this.doubt = new Float32Array(this.transform.binCount);
    this.reset();
  }

  reset(): void {
    for (const { real, imaginary } of [...this.references, ...this.weights]) {
      real.fill(0);
      imaginary.fill(0);
    }
    this.reference.fill(0);
    this.nearEnd.fill(0);
    this.forgetCertainty();
  }

  /** Takes one block of what was captured and of what the far end said meanwhile. */
  process(captured: Float32Array, reference: Float32Array): void {
    this.addReference(reference);
    this.estimateEcho();
    for (let index = 0; index < BLOCK_LENGTH; index++) {
      this.echo[index] = this.signal[BLOCK_LENGTH + index];
      this.remainder[index] = captured[index] - this.echo[index];
    }
    this.learn();
  }

  private forgetCertainty(): void {
    for (const uncertainty of this.uncertainties) uncertainty.fill(FIRST_UNCERTAINTY);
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
    for (let part = 0; part < PART_COUNT; part++) {
      const far = this.references[(this.newest + part) % PART_COUNT];
      const weight = this.weights[part];
      for (let bin = 0; bin < real.length; bin++) {
        real[bin] += far.real[bin] * weight.real[bin] - far.imaginary[bin] * weight.imaginary[bin];
        imaginary[bin] +=
          far.real[bin] * weight.imaginary[bin] + far.imaginary[bin] * weight.real[bin];
      }
    }
    this.transform.inverse(this.spectrum, this.signal);
  }

  private learn(): void {
    const { signal, spectrum, nearEnd, doubt, uncertainties } = this;
    signal.fill(0, 0, BLOCK_LENGTH);
    signal.set(this.remainder, BLOCK_LENGTH);
    this.transform.forward(signal, spectrum);

    doubt.fill(0);
    for (let part = 0; part < PART_COUNT; part++) {
      const far = this.references[(this.newest + part) % PART_COUNT];
      const uncertainty = uncertainties[part];
      for (let bin = 0; bin < doubt.length; bin++)
        doubt[bin] += 0.5 * uncertainty[bin] * (far.real[bin] ** 2 + far.imaginary[bin] ** 2);
    }
    for (let bin = 0; bin < doubt.length; bin++) {
      const power = spectrum.real[bin] ** 2 + spectrum.imaginary[bin] ** 2;
      nearEnd[bin] += (1 - NEAR_END_SMOOTHING) * (power - nearEnd[bin]);
    }

    const drift = 1 - PERSISTENCE ** 2;
    for (let part = 0; part < PART_COUNT; part++) {
      const far = this.references[(this.newest + part) % PART_COUNT];
      const weight = this.weights[part];
      const uncertainty = uncertainties[part];
      for (let bin = 0; bin < doubt.length; bin++) {
        const step = uncertainty[bin] / (doubt[bin] + nearEnd[bin] + TINY_POWER);
        const farReal = far.real[bin] * step;
        const farImaginary = far.imaginary[bin] * step;
        weight.real[bin] += farReal * spectrum.real[bin] + farImaginary * spectrum.imaginary[bin];
        weight.imaginary[bin] +=
          farReal * spectrum.imaginary[bin] - farImaginary * spectrum.real[bin];
        const learned = 0.5 * (farReal * far.real[bin] + farImaginary * far.imaginary[bin]);
        const size = weight.real[bin] ** 2 + weight.imaginary[bin] ** 2;
        uncertainty[bin] =
          PERSISTENCE ** 2 * (1 - learned) * uncertainty[bin] + drift * size + LEAST_DRIFT;
      }
    }
    for (let count = 0; count < CLEANED_PARTS; count++) this.cleanNextPart();
  }

  /** A part lasts as long as a block; what it learned beyond that is a fault of the calculation. */
  private cleanNextPart(): void {
    const weight = this.weights[this.nextToClean];
    this.transform.inverse(weight, this.signal);
    this.signal.fill(0, BLOCK_LENGTH);
    this.transform.forward(this.signal, weight);
    this.nextToClean = (this.nextToClean + 1) % PART_COUNT;
  }

  private createParts(): Spectrum[] {
    return Array.from({ length: PART_COUNT }, () => this.transform.createSpectrum());
  }
}
