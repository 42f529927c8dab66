/*
 * Feeds one audio element from a track or an address and keeps its volume, mute state and speaker.
 * `play` is the spine: it gives the pipeline its source, creates an element if there is none,
 * starts the meters, picks the speaker, and then lets the base class start the element and follow
 * its events. Volume, muting and speaker live in fields, so they can be set before an element
 * exists. Subclasses change the meters, the element or the volume handling by overriding the small
 * methods that these steps call.
 */
import { environment } from "../../base/platform/environment.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import { PlayerAudioPipeline } from "../audio/audio-chains.ts";
import { getSpeakers } from "../devices.ts";
import { MediaElementPlayer, type PlayerOptions, type PlayOptions } from "./media-player.ts";

export interface AudioPlayerOptions extends PlayerOptions {
  /** An address to play from in place of a track. */
  url?: string;
  enableTimeupdateEvent?: boolean;
}

/** These versions let a muted element take the sound from all others. */
const IOS_WITH_GREEDY_ELEMENTS = ["15.2", "15.3", "15.4"];

let areSpeakersLogged = false;

/** Plays one track, or what an address names, through an element that nobody sees, and measures it. */
export class AudioPlayer extends MediaElementPlayer {
  readonly pipeline: PlayerAudioPipeline;
  /**
   * The wanted volume, not the element's: it may exceed 1, and `applyElementVolume` fits it to
   * what an element takes.
   */
  protected volume = 1;
  protected readonly enableVolumeControlInIOS: boolean;
  private url: string;
  private readonly enableTimeupdateEvent: boolean;
  /**
   * Outlives the element, so that `play` can give a new one the same speaker.
   */
  private outputDeviceId: string | undefined;

  constructor(options: AudioPlayerOptions) {
    super("audio", options);
    this.pipeline = new PlayerAudioPipeline(options.log);
    this.url = options.url ?? "";
    this.enableVolumeControlInIOS = options.enableVolumeControlInIOS ?? false;
    this.enableTimeupdateEvent = options.enableTimeupdateEvent ?? false;
  }

  /** In milliseconds. */
  get duration(): number {
    // Seconds become whole milliseconds, rounded down: 3.2567 gives 3256. Until the metadata has
    // come the element answers NaN, which passes through; without an element the result is 0.
    return Math.floor((this.element?.duration ?? 0) * 1000);
  }

  get currentTime(): number {
    return Math.floor((this.element?.currentTime ?? 0) * 1000);
  }

  set currentTime(milliseconds: number) {
    if (this.element) this.element.currentTime = milliseconds / 1000;
  }

  override async play(options?: PlayOptions): Promise<void> {
    if (!this.track && !this.url) return;

    // A source node that is there already is left alone, so playing again doesn't rebuild it.
    if (this.track && !this.pipeline.source.node) this.pipeline.replaceSource(this.track);
    if (!this.element) this.initializeElement();
    this.startMeters();
    void logSpeakers();
    await this.useChosenSpeaker();
    // Stopped meanwhile, or muted where that needs no element.
    if (this.element) await super.play(options);
  }

  override stop(delayMs = 0): void {
    this.pipeline.destroy();
    super.stop(delayMs);
  }

  setTrack(track: MediaStreamTrack | null): void {
    if (track === this.track) return;

    // Otherwise a late "ended" or "mute" of the old track would change the state of a player that
    // has moved on to the new one.
    this.unbindTrackEvents();
    this.track = track;
    this.emit("media-track-changed", track);
    if (!track) return;

    this.bindTrackEvents();
    if (this.element) this.element.srcObject = this.getMediaStream();
  }

  setUrl(url: string): void {
    if (this.track) {
      this.unbindTrackEvents();
      // An element prefers `srcObject` to `src`, so the old stream would hide the address.
      if (this.element) this.element.srcObject = null;
      this.track = null;
    }
    if (url === this.url) return;

    this.url = url;
    if (url && this.element) this.loadUrl(this.element);
  }

  setLoop(isLooping: boolean): void {
    if (this.element) this.element.loop = isLooping;
  }

  /** 0 upwards, 1 leaves it as it is. */
  setVolume(volume: number): void {
    this.volume = volume;
    this.applyElementVolume();
  }

  /** Where the platform has no choice of speakers, nothing happens. */
  async setSinkId(deviceId: string): Promise<void> {
    this.outputDeviceId = deviceId;
    const { element } = this;
    // Asking for the speaker already in use is skipped. A failure rejects here, for the caller to
    // see; `useChosenSpeaker` only logs it.
    if (element?.setSinkId && element.sinkId !== deviceId) await element.setSinkId(deviceId);
  }

  getAudioLevel(): number {
    return this.pipeline.volumeMeter.getCalculatedVolume();
  }

  getInternalAudioLevel(): number {
    return this.pipeline.volumeMeter.getInternalAudioLevel();
  }

  getInternalAudioLevelAfter3A(): number {
    return this.pipeline.volumeMeterAfter3A.getInternalAudioLevel();
  }

  /** What the element plays: the track as it came, unless its volume is raised on the way. */
  protected override getMediaStream(): MediaStream | null {
    return this.pipeline.stream ?? super.getMediaStream();
  }

  protected createElement(): HTMLAudioElement {
    return new Audio();
  }

  protected startMeters(): void {
    void this.pipeline.volumeMeter.init();
  }

  protected applyElementVolume(): void {
    // Elements throw on a volume outside 0 to 1, so 1.5 is set as 1 and -0.2 as 0.
    if (this.element) this.element.volume = Math.min(1, Math.max(0, this.volume));
  }

  /** One that is gone is no reason to be silent. */
  private async useChosenSpeaker(): Promise<void> {
    if (!this.outputDeviceId) return;

    try {
      await this.setSinkId(this.outputDeviceId);
    } catch (error) {
      this.log.warn("the chosen speaker can't be used", error);
    }
  }

  private initializeElement(): void {
    // With no element made, `play` ends before it reaches the base class, and the state stays as
    // it was.
    if (this.muted && IOS_WITH_GREEDY_ELEMENTS.includes(environment.IOS_VERSION)) {
      this.log.info("audioElement is muted.");
      return;
    }

    const element = this.createElement();
    this.element = element;
    element.autoplay = true;
    element.muted = this.muted;
    // When both an address and a track are set, the address wins.
    if (this.url) this.loadUrl(element);
    else element.srcObject = this.getMediaStream();
    this.applyElementVolume();
    this.bindElementEvents();
    if (this.enableTimeupdateEvent)
      this.listenToElement("timeupdate", () => this.emit("time-update", this.currentTime));
  }

  private loadUrl(element: HTMLMediaElement): void {
    // This goes before `src`, so that loading starts with CORS. A server that doesn't allow the
    // page's origin makes the load fail.
    element.crossOrigin = "anonymous";
    element.src = this.url;
  }
}

async function logSpeakers(): Promise<void> {
  if (areSpeakersLogged) return;

  // Set before the wait, so that two players starting together log one list.
  areSpeakersLogged = true;
  const speakers = await getSpeakers();
  const names = speakers.map(({ deviceId, label }) => ` ${deviceId.slice(0, 8)}: ${label}`);
  loggerManager.info(`speakers:${names.join(",")}`);
}
