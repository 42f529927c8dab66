/*
 * Adds up, for each remote stream and separately for sound and picture, the time in which it was
 * both published and subscribed. Subscribing opens a span, and unsubscribing or the end of
 * publishing stops it. Publishing again opens another if the track is still subscribed, so a
 * duration is the sum of several spans. Leaving the room discards them all.
 */
import { RemoteStreamType } from "../base/enums.ts";
import { INNER_EVENT } from "../base/internal-events.ts";
import type { Room } from "../room/room.ts";
import type { RemoteTrack } from "../track/remote-track.ts";
import type { PublishStateChange } from "../track/user-manager.ts";
import { DurationItem } from "./duration-item.ts";
import { RoomListener } from "./room-listener.ts";
import { getStreamKey } from "./stream-key.ts";

/**
 * Camera and screen are both "video" here; the stream type in the key tells them apart.
 */
type MediaKind = "audio" | "video";

/** Measures how long each remote stream was published and subscribed during a call. */
export class CallDurationCalculator {
  /**
   * At most one span of each kind runs per stream. `addDuractionItem` sees to that, and
   * `stopDurationItem` relies on it.
   */
  private readonly spans = new Map<string, Record<MediaKind, DurationItem[]>>();
  private readonly listener = new RoomListener(this);

  constructor(readonly room: Room) {
    this.listener
      .on(INNER_EVENT.REMOTE_TRACK_SUBSCRIBED, this.handleSubscribed)
      .on(INNER_EVENT.REMOTE_TRACK_UNSUBSCRIBED, this.handleUnsubscribed)
      .on(INNER_EVENT.REMOTE_PUBLISH_STATE_CHANGED, this.handlePublishState)
      .on(INNER_EVENT.LEAVE_SUCCESS, this.reset);
  }

  /** In milliseconds; spans that go on count up to now. */
  getDuration(streamKey: string, kind: MediaKind): number {
    const spans = this.spans.get(streamKey)?.[kind] ?? [];
    return spans.reduce((sum, span) => sum + span.getDuration(), 0);
  }

  /** The next call in the room begins at 0. */
  reset(): void {
    // Running spans are dropped too, so a stop that comes later finds nothing and does no harm.
    this.spans.clear();
  }

  destroy(): void {
    this.listener.close();
  }

  private handleSubscribed({ track }: { track: RemoteTrack }): void {
    // The event alone isn't enough: a track that is no longer subscribed ends its span instead.
    if (track.isSubscribed) this.addDuractionItem(track.userId, track.kind, track.streamType);
    else this.handleUnsubscribed({ track });
  }

  private handleUnsubscribed({ track }: { track: RemoteTrack }): void {
    this.stopDurationItem(getStreamKey(track.userId, track.streamType), track.kind);
  }

  private handlePublishState({ prevMuteState: before, muteState: now }: PublishStateChange): void {
    const { userId } = now;
    // May be undefined. Stopping needs only the user's ID, while a new span needs the track to
    // prove the subscription.
    const user = this.room.remotePublishedUserMap.get(userId);
    const follow = (
      kind: MediaKind,
      streamType: RemoteStreamType,
      field: "hasAudio" | "hasVideo" | "hasAuxiliary",
      track: RemoteTrack | undefined,
    ) => {
      // Publish events come for the user as a whole, so each of the three media is compared by
      // itself and an unchanged one keeps its span.
      if (before[field] === now[field]) return;
      if (!now[field]) this.stopDurationItem(getStreamKey(userId, streamType), kind);
      else if (track?.isSubscribed) this.addDuractionItem(userId, kind, streamType);
    };
    // Sound shares the main stream's key with the camera.
    follow("audio", RemoteStreamType.Main, "hasAudio", user?.remoteAudioTrack);
    follow("video", RemoteStreamType.Main, "hasVideo", user?.remoteVideoTrack);
    follow("video", RemoteStreamType.Aux, "hasAuxiliary", user?.remoteAuxiliaryTrack);
  }

  private addDuractionItem(userId: string, kind: MediaKind, streamType: RemoteStreamType): void {
    const key = getStreamKey(userId, streamType);
    const stream = this.spans.get(key) ?? { audio: [], video: [] };
    this.spans.set(key, stream);
    // A second event for a stream that is already measured must not count the same time twice.
    if (!stream[kind].some(({ isRunning }) => isRunning)) stream[kind].push(new DurationItem());
  }

  /**
   * Does nothing for an unknown stream or one without a running span, so ends may arrive in any
   * order or repeatedly.
   */
  private stopDurationItem(streamKey: string, kind: MediaKind): void {
    this.spans
      .get(streamKey)
      ?.[kind].find(({ isRunning }) => isRunning)
      ?.stop();
  }
}
