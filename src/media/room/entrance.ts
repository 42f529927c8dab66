/*
 * Leads a room through its entry in two steps. `connect` opens the signal channel, along with the
 * shared media connection if the room uses one, and returns the client's ability. `askToJoin`
 * needs that value, because it decides which join command is sent; it then writes the answer into
 * the room and starts the heartbeat. `giveUp` cleans up after a failed attempt. All state lives in
 * the room, so the order of these calls matters.
 */
import { SceneNumber } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { getNumNetworkType } from "../base/platform/network-type.ts";
import { getTerminalType } from "../base/platform/system.ts";
import { Scene } from "../base/scene.ts";
import { stringify } from "../base/text-forms.ts";
import { version } from "../base/version.ts";
import {
  AnswerCode,
  CloseCode,
  SignalCommand,
  type ClientAbility,
  type JoinRequest,
  type PublishedUserRecord,
  type ServerAbility,
} from "../protocol/index.ts";
import { longestWaits } from "./connection-rules.ts";
import type { JoinParameters } from "./joining.ts";
import { toRoleNumber } from "./role.ts";
import type { Room } from "./room.ts";
import { waitForJoinAnswer } from "./signal/joining-waits.ts";
import type { SignalChannel } from "./signal/signal-channel.ts";
import type { SinglePeerConnection } from "./transport/shared-connection.ts";

/** What the request holds and logs must not. */
const SECRETS = ["userSig", "privateMapKey", "password"];

/** Opens the lines of a room and asks the service for a place in it, the first time and after each loss. */
export class Entrance {
  constructor(private readonly room: Room) {}

  /** Opens both lines at once. A shared connection that can't begin leaves the room without one, on another address. */
  async connect(
    open: (channel: SignalChannel) => Promise<void>,
  ): Promise<ClientAbility | undefined> {
    const { room } = this;
    // Read before the attempt, because giving up the shared connection may change it.
    const isShared = room.enableSPC;
    const channel = room.prepareSignalChannel();
    // A failed shared connection arrives here as undefined, not as an error, so a rejection of
    // `open` is what ends the attempt.
    const [ability] = await Promise.all([this.startSharedConnection(channel), open(channel)]);
    if (!isShared || ability) return ability;

    channel.close();
    // The same channel is opened a second time, now for a room without a shared connection.
    await open(channel);
    return undefined;
  }

  private async startSharedConnection(channel: SignalChannel): Promise<ClientAbility | undefined> {
    const { room } = this;
    if (!room.enableSPC) return undefined;

    try {
      const connection = room.createSharedConnection(channel);
      // The `await` is needed: without it a rejection would pass by the `catch` and reach the
      // caller.
      return await connection.initialize(room.getIceServers());
    } catch (error) {
      room.getLogger().error("the shared connection can't begin:", error);
      room.giveUpSharedConnection();
      return undefined;
    }
  }

  /** Answers who publishes already. */
  async askToJoin(
    params: JoinParameters,
    ability: ClientAbility | undefined,
  ): Promise<PublishedUserRecord[]> {
    const { room } = this;
    const log = room.getLogger();
    room.keyPointManager?.setConnectionType(ability ? 1 : 2);
    const request = this.createRequest(params, ability);
    log.debug(`join room signal data: ${stringify(request, { keysToExclude: SECRETS })}`);

    const { enterRoomTimeout = 0 } = room.scheduleResult.config ?? {};
    // The schedule gives seconds: 8 becomes 8000 ms, while 0 or a missing value leaves the usual
    // wait.
    const timeout = enterRoomTimeout >= 1 ? enterRoomTimeout * 1000 : longestWaits.join;
    const channel = room.requireSignalChannel();
    innerEmitter.emit(INNER_EVENT.JOIN_SEND_CMD, { room });
    const command = ability ? SignalCommand.JOIN_SHARED : SignalCommand.JOIN;
    // The sending is handed over as a function, so that the wait can be in place before an answer
    // could arrive.
    const frame = await waitForJoinAnswer(channel, timeout, () => channel.send(command, request));
    const { code, message, tinyId, data } = frame;
    // Emitted before the code is checked, so listeners hear of refusals too.
    innerEmitter.emit(INNER_EVENT.JOIN_RECEIVED_CMD_RES, { room, code });
    if (code !== AnswerCode.OK) {
      log.error(`Join room failed result: ${code} error: ${message}`);
      throw createJoinError(code, message);
    }

    log.info("Join room success, start heartbeat");
    if (tinyId) room.tinyId = tinyId;
    // Replaces what an earlier join has left, and has to come before `connectMedia`, which asks
    // the room for its ICE servers.
    room.addresses.iceServersFromJoin = data.iceServer ? [data.iceServer] : [];
    room.startBeating();
    if (room.singlePC && data.ability) {
      // Not awaited, so the publishers are returned while media are still connecting. A codec is
      // used if either the service or the caller wants it: false from the service and true in
      // `params` give true.
      void this.connectMedia(room.singlePC, {
        ...data.ability,
        useVp8: data.ability.useVp8 || Boolean(params.useVp8),
        useH265: data.ability.useH265 || Boolean(params.useH265),
      });
    }
    return data.publishers;
  }

  /** The service may have let this user in, and its answer be late: who tries again hasn't left for the others. */
  giveUp(error: unknown): void {
    const { room } = this;
    // After a refusal the silent close is skipped and only the reset follows.
    if (!isRefusal(error)) room.signalChannel?.close(CloseCode.SILENT);
    room.reset();
  }

  private createRequest(params: JoinParameters, ability: ClientAbility | undefined): JoinRequest {
    const { room } = this;
    const { playoutDelay } = room;
    // A value in `params` replaces the one in the room and is kept, so a later join without it
    // sends the same again.
    room.privateMapKey = params.privateMapKey ?? room.privateMapKey;
    room.latencyLevel = params.latencyLevel ?? room.latencyLevel;
    // A `roomId` of 0 or none at all falls back to `strRoomId`, and either goes out as text. The
    // playout delay travels inside the ability, so without a shared connection it isn't sent.
    return {
      roomId: String(params.roomId || params.strRoomId),
      useStringRoomId: room.useStringRoomId,
      privateMapKey: room.privateMapKey,
      latencyLevel: room.latencyLevel,
      qvmrRole: toRoleNumber(room.role),
      qvmrScene: room.scene === Scene.LIVE ? SceneNumber.LIVE : SceneNumber.RTC,
      sdpSemantics: room.sdpSemantics,
      version,
      ua: globalThis.navigator?.userAgent ?? "",
      terminalType: getTerminalType(),
      netType: getNumNetworkType(),
      bussinessInfo: room.businessInfo,
      ability: ability && playoutDelay ? { ...ability, playoutDelay } : ability,
      sdkType: room.sdkType,
      userSig: room.userSig,
      receiveMix: true,
      isChorus: room.enableChorus,
      enableNtpAudioFrame: room.enableChorus && "VideoEncoder" in globalThis,
    };
  }

  /** The room is entered meanwhile; a connection that fails repairs itself. */
  private async connectMedia(
    connection: SinglePeerConnection,
    ability: ServerAbility,
  ): Promise<void> {
    // Nobody awaits this method, so an error has to end here; it would otherwise become an
    // unhandled rejection.
    try {
      await connection.setIceServers(this.room.getIceServers());
      await connection.connect(ability);
    } catch (error) {
      this.room.getLogger().warn("the media connection is not up yet:", error);
    }
  }
}

/** Whether the service has said no, and not only been out of reach or late. */
export function isRefusal(error: unknown): boolean {
  // `createJoinError` puts the service's code into `extraCode`. An error with 0 there, or one of
  // another class, counts as no refusal.
  return error instanceof CoreRtcError && error.extraCode !== 0;
}

function createJoinError(code: number, message = ""): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.JOIN_ROOM_FAILED,
    extraCode: code,
    message: composeErrorMessage({ key: "JOIN_ROOM_FAILED", data: { error: message, code } }),
  });
}
