import { AudioPlayerMode } from "../../base/enums.ts";
import { environment } from "../../base/platform/environment.ts";
import { getAudioContext, requireAudioContext } from "../audio/audio-context.ts";
import { AudioPipeNode } from "../audio/audio-slot.ts";
import { AudioPlayer, type AudioPlayerOptions } from "./audio-player.ts";
import { watchForFakeRunning } from "./context-watchdog.ts";

/** Safari lets an element that has played once play again without a touch of the user. */
let keptElement: HTMLAudioElement | undefined;

/**
 * Plays what another person says. Elements can only lower a volume: to raise it, the sound goes through
 * the page's audio context and a second element plays what comes out.
 */
export class RemoteAudioPlayer extends AudioPlayer {
  /** The first element while there is a second: muted, it keeps the remote track flowing. */
  private sourceElement: HTMLMediaElement | undefined;
  private isResting = false;
  private readonly output = new AudioPipeNode("output");

  constructor(options: AudioPlayerOptions) {
    super(options);
    const { source, gain, volumeMeter, destination } = this.pipeline;
    source.pipeTo(gain).pipeTo(volumeMeter).pipeTo(this.output);
    gain.pipeTo(destination);
  }

  override async play(options?: Parameters<AudioPlayer["play"]>[0]): Promise<void> {
    if (this.isResting && this.element) {
      this.element.muted = this.muted;
      this.bindElementEvents();
    }
    this.isResting = false;
    await super.play(options);
    if (this.volume > 1 && !this.pipeline.stream) this.setVolume(this.volume);
  }

  /**
   * The element goes on unheard. Chromium takes no sound out of a connection that nobody listens to: it
   * would play what has piled up first, and the next words seconds late.
   */
  override rest(): void {
    this.unbindEvents();
    if (this.element) this.element.muted = true;
    this.isResting = true;
    this.handleStopped("ended");
  }

  override stop(delayMs = 0): void {
    this.isResting = false;
    const { sourceElement } = this;
    const first = sourceElement ?? this.element;
    if (environment.IS_SAFARI && first) keptElement = first as HTMLAudioElement;
    if (sourceElement) sourceElement.srcObject = null;
    this.sourceElement = undefined;
    // What plays the raised sound is of no use without its source.
    super.stop(sourceElement ? 0 : delayMs);
  }

  override setTrack(track: MediaStreamTrack | null): void {
    const hasDecoderFailed = this.element?.error?.code === MediaError.MEDIA_ERR_DECODE;
    if (track === this.track || hasDecoderFailed) return;

    this.unbindTrackEvents();
    this.track = track;
    this.emit("media-track-changed", track);
    const { source, stream } = this.pipeline;
    if (!track) {
      source.deleteNode();
      return;
    }

    this.bindTrackEvents();
    if (this.sourceElement) this.sourceElement.srcObject = new MediaStream([track]);
    else if (this.element && !stream) this.element.srcObject = this.getMediaStream();
    source.channelCount = track.getSettings().channelCount ?? 1;
    this.pipeline.replaceSource(track);
  }

  override setVolume(volume: number): void {
    this.volume = volume;
    const canElementDoIt = volume <= 1 && !environment.IS_IOS;
    if (!this.pipeline.stream && canElementDoIt) {
      this.applyElementVolume();
      this.log.info(`set element volume: ${this.element ? volume : "no element"}`);
      return;
    }
    if (!this.pipeline.stream && !this.canUseContext()) return;

    this.log.info(`set pipeline volume: ${volume}`);
    this.pipeline.setVolume(volume);
    if (this.element && !this.sourceElement) void this.playThroughContext(this.element);
  }

  /** From now on sound is heard that `write` brings, decoded by others. */
  setOutput(): void {
    this.mode = AudioPlayerMode.CONTEXT;
    this.output.setNode(requireAudioContext().destination);
  }

  write(audioData: AudioData): void {
    this.pipeline.volumeMeter.write(audioData);
  }

  protected override createElement(): HTMLAudioElement {
    const element = keptElement ?? super.createElement();
    keptElement = undefined;
    return element;
  }

  private canUseContext(): boolean {
    if (!getAudioContext()) return false;
    if (environment.IS_IOS) {
      if (!this.enableVolumeControlInIOS) return false;
      watchForFakeRunning();
    }
    if (!environment.IS_FIREFOX || this.pipeline.source.node) return true;

    this.log.warn("set pipeline volume failed: no source node");
    return false;
  }

  private async playThroughContext(element: HTMLMediaElement): Promise<void> {
    this.pipeline.destination.setNode(requireAudioContext().createMediaStreamDestination());
    this.unbindElementEvents();
    element.muted = true;
    this.sourceElement = element;
    this.element = undefined;
    await this.playIfAllowed();
  }
}
