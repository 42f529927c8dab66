/*
 * Gives a room inert parts for tests: managers with empty pipelines, statistics that stay at zero
 * and a user manager that remembers the last publishers it was handed. A test builds the room with
 * createFakeParts and later reads those publishers back with listPublishers.
 */
import { Emitter } from "#common";

import type { PublishedUser, RoomUser } from "../../track/user-manager.ts";
import type { RoomParts } from "../room-parts.ts";
import type { Room } from "../room.ts";
import type { Downlink } from "../transport/downlink.ts";

/** Parts of a room that hear and send nothing. The user manager only keeps the lists that it is given. */
export function createFakeParts(parts: Partial<RoomParts> = {}): RoomParts {
  const createManager = () => ({ encodePipeline: [], decodePipeline: [], destroy: () => {} });
  const fakes = {
    createUserManager: () => new ListKeeper(),
    createAudioManager: createManager,
    createVideoManager: createManager,
    createStatsCollector: () => ({
      totalBytesSent: 0,
      totalBytesReceived: 0,
      getStatsReport: () => Promise.resolve({}),
      reset: () => {},
    }),
    hasEverBeenConnected: () => false,
    isVolumeMeterRunning: () => false,
    takeMonitorEvents: () => [],
  };
  // The caller's parts are spread last, so they replace fakes of the same name.
  return { ...fakes, ...parts } as RoomParts;
}

class ListKeeper extends Emitter<Record<string, unknown[]>> {
  readonly userMap = new Map<string, RoomUser>();
  readonly remotePublishedUserMap = new Map<string, Downlink>();
  publishers: PublishedUser[] = [];

  setRemotePublishedUserList(publishers: PublishedUser[]): void {
    // Replaces the whole list and keeps the given array itself, not a copy.
    this.publishers = publishers;
  }

  setUserList(): void {}

  getPublishedUser(): undefined {}

  clear(): void {}
}

export function listPublishers(room: Room): string[] {
  // The double cast is not checked at run time, so the room must have its user manager from
  // createFakeParts.
  return (room.userManager as unknown as ListKeeper).publishers.map(({ userId }) => userId);
}
