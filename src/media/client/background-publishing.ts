import { UserRole } from "../base/enums.ts";
import type { Room } from "../room/room.ts";
import type { LocalTrack } from "../track/local-track.ts";

/** Sends the tracks while the client speaks in a room. How that goes shows in "publish-state-changed". */
export function publishInBackground(room: Room, ...tracks: (LocalTrack | undefined)[]): void {
  if (!room.isJoined || room.role !== UserRole.ANCHOR) return;

  for (const track of tracks) {
    // A camera that isn't on yet is sent when there is a picture.
    if (!track?.outMediaTrack || track.isPublished || track.isPublishing) continue;
    room.publish(track).catch(() => undefined);
  }
}

/** Sends nothing more from this moment on. The service hears of it when it can be reached. */
export function withdraw(room: Room, ...tracks: (LocalTrack | undefined)[]): void {
  if (!room.isJoined) return;

  for (const track of tracks) {
    if (track?.isPublished || track?.isPublishing) void room.unpublish(track);
  }
}
