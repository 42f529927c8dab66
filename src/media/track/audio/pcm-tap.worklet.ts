/** What the page sends. */
export type TapMessage = { port: MessagePort } | { name: "stop" };

/** One block of sound: the channels of each input. */
export type TapChunk = Float32Array[][];

/** Hands out everything that flows in, at the wanted rate. */
class TapProcessor extends AudioWorkletProcessor {
  private readonly rateRatio: number;
  private target = this.port;
  private isStopped = false;

  constructor({
    processorOptions: { sourceSampleRate = 48_000, targetSampleRate = 48_000 } = {},
  }: {
    processorOptions?: Record<string, number>;
  }) {
    super();
    this.rateRatio = targetSampleRate / sourceSampleRate;
    this.port.onmessage = ({ data }: MessageEvent<TapMessage>) => {
      if ("port" in data) this.target = data.port;
      else this.isStopped = true;
    };
  }

  process(inputs: Float32Array[][]): boolean {
    if (this.isStopped) return false;

    const chunk: TapChunk = inputs.map((channels) =>
      channels.map((samples) => this.resample(samples)),
    );
    this.target.postMessage(chunk);
    return true;
  }

  /** Draws lines between the samples; the first and the last one stay. */
  private resample(samples: Float32Array): Float32Array {
    if (this.rateRatio === 1) return samples;

    const result = new Float32Array(Math.round(samples.length * this.rateRatio));
    const step = (samples.length - 1) / (result.length - 1);
    for (let index = 0; index < result.length; index++) {
      const position = Math.min(index * step, samples.length - 1);
      const left = samples[Math.floor(position)];
      const right = samples[Math.ceil(position)];
      result[index] = left + (right - left) * (position % 1);
    }
    return result;
  }
}

registerProcessor("dumper", TapProcessor);
