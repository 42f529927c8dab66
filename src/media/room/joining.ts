/*
 * Brings a room from its parameters to a joined state and answers with the current publishers. A
 * join first claims its seat, then runs tries that fetch a schedule if no addresses are known,
 * open the signal channel and ask to be let in. Between tries the entrance is given up, so the
 * next one connects afresh. The whole runs in a race against an abort from outside, and any
 * failure frees the seat again.
 */
import { runWithRetry } from "../base/retry.ts";
import { FrameWorkType } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { isLocalPage } from "../base/platform/system.ts";
import { ConnectionKVKey } from "../base/reports/counter-keys.ts";
import { countOutcome } from "../base/reports/counters.ts";
import { ENV_NAME, eventLogger } from "../base/reports/event-log.ts";
import type { Scene } from "../base/scene.ts";
import { getEnv } from "../base/settings.ts";
import type { PublishedUserRecord } from "../protocol/index.ts";
import { joinRule } from "./connection-rules.ts";
import type { Entrance } from "./entrance.ts";
import { leaveSeat, takeSeat } from "./joined-rooms.ts";
import type { Room } from "./room.ts";
import { setIsNeedToSchedule } from "./schedule.ts";
import { waitForSetup } from "./signal/joining-waits.ts";
import type { SignalChannel } from "./signal/signal-channel.ts";

/** How the addresses of socket proxies begin that stand for another environment. */
export const BACKEND_ENV = { OLD_CLOUD_LADDER: "wss://qvmr.", WEBRTC: "wss://webrtc." } as const;

export interface JoinParameters {
  sdkAppId: number;
  userId: string;
  userSig: string;
  /** 20 speaks, 21 listens. */
  role: number;
  /** 0 when the room has a text for its name. */
  roomId: number;
  strRoomId: string;
  privateMapKey?: string;
  latencyLevel?: number;
  businessInfo?: string;
  streamId?: string;
  userDefineRecordId?: string;
  frameWorkType?: number;
  component?: number;
  language?: number;
  priority?: RTCPriorityType;
  useVp8?: boolean;
  useH265?: boolean;
  keepAlive?: boolean;
}

/** The first way into a room. A failed try is repeated once, with a new schedule and a new signal channel. */
export class Joining {
  /** Ends the join that runs, if any. */
  abort: (error: CoreRtcError) => void = () => {};

  constructor(
    private readonly room: Room,
    private readonly entrance: Entrance,
  ) {}

  /** Answers who publishes already. */
  async join(
    params: JoinParameters,
    scene: Scene,
    frameWorkType: number,
  ): Promise<PublishedUserRecord[]> {
    const { room } = this;
    // Uses || because 0 stands for no number: roomId 0 with strRoomId "lobby" gives "lobby", while
    // roomId 42 gives "42".
    const roomId = String(params.roomId || params.strRoomId);
    // Must precede takeSeat, which reads the app, the user and the scene from the room to build
    // its key.
    room.identify(params, scene);
    room.checkDestroy();
    // Stands outside the try below: a refused join must not reach leaveSeat, or it would free the
    // seat of the join that holds it.
    if (!takeSeat(room, roomId)) {
      throw new CoreRtcError({
        code: CoreErrorCode.INVALID_OPERATION,
        message: composeErrorMessage({ key: "REPEAT_JOIN" }),
      });
    }

    const log = room.getLogger();
    const joinWithRetry = runWithRetry({
      retryFunction: () => this.tryToJoin(params, roomId, frameWorkType),
      settings: joinRule,
      onError: ({ error, retry, reject }) => {
        // A destroyed room gets no further try; the error goes straight to the caller.
        if (room.isDestroyed) {
          reject(error);
          return;
        }
        this.prepareRetry(error);
        retry();
      },
      onRetrying: (count) => log.warn(`join retry ${count}`),
      onRetryFailed: (error) => log.error("join failed", error),
    });
    // Aborting ends the wait in join, not the try that is under way. Once the race is settled a
    // late abort changes nothing, and since the race listens to this promise, it causes no
    // unhandled rejection.
    const aborted = new Promise<never>((_, reject) => {
      this.abort = reject;
    });
    try {
      return await Promise.race([joinWithRetry(), aborted]);
    } catch (error) {
      // Only a failure frees the seat here. After a success it stays taken until the room's leave
      // or switch event gives it back.
      leaveSeat(room, roomId);
      throw error;
    }
  }

  private prepareRetry(error: unknown): void {
    const { room } = this;
    const log = room.getLogger();
    // The branches differ in what they mark and log; giving up the entrance follows in either
    // case, and also when neither applies.
    if (room.isUsingCachedSchedule) {
      log.warn("is using cached schedule, retry join");
      setIsNeedToSchedule(true);
    } else if (room.signalChannel?.isConnected && room.signalChannel.keepAlive) {
      log.warn("is using keepAlive ws, retry join");
    }
    this.entrance.giveUp(error);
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
    // Emitted for each try, as is the failure event below, so one join with a retry can report two
    // starts and two failures.
    innerEmitter.emit(INNER_EVENT.JOIN_START, { room, roomId, params });
    const { sdkAppId, userId } = room;
    eventLogger.setConfig({ sdkAppId, userId, env: findEnvironment(room.proxy_ws) });
    try {
      // Not awaited, so the join doesn't wait for the check.
      void room.checkSystem(frameWorkType);
      if (!room.addresses.isKnown) {
        await countOutcome(ConnectionKVKey.SCHEDULE, () => room.schedule(params, frameWorkType));
      }
      // The room may have been destroyed while the schedule was awaited.
      room.checkDestroy();
      const publishers = await countOutcome(ConnectionKVKey.JOIN, () => this.enter(params));
      // Set only after the service has let the room in, and before the success event, so that
      // listeners can read it.
      room.roomId = roomId;
      innerEmitter.emit(INNER_EVENT.JOIN_SUCCESS, { room });
      if (frameWorkType === FrameWorkType.WEBRTC && !params.component) reportPage();
      return publishers;
    } catch (error) {
      innerEmitter.emit(INNER_EVENT.JOIN_FAILED, { room, error });
      throw error;
    }
  }

  private async enter(params: JoinParameters): Promise<PublishedUserRecord[]> {
    const { room } = this;
    room.joinParams = params;
    // Listens before the channel is opened, so that nobody who is announced early is missed. A
    // retry comes here again, which is harmless because listen drops the earlier listeners first.
    room.people.listen();
    const ability = await this.entrance.connect((channel) => this.openSignalChannel(channel));
    return this.entrance.askToJoin(params, ability);
  }

  private async openSignalChannel(channel: SignalChannel): Promise<void> {
    const { room } = this;
    // A channel that is connected already reports neither start nor end of a connection.
    if (channel.isConnected) return;

    innerEmitter.emit(INNER_EVENT.JOIN_SIGNAL_CONNECTION_START, { room });
    try {
      await waitForSetup(channel);
    } catch (error) {
      // The end is reported on both outcomes; only a failure carries an error.
      innerEmitter.emit(INNER_EVENT.JOIN_SIGNAL_CONNECTION_END, { room, error });
      throw error;
    }
    innerEmitter.emit(INNER_EVENT.JOIN_SIGNAL_CONNECTION_END, { room });
  }
}

/** Tells the report service which website calls. */
function reportPage(): void {
  const host = globalThis.location?.hostname ?? "";
  eventLogger.uploadEvent({ log: `stat-conv-${isLocalPage() ? 1 : 0}-${host}` });
}

/** The address of a socket proxy tells which environment it belongs to. */
function findEnvironment(socketProxy: string): string {
  // An environment from the settings wins over the proxy's address. An address with neither known
  // beginning counts as VEXCLOUD.
  if (getEnv()) return getEnv();
  if (socketProxy.startsWith(BACKEND_ENV.OLD_CLOUD_LADDER)) return ENV_NAME.OLD_CLOUD_LADDER;
  return socketProxy.startsWith(BACKEND_ENV.WEBRTC) ? ENV_NAME.WEBRTC : ENV_NAME.VEXCLOUD;
}
