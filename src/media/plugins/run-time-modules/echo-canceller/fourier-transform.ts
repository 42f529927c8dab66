/** The frequencies of a real signal, from 0 to half its sample rate. */
export interface Spectrum {
  readonly real: Float32Array;
  readonly imaginary: Float32Array;
}

/** Between real signals of one length, a power of two, and their frequencies. Makes no garbage. */
export class FourierTransform {
  readonly binCount: number;

  /** Two samples are treated as one complex number, which halves the work. */
  private readonly half: number;
  private readonly real: Float32Array;
  private readonly imaginary: Float32Array;
  private readonly cosines: Float32Array;
  private readonly sines: Float32Array;
  private readonly reversed: Uint16Array;

  /**
   * The size must be a power of two: the bit masks and the reversed order rest on it. A size of
   * 512 gives a half of 256 and 257 bins.
   */
  constructor(readonly size: number) {
    this.half = size / 2;
    this.binCount = this.half + 1;
    this.real = new Float32Array(this.half);
    this.imaginary = new Float32Array(this.half);
    const angles = Array.from({ length: this.binCount }, (_, k) => (2 * Math.PI * k) / size);
    this.cosines = Float32Array.from(angles, Math.cos);
    this.sines = Float32Array.from(angles, Math.sin);
    this.reversed = new Uint16Array(this.half);
    // Turns the bits of an index round, from the result for index >> 1. With a half of 8, index 3
    // (011) takes reversed[1], which is 4, shifts it to 2 and adds 4: 6 (110).
    for (let index = 1; index < this.half; index++)
      this.reversed[index] = (this.reversed[index >> 1] >> 1) | (index & 1 ? this.half >> 1 : 0);
  }

  createSpectrum(): Spectrum {
    return { real: new Float32Array(this.binCount), imaginary: new Float32Array(this.binCount) };
  }

  /**
   * Even samples go in as real parts and odd ones as imaginary parts; after one transform of half
   * the length the two are told apart again. Nothing is scaled: 512 samples of 1 give 512 in bin
   * 0.
   */
  forward(signal: Float32Array, spectrum: Spectrum): void {
    const { half, real, imaginary, cosines, sines, reversed } = this;
    for (let index = 0; index < half; index++) {
      real[reversed[index]] = signal[2 * index];
      imaginary[reversed[index]] = signal[2 * index + 1];
    }
    this.transform();

    for (let k = 0; k <= half; k++) {
      // Both wrap round, since the half transform repeats: at k = 0 and at k = half, a and b are
      // 0.
      const a = k & (half - 1);
      const b = (half - k) & (half - 1);
      const evenReal = (real[a] + real[b]) / 2;
      const evenImaginary = (imaginary[a] - imaginary[b]) / 2;
      const oddReal = (imaginary[a] + imaginary[b]) / 2;
      const oddImaginary = (real[b] - real[a]) / 2;
      spectrum.real[k] = evenReal + cosines[k] * oddReal + sines[k] * oddImaginary;
      spectrum.imaginary[k] = evenImaginary + cosines[k] * oddImaginary - sines[k] * oddReal;
    }
  }

  /**
   * Undoes forward, scale included, and leaves the spectrum as it was.
   */
  inverse(spectrum: Spectrum, signal: Float32Array): void {
    const { half, real, imaginary, cosines, sines, reversed } = this;
    for (let k = 0; k < half; k++) {
      const m = half - k;
      const evenReal = spectrum.real[k] + spectrum.real[m];
      const evenImaginary = spectrum.imaginary[k] - spectrum.imaginary[m];
      const differenceReal = spectrum.real[k] - spectrum.real[m];
      const differenceImaginary = spectrum.imaginary[k] + spectrum.imaginary[m];
      const oddReal = cosines[k] * differenceReal - sines[k] * differenceImaginary;
      const oddImaginary = cosines[k] * differenceImaginary + sines[k] * differenceReal;
      // Swapped parts make a backward transform of a forward one.
      real[reversed[k]] = evenImaginary + oddReal;
      imaginary[reversed[k]] = evenReal - oddImaginary;
    }
    this.transform();

    for (let index = 0; index < half; index++) {
      // The parts are still swapped, so even samples come from imaginary. Dividing by size makes
      // up for the half transform's sum and for the halving left out above.
      signal[2 * index] = imaginary[index] / this.size;
      signal[2 * index + 1] = real[index] / this.size;
    }
  }

  /** In place, from numbers in reversed order. */
  private transform(): void {
    const { half, real, imaginary, cosines, sines } = this;
    for (let span = 1; span < half; span *= 2) {
      const step = half / span;
      for (let offset = 0; offset < span; offset++) {
        // The tables go by size, so step stretches the index: with a half of 8 and a span of 4,
        // offset 1 reads entry 2, an eighth of a turn.
        const cosine = cosines[offset * step];
        const sine = sines[offset * step];
        for (let a = offset; a < half; a += 2 * span) {
          const b = a + span;
          const turnedReal = real[b] * cosine + imaginary[b] * sine;
          const turnedImaginary = imaginary[b] * cosine - real[b] * sine;
          // The values at b are written first, as they need the old ones at a.
          real[b] = real[a] - turnedReal;
          imaginary[b] = imaginary[a] - turnedImaginary;
          real[a] += turnedReal;
          imaginary[a] += turnedImaginary;
        }
      }
    }
  }
}
