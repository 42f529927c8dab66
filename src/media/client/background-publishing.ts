import { UserRole } from "../base/enums.ts";
import type { Room } from "../room/room.ts";
import type { LocalTrack } from "../track/local-track.ts";

/** Sends the tracks while the client speaks in a room. How that goes shows in "publish-state-changed". */
export function publishInBackground(room: Room, ...tracks: (LocalTrack | undefined)[]): void {
  if (!room.isJoined || room.role !== UserRole.ANCHOR) return;

  for (const track of tracks) {
    if (!track || track.isPublished || track.isPublishing) continue;
    room.publish(track).catch(() => undefined);
  }
}

/** Never fails: a track that the service doesn't let go of is no longer sent all the same. */
export async function unpublish(room: Room, ...tracks: (LocalTrack | undefined)[]): Promise<void> {
  if (!room.isJoined) return;

  const sentTracks = tracks.filter((track) => track?.isPublished || track?.isPublishing);
  await Promise.allSettled(sentTracks.map((track) => room.unpublish(track!)));
}
