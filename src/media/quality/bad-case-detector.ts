/*
 * Collects three signs of bad playback for each remote video stream, keyed by user and stream
 * type: times without data, late pictures and streams that never began to play. Room events drive
 * it: a muted player opens a data freeze, and playing, unsubscribing or the end of publishing
 * closes it, while a `PictureGaps` for each playing video reports late pictures. Every freeze
 * measured goes to two places, the totals of the call and a monitor that is emptied separately.
 * Heartbeat reports are only passed on to `EncodeFailures`.
 */
import { PlayerState, RemoteStreamType } from "../base/enums.ts";
import { INNER_EVENT } from "../base/internal-events.ts";
import type { Room } from "../room/room.ts";
import type { RemoteVideoTrack } from "../track/remote-video-track.ts";
import type { Track } from "../track/track.ts";
import type { PublishStateChange } from "../track/user-manager.ts";
import { DurationItem } from "./duration-item.ts";
import { EncodeFailures } from "./encode-failures.ts";
import { FreezeMonitorMap } from "./freeze-monitor.ts";
import type { HeartbeatReport } from "./heartbeat-record.ts";
import { PictureGaps } from "./picture-gaps.ts";
import { RoomListener, type Contents } from "./room-listener.ts";
import { getStreamKey } from "./stream-key.ts";

/** A shorter one is hardly seen. */
const SHORTEST_FREEZE_MS = 500;
/**
 * Caps what one data freeze adds to the total of the call. The monitor gets the full length.
 */
const LONGEST_FREEZE_MS = 5000;

/** Notices during a call what people complain of: pictures that stand still or stay black, and devices that nobody receives. */
export class BadCaseDetector {
  private readonly renderFreezes = new Map<string, { totalDuration: number; count: number }>();
  private readonly dataFreezes = new Map<string, DurationItem[]>();
  /** Whether a stream that is to be played has ever played. */
  private readonly playing = new Map<string, boolean>();
  private readonly pictureGaps = new Map<string, PictureGaps>();
  private readonly monitor = new FreezeMonitorMap();
  private readonly encodeFailures: EncodeFailures;
  /**
   * The handlers are passed below without being bound, so their `this` has to come from the object
   * given here.
   */
  private readonly listener = new RoomListener(this);

  constructor(readonly room: Room) {
    this.encodeFailures = new EncodeFailures(room);
    this.listener
      .on(INNER_EVENT.LEAVE_SUCCESS, this.stop)
      .on(INNER_EVENT.PLAY_TRACK_START, this.handlePlayStart)
      .on(INNER_EVENT.UNSUBSCRIBE_SUCCESS, this.handleUnsubscribed)
      .on(INNER_EVENT.REMOTE_PUBLISH_STATE_CHANGED, this.handlePublishState)
      .on(INNER_EVENT.PLAYER_STATE_CHANGED, this.handlePlayerState)
      .on(INNER_EVENT.HEARTBEAT_REPORT, this.handleHeartbeat)
      .on(INNER_EVENT.REMOTE_VIDEO_PLAY_START, this.handleVideoPlayStart)
      .on(INNER_EVENT.REMOTE_VIDEO_PLAY_FINISH, this.handleVideoPlayFinish);
  }

  /** Milliseconds without data. A freeze that goes on ends here: what it adds later isn't counted. */
  getDataFreezeDuration(streamKey: string): { dataFreeze: number; count: number } {
    // Reading has a side effect: a running freeze is stopped for good, and `closeDataFreeze` finds
    // nothing to do when the stream plays again.
    const freezes = this.dataFreezes.get(streamKey) ?? [];
    const last = freezes.at(-1);
    if (last?.isRunning) {
      last.stop();
      if (last.getDuration() < SHORTEST_FREEZE_MS) freezes.pop();
    }
    // Freezes of 700 and 8000 ms give 700 + 5000 = 5700 with a count of 2.
    const dataFreeze = freezes.reduce(
      (sum, freeze) => sum + Math.min(freeze.getDuration(), LONGEST_FREEZE_MS),
      0,
    );
    return { dataFreeze, count: freezes.length };
  }

  /** Milliseconds between pictures that were shown too late. */
  getRenderFreezeDuration(streamKey: string): { renderFreeze: number; count: number } {
    const { totalDuration = 0, count = 0 } = this.renderFreezes.get(streamKey) ?? {};
    return { renderFreeze: totalDuration, count };
  }

  /** Whether the stream was to be played and never did. */
  isBlackStream(streamKey: string): boolean {
    // There are three cases: no entry means that nobody asked to play the stream, false that it
    // was asked for and hasn't played, true that it has. Only false is black, hence the strict
    // comparison.
    return this.playing.get(streamKey) === false;
  }

  /**
   * Hands out the live map, not a copy: `resetMonitor` empties it for whoever still holds it.
   */
  getMonitorFreeze(): FreezeMonitorMap {
    return this.monitor;
  }

  resetMonitor(): void {
    this.monitor.clear();
  }

  /**
   * Runs when the room is left. The listener stays open, so the same detector counts the next call
   * from zero. The monitor and the running picture gaps are left alone.
   */
  stop(): void {
    this.renderFreezes.clear();
    this.dataFreezes.clear();
    this.playing.clear();
  }

  /**
   * The totals stay readable afterwards, since only listening and measuring end here.
   */
  destroy(): void {
    this.listener.close();
    for (const gaps of this.pictureGaps.values()) gaps.stop();
    this.pictureGaps.clear();
  }

  private handlePlayStart({ track }: { track: Track }): void {
    if (!isRemoteVideo(track) || !track.isRemotePublished) return;

    const key = keyOf(track);
    // Playing again must not turn a stream that has already played into a black one.
    if (!this.playing.has(key)) this.playing.set(key, false);
  }

  private handlePlayerState({ track, state, reason }: Contents<"PLAYER_STATE_CHANGED">): void {
    if (!isRemoteVideo(track)) return;

    const key = keyOf(track);
    if (state === PlayerState.PLAYING) {
      this.playing.set(key, true);
      // Also reached when no freeze is open, as at the first start; then it does nothing.
      this.closeDataFreeze(key);
    } else if (reason === "mute" && track.isSubscribed) this.openDataFreeze(key);
  }

  private handleUnsubscribed({
    streamType,
    remotePublishedUser,
  }: Contents<"UNSUBSCRIBE_SUCCESS">): void {
    this.closeDataFreeze(getStreamKey(remotePublishedUser.userId, streamType));
  }

  /** Who stops the own camera or screen freezes nothing. */
  private handlePublishState({ prevMuteState: before, muteState: now }: PublishStateChange): void {
    // The freeze up to now still counts if it was long enough. Forgetting the last picture keeps
    // the time until the next publishing from becoming one huge gap.
    const end = (streamType: RemoteStreamType) => {
      const key = getStreamKey(now.userId, streamType);
      this.closeDataFreeze(key);
      this.pictureGaps.get(key)?.forgetLast();
    };
    if (before.videoAvailable && !now.videoAvailable) end(RemoteStreamType.Main);
    if (before.hasAuxiliary && !now.hasAuxiliary) end(RemoteStreamType.Aux);
  }

  private handleHeartbeat({ report }: { report: HeartbeatReport }): void {
    this.encodeFailures.check(report);
  }

  /** Comes again whenever somebody asks to play what plays already. */
  private handleVideoPlayStart({ track, player }: Contents<"REMOTE_VIDEO_PLAY_START">): void {
    const key = keyOf(track);
    // Without this the old and the new `PictureGaps` would both measure the stream and count late
    // pictures twice.
    this.pictureGaps.get(key)?.stop();
    const gaps = new PictureGaps({
      player,
      // A function, because the decoded frame rate changes while the video plays.
      getFrameRate: () => track.decodeFPS,
      handleGap: (duration) => this.addRenderFreeze(key, duration),
    });
    this.pictureGaps.set(key, gaps);
  }

  private handleVideoPlayFinish({ track }: Contents<"REMOTE_VIDEO_PLAY_FINISH">): void {
    const key = keyOf(track);
    this.pictureGaps.get(key)?.stop();
    this.pictureGaps.delete(key);
  }

  private openDataFreeze(key: string): void {
    const freezes = this.dataFreezes.get(key) ?? [];
    this.dataFreezes.set(key, freezes);
    freezes.push(new DurationItem());
  }

  private closeDataFreeze(key: string): void {
    const freezes = this.dataFreezes.get(key);
    const last = freezes?.at(-1);
    if (!freezes || !last?.isRunning) return;

    // Stopped before it is measured, so that the check and the monitor see the same length. 400 ms
    // is dropped from the list, 8000 ms stays and is reported.
    last.stop();
    if (last.getDuration() > SHORTEST_FREEZE_MS) {
      this.monitor.add(key, last.getDuration(), "data");
    } else freezes.pop();
  }

  /**
   * Takes the duration as it comes, with no minimum or cap of its own: 700 and then 5000 give a
   * total of 5700 and a count of 2.
   */
  private addRenderFreeze(key: string, duration: number): void {
    this.monitor.add(key, duration, "render");
    const { totalDuration = 0, count = 0 } = this.renderFreezes.get(key) ?? {};
    this.renderFreezes.set(key, { totalDuration: totalDuration + duration, count: count + 1 });
  }
}

function isRemoteVideo(track: Track): track is RemoteVideoTrack {
  return track.isRemote && track.kind === "video";
}

function keyOf({ userId, streamType }: Track): string {
  return getStreamKey(userId, streamType);
}
