/** What scripts find on the thread that makes sound. */
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}

declare function registerProcessor(
  name: string,
  processor: new (options: {
    processorOptions?: Record<string, number>;
  }) => AudioWorkletProcessor & {
    /** Called for every block of samples; answers whether to go on. */
    process(inputs: Float32Array[][], outputs: Float32Array[][]): boolean;
  },
): void;

/** Of the context, in Hz. */
declare const sampleRate: number;
