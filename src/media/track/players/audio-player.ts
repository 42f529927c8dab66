import type * as contracts from "../../base/contracts.ts";
import type { PlayOptions } from "../../base/contracts.ts";
import { MediaElementPlayer, type PlayerOptions } from "./media-player.ts";

/** Plays one track, or what an address names, through an element that nobody sees. */
export class AudioPlayer extends MediaElementPlayer implements contracts.AudioPlayer {
  protected volume = 1;
  private outputDeviceId: string | undefined;

  constructor(options: PlayerOptions) {
    super("audio", options);
  }

  override async play(options?: PlayOptions): Promise<void> {
    if (!this.track) return;

    if (!this.element) this.initializeElement();
    if (this.outputDeviceId) await this.setSinkId(this.outputDeviceId);
    await super.play(options);
  }

  setTrack(track: MediaStreamTrack | null): void {
    if (track === this.track) return;

    this.unbindTrackEvents();
    this.track = track;
    this.emit("media-track-changed", track);
    if (!track) return;

    this.bindTrackEvents();
    if (this.element) this.element.srcObject = this.streamOf(track);
  }

  setVolume(volume: number): void {
    this.volume = volume;
    if (this.element) this.element.volume = Math.min(1, Math.max(0, volume));
  }

  async setSinkId(deviceId: string): Promise<void> {
    this.outputDeviceId = deviceId;
    await this.element?.setSinkId?.(deviceId);
  }

  getAudioLevel(): number {
    return 0;
  }

  getInternalAudioLevel(): number {
    return 0;
  }

  private initializeElement(): void {
    const element = new Audio();
    this.element = element;
    element.autoplay = true;
    element.muted = this.muted;
    element.srcObject = this.streamOf(this.track);
    this.setVolume(this.volume);
    this.bindElementEvents();
  }
}
