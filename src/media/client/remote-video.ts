/*
 * Subscribes to a remote user's main or auxiliary picture, plays it in the caller's views and
 * remembers, per user and stream type, what was asked for. `start` subscribes, plays and announces
 * the track, and only then records the video in `watchedVideos`; `update` and the visibility
 * handling work on that record, and `stop` or `remove` ends it. If the options tie receiving to
 * visible views, each visibility change runs through `receive`, which subscribes or unsubscribes
 * while the record stays. Changes that the room reports arrive through `handleAvailable` and
 * `handleUnavailable`, which need no record.
 */
import { MediaType } from "../base/enums.ts";
import { ErrorCode, ErrorCodeDictionary } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import { deepClone, deepMerge } from "../base/object-copies.ts";
import { INIT } from "../base/state-machine.ts";
import { getViewListFromView } from "../base/views.ts";
import { createConnectionAbort } from "../room/transport/connection-wait.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { RemoteVideoTrack } from "../track/remote-video-track.ts";
import type {
  PublicStreamType,
  RemoteVideoId,
  RemoteVideoOptions,
  StopRemoteVideoOptions,
} from "./call-options.ts";
import type { QVMR } from "./media-client.ts";
import { updateVideoPlayOption } from "./play-options.ts";
import { toPublicStreamType } from "./public-events.ts";
import { ViewVisibility } from "./view-visibility.ts";

interface WatchedVideo {
  /** What the start asked for, with all updates. */
  readonly config: RemoteVideoOptions;
  /**
   * Present only while receiving depends on what can be seen; it has to be disconnected before the
   * record is dropped.
   */
  visibility?: ViewVisibility;
  /**
   * The latest wish. `receive` overwrites it even while an earlier change is still running.
   */
  isWanted: boolean;
  /** While the service is asked to send it, or to cease. */
  isChanging: boolean;
}

const DECODER_PLUGIN = "QVMRVideoDecoder";
const DECODER_OPTIONS = {
  type: "auto",
  renderer: "videoFrame",
  config: { codec: "avc1.420028" },
};

/** Which pictures of the others are seen, and where. */
export class RemoteVideo {
  /**
   * Keyed by `getKey`, for example "u1_main". An entry appears only after subscribing and playing
   * have succeeded.
   */
  private readonly watchedVideos = new Map<string, WatchedVideo>();
  /** What is on its way. */
  private readonly startingVideos = new Set<RemoteVideoId>();
  /**
   * Tracks whose events are forwarded already. The set is weak, so it doesn't keep a track alive
   * after its user is gone.
   */
  private readonly knownTracks = new WeakSet<RemoteVideoTrack>();
  private readonly tracksWithDecoder = new WeakSet<RemoteVideoTrack>();

  constructor(private readonly client: QVMR) {}

  async start(options: RemoteVideoOptions): Promise<void> {
    // The record is made only at the end of `show`, so `listWatched` needs this set to let
    // `stopAll` and `clear` reach a start that is still in progress.
    this.startingVideos.add(options);
    try {
      await this.show(options);
    } finally {
      this.startingVideos.delete(options);
    }
  }

  private async show(options: RemoteVideoOptions): Promise<void> {
    const { client, watchedVideos } = this;
    const { room } = client;
    const { userId, streamType, view, option = {} } = options;
    // A repeated start warns and resolves; a video that is already shown is changed through
    // `update`.
    if (watchedVideos.has(getKey(options))) {
      client._log.warn(
        `remote video has already started. userId:${userId}, streamType:${streamType}`,
      );
      return;
    }
    const user = room.remotePublishedUserMap.get(userId);
    // Rejects rather than returning quietly, so that the caller doesn't take the picture of an
    // absent user for a running one.
    if (!user) throw createConnectionAbort(`${userId} has left`);

    const track = getTrack(user, streamType);
    // Comes before the subscription, so that events of the very first frames are forwarded too.
    this.listen(track);
    const { fillMode: objectFit, mirror, poster, canvasRender, small, draggable } = option;
    if (draggable !== undefined) track.setDraggable(draggable);
    if (streamType === "main" && small !== undefined) {
      // Only an idle track gets its media type directly; one that is subscribed, or about to be,
      // is changed through `room.changeType` alone. With `small: false` an idle track is set to
      // BIG_VIDEO, and `changeType(false, user)` follows.
      if (!track.isSubscribing && !track.isSubscribed) {
        track.setMediaType(small ? MediaType.SMALL_VIDEO : MediaType.BIG_VIDEO);
      }
      room.changeType(small, user);
    }
    await room.subscribe(track);
    this.replaceFailingDecoder(track, streamType);
    await updateVideoPlayOption(track, { objectFit, mirror, poster, canvasRender }, view);
    // The track may have been closed during the two awaits above; throwing here keeps it from
    // being announced and recorded.
    track.throwIfClosed();
    client._announcements.announce(track);
    // A copy, because `update` merges later options into it and the caller's object must not
    // change with them.
    const config = deepClone(options);
    watchedVideos.set(getKey(options), { config, isWanted: true, isChanging: false });
    // The record has to exist by now, since `receiveWhenVisible` looks it up and gives up without
    // it. If the option is left out there is nothing to do: the video is subscribed already.
    if (option.receiveWhenViewVisible !== undefined) this.receiveWhenVisible(track, options);
  }

  async update(options: RemoteVideoOptions): Promise<void> {
    const { room } = this.client;
    const watched = this.watchedVideos.get(getKey(options));
    const user = room.remotePublishedUserMap.get(options.userId);
    // Updating a video that isn't shown, or whose user or stream is gone, resolves without effect,
    // and the options are not merged either.
    if (!watched || !user) return;

    const { streamType, view, option = {} } = options;
    const { hasVideo, hasAuxiliary } = user.muteState;
    if (!(streamType === "main" ? hasVideo : hasAuxiliary)) return;

    const track = getTrack(user, streamType);
    const { fillMode: objectFit, mirror, small, draggable } = option;
    if (draggable !== undefined) track.setDraggable(draggable);
    if (streamType === "main" && small !== undefined) room.changeType(small, user);
    // Takes the former view as well as the new one, so it has to run before the merge below.
    await updateVideoPlayOption(track, { objectFit, mirror }, view, watched.config.view);
    deepMerge(watched.config, options);
    // Uses the merged config, so an update that leaves out the view or `receiveWhenViewVisible`
    // keeps the earlier choice.
    this.receiveWhenVisible(track, watched.config);
  }

  /** Without `unsubscribe` only the player ends. */
  async stop({ userId, streamType }: RemoteVideoId, unsubscribe = true): Promise<void> {
    const { room, _announcements } = this.client;
    const user = room.remotePublishedUserMap.get(userId);
    if (user) {
      const track = getTrack(user, streamType);
      const { hasVideo, hasAuxiliary } = user.muteState;
      track.stop();
      // A stream that its user no longer sends is not unsubscribed; only its player ends.
      if (unsubscribe && (streamType === "main" ? hasVideo : hasAuxiliary)) {
        await room.unsubscribe(track);
        _announcements.forget(track);
      }
    }
    // Also reached when the user has left, so that no record stays behind.
    this.remove({ userId, streamType });
  }

  /** Ends what is seen of everybody. */
  async stopAll(): Promise<void> {
    // Works on a snapshot, as each stop may change the map. One failing stop neither holds up the
    // others nor rejects the whole.
    const stops = this.listWatched().map((video) => this.client.stopRemoteVideo(video));
    await Promise.allSettled(stops);
  }

  remove(video: RemoteVideoId): void {
    // Without this the observer would go on calling `receive` for a video that has no record any
    // more.
    this.watchedVideos.get(getKey(video))?.visibility?.disconnect();
    this.watchedVideos.delete(getKey(video));
  }

  /** Nothing is played by itself: callers get the media track, and choose a view. */
  handleAvailable({ userId, streamType }: RemoteVideoId): void {
    const { room, _announcements } = this.client;
    const user = room.remotePublishedUserMap.get(userId);
    if (!room.autoReceiveVideo || !user) return;

    const track = getTrack(user, streamType);
    // Sound that is received automatically as well goes into the same subscribe call as the
    // picture.
    const isHeard = room.autoReceiveAudio && user.muteState.audioAvailable;
    room
      .subscribe(track, ...(isHeard ? [user.remoteAudioTrack] : []))
      .then(() => _announcements.announce(track))
      .catch(() => undefined);
  }

  handleUnavailable(video: RemoteVideoId): void {
    this.client._stopRemoteVideo(video, false).catch(() => undefined);
  }

  clear(): void {
    // The list is a new array, so records can be removed inside the loop. `remove` doesn't wait
    // for the stop: records and observers are gone when `clear` returns.
    for (const video of this.listWatched()) {
      this.client._stopRemoteVideo(video).catch(() => undefined);
      this.remove(video);
    }
  }

  private listWatched(): RemoteVideoId[] {
    const shownVideos = [...this.watchedVideos.values()].map(({ config }) => config);
    return [...shownVideos, ...this.startingVideos].map(({ userId, streamType }) => ({
      userId,
      streamType,
    }));
  }

  /** Nobody needs to receive what is scrolled away. */
  private receiveWhenVisible(track: RemoteVideoTrack, options: RemoteVideoOptions): void {
    // There are three outcomes: without a view or a record nothing happens; without views to
    // observe, or with the option off, the video is received for good; otherwise the observer
    // decides.
    const watched = this.watchedVideos.get(getKey(options));
    const { view, option = {} } = options;
    if (view === undefined || !watched) return;

    const receive = (isWanted: boolean) => void this.receive(track, watched, isWanted);
    const views = getViewListFromView(view);
    if (views.length === 0 || !option.receiveWhenViewVisible) {
      watched.visibility?.disconnect();
      watched.visibility = undefined;
      // A hidden view may have paused the video, and with the observer gone nothing else would
      // resume it.
      receive(true);
      return;
    }

    // A changed `viewRoot` needs a new observer, and the old one ends first so that the two don't
    // give contradicting wishes. With the same root the existing one is handed the new views.
    if (!watched.visibility || watched.visibility.root !== option.viewRoot) {
      watched.visibility?.disconnect();
      watched.visibility = new ViewVisibility(option.viewRoot, receive, track.log);
    }
    watched.visibility.observe(views);
  }

  /** A view may come back while the service still hears that it is gone: in the end it is as the last one wants it. */
  private async receive(
    track: RemoteVideoTrack,
    watched: WatchedVideo,
    isWanted: boolean,
  ): Promise<void> {
    // Say a view hides and the loop is unsubscribing with `isReceived` false. The view returns, so
    // a second call sets `isWanted` to true and leaves at the next line. The first call then finds
    // false against true, goes round again and subscribes.
    watched.isWanted = isWanted;
    if (watched.isChanging) return;

    watched.isChanging = true;
    let isReceived: boolean;
    do {
      isReceived = watched.isWanted;
      // A failure is swallowed so that `isChanging` is reset in the end. The loop compares wishes,
      // not results, so it doesn't retry.
      await this.subscribeOrNot(track, watched.config, isReceived).catch(() => undefined);
    } while (isReceived !== watched.isWanted);
    watched.isChanging = false;
  }

  private async subscribeOrNot(
    track: RemoteVideoTrack,
    { streamType, option }: RemoteVideoOptions,
    isWanted: boolean,
  ): Promise<void> {
    const { room } = this.client;
    // Spares a request when the track is already as wanted, as right after a start.
    if (isWanted === track.isSubscribed) return;
    // Each subscription begins with the large picture.
    if (isWanted && streamType === "main" && option?.small) room.changeType(true, track.user);
    await (isWanted ? room.subscribe(track) : room.unsubscribe(track));
  }

  private listen(track: RemoteVideoTrack): void {
    const { client } = this;
    client._announcements.watch(track);
    // A track can be shown again after a stop; without this check each start would make its events
    // go out once more.
    if (this.knownTracks.has(track)) return;

    this.knownTracks.add(track);
    track.on("decode-failed", () => {
      const code = ErrorCode.OPERATION_FAILED;
      const extraCode = ErrorCodeDictionary.VIDEO_DECODE_FAILED;
      client.emit("error", new RtcError({ code, extraCode, message: "video decode failed" }));
    });
    track.on("video-size-changed", (change) =>
      client.emit("video-size-changed", {
        ...change,
        streamType: toPublicStreamType(change.streamType),
      }),
    );
  }

  /** Until the track is no longer subscribed, a plug-in decodes what the browser can't. */
  private replaceFailingDecoder(track: RemoteVideoTrack, streamType: PublicStreamType): void {
    const { client, tracksWithDecoder } = this;
    const { room } = client;
    const fallback = room.videoDecodeFallbackType;
    if (!fallback || !client.hasPlugin(DECODER_PLUGIN) || tracksWithDecoder.has(track)) return;

    tracksWithDecoder.add(track);
    track.log.debug("remote video will fall back when decode failed", track.id);
    const startDecoder = () => {
      // Read when decoding fails, not when the listener is added, so the codec in use at that
      // moment counts.
      if (room.downlinkVideoCodec === "h265") return;
      client
        .startPlugin(DECODER_PLUGIN, { ...DECODER_OPTIONS, track, fallback })
        .catch((error: unknown) => track.log.error("fallback", error));
    };
    const tellDowngrade = (downgrade: { state: string }) =>
      client.emit("video-decode-downgrade-state-changed", {
        ...downgrade,
        streamType,
        userId: track.userId,
      });
    track.on("decode-failed", startDecoder);
    track.on("decode-downgrade-state-changed", tellDowngrade);
    // The listeners and the mark go together: the next start can then attach a fresh pair, and one
    // failure never starts the plug-in twice.
    track.once(INIT, () => {
      track.off("decode-failed", startDecoder);
      track.off("decode-downgrade-state-changed", tellDowngrade);
      tracksWithDecoder.delete(track);
    });
  }
}

export function getTrack(user: Downlink, streamType: PublicStreamType): RemoteVideoTrack {
  return streamType === "main" ? user.remoteVideoTrack : user.remoteAuxiliaryTrack;
}

function getKey({ userId, streamType }: StopRemoteVideoOptions): string {
  return `${userId}_${streamType}`;
}
