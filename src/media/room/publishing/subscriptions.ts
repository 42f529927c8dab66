/*
 * Turns wishes for remote tracks into the whole set of media to request from one user's downlink,
 * and switches between big and small pictures. A preference is stored per user: `addWanted`
 * applies it to new subscriptions, and `checkPictureSize` applies it to a picture already being
 * received. Unsubscribing leaves a promise per track, which a later `subscribe` of that track
 * awaits first, so the two can't overtake each other. Progress is announced through
 * `innerEmitter`.
 */
import { MediaType, RemoteStreamType } from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import type { RemoteTrack } from "../../track/remote-track.ts";
import { SUBSCRIBE_SMALL_RETRY_COUNT } from "../connection-rules.ts";
import type { Room } from "../room.ts";
import type { Downlink } from "../transport/downlink.ts";
import type { SubscribeState } from "../transport/received-tracks.ts";

/** Whether somebody's small picture is wanted, and how often that may still be tried. */
interface PicturePreference {
  readonly isSmall: boolean;
  /**
   * True while a request for this preference is under way, so that repeated checks don't start a
   * second one.
   */
  isSubscribing: boolean;
  triesLeft: number;
}

/** Which media of the others are wanted. */
export class Subscriptions {
  /**
   * Keyed by user id. Every new choice puts in a new object, and a running switch compares objects
   * to learn whether its choice still stands.
   */
  private readonly preferences = new Map<string, PicturePreference>();
  /** Of what the service is being told that it isn't wanted any more. */
  private readonly endings = new Map<RemoteTrack, Promise<void>>();

  constructor(private readonly room: Room) {}

  /** All tracks belong to one user. Done when their media have come. */
  async subscribe(...tracks: RemoteTrack[]): Promise<void> {
    // A track that is being ended may still say `isSubscribed`. Without this wait it would be
    // filtered out below and then end up unsubscribed.
    for (const track of tracks) await this.endings.get(track);
    const newTracks = tracks.filter((track) => !track.isSubscribed);
    const downlink = this.findDownlink(newTracks);
    // Ends quietly when the list is empty, when all tracks are subscribed already, or when the
    // user is not among the publishers.
    if (!downlink) return;

    const { room } = this;
    const log = room.getLogger();
    const { userId } = downlink;
    const streamType = getStreamType(newTracks);
    const subscription = { room, streamType, remotePublishedUser: downlink };
    const wanted = this.addWanted(downlink, newTracks);
    innerEmitter.emit(INNER_EVENT.SUBSCRIBE_START, { ...subscription, subscribeState: wanted });
    log.info(
      `subscribe() => ${userId} ${streamType} [${listWanted(wanted)}] prev: [${listWanted(downlink.subscribeState)}]`,
    );

    try {
      // Not awaited yet, because each track takes the pending promise to follow the same request.
      // `Promise.all` then rejects with the first failure, whether it comes from the request or
      // from a track.
      const subscribing = downlink.subscribe(wanted, streamType);
      await Promise.all([subscribing, ...newTracks.map((track) => track.subscribe(subscribing))]);
      log.info(`subscribe ${userId} ${streamType} done`);
      await Promise.all(newTracks.map((track) => track.waitHasMediaTrack()));
    } catch (error) {
      innerEmitter.emit(INNER_EVENT.SUBSCRIBE_FAILED, { room });
      throw this.explainFailure(error, userId, streamType);
    }
    innerEmitter.emit(INNER_EVENT.SUBSCRIBE_SUCCESS, subscription);
  }

  async unsubscribe(...tracks: RemoteTrack[]): Promise<void> {
    // `end` runs up to its first `await` at once, and the promise is stored before this method
    // waits, so a `subscribe` called right afterwards already finds it.
    const ending = this.end(tracks);
    for (const track of tracks) this.endings.set(track, ending);
    await ending;
    for (const track of tracks) {
      // Another `unsubscribe` may have stored a newer promise for this track. Deleting that one
      // would let a `subscribe` run ahead of it.
      if (this.endings.get(track) === ending) this.endings.delete(track);
    }
  }

  private async end(tracks: RemoteTrack[]): Promise<void> {
    const downlink = this.findDownlink(tracks);
    if (!downlink) return;

    const { room } = this;
    const log = room.getLogger();
    const streamType = getStreamType(tracks);
    log.info(`unsubscribe() => ${downlink.userId} ${streamType}`);
    try {
      // A failure is only logged, so the tracks are still ended on this side and the success event
      // is still sent.
      await downlink.unsubscribe({ remoteTracks: tracks, streamType });
    } catch (error) {
      log.warn("unsubscribe() => failed", error);
    }
    for (const track of tracks) {
      if (track.isSubscribed) track.unsubscribe();
      // Back to the big picture as the starting point: `addWanted` swaps in the small one next
      // time if it is still preferred and published. A track left at the small type would ask for
      // it even when there is none.
      if (track.mediaType === MediaType.SMALL_VIDEO) track.mediaType = MediaType.BIG_VIDEO;
    }
    innerEmitter.emit(INNER_EVENT.UNSUBSCRIBE_SUCCESS, {
      room,
      streamType,
      remotePublishedUser: downlink,
    });
  }

  /** Chooses between somebody's big and small picture, now and whenever it is subscribed. */
  changeType(isSmall: boolean, { userId }: { userId: string }): void {
    const { room } = this;
    // The new object refills the tries and starts with `isSubscribing` false, even if a switch for
    // the former choice is still running.
    this.preferences.set(userId, {
      isSmall,
      isSubscribing: false,
      triesLeft: SUBSCRIBE_SMALL_RETRY_COUNT,
    });
    room.getLogger().info(`set [${userId}] video prefer type: ${isSmall ? "small" : "big"}`);
    room.emit("subscribe-small-video-changed", { userId, isSmall });
    const downlink = room.remotePublishedUserMap.get(userId);
    if (downlink) this.checkPictureSize(downlink);
  }

  /** Turns to the preferred picture as soon as it is there. Runs with every list of publishers. */
  checkPictureSize(downlink: Downlink): void {
    const preference = this.preferences.get(downlink.userId);
    if (!preference || preference.isSubscribing || preference.triesLeft === 0) return;

    const { muteState, subscribeState } = downlink;
    const isPublished = muteState.hasVideo || muteState.hasSmall;
    const isSubscribed = subscribeState.video || subscribeState.smallVideo;
    // A small picture that is preferred but not published counts as big. If the small one is being
    // received and then disappears, this gives false against `smallVideo` true, and the switch
    // goes back to big.
    const wantsSmall = preference.isSmall && muteState.hasSmall;
    // Without a picture being received there is nothing to switch; the preference waits for the
    // next `subscribe`.
    if (!isPublished || !isSubscribed || subscribeState.smallVideo === wantsSmall) return;

    void this.switchPicture(downlink, preference, wantsSmall);
  }

  private async switchPicture(
    downlink: Downlink,
    preference: PicturePreference,
    isSmall: boolean,
  ): Promise<void> {
    const { userId, remoteAudioTrack, remoteVideoTrack, remoteAuxiliaryTrack } = downlink;
    // Tracks still on their way count too. The request names all four media, so one left out here
    // would be asked for as not wanted.
    const isWanted = (track: RemoteTrack) => track.isSubscribed || track.isSubscribing;
    const log = this.room.getLogger();
    preference.isSubscribing = true;
    preference.triesLeft--;
    // With a limit of 10, the first try leaves 9 and is logged as count 1.
    const count = SUBSCRIBE_SMALL_RETRY_COUNT - preference.triesLeft;
    const change = `change [${userId}] to ${isSmall ? "small" : "big"} video`;
    try {
      await downlink.subscribe(
        {
          audio: isWanted(remoteAudioTrack),
          video: !isSmall,
          smallVideo: isSmall,
          auxiliary: isWanted(remoteAuxiliaryTrack),
        },
        RemoteStreamType.Main,
      );
      // Only after the request has succeeded, so a failed switch leaves the track with its former
      // type.
      remoteVideoTrack.setMediaType(isSmall ? MediaType.SMALL_VIDEO : MediaType.BIG_VIDEO);
      preference.triesLeft = SUBSCRIBE_SMALL_RETRY_COUNT;
      log.info(`${change} successfully. count ${count}.`);
    } catch (error) {
      log.info(`${change} failed. count ${count}. reason:`, error);
      const isCurrent = this.preferences.get(userId) === preference;
      // Once the tries are used up the preference is forgotten, so later subscriptions take the
      // big picture again. A newer choice by the caller must survive this, hence the comparison.
      // With tries left nothing is repeated here; the next check does that.
      if (preference.triesLeft === 0 && isCurrent) this.preferences.delete(userId);
    }
    preference.isSubscribing = false;
    // Whoever wanted another one meanwhile saw the size of before.
    if (this.preferences.get(userId) !== preference) this.checkPictureSize(downlink);
  }

  /**
   * Looks at the first track only, which is why all tracks of a call must belong to one user.
   */
  private findDownlink([track]: RemoteTrack[]): Downlink | undefined {
    return track && this.room.remotePublishedUserMap.get(track.userId);
  }

  /**
   * Adds to what is already subscribed, since the request states the whole set. With audio running
   * and a big picture added, the result is audio and video; if small is preferred and published,
   * it is audio and smallVideo.
   */
  private addWanted(downlink: Downlink, tracks: RemoteTrack[]): SubscribeState {
    const wants = (mediaType: number) => tracks.some((track) => track.mediaType === mediaType);
    const { subscribeState, muteState, userId } = downlink;
    const wanted = {
      audio: subscribeState.audio || wants(MediaType.AUDIO),
      video: subscribeState.video || wants(MediaType.BIG_VIDEO),
      smallVideo: subscribeState.smallVideo || wants(MediaType.SMALL_VIDEO),
      auxiliary: subscribeState.auxiliary || wants(MediaType.AUX_VIDEO),
    };
    const prefersSmall = this.preferences.get(userId)?.isSmall && muteState.hasSmall;
    return wanted.video && prefersSmall ? { ...wanted, video: false, smallVideo: true } : wanted;
  }

  private explainFailure(error: unknown, userId: string, streamType: string): CoreRtcError {
    const log = this.room.getLogger();
    const message = error instanceof Error ? error.message : String(error);
    const data = { message, userId, streamType };
    // Errors of other kinds are wrapped, with their text kept as the reason. A `CoreRtcError`
    // passes unchanged, except when the stream no longer exists: that becomes an aborted call,
    // logged as a warning.
    if (!(error instanceof CoreRtcError)) {
      const failure = new CoreRtcError({
        code: CoreErrorCode.UNKNOWN,
        message: composeErrorMessage({ key: "SUBSCRIBE_FAILED", data }),
      });
      log.error(failure);
      return failure;
    }
    if (error.code !== CoreErrorCode.REMOTE_STREAM_NOT_EXIST) return error;

    const abort = new CoreRtcError({
      code: CoreErrorCode.API_CALL_ABORTED,
      message: composeErrorMessage({ key: "API_CALL_ABORTED", data }),
    });
    log.warn(abort);
    return abort;
  }
}

/**
 * One auxiliary track is enough to make the whole request count as auxiliary.
 */
function getStreamType(tracks: RemoteTrack[]): RemoteStreamType {
  return tracks.some((track) => track.mediaType === MediaType.AUX_VIDEO)
    ? RemoteStreamType.Aux
    : RemoteStreamType.Main;
}

/**
 * For example, audio and smallVideo set to true give "audio,smallVideo".
 */
function listWanted(state: SubscribeState): string {
  return Object.entries(state)
    .filter(([, isWanted]) => isWanted)
    .map(([name]) => name)
    .join(",");
}
