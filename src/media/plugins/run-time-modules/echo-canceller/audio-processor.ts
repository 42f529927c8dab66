/*
 * Feeds captured and played sound to one EchoCanceller inside an audio worklet. Settings outlive
 * the canceller, so that start can give a new one the level that was last set; until some arrive,
 * it runs at its own default level.
 */
import type { EchoSettings } from "../sound/messages.ts";
import { SoundProcessor } from "../sound/sound-processor.ts";
import { EchoCanceller } from "./echo-canceller.ts";

/** Its first input is what was captured, its second one what the page plays. */
class EchoProcessor extends SoundProcessor<EchoSettings> {
  private canceller: EchoCanceller | undefined;
  private settings: EchoSettings | undefined;

  protected improve([captured, reference]: readonly Float32Array[], output: Float32Array): void {
    // Here sound passes without the canceller's delay, and the canceller learns nothing meanwhile.
    if (this.settings?.aecEnable === 0) output.set(captured);
    else this.canceller?.process(captured, reference, output);
  }

  protected configure(settings: EchoSettings): void {
    this.settings = settings;
    this.canceller?.setLevel(settings.aecNlpLevel);
  }

  protected start(): void {
    this.canceller = new EchoCanceller();
    if (this.settings) this.configure(this.settings);
  }

  protected end(): void {
    this.canceller = undefined;
  }
}

registerProcessor("qvmr-audio-processor", EchoProcessor);
