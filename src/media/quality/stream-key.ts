import type { RemoteStreamType } from "../base/enums.ts";

/** Under this, tables keep what belongs to a user's microphone and camera ("main") or to the shared screen. */
export function getStreamKey(userId: string, streamType: RemoteStreamType): string {
  return `${userId}_${streamType}`;
}
