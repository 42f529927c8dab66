/*
 * Brings a joined room back after its connection was lost. `reJoin` connects and asks to join
 * until that succeeds or must be given up, takes over the list of publishers, and then starts
 * restoring the media without waiting for them. How they are restored depends on whether the room
 * has a shared connection at that point. The room may be left at any moment, so its state is
 * checked again after the waits.
 */
import { ConnectionState } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import { eventLogger, KIBANA_EVENT } from "../base/reports/event-log.ts";
import { throttlePromise, waitFor } from "../base/waiting.ts";
import { CloseCode } from "../protocol/index.ts";
import { rejoinRule } from "./connection-rules.ts";
import { type Entrance, isRefusal } from "./entrance.ts";
import type { JoinParameters } from "./joining.ts";
import type { Room } from "./room.ts";
import { isSharedLink } from "./shared-links.ts";
import type { SinglePeerConnection } from "./transport/shared-connection.ts";

/** The way back into a room whose service, relay or shared connection was lost. */
export class Rejoining {
  /** One at a time, whoever notices the loss. */
  readonly reJoin = throttlePromise(() => this.returnToRoom());

  constructor(
    private readonly room: Room,
    private readonly entrance: Entrance,
  ) {}

  /** For a shared connection that can't be repaired. */
  async fallBack(): Promise<void> {
    // Done even if the room is not joined; only the way back depends on that.
    this.room.giveUpSharedConnection();
    if (this.room.isJoined) await this.reJoin();
  }

  private async returnToRoom(): Promise<void> {
    const { room } = this;
    const log = room.getLogger();
    const { joinParams } = room;
    if (!room.isJoined || !joinParams) {
      log.warn("reJoin abort");
      return;
    }

    log.warn(`reJoin pending: ${room.roomId}`);
    try {
      await this.enterAgain(joinParams);
    } catch (error) {
      // A room left meanwhile is no failure: no error is emitted and the entrance is not told to
      // give up.
      if (!room.isJoined) return;

      log.warn("reJoin fail", error);
      this.entrance.giveUp(error);
      room.emit("error", createRejoinError(room.roomId));
      return;
    }
    log.warn("reJoin success");
    eventLogger.logSuccessEvent({ eventType: KIBANA_EVENT.REJOIN, userId: room.userId });
    // Not awaited, so `reJoin` is done as soon as the room is entered, while media may still be
    // coming back.
    void this.restoreMedia();
  }

  private async enterAgain(joinParams: JoinParameters): Promise<void> {
    const { room } = this;
    // The loop has no condition of its own and ends by `return` or `throw`. If the rule allowed 3
    // attempts, the third failed request would be thrown to the caller.
    for (let attempt = 1; ; attempt++) {
      room.closeSharedConnection();
      // For the others this user stays: whoever seems to be left alone ends the call.
      room.signalChannel?.close(CloseCode.SILENT);
      // This stands outside the `try`, so a failure to connect ends the loop at once. Only a
      // failed request to join leads to another round.
      const ability = await this.entrance.connect((channel) => channel.connect());
      // Read anew in each round and spread after `joinParams`, so values changed since the first
      // join win over the old ones.
      const { privateMapKey, latencyLevel } = room;
      try {
        const publishers = await this.entrance.askToJoin(
          { ...joinParams, privateMapKey, latencyLevel },
          ability,
        );
        room.people.handlePublishers({ userList: publishers });
        return;
      } catch (error) {
        // Asking again is pointless after a refusal or once the room is left.
        if (isRefusal(error) || !room.isJoined || attempt === rejoinRule.attempts) throw error;
      }
    }
  }

  /** The service knows nothing any more of what was published and subscribed. */
  private async restoreMedia(): Promise<void> {
    const { room } = this;
    const { singlePC } = room;
    if (!singlePC) {
      const ownLinks = room.getAllConnections().filter((link) => !isSharedLink(link));
      // A link that is already reconnecting is left to finish.
      for (const link of ownLinks) if (!link.getIsReconnecting()) void link.startReconnection();
      await room.publishing.leaveSharedConnection();
      await room.people.leaveSharedConnection();
      return;
    }

    await waitForConnection(singlePC);
    // While waiting, the room may have given up this connection or got another, and then its links
    // are no longer this call's concern.
    if (room.singlePC !== singlePC) return;
    for (const link of room.getAllConnections().filter(isSharedLink)) {
      link.installEvents();
      // Each stream is restored by itself, so one failure is logged without stopping the others.
      link
        .onSinglePCReconnected()
        .catch((error: unknown) => room.getLogger().warn("could not restore a stream:", error));
    }
  }
}

async function waitForConnection(connection: SinglePeerConnection): Promise<void> {
  // An event that has already passed would not come again, so the current state is looked at
  // first.
  if (connection.currentState === ConnectionState.CONNECTED) return;

  await waitFor(connection, "connection-state-changed", {
    isAwaited: ({ state }) => state === ConnectionState.CONNECTED,
  });
}

function createRejoinError(roomId: string): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.JOIN_ROOM_FAILED,
    message: composeErrorMessage({ key: "REJOIN_ROOM_FAILED", data: { roomId } }),
  });
}
