import { LateCall, pendingPromiseTimeout } from "../base/call-limits.ts";
import { NetworkQualityValue } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { MediaKVKey } from "../base/reports/counter-keys.ts";
import { countOutcome } from "../base/reports/counters.ts";
import { INIT } from "../base/state-machine.ts";
import { waitFor } from "../base/waiting.ts";
import type { Room } from "../room/room.ts";
import { createConnectionAbort } from "../room/transport/connection-wait.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { EncodedFrame } from "../room/transport/encoded-frames.ts";
import { DecodeCheck } from "./decode-check.ts";
import type { FramePipelines } from "./frame-pipelines.ts";
import { Track, type TrackManager } from "./track.ts";

const MEDIA_TRACK_TIMEOUT_SECONDS = 5;
const SUBSCRIBED = "subscribe";

interface RemoteTrackOptions {
  mediaType: number;
  manager: TrackManager & FramePipelines;
}

/**
 * One kind of media that a remote user may send. It is available while the user publishes it and this
 * side subscribes to it; once playing was asked for, the player follows that by itself.
 */
export abstract class RemoteTrack extends Track {
  declare readonly manager: RemoteTrackOptions["manager"];
  declare room: Room;
  /** Receiver statistics, written at every heartbeat. */
  abstract readonly stat: Record<string, number>;
  readonly tinyId: string;

  /** Done when the media have come; it doesn't wait for ever. */
  readonly waitHasMediaTrack = pendingPromiseTimeout(
    "waitHasMediaTrack",
    async () => {
      const { signal } = this.end;
      if (!this.mediaTrack) await waitFor(this, "input-media-track-changed", { signal });
    },
    { seconds: MEDIA_TRACK_TIMEOUT_SECONDS, mode: LateCall.RESOLVE },
  );

  private readonly end = new AbortController();
  private readonly decodeCheck = new DecodeCheck(this);
  private isAvailableNow = false;
  private wasRemotePublished: boolean | undefined;

  constructor(
    room: Room,
    public user: Downlink,
    options: RemoteTrackOptions,
  ) {
    const { userId, tinyId } = user;
    super({ ...options, userId, sdkAppId: room.sdkAppId, isRemote: true, room });
    this.tinyId = tinyId;
    this.on("stateChanged", () => this.updateAvailability());
    this.on(SUBSCRIBED, () => this.checkDecodeResult());
    this.on(INIT, () => this.decodeCheck.stop());
  }

  /** Whether the user sends it now; muted sound isn't sent. */
  abstract get isRemotePublished(): boolean;

  get isSubscribing(): boolean {
    return this.state === `${SUBSCRIBED}ing`;
  }

  get isSubscribed(): boolean {
    return this.state === SUBSCRIBED;
  }

  /** Published and subscribed. */
  override get isAvailable(): boolean {
    return this.isAvailableNow;
  }

  /** Whether it is normal that nothing can be decoded now. */
  get ignoreDecodeError(): boolean {
    const quality = this.room.networkQuality?.downlinkNetworkQuality ?? NetworkQualityValue.UNKNOWN;
    return quality > NetworkQualityValue.POOR || this.player.isInAutoPlayFailedState;
  }

  /** Subscribed as soon as `pending` is done. A failure is answered, for the room to report. */
  subscribe(pending?: Promise<unknown>): Promise<unknown> {
    const success = () => {
      this.log.info("subscribed");
      innerEmitter.emit(INNER_EVENT.REMOTE_TRACK_SUBSCRIBED, { track: this });
    };
    return this.changeState(
      { action: SUBSCRIBED, from: [INIT], to: SUBSCRIBED, ignoreError: true, success },
      () => countOutcome(MediaKVKey.SUBSCRIBE, async () => pending),
    );
  }

  unsubscribe(): void {
    const success = () => {
      this.log.info("unsubscribed");
      innerEmitter.emit(INNER_EVENT.REMOTE_TRACK_UNSUBSCRIBED, { track: this });
    };
    this.changeStateNow({ action: "unsubscribe", from: [SUBSCRIBED], to: INIT, success }, () =>
      this.releasePlayer(),
    );
  }

  override setMute(muted: boolean): void | Promise<void> {
    if (this.isRemotePublished) return super.setMute(muted);
  }

  override async setInputMediaStreamTrack(track: MediaStreamTrack | null): Promise<void> {
    await super.setInputMediaStreamTrack(track);
    if (this.isRemotePublished && this.isSubscribed) this.player.setTrack(this.outMediaTrack);
  }

  override updatePlayingState(shouldPlay: boolean): void {
    if (!this.isPlayCalled || this.player.isStopped !== shouldPlay) return;

    const { isSubscribed, isRemotePublished } = this;
    const hasTrack = this.outMediaTrack !== null;
    if (shouldPlay && !(isSubscribed && isRemotePublished && hasTrack)) {
      this.log.info(
        `abort play, isSubscribed: ${isSubscribed} isAvailable: ${isRemotePublished} hasTrack: ${hasTrack}`,
      );
      return;
    }
    super.updatePlayingState(shouldPlay);
  }

  /** The user publishes something else than before. */
  onFlagChanged(): void {
    const { isRemotePublished } = this;
    if (isRemotePublished !== this.wasRemotePublished) {
      this.wasRemotePublished = isRemotePublished;
      this.updateAvailability();
    }
    this.emit("remote-publish-changed", isRemotePublished);
  }

  checkDecodeResult(): void {
    if (!this.ignoreDecodeError) this.decodeCheck.start();
  }

  /** Passes an encoded frame through the plug-ins. Answers nothing for a frame that is to be dropped. */
  decodeFrame(frame: EncodedFrame): EncodedFrame | undefined {
    let decoded: EncodedFrame | undefined = frame;
    for (const [type, processor] of this.manager.decodePipeline.entries()) {
      if (!processor) continue;

      decoded = processor({ frame: decoded, track: this, ...this.getProcessorDetails(type) });
      if (!decoded) return undefined;
    }
    return decoded;
  }

  /** For whoever has waited for something: when the user or this side has left, nothing is to come of it. */
  throwIfClosed(): void {
    this.end.signal.throwIfAborted();
  }

  override close(): void {
    this.end.abort(createConnectionAbort(`${this.userId} or this side has left`));
    // The base leaves the player of a track alone that isn't subscribed.
    this.stop(true);
    super.close();
    if (this.outMediaTrack) this.uninstallTrackEvent(this.outMediaTrack);
  }

  /** What else the processor in this place is told. */
  protected getProcessorDetails(_type: number): object {
    return {};
  }

  protected releasePlayer(): void {
    this.player.setTrack(null);
  }

  protected override onTrackMuted(): void {
    if (this.isNeedPlay) super.onTrackMuted();
  }

  protected override onTrackUnmuted(): void {
    if (this.isNeedPlay) super.onTrackUnmuted();
  }

  protected override onTrackEnded(): void {
    if (this.isNeedPlay) super.onTrackEnded();
  }

  private get isNeedPlay(): boolean {
    return this.isAvailable && this.isPlayCalled;
  }

  private updateAvailability(): void {
    this.isAvailableNow = this.isRemotePublished && (this.isSubscribed || this.isSubscribing);
    this.updatePlayingState(this.isAvailableNow);
  }
}
