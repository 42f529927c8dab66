import type { AudioManager } from "./audio/audio-manager.ts";
import { LocalAudioTrack } from "./microphone-track.ts";

/** What a shared screen plays. */
export class LocalScreenAudioTrack extends LocalAudioTrack {
  override isScreen = true;

  constructor(manager: AudioManager) {
    super(manager);
    this.log.id = `s-${this.log.id}`;
  }

  /** The platform must not take out echoes once more. */
  override addAudioProcessor(echoCanceller: AudioNode, mix: AudioNode, silence: AudioNode): void {
    super.addAudioProcessor(echoCanceller, mix, silence);
    void this.enableTrackAEC(false);
  }

  override removeAudioProcessor(echoCanceller: AudioNode): void {
    if (this.pipeline.aec.node !== echoCanceller) return;

    super.removeAudioProcessor(echoCanceller);
    void this.enableTrackAEC(true);
  }
}
