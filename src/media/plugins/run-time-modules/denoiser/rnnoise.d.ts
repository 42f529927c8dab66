declare module "@jitsi/rnnoise-wasm/dist/rnnoise-sync.js" {
  export interface NoiseModule {
    readonly HEAPF32: Float32Array;
    _malloc(bytes: number): number;
    _free(address: number): void;
    /** Answers the address of a new suppressor's state. */
    _rnnoise_create(): number;
    _rnnoise_destroy(state: number): void;
    /** Takes 10 ms of sound, and answers how likely somebody speaks in it: 0 to 1. */
    _rnnoise_process_frame(state: number, output: number, input: number): number;
  }

  export default function createModule(): NoiseModule;
}
