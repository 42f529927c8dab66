/** What the page sends. */
export type MeterMessage =
  | { name: "chunk"; data: Float32Array }
  | { name: "setIntervalTime"; intervalTime: number }
  | { name: "stop" };

/** What it hears, once an interval. Both are 0 to 1. */
export interface MeterReading {
  volume: number;
  volumeDb: number;
  cacheLen: number;
  outputLen: number;
}

/** Adds to the decibels of a full signal, so that silence is near 0. */
const DECIBEL_RANGE = 100;

/** Measures what flows in, or plays and measures the samples that it is sent. */
class VolumeMeterProcessor extends AudioWorkletProcessor {
  private intervalMs = 200;
  private measuredSamples = 0;
  private peak = 0;
  private squares = 0;
  private isStopped = false;
  private readonly chunks: Float32Array[] = [];
  private cachedSamples = 0;

  constructor() {
    super();
    this.port.onmessage = ({ data }: MessageEvent<MeterMessage>) => this.handleMessage(data);
  }

  process([input]: Float32Array[][], [output]: Float32Array[][]): boolean {
    if (this.isStopped) return false;

    const block = output?.[0];
    const outputLen = block?.length ?? 0;
    const cacheLen = this.cachedSamples;
    if (block && outputLen < cacheLen) {
      this.takeSamples(block);
      this.measure(block, { cacheLen, outputLen });
    } else if (input?.[0]) {
      this.measure(input[0], { cacheLen, outputLen });
    }
    return true;
  }

  private handleMessage(message: MeterMessage): void {
    if (message.name === "stop") this.isStopped = true;
    else if (message.name === "setIntervalTime") this.intervalMs = message.intervalTime;
    else {
      this.chunks.push(message.data);
      this.cachedSamples += message.data.length;
    }
  }

  private takeSamples(block: Float32Array): void {
    let position = 0;
    while (position < block.length) {
      const [chunk] = this.chunks;
      const part = chunk.subarray(0, block.length - position);
      block.set(part, position);
      position += part.length;
      if (part.length === chunk.length) this.chunks.shift();
      else this.chunks[0] = chunk.subarray(part.length);
    }
    this.cachedSamples -= block.length;
  }

  /** A reading tells of all samples since the last one: short sounds must not slip through. */
  private measure(samples: Float32Array, lengths: Pick<MeterReading, "cacheLen" | "outputLen">) {
    for (const sample of samples) {
      this.peak = Math.max(this.peak, Math.abs(sample));
      this.squares += sample * sample;
    }
    this.measuredSamples += samples.length;
    if (this.measuredSamples < (this.intervalMs / 1000) * sampleRate) return;

    const decibels = 10 * Math.log10(this.squares / this.measuredSamples) + DECIBEL_RANGE;
    const volumeDb = Math.max(decibels, 0) / DECIBEL_RANGE;
    this.port.postMessage({ volume: this.peak, volumeDb, ...lengths } satisfies MeterReading);
    this.peak = 0;
    this.squares = 0;
    this.measuredSamples = 0;
  }
}

registerProcessor("volume-meter", VolumeMeterProcessor);
