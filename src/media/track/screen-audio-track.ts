/*
 * Treats the sound of a shared screen as a local audio track that is marked as screen and logged
 * under a prefix of its own.
 */
import type { EffectPlace } from "./audio/audio-chains.ts";
import type { AudioManager } from "./audio/audio-manager.ts";
import { LocalAudioTrack } from "./microphone-track.ts";

/** What a shared screen plays. */
export class LocalScreenAudioTrack extends LocalAudioTrack {
  override isScreen = true;

  constructor(manager: AudioManager) {
    super(manager);
    this.log.id = `s-${this.log.id}`;
  }

  protected override switchPlatformProcessing(place: EffectPlace, isOn: boolean): void {
    // Other places are ignored, and nobody waits for the change.
    if (place === "aec") void this.enableTrackAEC(isOn);
  }
}
