import { getViewListFromView } from "../base/views.ts";
import type { Room } from "../room/room.ts";
import type { LocalAudioTrack } from "../track/microphone-track.ts";
import type { PlayOptions } from "../track/players/media-player.ts";
import type { Mirror, Track } from "../track/track.ts";
import type { Views } from "./call-options.ts";

export interface PictureOptions extends PlayOptions {
  mirror?: Mirror;
}

export interface SoundOptions {
  muted?: boolean;
  /** 0 upwards, 100 leaves it as it is. */
  volume?: number;
}

/** Shows a picture in the given views. Without any, new options go to the views that show it already. */
export async function updateVideoPlayOption(
  track: Track,
  { mirror, ...options }: PictureOptions,
  view: Views | undefined,
  previousView?: Views,
): Promise<void> {
  track.setMirror(mirror);
  const hasOptions = Object.values(options).some((option) => option !== undefined);
  if (view === undefined && !(previousView && hasOptions)) return;

  const elements = getViewListFromView(view === undefined ? previousView : view);
  if (elements.length > 0) await track.play(elements, options);
  else if (view !== undefined) track.stop();
}

/** People hear their own microphone only when they ask for it. */
export async function updateLocalAudioPlayOption(
  track: LocalAudioTrack,
  options: SoundOptions,
  room: Room,
): Promise<void> {
  const { muted, volume } = options;
  await playSound(track, muted);
  if (muted !== undefined) track.setPlayerMute(muted);
  if (volume !== undefined) track.setAudioVolume(volume / 100);
  if (muted === undefined || !track.mediaTrack) return;

  const refId = "em";
  if (muted || !volume) room.audioManager.updateAudioReference({ type: "remove", refId });
  else {
    const audioReference = track.mediaTrack;
    room.audioManager.updateAudioReference({ type: "add", audioReference, refId });
  }
}

/** The volume is asked for once the browser plays: another one may have been chosen by then. */
export async function updateRemoteAudioPlayOption(
  track: Track,
  getVolume: () => number,
  room: Room,
): Promise<void> {
  await playSound(track);
  const volume = getVolume();
  track.setAudioVolume(volume / 100);
  const refId = getRemoteReferenceId(track.userId);
  room.audioManager.updateAudioReference({ type: "updateVolume", refId, volume });
}

/** The name under which the echo canceller knows a remote voice. */
export function getRemoteReferenceId(userId: string): string {
  return `ra-${userId}`;
}

/** Browsers may refuse until the user touches the page: the track tells it, and tries again then. */
async function playSound(track: Track, muted?: boolean): Promise<void> {
  if (!track.isPlayCalled) await track.play(null, { muted }).catch(() => undefined);
}
