/*
 * Moves an audience member of a live room to another room while the signal channel and the shared
 * peer connection stay up. The SSRCs for media that come unasked are drawn before the request,
 * kept on the shared connection under the target room's id, and sent along with the request. A
 * gate promise links the two directions: a switch closes it, and the service's push about
 * subscriptions, a timeout, a failed switch or the next switch opens it. `switchTo` checks only
 * that a channel and a shared connection exist; the conditions on scene and role are found by
 * `isSupported`, which has to be asked first.
 */
import { CONNECTION_CLOSED_REASON, UserRole } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { Scene } from "../base/scene.ts";
import {
  AnswerCode,
  SignalCommand,
  type DownlinkSsrcs,
  type SwitchedSubscriptionsPush,
  type SwitchRoomRequest,
} from "../protocol/index.ts";
import { longestWaits } from "./connection-rules.ts";
import type { Room } from "./room.ts";
import { SignalResponseEvent } from "./signal/commands.ts";
import type { SignalChannel } from "./signal/signal-channel.ts";
import type { SinglePeerConnection } from "./transport/shared-connection.ts";

export interface SwitchRoomOptions {
  roomId?: number;
  strRoomId?: string;
  userSig: string;
  privateMapKey?: string;
  autoSubscribeCount?: number;
}

/** Takes a listener to another room over the same connections. */
export class RoomSwitch {
  /** Settles once the service has told whose media come without being asked for, or is late with it. */
  subscriptionsKnown: Promise<void> | undefined;
  /**
   * Resolves the present `subscriptionsKnown`. It stays set once the gate is open, and calling it
   * again changes nothing, since a promise settles only once.
   */
  private openGate: (() => void) | undefined;

  constructor(private readonly room: Room) {}

  isSupported(): boolean {
    const reason = this.findObstacle();
    if (!reason) return true;

    this.room
      .getLogger()
      .warn(`unable to use switchRoom API, fallback to exitRoom and enterRoom. Reason: ${reason}`);
    return false;
  }

  async switchTo(options: SwitchRoomOptions): Promise<void> {
    const { room } = this;
    const { signalChannel, singlePC, roomId: currentRoomId } = room;
    if (!signalChannel || !singlePC) return;

    const targetRoomId = String(room.useStringRoomId ? options.strRoomId : options.roomId);
    // The service's number goes before the caller's, and 1 holds when neither is given. With 3,
    // `subscribe` gets three groups of five numbers, so 15 SSRCs are drawn.
    const groupCount =
      room.scheduleResult.config?.autoSubscribeCount ?? options.autoSubscribeCount ?? 1;
    const subscribe = Array.from({ length: groupCount }, () => this.drawSsrcs());
    singlePC.autoSubscribedUserMap.clear();
    singlePC.autoSubscribedSsrcGroups.clear();
    singlePC.autoSubscribedSsrcGroups.set(targetRoomId, subscribe);

    // The report of the time in the present room still names that one.
    innerEmitter.emit(INNER_EVENT.SWITCH_ROOM_START, { room });
    // Changed before the request, so whoever reads `room.roomId` during the wait sees the target.
    // The old id lives on in `currentRoomId`, for the request and for the way back.
    room.roomId = targetRoomId;
    // Has to come before the request: a push that overtakes the answer then opens this gate and
    // not an earlier one.
    this.closeGate();
    const privateMapKey = options.privateMapKey ?? room.privateMapKey;
    try {
      await this.askToSwitch(signalChannel, singlePC, {
        currRoomId: currentRoomId,
        targetRoomId,
        useStringRoomId: room.useStringRoomId,
        userSig: options.userSig,
        privateMapKey,
        subscribe,
      });
    } catch (error) {
      // Takes back what was set ahead of the answer, and opens the gate so that nobody waits for
      // its timer.
      singlePC.autoSubscribedSsrcGroups.clear();
      room.roomId = currentRoomId;
      this.openGate?.();
      throw error;
    }
    // Taken over only after the service has agreed, so a refused switch leaves the present
    // signature and key in force.
    room.userSig = options.userSig;
    room.privateMapKey = privateMapKey;
    if (room.joinParams) {
      // A lost connection leads back to where the user is now.
      const { roomId = 0, strRoomId = "", userSig } = options;
      // The defaults 0 and "" overwrite the id that was not given; otherwise the old room's one
      // would survive the spread.
      room.joinParams = { ...room.joinParams, roomId, strRoomId, userSig };
    }
    innerEmitter.emit(INNER_EVENT.SWITCH_ROOM_SUCCESS, { room, currentRoomId, targetRoomId });
  }

  handleSubscriptions({ userList }: SwitchedSubscriptionsPush): void {
    for (const { userId, groupIndex } of userList) {
      this.room.singlePC?.autoSubscribedUserMap.set(userId, { groupIndex });
    }
    // Opened after the map is filled, so that whoever awaited `subscriptionsKnown` finds the users
    // in it.
    this.openGate?.();
  }

  private findObstacle(): string | undefined {
    const { scheduleResult, scene, role, singlePC } = this.room;
    if (!scheduleResult.config?.switchRoom) return "the service does not offer it.";
    if (scene !== Scene.LIVE) return "the scene is not 'live'.";
    if (role !== UserRole.AUDIENCE) return "the role is not 'audience'.";
    if (!singlePC) return "is not using single peerConnection.";
    return undefined;
  }

  private async askToSwitch(
    signalChannel: SignalChannel,
    singlePC: SinglePeerConnection,
    request: SwitchRoomRequest,
  ): Promise<void> {
    const { room } = this;
    await singlePC.waitForPeerConnectionConnected();
    for (const downlink of room.remotePublishedUserMap.values()) {
      downlink.close(CONNECTION_CLOSED_REASON.LOCAL_LEAVE);
    }
    // The old room's people go before the request, so that those whom the service names for the
    // new room don't mix with them.
    room.userManager.clear();
    const { data: frame } = await signalChannel.sendWaitForResponse({
      command: SignalCommand.SWITCH_ROOM,
      data: { ...request, ability: singlePC.clientAbility },
      responseCommand: SignalResponseEvent.SEND_SWITCH_ROOM_RES,
    });
    const { code, message } = frame;
    if (code === AnswerCode.OK) return;

    room.getLogger().error(`switch room failed. result: ${code} error: ${message}`);
    const error = new CoreRtcError({
      code: CoreErrorCode.SWITCH_ROOM_FAILED,
      extraCode: code,
      message,
    });
    // Goes out before the throw, hence before `switchTo` puts the old room id back.
    innerEmitter.emit(INNER_EVENT.SWITCH_ROOM_FAILED, { room, error });
    throw error;
  }

  private drawSsrcs(): DownlinkSsrcs {
    // Called without its object, so an implementation must not rely on `this`.
    const { generateUniqueSsrc } = this.room.parts;
    return {
      audioSsrc: generateUniqueSsrc(),
      bigVideoSsrc: generateUniqueSsrc(),
      bigVideoRtxSsrc: generateUniqueSsrc(),
      auxVideoSsrc: generateUniqueSsrc(),
      auxVideoRtxSsrc: generateUniqueSsrc(),
    };
  }

  private closeGate(): void {
    // Lets go whoever still waits at an earlier gate, before its resolver is replaced.
    this.openGate?.();
    this.subscriptionsKnown = new Promise((resolve) => {
      // Being late resolves the promise as well: it never rejects, so waiting for it needs no
      // error handling.
      const timer = setTimeout(resolve, longestWaits.switchedSubscriptions);
      this.openGate = () => {
        clearTimeout(timer);
        resolve();
      };
    });
  }
}
