/*
 * Takes a media track as input, has an output made from it and keeps the players on that output. A
 * new input goes to the manager, or straight to the output when there is no manager; a new output
 * starts, switches or rests the main player. This works only while playing is asked for, and the
 * request may come before or after the media. Further views have players of their own that copy
 * the main player's track. When the browser refuses to play, the track is resumed by a click or by
 * the capture of a microphone.
 */
import { MediaType, type RemoteStreamType } from "../base/enums.ts";
import { LateCall, pendingPromiseTimeout } from "../base/call-limits.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { isRotate90Or270 } from "../base/pictures.ts";
import { environment } from "../base/platform/environment.ts";
import { loggerManager, type ScopedLogger } from "../base/reports/logger.ts";
import { INIT, StateMachine } from "../base/state-machine.ts";
import { getViewListFromView, type View } from "../base/views.ts";
import { delay } from "../base/waiting.ts";
import type { Room } from "../room/room.ts";
import type { FillMode } from "./graph/object-fit.ts";
import type { LocalTrack } from "./local-track.ts";
import { AudioPlayer } from "./players/audio-player.ts";
import {
  closeAutoPlayDialog,
  isAutoPlayDialogShown,
  showAutoPlayDialog,
} from "./players/autoplay-dialog.ts";
import type { MediaElementPlayer, PlayerOptions, PlayOptions } from "./players/media-player.ts";
import { RemoteAudioPlayer } from "./players/remote-audio-player.ts";
import { VideoPlayer } from "./players/video-player.ts";
import type { TrackEvents } from "./track-events.ts";
import { generateTrackId } from "./track-id.ts";

export type Mirror = boolean | "view" | "publish" | "both";

/** Makes the output from the input: mixes sound, draws pictures, or passes the input on. */
export interface TrackManager {
  /**
   * Also called when the input has become null. The setter of the input waits for the result, so a
   * rejection reaches its caller.
   */
  changeInput(track: Track): void | Promise<void>;
  removeInput(track: Track): void;
  /** Whether the published picture is mirrored. */
  mirror?: boolean;
}

export interface TrackOptions {
  userId?: string;
  sdkAppId?: number;
  mediaType: number;
  isRemote: boolean;
  room?: Room;
  manager?: TrackManager;
  /**
   * Replaces the default, which goes by the media type: RemoteAudioPlayer for sound, VideoPlayer
   * for everything else.
   */
  PlayerClass?: new (options: PlayerOptions) => MediaElementPlayer;
}

/** How long the messenger's browser may take to play in spite of its refusal. */
const PIMLO_PLAY_DELAY_MS = 100;

/** Done when there is something to see or hear. That may never come, and whoever waits has a next thing to do. */
const startPlayer = pendingPromiseTimeout(
  "play",
  function (this: MediaElementPlayer, options?: PlayOptions) {
    // The wrapper is invoked through call with a player as this, so the wrapped function can't be
    // an arrow function.
    return this.play(options);
  },
  { seconds: 5, mode: LateCall.RESOLVE },
);

/**
 * Sound or picture of one source, local or remote. Its input is captured or received; its output is
 * played in any number of views, and published. Playing is asked for once: from then on the players
 * follow whatever the output becomes.
 */
export class Track extends StateMachine<TrackEvents> {
  readonly id = generateTrackId();
  userId: string;
  readonly isRemote: boolean;
  /** One bit of `MediaType`. */
  mediaType: number;
  room: Room | undefined;
  readonly log: ScopedLogger;
  readonly player: MediaElementPlayer;
  readonly manager?: TrackManager;

  muted = false;
  mirror: Mirror | undefined;
  rotation: number | undefined;
  objectFit: FillMode = "cover";
  isScreen = false;
  /**
   * The wish to play, not the fact: play sets it even without an output, stop clears it, and it
   * survives the loss of the output.
   */
  isPlayCalled = false;
  container: HTMLElement | null = null;
  trackSettings: MediaTrackSettings | undefined;
  /** Of remote tracks, in milliseconds: what is still to be heard or seen after the end. */
  jitterBufferDelay = 0;

  private inputTrack: MediaStreamTrack | null = null;
  private outputTrack: MediaStreamTrack | null = null;
  private isFirstVideoFrameEmitted = false;
  /**
   * Keyed by view, so a view has at most one further player. Entries stay after stop, and
   * playSubContainer starts the same players again.
   */
  private readonly subVideoPlayerMap = new Map<HTMLElement, VideoPlayer>();
  /**
   * Made once, because a listener can be removed only with the same function that was added. The
   * arrows look the methods up at each call, so overrides in subclasses apply.
   */
  private readonly inputListeners = {
    mute: () => this.onTrackMuted(),
    unmute: () => this.onTrackUnmuted(),
    ended: () => this.onTrackEnded(),
  };

  constructor({
    userId = "",
    sdkAppId,
    mediaType,
    isRemote,
    room,
    manager,
    PlayerClass = mediaType === MediaType.AUDIO ? RemoteAudioPlayer : VideoPlayer,
  }: TrackOptions) {
    super("Track");
    this.userId = userId;
    // Must be set before the logger is made: kind and streamType read it. The log id becomes "at"
    // for sound and "vt" for pictures.
    this.mediaType = mediaType;
    this.isRemote = isRemote;
    this.room = room;
    this.manager = manager;
    this.log = loggerManager.createLogger({
      parent: room?.getLogger(),
      id: `${this.kind[0]}t`,
      userId: room?.userId,
      remoteUserId: isRemote ? userId : undefined,
      sdkAppId,
      type: this.streamType,
      isLocal: !isRemote,
    });
    this.player = new PlayerClass({
      id: userId || this.id,
      log: this.log,
      muted: false,
      enableVolumeControlInIOS: room?.enableVolumeControlInIOS,
    });
    this.listenToPlayer();
  }

  get kind(): "audio" | "video" {
    return this.mediaType === MediaType.AUDIO ? "audio" : "video";
  }

  get isAudio(): boolean {
    return this.kind === "audio";
  }

  get strMediaType(): "audio" | "video" | "screen" {
    if (this.mediaType === MediaType.BIG_VIDEO) return "video";
    return this.mediaType === MediaType.AUX_VIDEO ? "screen" : "audio";
  }

  get streamType(): RemoteStreamType {
    // Tests one bit and not equality, so a type that combines several bits counts as auxiliary as
    // soon as AUX_VIDEO is among them.
    return (this.mediaType & MediaType.AUX_VIDEO) !== 0 ? "auxiliary" : "main";
  }

  /** What feeds the track. */
  get mediaTrack(): MediaStreamTrack | null {
    return this.inputTrack;
  }

  /** What is played and published. */
  get outMediaTrack(): MediaStreamTrack | null {
    return this.outputTrack;
  }

  /** What the players show. */
  get playerMediaTrack(): MediaStreamTrack | null {
    return this.outputTrack;
  }

  get isMediaTrackActive(): boolean {
    const track = this.inputTrack;
    // Here muted is the browser's flag for a source that gives no data, whereas a call of setMute
    // shows in enabled.
    return track !== null && !track.muted && track.readyState === "live" && track.enabled;
  }

  /** Whether this is a remote track that is published and subscribed. */
  get isAvailable(): boolean {
    return false;
  }

  setMediaType(mediaType: number): void {
    this.mediaType = mediaType;
  }

  /** Asked again, it only changes what the options and views say. Without an output it plays as soon as there is one. */
  async play(view?: View | View[] | null, options: PlayOptions = {}): Promise<void> {
    // The first view belongs to the main player, the rest to further players. An empty list leaves
    // the container null.
    const [container = null, ...subContainers] = getViewListFromView(view);
    if (this.isPlayCalled) {
      // A single view passes undefined and leaves the further views alone, while an array replaces
      // them: after [a, b], playing in [a] stops the player in b.
      await this.updatePlay(container, Array.isArray(view) ? subContainers : undefined, options);
      return;
    }

    // Unless the options say otherwise, only remote sound is audible at first. Local tracks and
    // pictures start muted, which browsers also allow on a page that nobody has touched.
    const { muted = !(this.isRemote && this.isAudio), objectFit, poster } = options;
    this.player.setMuted(muted);
    if (objectFit) this.objectFit = objectFit;
    // Set before the output is checked: when the output comes later, updatePlayingState finds this
    // flag and starts the player. Until then the call just ends without an error.
    this.isPlayCalled = true;
    this.container = container;
    if (this.player instanceof VideoPlayer) {
      this.player.setObjectFit(this.objectFit);
      if (poster) this.player.setPoster(poster);
      this.player.setContainer(container);
    }
    innerEmitter.emit(INNER_EVENT.PLAY_TRACK_START, { track: this });
    if (!this.outputTrack) {
      this.log.info("play has not mediaTrack, abort");
      return;
    }

    this.log.info("play with options: ", options);
    this.player.setTrack(this.playerMediaTrack);
    try {
      await startPlayer.call(this.player, options);
      if (subContainers.length > 0) await this.playSubContainer(subContainers, options);
    } catch (error) {
      // The retry is prepared without waiting for it, and the caller still gets the error. The
      // wish to play stays set, since resume does nothing without it.
      void this.handleAutoPlayFailed(error);
      throw error;
    }
  }

  /** Shows the picture in exactly these further views. */
  async playSubContainer(containers: HTMLElement[], options: PlayOptions = {}): Promise<void> {
    // Sound has no further views, and without an output there is nothing to show in them.
    if (!(this.player instanceof VideoPlayer) || !this.outputTrack) return;

    // With a and b shown and [b, c] asked for, a is stopped and forgotten here, b is kept, and c
    // gets a player below. Deleting the current entry while iterating a Map skips none of the
    // others.
    for (const [container, player] of this.subVideoPlayerMap) {
      if (containers.includes(container)) continue;
      player.stop();
      this.subVideoPlayerMap.delete(container);
    }
    for (const [index, container] of containers.entries()) {
      const player = this.subVideoPlayerMap.get(container);
      // A new player takes the fit from the track, whereas a kept one is told only when the
      // options name a fit.
      if (!player) this.subVideoPlayerMap.set(container, this.createSubPlayer(container, index));
      else if (options.objectFit) player.setObjectFit(options.objectFit);
    }
    // Kept players go through this too, so their mirroring matches the main player again. They are
    // started one after another.
    for (const player of this.subVideoPlayerMap.values()) {
      player.setViewMirror(this.player.viewMirror);
      await startPlayer.call(player);
    }
  }

  stop(isImmediate = false): void {
    // Repeated calls end here, and so does closing a track that was never played.
    if (!this.isPlayCalled) return;

    this.isPlayCalled = false;
    this.log.info(`stop ${this.kind} player`);
    // Remote media arrive ahead of what is heard or seen by the length of the jitter buffer. The
    // player gets that delay in order to finish, or 0 when it has to end at once.
    this.player.stop(isImmediate ? 0 : this.jitterBufferDelay);
    for (const player of this.subVideoPlayerMap.values()) player.stop();
    this.container = null;
  }

  async resume(): Promise<void> {
    // After stop this does nothing, so a late click doesn't bring the track back.
    if (this.isPlayCalled) await this.player.resume();
  }

  close(): void {
    this.changeStateNow({ action: "close", from: [], to: INIT }, () => {
      this.log.info("close");
      this.stop(true);
    });
  }

  setMute(muted: boolean): void | Promise<void> {
    // Kept for inputs that are set later. Muting works through enabled, so the tracks stay live
    // and give silence or black pictures. The events below are emitted even when the value hasn't
    // changed.
    this.muted = muted;
    if (this.inputTrack) this.inputTrack.enabled = !muted;
    if (this.outputTrack) this.outputTrack.enabled = !muted;
    this.emit(muted ? "mute" : "unmute", this);
    innerEmitter.emit(muted ? INNER_EVENT.TRACK_MUTED : INNER_EVENT.TRACK_UNMUTED, { track: this });
  }

  setPlayerMute(muted: boolean): void {
    // Concerns only what the main player lets out here; the media tracks, and so what is
    // published, stay as they are.
    this.player.setMuted(muted);
  }

  async setAudioOutput(deviceId: string): Promise<void> {
    // With any other kind of player the call does nothing and doesn't fail.
    if (this.player instanceof AudioPlayer) await this.player.setSinkId(deviceId);
  }

  /** 0 upwards, 1 leaves it as it is. */
  setAudioVolume(volume: number): void {
    if (this.player instanceof AudioPlayer) this.player.setVolume(volume);
  }

  getAudioLevel(): number {
    return this.player instanceof AudioPlayer ? this.player.getAudioLevel() : 0;
  }

  getInternalAudioLevel(): number {
    return this.player instanceof AudioPlayer ? this.player.getInternalAudioLevel() : 0;
  }

  /** An address with the picture in it; empty when there is none. */
  getVideoFrame(): string {
    return this.player instanceof VideoPlayer ? this.player.getVideoFrame() : "";
  }

  /** A mirrored publication is mirrored back in the own view, unless both are to be mirrored. */
  setMirror(mirror: Mirror | undefined): void {
    // Undefined means that no wish was expressed, so the present mirroring stays.
    if (this.isAudio || this.isScreen || mirror === undefined || mirror === this.mirror) return;

    this.mirror = mirror;
    for (const player of [this.player, ...this.subVideoPlayerMap.values()]) {
      if (player instanceof VideoPlayer) {
        // For true and "view" only the view is flipped. For "publish" the output is already
        // flipped, and flipping the view turns it back. For "both" the output is flipped and the
        // view left alone, because a second flip would undo the first.
        player.setViewMirror(mirror !== false && mirror !== "both");
      }
    }
    // The manager's flag is about the published picture, so a remote track must leave it alone.
    if (this.manager && !this.isRemote)
      this.manager.mirror = mirror === "publish" || mirror === "both";
  }

  async setInputMediaStreamTrack(track: MediaStreamTrack | null): Promise<void> {
    const previous = this.inputTrack;
    if (track === previous) return;

    this.inputTrack = track;
    this.trackSettings = track?.getSettings();
    if (previous) this.uninstallTrackEvent(previous);
    if (track) {
      // Carries the mute over to the new source before the manager or the output gets it.
      track.enabled = !this.muted;
      this.installTrackEvent(track);
    }
    // Emitted before the output is made: listeners find the new input, but outMediaTrack may still
    // be the old one.
    this.emit("input-media-track-changed", track, previous);
    if (this.manager) await this.manager.changeInput(this);
    else this.setOutputMediaStreamTrack(track);
  }

  setOutputMediaStreamTrack(track: MediaStreamTrack | null): void {
    if (track === this.outputTrack) return;

    if (this.isRemote) this.log.debug("setOutputMediaStreamTrack", track?.label);
    else this.log.info("setOutputMediaStreamTrack", track?.getSettings().deviceId, track?.label);
    this.outputTrack = track;
    // The output can be another track than the input, so it has to take over the hint and the
    // enabled flag. Otherwise the output of a muted source could start out enabled.
    if (track && this.inputTrack) {
      track.contentHint = this.inputTrack.contentHint;
      track.enabled = this.inputTrack.enabled;
    }
    // Comes before the event, so listeners find the player already updated.
    this.updatePlayingState(track !== null);
    this.emit("output-media-track-changed", track);
  }

  /** Lets the player follow the output. */
  updatePlayingState(hasTrack: boolean): void {
    // Read before setTrack, so the choice below rests on the state the player was in when the
    // output changed.
    const { isStopped } = this.player;
    if (this.isPlayCalled && hasTrack) {
      this.player.setTrack(this.playerMediaTrack);
      // A running player needs only the new track; starting is for one that has stopped.
      if (!isStopped) return;
      // Not awaited: a refusal is handled here and doesn't fail whoever changed the output.
      this.player.play().catch((error: unknown) => this.handleAutoPlayFailed(error));
      this.log.info(`playing state updated, play ${this.kind}`);
    } else if (this.isPlayCalled && !isStopped) {
      // The wish to play is kept, unlike in stop, so the next output can start the player again.
      this.player.rest(this.jitterBufferDelay);
      this.log.info(`playing state updated, stop ${this.kind}`);
    } else {
      this.log.debug(`updatePlayingState abort ${this.isPlayCalled} ${hasTrack} ${isStopped}`);
    }
  }

  emitFirstVideoFrameEvent(reason: "resize" | "loadeddata" | "loadedmetadata"): void {
    // Several player events lead here, and the first one that qualifies wins. The flag isn't
    // reset, so a track tells this once, even when its source changes later.
    if (this.isFirstVideoFrameEmitted) return;

    const { width, height } = this.getPictureSize();
    if (width === 0 && height === 0) {
      // Without a size, resize and loadedmetadata leave the matter to a later event. Once data
      // have loaded there is a picture, so the event goes out even with 0x0.
      if (reason !== "loadeddata") return;
      this.log.warn("the dimension of video is 0x0 in first-video-frame event");
    }
    this.isFirstVideoFrameEmitted = true;
    // The measured size is the one before turning: 640x480 at 90 degrees is told as 480x640, at
    // 180 degrees as 640x480.
    const isTurned = isRotate90Or270(this.rotation ?? 0);
    this.emit("first-video-frame", {
      width: isTurned ? height : width,
      height: isTurned ? width : height,
      streamType: this.streamType,
      userId: this.isRemote ? this.userId : "",
    });
  }

  /** Browsers refuse sound on a page that nobody has touched yet: the next touch brings it. */
  async handleAutoPlayFailed(error: unknown): Promise<void> {
    this.log.warn("handleAutoPlayFailed", error);
    if (this.room?.enableAutoPlayDialog) {
      if (environment.IS_PIMLO) {
        await delay(PIMLO_PLAY_DELAY_MS);
        // Playing has begun after all, so neither the dialog nor the error event follows.
        if (this.player.isPlaying) return;
      }
      showAutoPlayDialog();
    } else {
      // Listens in the capturing phase, so an element further down that stops the click can't hide
      // it. Adding the same function again has no effect, so several refusals still leave one
      // listener.
      document.addEventListener("click", this.resumeOnClick, true);
    }
    // A second way to resume: the next capture is heard once, and handleCaptured decides whether
    // it helps.
    innerEmitter.once(INNER_EVENT.LOCAL_TRACK_CAPTURE_SUCCESS, this.handleCaptured, this);
    this.emit("error", error);
  }

  /** Tells at once what the track went through before. */
  protected installTrackEvent(track: MediaStreamTrack): void {
    for (const [event, listener] of Object.entries(this.inputListeners))
      track.addEventListener(event, listener);
    // The browser fires these events only at the moment of change. A track that was muted or ended
    // before the listeners were added would otherwise go unnoticed.
    if (track.muted) this.onTrackMuted();
    if (track.readyState === "ended") this.onTrackEnded();
  }

  protected uninstallTrackEvent(track: MediaStreamTrack): void {
    for (const [event, listener] of Object.entries(this.inputListeners))
      track.removeEventListener(event, listener);
  }

  protected onTrackMuted(): void {
    // Follows the browser's own mute event, when the source stops giving data; setMute only
    // changes enabled and doesn't lead here.
    this.log.warn(`${this.kind} track is unable to provide media output`);
  }

  protected onTrackUnmuted(): void {
    this.log.info(`${this.kind} track is able to provide media output`);
  }

  protected onTrackEnded(): void {
    this.log.warn(`${this.kind} track ended`);
  }

  /** For what the player cannot cure by itself. */
  protected onPlayerError(_error: unknown): void {}

  /**
   * An arrow function in a field keeps its this as a listener and is the same object when added
   * and removed.
   */
  private readonly resumeOnClick = async (): Promise<void> => {
    // The last argument must match the one used for adding, or the listener would stay.
    document.removeEventListener("click", this.resumeOnClick, true);
    await this.resume();
  };

  /** Browsers let a page that uses the microphone play sound. */
  private handleCaptured({ track }: { track: LocalTrack }): void {
    // In this class isAvailable is false, so only tracks that override it can be resumed this way,
    // and only while the dialog is shown.
    const isWaiting = isAutoPlayDialogShown() && !this.player.isPlaying && this.isAvailable;
    if (track.isAudio && isWaiting) void this.resumeOnClick();
  }

  private listenToPlayer(): void {
    const { player } = this;
    player.on("player-state-changed", (change) => {
      innerEmitter.emit(INNER_EVENT.PLAYER_STATE_CHANGED, { ...change, track: this });
      this.emit("player-state-changed", change);
      if (change.state === "PLAYING") this.closeDialogWhenAllPlay();
    });
    player.on("error", (error) => this.onPlayerError(error));
    // The events below concern pictures, and sound has none.
    if (this.isAudio) return;

    player.on("loadeddata", () => {
      this.emitFirstVideoFrameEvent("loadeddata");
      innerEmitter.emit(INNER_EVENT.VIDEO_LOADED_DATA, { track: this });
    });
    player.on("loadedmetadata", () => this.emitFirstVideoFrameEvent("loadedmetadata"));
    player.on("media-track-changed", (track) => {
      // Further views follow the main player, so a new track has to be set only there.
      for (const subPlayer of this.subVideoPlayerMap.values()) subPlayer.setTrack(track ?? null);
    });
    player.on("resize", (size) => {
      this.emitFirstVideoFrameEvent("resize");
      const { userId, streamType } = this;
      this.emit("video-size-changed", { userId, streamType, ...size });
    });
  }

  private closeDialogWhenAllPlay(): void {
    if (!this.room || !isAutoPlayDialogShown()) return;

    const tracks = [...this.room.remotePublishedUserMap.values()].flatMap((user) => [
      user.remoteAudioTrack,
      user.remoteVideoTrack,
      user.remoteAuxiliaryTrack,
    ]);
    // The dialog stands for all remote tracks, so one available track that isn't playing keeps it
    // open. Tracks that aren't available don't count, and with no remote users the list is empty
    // and the dialog closes.
    if (tracks.every((track) => !track.isAvailable || track.player.isPlaying)) {
      closeAutoPlayDialog();
    }
  }

  private async updatePlay(
    container: HTMLElement | null,
    subContainers: HTMLElement[] | undefined,
    options: PlayOptions,
  ): Promise<void> {
    this.log.info("play update options: ", options);
    // Here a missing value means no change, whereas the first call of play falls back to a
    // default.
    if (options.muted !== undefined) this.player.setMuted(options.muted);
    if (options.objectFit) this.objectFit = options.objectFit;
    if (!(this.player instanceof VideoPlayer)) return;

    this.player.setObjectFit(this.objectFit);
    // Without a view, or with the same one, the picture stays where it is.
    if (container && container !== this.player.container) {
      this.container = container;
      this.player.setContainer(container);
    }
    if (container && subContainers) await this.playSubContainer(subContainers, options);
  }

  private createSubPlayer(container: HTMLElement, index: number): VideoPlayer {
    // Starts from the main player's present track and mute; later tracks come through its
    // media-track-changed event. Index 0 is logged as vp-sub1.
    return new VideoPlayer({
      id: this.userId || this.id,
      track: this.playerMediaTrack,
      container,
      muted: this.player.muted,
      objectFit: this.objectFit,
      log: this.log.createChild({ id: `vp-sub${index + 1}` }),
    });
  }

  private getPictureSize(): { width: number; height: number } {
    const settings = this.inputTrack?.getSettings();
    const element = this.player.element as HTMLVideoElement | undefined;
    // The operator also skips 0, so a size of 0 in the settings gives way to that of the element.
    // Without either the result is 0, which emitFirstVideoFrameEvent takes as unknown.
    return {
      width: settings?.width || element?.videoWidth || 0,
      height: settings?.height || element?.videoHeight || 0,
    };
  }
}
