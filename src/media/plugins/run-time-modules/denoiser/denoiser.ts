/*
 * Runs one NoiseSuppressor inside an audio worklet from start to end. Settings may come before the
 * suppressor exists: they are kept, and start applies them to the new one. Without a suppressor,
 * improve writes nothing to the output.
 */
import type { DenoiserSettings } from "../sound/messages.ts";
import { SoundProcessor } from "../sound/sound-processor.ts";
import { NoiseSuppressor } from "./noise-suppressor.ts";

class DenoiserProcessor extends SoundProcessor<DenoiserSettings> {
  private suppressor: NoiseSuppressor | undefined;
  private settings: DenoiserSettings | undefined;

  protected improve([captured]: readonly Float32Array[], output: Float32Array): void {
    this.suppressor?.process(captured, output);
  }

  protected configure(settings: DenoiserSettings): void {
    this.settings = settings;
    if (!this.suppressor) return;

    // These two settings touch just the lowering of far voices; noise is suppressed whatever they
    // are.
    this.suppressor.farVoices.isEnabled = settings.enableFarFieldReduce;
    this.suppressor.farVoices.threshold = settings.farFieldReduceThreshold;
  }

  protected start(): void {
    this.suppressor = new NoiseSuppressor();
    if (this.settings) this.configure(this.settings);
  }

  protected end(): void {
    this.suppressor?.destroy();
    this.suppressor = undefined;
  }
}

registerProcessor("qvmr-denoiser-processor", DenoiserProcessor);
