import { LocalAudioPipeline, type AudioMixDestination } from "../../track/audio/audio-chains.ts";
import type { FileDownloader } from "../file-downloader.ts";
import type { MusicCallbacks, MusicSettings, StartMusicOptions } from "./music-options.ts";

/** What goes through the page's audio context is not heard here any more, so that a file needs two players. */
interface FilePlayers {
  readonly heard: HTMLAudioElement;
  readonly sent: HTMLAudioElement;
}

/** One piece of music: a file, or a track that somebody else plays. */
export class MusicSource {
  /** Its way into what is sent. */
  private readonly mixInput: LocalAudioPipeline;
  private players: FilePlayers | undefined;
  private callbacks: MusicCallbacks = {};
  private url: string | undefined;
  private copyAddress: string | undefined;

  constructor(
    mix: AudioMixDestination,
    private readonly downloader: FileDownloader,
  ) {
    this.mixInput = new LocalAudioPipeline(mix);
  }

  get node(): AudioNode | undefined {
    return this.mixInput.source.node;
  }

  /** Begins anew, with another file or track if there is one. */
  open({ url, track }: Pick<StartMusicOptions, "url" | "track">): void {
    if (url && url !== this.url) this.setFile(url);
    if (!url && track) this.setTrack(track);
    this.url = url;
    this.seek(0);
    this.mixInput.connect();
  }

  /** Plays a copy of the file, for servers whose answers players refuse. */
  async reload(): Promise<void> {
    if (!this.url) return;

    const file = await this.downloader.download(this.url);
    const address = URL.createObjectURL(file);
    this.setFile(address);
    this.copyAddress = address;
  }

  /** What isn't given stays as it was. */
  apply({ volume, loop, playbackRate, ...callbacks }: MusicSettings & MusicCallbacks): void {
    for (const player of this.filePlayers) {
      if (volume !== undefined) player.volume = volume;
      if (loop !== undefined) player.loop = loop;
      if (playbackRate !== undefined) player.playbackRate = playbackRate;
    }
    const { onTimeUpdate, onDurationChange, onEnded } = callbacks;
    if (onTimeUpdate) this.callbacks.onTimeUpdate = onTimeUpdate;
    if (onDurationChange) this.callbacks.onDurationChange = onDurationChange;
    if (onEnded) this.callbacks.onEnded = onEnded;
  }

  async play(): Promise<void> {
    await Promise.all(this.filePlayers.map((player) => player.play()));
  }

  pause(): void {
    for (const player of this.filePlayers) player.pause();
  }

  /** Nothing happens for a time that the file doesn't have. */
  seek(seconds: number): void {
    if (seconds < 0 || seconds > (this.players?.heard.duration ?? 0)) return;
    for (const player of this.filePlayers) player.currentTime = seconds;
  }

  stop(): void {
    this.pause();
    this.mixInput.disconnect();
  }

  destroy(): void {
    this.stop();
    this.forgetCopy();
  }

  private get filePlayers(): HTMLAudioElement[] {
    return this.players ? [this.players.heard, this.players.sent] : [];
  }

  private setFile(address: string): void {
    this.players ??= this.createPlayers();
    for (const player of this.filePlayers) player.src = address;
    this.mixInput.replaceSource(this.players.sent);
    this.forgetCopy();
  }

  private setTrack(track: MediaStreamTrack): void {
    this.pause();
    this.players = undefined;
    this.mixInput.replaceSource(track);
    this.forgetCopy();
  }

  private createPlayers(): FilePlayers {
    const [heard, sent] = [new Audio(), new Audio()];
    // Without it, what comes from another server would be sent as silence.
    for (const player of [heard, sent]) player.crossOrigin = "anonymous";
    heard.ondurationchange = () => this.callbacks.onDurationChange?.(heard.duration);
    heard.ontimeupdate = () => this.callbacks.onTimeUpdate?.(heard.currentTime, heard.duration);
    heard.onended = () => this.callbacks.onEnded?.();
    return { heard, sent };
  }

  private forgetCopy(): void {
    if (this.copyAddress) URL.revokeObjectURL(this.copyAddress);
    this.copyAddress = undefined;
  }
}
