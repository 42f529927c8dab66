/*
 * Carries out calls that are chosen by name: sound frames as events, and pausing or resuming the
 * players of remote users. The dispatcher passes the options to a helper that picks the users or
 * tracks concerned from the map of published users in the room. "*" stands for all users in that
 * map. An unknown name ends in a rejection.
 */
import { audioFrameEventRule } from "./calls/argument-rules.ts";
import { validateArgsInternal } from "./calls/argument-check.ts";
import { ErrorCode } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { AudioFrameConfig } from "../track/audio/audio-manager.ts";
import type { RemoteTrack } from "../track/remote-track.ts";
import type { PublicStreamType } from "./call-options.ts";
import type { QVMR } from "./media-client.ts";

type AudioFrameOptions = AudioFrameConfig & { userId: string };

interface PlayerChoice {
  userId: string;
  streamType?: PublicStreamType;
}

const EVERYBODY = "*";

/** Runs a call that may change or go away without notice. */
export async function callExperimentalApi(
  client: QVMR,
  name: string,
  options: unknown,
): Promise<unknown> {
  switch (name) {
    case "enableAudioFrameEvent":
      // Runs before anything is changed, so options that fail the check leave the room as it was.
      validateArgsInternal(client, audioFrameEventRule, [options], name, "ExperimentalApi");
      return enableAudioFrameEvent(client, options as AudioFrameOptions);
    case "resumeRemotePlayer":
      // Waits until the players have resumed, and rejects as soon as one of them fails.
      return Promise.all(
        findPlayingTracks(client, options as PlayerChoice).map(({ player }) => player.resume()),
      );
    case "pauseRemotePlayer":
      for (const { player } of findPlayingTracks(client, options as PlayerChoice)) player.pause();
      return undefined;
    default:
      throw new RtcError({
        code: ErrorCode.INVALID_PARAMETER,
        message: `experimental api ${name} does not exist.`,
      });
  }
}

/** Brings somebody's sound as "audio-frame" events; the empty user ID is the own one. */
function enableAudioFrameEvent(
  { room }: QVMR,
  { userId, enable, sampleRate = 48_000, channelCount = 1, port }: AudioFrameOptions,
): void {
  const { audioManager } = room;
  const { audioFrameEventConfigMap, getPCMAbortCtrlMap: taps } = audioManager;
  // Stored under the ID as given, "*" included, even if no tap can be opened now.
  audioFrameEventConfigMap.set(userId, { enable, sampleRate, channelCount, port });

  // Enabling for everybody picks users whose sound is available, disabling those whose sound is
  // subscribed.
  const isMeant = ({ remoteAudioTrack: track }: Downlink) =>
    enable ? track.isAvailable : track.isSubscribed;
  // A single ID is taken without a look into the map, which is why the empty one works too.
  const users =
    userId === EVERYBODY
      ? [...room.remotePublishedUserMap.values()].filter(isMeant).map((user) => user.userId)
      : [userId];
  for (const id of users) {
    if (!enable) {
      // The entry is removed along with the abort, since an entry left behind would keep a later
      // enabling from opening a new tap.
      taps.get(id)?.abort("disable");
      taps.delete(id);
    } else if (!taps.has(id)) {
      // A user who already has a tap keeps it. When no tap comes back nothing is stored, so the
      // next enabling tries again.
      const tap = audioManager.getPCM((frame) => room.emit("audio-frame", frame), id);
      if (tap) taps.set(id, tap);
    }
  }
}

/** Without a stream type, "*" means all that a user sends, and a single user the shared screen. */
function findPlayingTracks({ room }: QVMR, { userId, streamType }: PlayerChoice): RemoteTrack[] {
  // For "*" without a type this gives three tracks per user, for "main" the sound and the main
  // picture, and otherwise the auxiliary track alone.
  const listTracks = (user: Downlink): RemoteTrack[] => {
    const main = [user.remoteAudioTrack, user.remoteVideoTrack];
    if (streamType === "main") return main;
    const isAll = userId === EVERYBODY && !streamType;
    return isAll ? [...main, user.remoteAuxiliaryTrack] : [user.remoteAuxiliaryTrack];
  };
  if (userId === EVERYBODY) {
    // Tracks that are not available are left out here, while those of a single user come back
    // unfiltered.
    return [...room.remotePublishedUserMap.values()]
      .flatMap(listTracks)
      .filter((track) => track.isAvailable);
  }

  const user = room.remotePublishedUserMap.get(userId);
  // For an unknown user the list is empty, so pausing or resuming does nothing and reports no
  // error.
  return user ? listTracks(user) : [];
}
