/*
 * Compares each new list with what is stored in two maps and emits events for who came, who went
 * and who changed what they publish; an unchanged list is quiet apart from SELF_LISTED. Users
 * enter `userMap` here, but a downlink enters `remotePublishedUserMap` only through
 * `addRemotePublishedUser`, which a PUBLISHER_ADDED listener has to call before the next list
 * comes. From then on the stored downlink's `flag` is what later lists are compared with.
 */
import { Emitter } from "#common";

import { UserManagerEvent, UserRole, UserRoleNumber } from "../base/enums.ts";
import { getMuteStateFromFlag, type RemoteMuteState } from "../base/mute-state.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import { PeerLeaveReason } from "../protocol/index.ts";
import type { Downlink } from "../room/transport/downlink.ts";

export interface PublishStateChange {
  prevMuteState: RemoteMuteState;
  muteState: RemoteMuteState;
  flag: number;
}

export interface RoomUser {
  userId: string;
  tinyId: string;
  role: UserRole;
}

/** One who publishes, as the service lists them. */
export interface PublishedUser {
  userId: string;
  tinyId: string;
  flag: number;
  isRobot?: boolean;
  mixUserList?: unknown[];
}

export interface UserManagerEvents {
  [UserManagerEvent.USER_ADDED]: [user: RoomUser];
  [UserManagerEvent.USER_REMOVED]: [userId: string];
  [UserManagerEvent.PUBLISHER_ADDED]: [publisher: PublishedUser];
  [UserManagerEvent.PUBLISHER_REMOVED]: [userId: string];
  [UserManagerEvent.PUBLISH_STATE_CHANGED]: [change: PublishStateChange];
  [UserManagerEvent.SELF_LISTED]: [publisher: PublishedUser];
}

/** For logs, by the number of the reason. */
export const PEER_LEAVE_REASON = ["normal leave", "timeout leave", "kick", "role change"] as const;

type ListedUser = Omit<RoomUser, "role"> & { role: number };

/** Follows the service's two lists, of who is in a room and of who publishes, and tells what is new in them. */
export class UserManager extends Emitter<UserManagerEvents> {
  readonly userMap = new Map<string, RoomUser>();
  readonly remotePublishedUserMap = new Map<string, Downlink>();

  constructor(
    public mySelfId: string,
    private readonly log: Pick<ScopedLogger, "info">,
  ) {
    super();
  }

  get hasRobotUser(): boolean {
    return [...this.remotePublishedUserMap.values()].some(({ isRobot }) => isRobot);
  }

  getPublishedUser(userId: string): Downlink | undefined {
    return this.remotePublishedUserMap.get(userId);
  }

  addUser({ userId, tinyId, role }: ListedUser): void {
    // The first entry stays: a known user added again with another role keeps the old one and
    // causes no event.
    if (this.userMap.has(userId)) return;

    const isAnchor = role === UserRoleNumber.ANCHOR;
    const user = { userId, tinyId, role: isAnchor ? UserRole.ANCHOR : UserRole.AUDIENCE };
    this.userMap.set(userId, user);
    this.emit(UserManagerEvent.USER_ADDED, user);
  }

  deleteUser(userId: string, reason?: number): void {
    if (!this.userMap.has(userId)) return;

    // Reason 1 logs `:timeout leave`; a number outside the table, such as 9, logs `:9`.
    const reasonText = reason === undefined ? "" : `:${PEER_LEAVE_REASON[reason] ?? reason}`;
    this.log.info(`peer leave [${userId}]${reasonText}`);
    // Comes before the user is dropped, so listeners hear of the stop before the leave and still
    // find the user in `userMap`.
    this.stopPublishing(userId);
    this.userMap.delete(userId);
    this.emit(UserManagerEvent.USER_REMOVED, userId);
  }

  setUserList(users: ListedUser[]): void {
    const listedIds = new Set(users.map(({ userId }) => userId));
    // Copied, since `deleteUser` and the listeners it calls can change the map during the loop.
    for (const userId of [...this.userMap.keys()]) {
      if (!listedIds.has(userId)) this.deleteUser(userId, PeerLeaveReason.LEFT);
    }
    for (const user of users) {
      if (user.userId !== this.mySelfId) this.addUser(user);
    }
  }

  addRemotePublishedUser(downlink: Downlink): void {
    const { userId } = downlink;
    if (!this.remotePublishedUserMap.has(userId)) this.remotePublishedUserMap.set(userId, downlink);
  }

  deleteRemotePublishedUser(userId: string): void {
    // Emits nothing, in contrast to `stopPublishing`.
    this.remotePublishedUserMap.delete(userId);
  }

  setRemotePublishedUserList(publishers: PublishedUser[]): void {
    const listedIds = new Set(publishers.map(({ userId }) => userId));
    for (const userId of [...this.remotePublishedUserMap.keys()]) {
      if (listedIds.has(userId)) continue;
      this.log.info(`remote [${userId}] unpublish`);
      this.stopPublishing(userId);
    }
    for (const publisher of publishers) this.handlePublisher(publisher);
  }

  clear(): void {
    this.userMap.clear();
    this.remotePublishedUserMap.clear();
  }

  private handlePublisher(publisher: PublishedUser): void {
    const { userId, tinyId, flag } = publisher;
    if (userId === this.mySelfId) {
      this.emit(UserManagerEvent.SELF_LISTED, publisher);
      return;
    }

    const known = this.remotePublishedUserMap.get(userId);
    // For a new publisher `known` is undefined, so even flag 0 gets past this check and is
    // announced.
    if (known?.flag === flag) return;

    // Read before `flag` is overwritten below, as the downlink's state can follow its flag. A new
    // publisher starts from the state of flag 0.
    const prevMuteState = known?.muteState ?? getMuteStateFromFlag(0, userId);
    const muteState = getMuteStateFromFlag(flag, userId);
    if (known) {
      known.flag = flag;
      this.log.info(`remote publish updated: ${JSON.stringify(muteState)}`);
    } else {
      this.log.info(`remote publish. state: ${JSON.stringify(muteState)}`);
      // Does nothing if the user is already known; otherwise the publisher becomes a user before
      // being announced as publishing.
      this.addUser({ userId, tinyId, role: UserRoleNumber.ANCHOR });
      this.emit(UserManagerEvent.PUBLISHER_ADDED, publisher);
    }
    this.emit(UserManagerEvent.PUBLISH_STATE_CHANGED, { prevMuteState, muteState, flag });
  }

  private stopPublishing(userId: string): void {
    const downlink = this.remotePublishedUserMap.get(userId);
    if (!downlink) return;

    const prevMuteState = downlink.muteState;
    // If the flag was 9, `prevMuteState.hasVideo` is true, while `muteState`, read again after
    // this line, has it false.
    downlink.flag = 0;
    // Goes out while the downlink is still in the map, so listeners can look it up; by the state
    // change below it is gone.
    this.emit(UserManagerEvent.PUBLISHER_REMOVED, userId);
    this.remotePublishedUserMap.delete(userId);
    this.emit(UserManagerEvent.PUBLISH_STATE_CHANGED, {
      prevMuteState,
      muteState: downlink.muteState,
      flag: 0,
    });
  }
}
