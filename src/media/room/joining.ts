import type { JoinParameters, Scene, SharedConnection, SignalChannel } from "../base/contracts.ts";
import { Scene as SceneName } from "../base/constants.ts";
import { runWithRetry } from "../base/calls/retry.ts";
import { ConnectionState, SceneNumber } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { getNumNetworkType } from "../base/platform/network-type.ts";
import { getTerminalType } from "../base/platform/system.ts";
import { version } from "../base/version.ts";
import { throttlePromise } from "../base/waiting.ts";
import {
  AnswerCode,
  SignalCommand,
  type ClientAbility,
  type JoinRequest,
  type PublishedUserRecord,
  type ServerAbility,
} from "../protocol/index.ts";
import { leaveSeat, takeSeat } from "./joined-rooms.ts";
import { toRoleNumber } from "./role.ts";
import type { Room } from "./room.ts";
import { setIsNeedToSchedule } from "./schedule.ts";
import { isSharedLink } from "./shared-links.ts";
import { waitForJoinAnswer, waitForSetup } from "./signal/joining-waits.ts";

const JOIN_TIMEOUT_MS = 5000;
const JOIN_RETRIES = 1;
/** While the network comes and goes, one answer in time is enough. */
const MAX_REJOIN_ATTEMPTS = 5;

/** The ways into a room: the first one, and back into it after its service or its relay was lost. */
export class Joining {
  /** One at a time, whoever notices the loss. */
  readonly reJoin = throttlePromise(() => this.returnToRoom());

  /** Ends the join that runs, if any. */
  abort: (error: CoreRtcError) => void = () => {};

  constructor(private readonly room: Room) {}

  /** Answers who publishes already. */
  async join(
    params: JoinParameters,
    scene: Scene,
    frameWorkType: number,
  ): Promise<PublishedUserRecord[]> {
    const { room } = this;
    const roomId = String(params.roomId || params.strRoomId);
    room.identify(params, scene);
    room.checkDestroy();
    if (!takeSeat(room, roomId)) {
      throw new CoreRtcError({
        code: CoreErrorCode.INVALID_OPERATION,
        message: composeErrorMessage({ key: "REPEAT_JOIN" }),
      });
    }

    const log = room.getLogger();
    const joinWithRetry = runWithRetry({
      retryFunction: () => this.tryToJoin(params, roomId, frameWorkType),
      settings: { retries: JOIN_RETRIES, timeout: 0 },
      onError: ({ error, retry, reject }) => {
        if (room.isDestroyed) {
          reject(error);
          return;
        }
        this.prepareRetry();
        retry();
      },
      onRetrying: (count) => log.warn(`join retry ${count}`),
      onRetryFailed: (error) => log.error("join failed", error),
    });
    const aborted = new Promise<never>((_, reject) => {
      this.abort = reject;
    });
    try {
      return await Promise.race([joinWithRetry(), aborted]);
    } catch (error) {
      leaveSeat(room, roomId);
      throw error;
    }
  }

  /** Gives up the shared connection for good: from now on each stream has one of its own. */
  async fallBack(): Promise<void> {
    const { room } = this;
    room.getLogger().warn("fallback to multi pc");
    room.enableSPC = false;
    room.closeSharedConnection();
    if (room.isJoined) await this.reJoin();
  }

  private prepareRetry(): void {
    const { room } = this;
    const log = room.getLogger();
    if (room.isUsingCachedSchedule) {
      log.warn("is using cached schedule, retry join");
      setIsNeedToSchedule(true);
    } else if (room.signalChannel?.isConnected && room.signalChannel.keepAlive) {
      log.warn("is using keepAlive ws, retry join");
    }
    room.reset();
  }

  private async tryToJoin(
    params: JoinParameters,
    roomId: string,
    frameWorkType: number,
  ): Promise<PublishedUserRecord[]> {
    const { room } = this;
    const { useStringRoomId, scene, role } = room;
    room
      .getLogger()
      .info(
        `Join() => joining room: ${roomId} useStringRoomId: ${useStringRoomId} scene: ${scene} role: ${role}`,
      );
    innerEmitter.emit(INNER_EVENT.JOIN_START, { room, roomId, params });
    try {
      void room.checkSystem(frameWorkType);
      if (!room.addresses.isKnown) await room.schedule(params, frameWorkType);
      room.checkDestroy();
      const publishers = await this.enter(params);
      room.roomId = roomId;
      innerEmitter.emit(INNER_EVENT.JOIN_SUCCESS, { room });
      return publishers;
    } catch (error) {
      innerEmitter.emit(INNER_EVENT.JOIN_FAILED, { room, error });
      throw error;
    }
  }

  private async enter(params: JoinParameters): Promise<PublishedUserRecord[]> {
    const { room } = this;
    room.joinParams = params;
    room.people.listen();
    const ability = await this.connect((channel) => this.openSignalChannel(channel));
    return this.askToJoin(params, ability);
  }

  /** Opens both lines at once. A shared connection that can't begin leaves the room without one, on another address. */
  private async connect(
    open: (channel: SignalChannel) => Promise<void>,
  ): Promise<ClientAbility | undefined> {
    const { room } = this;
    const isShared = room.enableSPC;
    const channel = room.prepareSignalChannel();
    const [ability] = await Promise.all([this.startSharedConnection(channel), open(channel)]);
    if (!isShared || ability) return ability;

    channel.close();
    await open(channel);
    return undefined;
  }

  private async openSignalChannel(channel: SignalChannel): Promise<void> {
    const { room } = this;
    if (channel.isConnected) return;

    innerEmitter.emit(INNER_EVENT.JOIN_SIGNAL_CONNECTION_START, { room });
    try {
      await waitForSetup(channel);
    } catch (error) {
      innerEmitter.emit(INNER_EVENT.JOIN_SIGNAL_CONNECTION_END, { room, error });
      throw error;
    }
    innerEmitter.emit(INNER_EVENT.JOIN_SIGNAL_CONNECTION_END, { room });
  }

  private async startSharedConnection(channel: SignalChannel): Promise<ClientAbility | undefined> {
    const { room } = this;
    if (!room.enableSPC) return undefined;

    try {
      const connection = room.createSharedConnection(channel);
      return await connection.initialize(room.getIceServers());
    } catch (error) {
      room.getLogger().warn("fallback to multi pc", error);
      room.enableSPC = false;
      room.closeSharedConnection();
      return undefined;
    }
  }

  private async askToJoin(
    params: JoinParameters,
    ability: ClientAbility | undefined,
  ): Promise<PublishedUserRecord[]> {
    const { room } = this;
    const log = room.getLogger();
    room.keyPointManager?.setConnectionType(ability ? 1 : 2);
    const request = this.createRequest(params, ability);
    log.debug("join room signal data:", request);

    const { enterRoomTimeout = 0 } = room.scheduleResult.config ?? {};
    const timeout = enterRoomTimeout >= 1 ? enterRoomTimeout * 1000 : JOIN_TIMEOUT_MS;
    const channel = room.requireSignalChannel();
    innerEmitter.emit(INNER_EVENT.JOIN_SEND_CMD, { room });
    const command = ability ? SignalCommand.JOIN_SHARED : SignalCommand.JOIN;
    const frame = await waitForJoinAnswer(channel, timeout, () => channel.send(command, request));
    const { code, message, tinyId, data } = frame;
    innerEmitter.emit(INNER_EVENT.JOIN_RECEIVED_CMD_RES, { room, code });
    if (code !== AnswerCode.OK) {
      log.error(`Join room failed result: ${code} error: ${message}`);
      throw createJoinError(code, message);
    }

    log.info("Join room success, start heartbeat");
    if (tinyId) room.tinyId = tinyId;
    room.addresses.iceServersFromJoin = data.iceServer ? [data.iceServer] : [];
    room.startBeating();
    if (room.singlePC && data.ability) {
      void this.connectMedia(room.singlePC, {
        ...data.ability,
        useVp8: data.ability.useVp8 || Boolean(params.useVp8),
        useH265: data.ability.useH265 || Boolean(params.useH265),
      });
    }
    return data.publishers;
  }

  private createRequest(params: JoinParameters, ability: ClientAbility | undefined): JoinRequest {
    const { room } = this;
    const { playoutDelay } = room;
    room.privateMapKey = params.privateMapKey ?? room.privateMapKey;
    room.latencyLevel = params.latencyLevel ?? room.latencyLevel;
    return {
      roomId: String(params.roomId || params.strRoomId),
      useStringRoomId: room.useStringRoomId,
      privateMapKey: room.privateMapKey,
      latencyLevel: room.latencyLevel,
      qvmrRole: toRoleNumber(room.role),
      qvmrScene: room.scene === SceneName.LIVE ? SceneNumber.LIVE : SceneNumber.RTC,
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
  private async connectMedia(connection: SharedConnection, ability: ServerAbility): Promise<void> {
    try {
      await connection.setIceServers(this.room.getIceServers());
      await connection.connect(ability);
    } catch (error) {
      this.room.getLogger().warn("the media connection is not up yet:", error);
    }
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
      if (!room.isJoined) return;

      log.warn("reJoin fail", error);
      room.reset();
      room.emit("error", createRejoinError(room.roomId));
      return;
    }
    log.warn("reJoin success");
    await this.restoreMedia();
  }

  private async enterAgain(joinParams: JoinParameters): Promise<void> {
    const { room } = this;
    for (let attempt = 1; ; attempt++) {
      room.closeSharedConnection();
      room.signalChannel?.close();
      const ability = await this.connect((channel) => channel.connect());
      const { privateMapKey, latencyLevel } = room;
      try {
        const publishers = await this.askToJoin(
          { ...joinParams, privateMapKey, latencyLevel },
          ability,
        );
        room.people.handlePublishers({ userList: publishers });
        return;
      } catch (error) {
        const isRefused = error instanceof CoreRtcError && error.extraCode !== 0;
        if (isRefused || !room.isJoined || attempt === MAX_REJOIN_ATTEMPTS) throw error;
      }
    }
  }

  /** The service knows nothing any more of what was published and subscribed. */
  private async restoreMedia(): Promise<void> {
    const { room } = this;
    const { singlePC } = room;
    if (!singlePC) {
      const ownLinks = room.getAllConnections().filter((link) => !isSharedLink(link));
      for (const link of ownLinks) if (!link.getIsReconnecting()) void link.startReconnection();
      await room.publishing.leaveSharedConnection();
      await room.people.leaveSharedConnection();
      return;
    }

    await waitForConnection(singlePC);
    if (room.singlePC !== singlePC) return;
    for (const link of room.getAllConnections().filter(isSharedLink)) {
      link.installEvents();
      link
        .onSinglePCReconnected()
        .catch((error: unknown) => room.getLogger().warn("could not restore a stream:", error));
    }
  }
}

function waitForConnection(connection: SharedConnection): Promise<void> {
  return new Promise((resolve) => {
    const check = () => {
      if (connection.currentState !== ConnectionState.CONNECTED) return;

      connection.off("connection-state-changed", handleChange);
      resolve();
    };
    // The state itself changes right after its event.
    const handleChange = () => queueMicrotask(check);
    connection.on("connection-state-changed", handleChange);
    check();
  });
}

function createJoinError(code: number, message = ""): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.JOIN_ROOM_FAILED,
    extraCode: code,
    message: composeErrorMessage({ key: "JOIN_ROOM_FAILED", data: { error: message, code } }),
  });
}

function createRejoinError(roomId: string): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.JOIN_ROOM_FAILED,
    message: composeErrorMessage({ key: "REJOIN_ROOM_FAILED", data: { roomId } }),
  });
}
