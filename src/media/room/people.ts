/*
 * Keeps the user manager in step with what the service tells, and turns its events into downlinks
 * and room events. Joins, leaves and publisher lists arrive as pushes, while a repeated request
 * fetches the full user list. All of them go into the user manager, whose events then make or
 * close downlinks, so listen must run before the first push. When the shared connection is given
 * up, downlinks are replaced one by one and keep their tracks.
 */
import {
  CONNECTION_CLOSED_REASON,
  RemoteStreamType,
  TIMER_TYPE,
  UserManagerEvent,
} from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { TaskTimer } from "../base/task-timer.ts";
import {
  AnswerCode,
  CROSS_ROOM_BIT,
  SignalCommand,
  type MixRobotRecord,
  type PeerJoinPush,
  type PeerLeavePush,
  type PublishedUsersPush,
  type RoomUserRecord,
} from "../protocol/index.ts";
import type { PublishedUser, UserManager } from "../track/user-manager.ts";
import { longestWaits } from "./connection-rules.ts";
import type { Room } from "./room.ts";
import { isSharedLink } from "./shared-links.ts";
import { SignalResponseEvent } from "./signal/commands.ts";
import type { Downlink } from "./transport/downlink.ts";

/** In milliseconds. */
export const SYNC_USER_LIST_INTERVAL = 10_000;

/** Who is in the room and who publishes, as the service tells it. Whoever publishes has a downlink. */
export class People {
  private syncTask: number | undefined;

  constructor(
    private readonly room: Room,
    private readonly userManager: UserManager,
  ) {}

  /** From a join until the next `clear`. */
  listen(): void {
    const { room, userManager } = this;
    // A retried join calls this again; without the removal each event would be handled twice.
    userManager.removeAllListeners();
    userManager.mySelfId = room.userId;
    userManager.on(UserManagerEvent.USER_ADDED, (user) => room.emit("peer-join", user));
    userManager.on(UserManagerEvent.USER_REMOVED, (userId) => {
      // The downlink goes first, so listeners hear that the user's media ended before they hear
      // that the user left.
      this.closeDownlink(userId, CONNECTION_CLOSED_REASON.REMOTE_LEAVE);
      room.emit("peer-leave", userId);
    });
    userManager.on(UserManagerEvent.PUBLISHER_ADDED, (publisher) => this.createDownlink(publisher));
    userManager.on(UserManagerEvent.PUBLISHER_REMOVED, (userId) =>
      this.closeDownlink(userId, CONNECTION_CLOSED_REASON.REMOTE_UNPUBLISH),
    );
    userManager.on(UserManagerEvent.PUBLISH_STATE_CHANGED, (change) => {
      innerEmitter.emit(INNER_EVENT.REMOTE_PUBLISH_STATE_CHANGED, { room, ...change });
      room.emit("remote-publish-state-changed", change);
    });
  }

  clear(): void {
    this.stopSync();
    // Needs the map of publishers, so it comes before the user manager is emptied. The listeners
    // go last, so whatever events the clearing raises still reach the room.
    this.closeDownlinks();
    this.userManager.clear();
    this.userManager.removeAllListeners();
  }

  closeDownlinks(): void {
    // Iterates over a copy of the keys, because closing a downlink may change the map.
    for (const userId of [...this.userManager.remotePublishedUserMap.keys()]) {
      this.closeDownlink(userId, CONNECTION_CLOSED_REASON.LOCAL_LEAVE);
    }
  }

  startSync(): void {
    // Asks at once, then every 10 s. A repeated start asks once more but keeps the running task.
    void this.sync();
    this.syncTask ??= TaskTimer.run(TIMER_TYPE.RIC, () => void this.sync(), {
      delay: SYNC_USER_LIST_INTERVAL,
    });
  }

  /** A list that doesn't come is no loss: the next one follows. */
  async sync(): Promise<void> {
    try {
      const users = await this.askForUsers();
      this.userManager.setUserList(
        users.map(({ userId, srcTinyId, role }) => ({ userId, tinyId: srcTinyId, role })),
      );
    } catch (error) {
      this.room.getLogger().debug("sync user list failed:", error);
    }
  }

  handleJoin({ userId, srcTinyId, role }: PeerJoinPush): void {
    // The service may name the user of this room too, who is no remote peer.
    if (userId !== this.room.userId) this.userManager.addUser({ userId, tinyId: srcTinyId, role });
  }

  handleLeave({ userId, reason }: PeerLeavePush): void {
    this.userManager.deleteUser(userId, reason);
  }

  handlePublishers(push: Partial<PublishedUsersPush>): void {
    const { room } = this;
    // A push that says nothing about sound alone takes the room's present value, so it raises no
    // change below.
    const { userList, mixRobotList, fakeMixUser, isSoundAlone = room.isSoundAlone } = push;
    // A push without a list is ignored, but an empty list is not: it says that nobody in it
    // publishes any more.
    if (!room.isJoined || !userList) return;

    room.unreachableUsers = push.unreachableUsers ?? [];

    // Drops entries whose flag is exactly this bit. An entry with further bits set stays.
    const listed = userList.filter(({ flag }) => flag !== CROSS_ROOM_BIT);
    const robots = (mixRobotList ?? []).map((robot) => ({ ...toPublisher(robot), isRobot: true }));
    // Robots A and B with the listed user C give B, A, C, and a fake mix user comes last. The
    // reversal touches only the mapped copy, not the push.
    const publishers = [...robots.reverse(), ...listed.map(toPublisher)];
    if (fakeMixUser) publishers.push(toPublisher(fakeMixUser));

    if (isSoundAlone !== room.isSoundAlone) {
      room.isSoundAlone = isSoundAlone;
      room.emit("sound-alone-changed", isSoundAlone);
    }
    // Someone who isn't listed has no flag here, which noteOwnFlag takes as 0.
    this.noteOwnFlag(listed.find(({ userId }) => userId === room.userId)?.flag);
    innerEmitter.emit(INNER_EVENT.RECEIVED_PUBLISHED_USER_LIST, {
      room,
      publishedUserList: publishers,
    });
    this.userManager.setRemotePublishedUserList(publishers);
    // Runs after the new list is applied, so it goes over the downlinks that the map holds by
    // then.
    for (const downlink of this.userManager.remotePublishedUserMap.values()) {
      room.subscriptions.checkPictureSize(downlink);
    }
  }

  /** Listens to a downlink for as long as it lives. */
  private installDownlink(downlink: Downlink): void {
    const { room } = this;
    const { userId } = downlink;
    downlink.on("error", (error) => {
      // These errors stay inside and aren't passed on to the room.
      if (error.code === CoreErrorCode.ICE_TRANSPORT_ERROR) return;
      // Closes before the error is emitted, so listeners hear "remote-unpublished" first and the
      // error afterwards.
      if (error.code === CoreErrorCode.DOWNLINK_RECONNECTION_FAILED) this.closeDownlink(userId);
      room.emit("error", error);
    });
    downlink.on("connection-state-changed", (change) =>
      room.emit("media-connection-state-changed", { ...change, userId }),
    );
    downlink.on("firewall-restriction", () => room.emit("firewall-restriction"));
  }

  /** Receives everybody over a connection of their own, through the same tracks. */
  async leaveSharedConnection(): Promise<void> {
    // Goes over a copy because replacing writes to the map, and the map may also change during the
    // awaits.
    for (const downlink of [...this.userManager.remotePublishedUserMap.values()]) {
      if (isSharedLink(downlink)) await this.replaceDownlink(downlink);
    }
  }

  private async replaceDownlink(previous: Downlink): Promise<void> {
    const { room, userManager } = this;
    // Read before the replacement, since the new downlink starts without subscriptions and has to
    // repeat those of the previous one.
    const { userId, tinyId, flag, isRobot, subscribeState } = previous;
    const { isMainStreamSubscribed, isAuxStreamSubscribed } = previous;
    const signalChannel = room.requireSignalChannel();
    const downlink = room.parts.createOwnDownlink({
      userId,
      tinyId,
      flag,
      isRobot,
      room,
      signalChannel,
      tracks: previous,
    });
    // Listens before subscribing, so that errors and state changes during the subscription reach
    // the room.
    this.installDownlink(downlink);
    userManager.remotePublishedUserMap.set(userId, downlink);
    if (isMainStreamSubscribed) await downlink.subscribe(subscribeState, RemoteStreamType.Main);
    if (isAuxStreamSubscribed) await downlink.subscribe(subscribeState, RemoteStreamType.Aux);
  }

  private stopSync(): void {
    // Compares with undefined because a task number of 0 would be falsy.
    if (this.syncTask !== undefined) TaskTimer.clearTask(this.syncTask);
    this.syncTask = undefined;
  }

  private async askForUsers(): Promise<RoomUserRecord[]> {
    const { signalChannel } = this.room;
    // Thrown rather than answered with an empty list, which sync would take to mean that the room
    // is empty.
    if (!signalChannel?.isConnected) throw new Error("not connected");

    const { data: frame } = await signalChannel.sendWaitForResponse({
      command: SignalCommand.GET_USER_LIST,
      responseCommand: SignalResponseEvent.USER_LIST_RES,
      timeout: longestWaits.userList,
      enableLog: false,
    });
    const { code, message = "", data } = frame;
    if (code === AnswerCode.OK) return data.userList ?? [];

    throw new CoreRtcError({
      message: composeErrorMessage({
        key: "SIGNAL_RESPONSE_FAILED",
        data: { signalResponse: SignalResponseEvent.USER_LIST_RES, code, message },
      }),
    });
  }

  private noteOwnFlag(flag = 0): void {
    const { room } = this;
    // The uplink gets the flag on each list, even an unchanged one, because it may have been
    // created since the last. The event is only for changes.
    if (room.uplinkConnection) room.uplinkConnection.flag = flag;
    if (flag === room.localPublishFlag) return;

    room.localPublishFlag = flag;
    room.emit("local-publish-flag-changed", room.localPublishFlag);
  }

  private createDownlink({ userId, tinyId, flag, isRobot }: PublishedUser): void {
    const { room } = this;
    const options = { userId, tinyId, flag, isRobot, room };
    const downlink = room.singlePC
      ? room.parts.createSharedDownlink(options)
      : room.parts.createOwnDownlink({ ...options, signalChannel: room.requireSignalChannel() });
    // Registered before "remote-published" is emitted, so that listeners can find the downlink by
    // its user.
    this.userManager.addRemotePublishedUser(downlink);
    this.installDownlink(downlink);
    room.emit("remote-published", downlink);
  }

  private closeDownlink(
    userId: string,
    reason: string = CONNECTION_CLOSED_REASON.REMOTE_UNPUBLISH,
  ): void {
    const downlink = this.userManager.getPublishedUser(userId);
    // Users who leave without having published end here, and no event follows.
    if (!downlink) return;

    downlink.close(reason);
    this.room.emit("remote-unpublished", downlink);
  }
}

/**
 * Renames srcTinyId to tinyId and passes the other fields on unchanged.
 */
function toPublisher({ srcTinyId, ...publisher }: MixRobotRecord): PublishedUser {
  return { ...publisher, tinyId: srcTinyId };
}
