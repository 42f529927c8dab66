/**
 * Converts lengths of sound between milliseconds, samples and bytes, and joins buffers and takes
 * 32-bit numbers apart or builds them. The byte conversions go through the sample ones, so at the
 * default rate 1 ms is 48 samples or 192 bytes.
 */
const SAMPLE_RATE = 48_000;
const BYTES_PER_SAMPLE = 4;

export function samples2ms(samples: number, rate = SAMPLE_RATE): number {
  return (1000 * samples) / rate;
}

/**
 * Not rounded: 1 ms at a rate of 44100 gives 44.1.
 */
export function ms2samples(ms: number, rate = SAMPLE_RATE): number {
  return (ms * rate) / 1000;
}

export function bytes2ms(bytes: number, rate = SAMPLE_RATE): number {
  return samples2ms(bytes / BYTES_PER_SAMPLE, rate);
}

export function ms2bytes(ms: number, rate = SAMPLE_RATE): number {
  return BYTES_PER_SAMPLE * ms2samples(ms, rate);
}

export function concatArrayBuffers(first: ArrayBuffer, second: ArrayBuffer): ArrayBuffer {
  const joined = new Uint8Array(first.byteLength + second.byteLength);
  joined.set(new Uint8Array(first));
  joined.set(new Uint8Array(second), first.byteLength);
  return joined.buffer;
}

export function getLast16Bits(number: number): number {
  return (number & 0xffff) >>> 0;
}

/** The upper half, in its place. */
export function getFirst16Bits(number: number): number {
  // `&` answers a signed number; without `>>> 0` the mask itself would come out as -65536.
  return (number & 0xffff0000) >>> 0;
}

/** The first number of the address in the highest byte. */
export function ipv4ToUint32(address: string): number {
  return address.split(".").reduce((sum, part) => ((sum << 8) | Number(part)) >>> 0, 0);
}
