import type { Track } from "../track/track.ts";
import { toPublicStreamType, type ClientEvents } from "./public-events.ts";

/** Tells callers which media track stands for a user's sound or picture, whenever there is a new one. */
export class TrackAnnouncements {
  private readonly watchedTracks = new WeakSet<Track>();
  /** By what is played or sent: whom it was announced for. */
  private readonly announced = new WeakMap<MediaStreamTrack, string>();

  constructor(private readonly tell: (event: ClientEvents["track"][0]) => void) {}

  watch(track: Track): void {
    if (this.watchedTracks.has(track)) return;

    this.watchedTracks.add(track);
    track.on("output-media-track-changed", () => this.announce(track, false));
  }

  announce(track: Track, isOnlyIfNew = true): void {
    const { outMediaTrack, mediaTrack, streamType } = track;
    const userId = track.isRemote ? track.userId : "";
    if (!outMediaTrack) return;
    if (isOnlyIfNew && this.announced.get(outMediaTrack) === userId) return;

    this.announced.set(outMediaTrack, userId);
    this.tell({
      userId,
      streamType: toPublicStreamType(streamType),
      track: outMediaTrack,
      sourceTrack: mediaTrack,
    });
  }

  forget(track: Track): void {
    if (track.outMediaTrack) this.announced.delete(track.outMediaTrack);
  }
}
