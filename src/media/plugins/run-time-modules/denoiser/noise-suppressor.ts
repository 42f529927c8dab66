import createModule from "@jitsi/rnnoise-wasm/dist/rnnoise-sync.js";

import { FarVoiceReducer } from "./far-voice-reducer.ts";

/** 10 ms at 48000 Hz, all that the module takes. */
const FRAME_LENGTH = 480;
/** The module reckons with samples of 16 bits. */
const SAMPLE_SCALE = 32_768;
const BYTES_PER_SAMPLE = 4;

/** Takes a tenth of a second, so it is made when the script is loaded: no sound waits for it yet. */
const noiseModule = createModule();

/** Leaves of a sound what somebody says. Its sound comes 10 ms late. */
export class NoiseSuppressor {
  readonly farVoices = new FarVoiceReducer();

  private readonly state = noiseModule._rnnoise_create();
  private readonly address = noiseModule._malloc(FRAME_LENGTH * BYTES_PER_SAMPLE);
  private readonly input = new Float32Array(FRAME_LENGTH);
  private readonly output = new Float32Array(FRAME_LENGTH);
  private position = 0;

  /** Of any length; both have the same. */
  process(input: Float32Array, output: Float32Array): void {
    for (let index = 0; index < input.length; index++) {
      output[index] = this.output[this.position];
      this.input[this.position] = input[index];
      this.position += 1;
      if (this.position === FRAME_LENGTH) this.processFrame();
    }
  }

  destroy(): void {
    noiseModule._rnnoise_destroy(this.state);
    noiseModule._free(this.address);
  }

  private processFrame(): void {
    const { state, address, input, output } = this;
    const start = address / BYTES_PER_SAMPLE;
    for (let index = 0; index < FRAME_LENGTH; index++)
      noiseModule.HEAPF32[start + index] = input[index] * SAMPLE_SCALE;
    const speechProbability = noiseModule._rnnoise_process_frame(state, address, address);
    for (let index = 0; index < FRAME_LENGTH; index++)
      output[index] = noiseModule.HEAPF32[start + index] / SAMPLE_SCALE;
    this.farVoices.process(output, speechProbability);
    this.position = 0;
  }
}
