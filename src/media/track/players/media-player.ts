/*
 * Keeps one media element playing one track and turns the events of both into a single player
 * state. `play` binds the track and waits for the element or for the first sign of playing; from
 * then on events lead to `handlePlaying`, `handlePaused` or `handleStopped`, which emit the
 * change. Subclasses create the element, bind its events and then call `play` here. Recovery runs
 * beside this: a timer resumes iOS elements, an unmuted track wakes a paused one, and an element
 * error rebuilds the stream. `stop` unbinds everything before it lets the element go.
 */
import { autoRetry } from "../../base/auto-retry.ts";
import { PlayerState, TIMER_TYPE } from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { listenerRegistry } from "../../base/listener-registry.ts";
import { environment } from "../../base/platform/environment.ts";
import { AudioKVKey, VideoKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import { eventLogger, KIBANA_EVENT } from "../../base/reports/event-log.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { StateMachine, type StateEvents } from "../../base/state-machine.ts";
import { TaskTimer } from "../../base/task-timer.ts";
import { delay } from "../../base/waiting.ts";
import type { FillMode } from "../graph/object-fit.ts";
import { isAutoPlayDialogShown } from "./autoplay-dialog.ts";

export interface PlayOptions {
  muted?: boolean;
  objectFit?: FillMode;
  poster?: string;
  canvasRender?: boolean;
}

export interface PlayerStateChange {
  type: "audio" | "video";
  state: PlayerState;
  reason: string;
}

export interface PlayerEvents extends StateEvents {
  loadeddata: [];
  loadedmetadata: [];
  "media-track-changed": [track?: MediaStreamTrack | null];
  "player-state-changed": [change: PlayerStateChange];
  error: [error: unknown];
  resize: [size: { newWidth: number; newHeight: number }];
  "time-update": [milliseconds: number];
}

export interface PlayerOptions {
  id: string;
  log: ScopedLogger;
  track?: MediaStreamTrack | null;
  muted?: boolean;
  enableVolumeControlInIOS?: boolean;
}

/** How many times its delay a stopped element is kept, for a track that starts again soon. */
const KEPT_DELAYS = 3;
const RESUME_CHECK_INTERVAL_MS = 3000;
/**
 * The wait before the first rebuild, and also what each further try adds to it.
 */
const FIRST_REBUILD_DELAY_MS = 1000;
const REBUILD_CHECK_DELAY_MS = 5000;
/** From here on Chromium leaves a resumed element black unless it gets a new stream. */
export const CHROME_WITH_STALE_STREAMS = 128;

/**
 * The last two change no state in this class; subclasses can act on them in `handleElementEvent`.
 */
const ELEMENT_EVENTS = [
  "playing",
  "ended",
  "pause",
  "error",
  "loadeddata",
  "loadedmetadata",
] as const;
export type ElementEvent = (typeof ELEMENT_EVENTS)[number];

const TRACK_EVENTS = ["ended", "mute", "unmute"] as const;
export type TrackEvent = (typeof TRACK_EVENTS)[number];

/**
 * Plays one track through an element of the page. Its state says what can be heard or seen: it
 * follows the events of the element and of the track. An element that fails or was paused by the
 * browser comes back by itself; one that the user paused does not.
 */
export abstract class MediaElementPlayer extends StateMachine<PlayerEvents> {
  readonly id: string;
  readonly log: ScopedLogger;
  /**
   * Empty until a subclass creates it and again after `destroyElement`, which may happen during
   * any wait. Code that has awaited something must look again.
   */
  element: HTMLMediaElement | undefined;
  track: MediaStreamTrack | null;
  muted: boolean;
  /** 0 while the element is what is heard or seen. */
  mode = 0;
  isInAutoPlayFailedState = false;

  /**
   * Set by `pause` and cleared by `resume` alone, so the automatic ways through `doResume` respect
   * the user's wish.
   */
  protected isPausedByUser = false;
  /**
   * True from `play` until the events are unbound. It tells a `play` that is still waiting that a
   * stop came in between.
   */
  private isPlayWanted = false;
  /**
   * Whether the element has reported playing since the last stop. An unmuted track counts as
   * playing only after that.
   */
  private hasElementPlayed = false;
  private isStreamRebuilt = false;
  private resumeCheck: number | undefined;
  private pendingDestruction: ReturnType<typeof setTimeout> | undefined;
  /**
   * Ends the wait in `play` once the state becomes playing, by whatever way.
   */
  private resolvePlay: (() => void) | undefined;
  /** They stand for the listeners at the element and the track in the registry. */
  private readonly elementListening = {};
  private readonly trackListening = {};

  constructor(
    readonly kind: "audio" | "video",
    { id, log, track = null, muted = false }: PlayerOptions,
  ) {
    super("Player", PlayerState.STOPPED);
    this.id = id;
    this.log = log;
    this.track = track;
    this.muted = muted;
  }

  abstract setTrack(track: MediaStreamTrack | null): void;

  get isPlaying(): boolean {
    // The state alone isn't enough, since the element may have been paused before its event
    // arrives. Without an element this is false, even if the state says playing.
    return this.state === PlayerState.PLAYING && this.element?.paused === false;
  }

  get isPaused(): boolean {
    return this.state === PlayerState.PAUSED || this.element?.paused === true;
  }

  get isStopped(): boolean {
    return this.state === PlayerState.STOPPED;
  }

  getElement(): HTMLMediaElement | undefined {
    return this.element;
  }

  /** Fails only when the browser wants a touch of the user first. */
  async play(_options?: PlayOptions): Promise<void> {
    if (this.isPlaying) return;

    this.isPlayWanted = true;
    // The kept element lost its listeners in `stop` and still has a timer that would destroy it.
    if (this.pendingDestruction !== undefined) this.takeElementBack();
    this.bindTrackEvents();
    this.bindAutoPlayEvent();
    // The executor runs at once, so `resolvePlay` is in place before the element starts.
    const stateChange = new Promise<void>((resolve) => {
      this.resolvePlay = resolve;
    });
    try {
      // Without an element the race holds `undefined` and is over immediately.
      await Promise.race([this.element?.play(), stateChange]);
    } catch (error) {
      // Throws on for a refusal by the autoplay policy, which skips the rest; after other failures
      // the method goes on and resolves.
      this.handlePlayFailure(error);
    }
    // An element that was kept has never ceased to play, and doesn't say again that it does.
    const isElementPlaying = this.element?.paused === false && !this.track?.muted;
    if (this.isPlayWanted && isElementPlaying && !this.isPlaying) this.handleElementPlaying();
  }

  /** Ends playing until the track has something to play again. */
  rest(delayMs: number): void {
    this.stop(delayMs);
  }

  /** The element may stay for the delay, so that a quick restart finds it. */
  stop(delayMs = 0): void {
    // Unbinding comes first, so that the pause which removing an element causes can't disturb the
    // state set below.
    this.unbindEvents();
    // With a delay the element outlives this call, though the player already counts as stopped.
    if (delayMs > 0 && !environment.IS_SAFARI) this.destroyElementLater(delayMs);
    else this.destroyElement();
    this.handleStopped("ended");
    this.stopResumeCheck();
  }

  pause(): void {
    this.log.info("pause");
    // Set before the element pauses, so that nothing resumes it in between.
    this.isPausedByUser = true;
    this.element?.pause();
  }

  async resume(): Promise<void> {
    this.isPausedByUser = false;
    await this.doResume();
  }

  setMuted(muted: boolean): void {
    this.muted = muted;
    if (this.element) this.element.muted = muted;
  }

  protected async doResume(): Promise<void> {
    this.log.info("resume");
    // The timer and the track's unmute get here without clearing the user's pause, and stop at it.
    if (this.isPausedByUser || this.isPlaying) return;

    // Here a paused element isn't continued: it is destroyed, and playing starts over.
    if (environment.IS_IOS_15_1) {
      await this.replay();
      return;
    }
    // The new stream has to be in place before `play` starts the element.
    if (environment.CHROME_MAJOR_VERSION >= CHROME_WITH_STALE_STREAMS) this.renewStream();
    await this.playIfAllowed();
  }

  protected bindElementEvents(): void {
    for (const event of ELEMENT_EVENTS)
      this.listenToElement(event, () => this.handleElementEvent(event));
  }

  protected listenToElement(event: string, handler: () => void): void {
    if (this.element)
      listenerRegistry.create(this.elementListening, this.element).add(event, handler);
  }

  /** What happened to the track before counts as if it happened now. */
  protected bindTrackEvents(): void {
    // `play` and `setTrack` both bind, so the old listeners go first and no event is handled
    // twice.
    this.unbindTrackEvents();
    const { track } = this;
    if (!track) return;

    const binder = listenerRegistry.create(this.trackListening, track);
    for (const event of TRACK_EVENTS) binder.add(event, () => this.handleTrackEvent(event));
    // The browser doesn't repeat events that fired before the listeners came. An ended track is
    // checked first, since it can't come back and a mute no longer matters.
    if (track.readyState === "ended") this.handleTrackEvent("ended");
    else if (track.muted) this.handleTrackEvent("mute");
  }

  protected unbindTrackEvents(): void {
    listenerRegistry.remove(this.trackListening);
  }

  protected unbindElementEvents(): void {
    listenerRegistry.remove(this.elementListening);
  }

  protected handleElementEvent(event: ElementEvent): void {
    if (event === "playing") this.handleElementPlaying();
    else if (event === "pause") this.handleElementPause();
    else if (event === "error") this.handleElementError();
    else if (event === "ended") {
      this.log.info(`${this.kind} player is ended`);
      this.handleStopped("ended");
    }
  }

  protected handleTrackEvent(event: TrackEvent): void {
    if (event === "ended") this.handleStopped("ended");
    else if (event === "mute") this.handlePaused("mute");
    else void this.handleTrackUnmute();
  }

  /** Also for those who bring the pictures or the sound by other ways than the element. */
  handlePlaying(reason: string): void {
    this.changePlayerState("play", PlayerState.PLAYING, reason);
    this.resolvePlay?.();
  }

  protected handlePaused(reason: string): void {
    // A late pause or mute must not turn a stopped player into a paused one.
    if (this.state === PlayerState.PLAYING)
      this.changePlayerState("pause", PlayerState.PAUSED, reason);
  }

  protected handleStopped(reason: string): void {
    this.changePlayerState("stop", PlayerState.STOPPED, reason);
  }

  /** What the element plays. */
  protected getMediaStream(): MediaStream | null {
    return this.track && new MediaStream([this.track]);
  }

  private changePlayerState(action: string, to: PlayerState, reason: string): void {
    const success = () => this.emit("player-state-changed", { type: this.kind, state: to, reason });
    // The event hangs on the success of the change, so listeners hear of states that were really
    // entered.
    this.changeStateNow({ action, from: [], to, success }, () => {});
  }

  private bindAutoPlayEvent(): void {
    innerEmitter.on(INNER_EVENT.AUTOPLAY_DIALOG_CLICK_CONFIRM, this.resume, this);
  }

  protected unbindEvents(): void {
    this.isPlayWanted = false;
    this.hasElementPlayed = false;
    this.unbindElementEvents();
    this.unbindTrackEvents();
    // Takes the same function and the same `this` as in `bindAutoPlayEvent`, which is how the
    // listener is identified. From here on a confirmed dialog doesn't start this player.
    innerEmitter.off(INNER_EVENT.AUTOPLAY_DIALOG_CLICK_CONFIRM, this.resume, this);
  }

  private handlePlayFailure(error: unknown): void {
    const message = composeErrorMessage({
      key: "PLAY_FAILED",
      data: { media: this.kind, error: String(error) },
    });
    this.log.warn(message);
    // The browser's error is recognised by its name within the composed text. Others, such as the
    // AbortError of a play that a new source interrupts, end with the warning.
    if (!message.includes("NotAllowedError")) return;

    this.isInAutoPlayFailedState = true;
    throw new CoreRtcError({ code: CoreErrorCode.PLAY_NOT_ALLOWED, message });
  }

  protected async playIfAllowed(): Promise<void> {
    try {
      await this.play();
    } catch {
      // Logged by `play`; the next touch of the user tries again.
    }
  }

  private async replay(): Promise<void> {
    this.stop();
    await this.playIfAllowed();
  }

  private renewStream(): void {
    if (this.element && this.track) this.element.srcObject = this.getMediaStream();
  }

  private handleElementPlaying(): void {
    // While the dialog still waits for its click, an element that starts doesn't clear the
    // failure.
    if (!isAutoPlayDialogShown()) this.isInAutoPlayFailedState = false;
    this.hasElementPlayed = true;
    this.log.info(`${this.kind} player is playing`);
    this.handlePlaying("playing");
    this.stopResumeCheck();
  }

  private handleElementPause(): void {
    this.log.info(`${this.kind} player is paused`);
    this.handlePaused("pause");
    // Only iOS gets the timed check, and a second pause doesn't add another while the first is on
    // record.
    if (!environment.IS_IOS || this.resumeCheck !== undefined) return;

    const resumeIfPaused = () => {
      // Looks again after the wait, since the player may have been stopped or have gone on by
      // itself.
      if (this.element && this.state === PlayerState.PAUSED) void this.doResume();
    };
    this.resumeCheck = TaskTimer.run(TIMER_TYPE.TIMEOUT, resumeIfPaused, {
      delay: RESUME_CHECK_INTERVAL_MS,
    });
  }

  private stopResumeCheck(): void {
    if (this.resumeCheck !== undefined) TaskTimer.clearTask(this.resumeCheck);
    this.resumeCheck = undefined;
  }

  private async handleTrackUnmute(): Promise<void> {
    // Above 0 the sound or picture doesn't come from the element, so its state has no say.
    if (this.mode > 0) {
      this.handlePlaying(String(this.mode));
      return;
    }
    if (!this.element) return;

    if (this.element.paused) {
      this.log.warn("track unmuted and element is paused, resume");
      await this.doResume();
    }
    // An element that was never paused fires no new "playing" when its track is unmuted, so the
    // state is brought back here. `doResume` may have replaced or lost the element, hence the
    // second look.
    if (this.element?.paused === false && this.hasElementPlayed) this.handlePlaying("unmute");
  }

  private handleElementError(): void {
    const error = this.element?.error;
    if (!error) return;

    // Shown as paused at once, because the rebuild takes seconds and may fail.
    this.handlePaused("error");
    const place = this.log.isLocal ? "local" : "remote";
    this.log.error(
      `${this.kind} ${place} MediaError code: ${error.code} message: ${error.message} userAgent: ${navigator.userAgent}`,
    );
    eventLogger.uploadEvent({
      log: `stat-${this.kind}-${KIBANA_EVENT.PLAYER_ERROR}-${error.code}-${navigator.userAgent}`,
      error: error.message,
    });
    void this.replayByRecreateMediaStream(error);
  }

  /** Tried once in a player's life: an element that fails again stays paused. */
  private async replayByRecreateMediaStream(error: MediaError): Promise<void> {
    if (this.isStreamRebuilt) return;

    // Set before the wait, so that errors raised during the rebuild don't start a second one.
    this.isStreamRebuilt = true;
    const key = (this.kind === "audio" ? AudioKVKey : VideoKVKey).PLAYER_REBUILT;
    try {
      await rebuildStream.call(this, FIRST_REBUILD_DELAY_MS);
      this.log.warn("replayByRecreateMediaStream success");
      kvStatManager.addSuccessEvent({ key });
      eventLogger.uploadEvent({ log: "stat-replayByRecreateMediaStream-success" });
    } catch {
      this.log.error("replayByRecreateMediaStream failed");
      kvStatManager.addFailedEvent({ key, error: this.element?.error ?? error });
      eventLogger.uploadEvent({ log: "stat-replayByRecreateMediaStream-failed" });
      // Listeners hear of the error only when the rebuild has been given up, and get the one that
      // started it.
      this.emit("error", error);
    }
  }

  /**
   * One try: waits, gives the element a new stream and watches whether it plays. It rejects if
   * not, and that makes the wrapper `rebuildStream` try again.
   */
  async doReplayByRecreateMediaStream(delayMs: number): Promise<void> {
    this.log.warn(`delay ${delayMs}ms to recreate mediaStream`);
    await delay(delayMs);
    const { element } = this;
    // The player may have been stopped during the delay.
    if (!element) throw new Error("the player has no element any more");

    element.srcObject = this.getMediaStream();
    this.log.warn("recreated mediaStream");
    // Does two jobs: an error of the element aborts it and so ends the wait early, and aborting
    // also removes the listener.
    const failure = new AbortController();
    const { signal } = failure;
    element.addEventListener("error", () => failure.abort(element.error), { signal });
    // A healthy element is watched for the full 5000 ms, a failing one until its error.
    await Promise.race([delay(REBUILD_CHECK_DELAY_MS), whenAborted(signal)]);
    // Removes the listener if no error came; otherwise it has no further effect.
    failure.abort();
    // Silence without an error counts as failure too, for example when the state is still paused.
    if (!this.isPlaying || element.error) throw element.error ?? new Error("still not playing");
  }

  private takeElementBack(): void {
    clearTimeout(this.pendingDestruction);
    this.pendingDestruction = undefined;
    this.bindElementEvents();
  }

  private destroyElementLater(delayMs: number): void {
    // A repeated stop neither prolongs nor shortens the time that is left.
    if (this.pendingDestruction !== undefined) return;

    this.element?.remove();
    this.log.info(`destroy element after ${KEPT_DELAYS} * ${delayMs}`);
    // A stop with a delay of 2000 keeps the element for 6000 ms. A `play` within that time takes
    // it back.
    this.pendingDestruction = setTimeout(() => this.destroyElement(), KEPT_DELAYS * delayMs);
  }

  private destroyElement(): void {
    // A stop without delay may follow one with a delay, whose timer would otherwise fire later and
    // destroy a newer element.
    clearTimeout(this.pendingDestruction);
    this.pendingDestruction = undefined;
    if (!this.element) return;

    this.log.debug("destroy element");
    this.element.remove();
    // Clearing both sources makes the element let go of its media, even if someone still holds a
    // reference to it.
    this.element.removeAttribute("src");
    this.element.srcObject = null;
    this.element = undefined;
  }
}

/**
 * Stands after the class because it reads the prototype while the module loads. It wraps the
 * method found there, so overriding that in a subclass wouldn't change the rebuild.
 */
const rebuildStream = autoRetry(
  "doReplayByRecreateMediaStream",
  MediaElementPlayer.prototype.doReplayByRecreateMediaStream,
  {
    settings: { retries: 2, timeout: 0 },
    onError(_error, retry, _reject, args) {
      // The arguments are changed in place for the next try, so the waits are 1000, 2000 and 3000
      // ms.
      args[0] += FIRST_REBUILD_DELAY_MS;
      retry();
    },
  },
);

/**
 * Resolves on an abort and never rejects, so the caller judges the outcome itself. An abort before
 * the call would go unnoticed; the signal must be fresh.
 */
function whenAborted(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    signal.addEventListener("abort", () => resolve(), { once: true });
  });
}
