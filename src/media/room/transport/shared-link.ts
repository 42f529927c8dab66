/*
 * Holds what the sending and the receiving side of a shared connection have in common for one
 * user: identity, logger, connection state and access to the room. The connection belongs to the
 * room and is looked up there at each use, so reconnection questions are passed on to it. State
 * changes are recorded here and announced both on the inner emitter and to the link's own
 * listeners.
 */
import type * as contracts from "../../base/contracts.ts";
import { Emitter } from "../../base/emitter.ts";
import { ConnectionState } from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";

interface SharedLinkOptions {
  userId: string;
  tinyId: string;
  room: contracts.Room;
  isUplink: boolean;
}

/** One user's part of a room's shared connection: what the user sends, or what is received of one. */
export abstract class SinglePcConnectionBase
  extends Emitter<contracts.LinkEvents>
  implements contracts.Link
{
  readonly userId: string;
  readonly tinyId: string;
  protected readonly room: contracts.Room;
  protected readonly log: ScopedLogger;
  private readonly isUplink: boolean;
  /**
   * Because this is the starting value, a first report of DISCONNECTED counts as no change and is
   * not announced.
   */
  private currentState: ConnectionState = ConnectionState.DISCONNECTED;

  protected constructor({ userId, tinyId, room, isUplink }: SharedLinkOptions) {
    super();
    this.userId = userId;
    this.tinyId = tinyId;
    this.room = room;
    this.isUplink = isUplink;
    // `userId` in the log is the local user's for both directions. The remote user is named only
    // on a downlink.
    this.log = room.getLogger().createChild({
      id: "n",
      userId: room.userId,
      sdkAppId: room.sdkAppId,
      remoteUserId: isUplink ? undefined : userId,
      isLocal: isUplink,
    });
  }

  /**
   * Looked up anew each time and not stored, so that a connection replaced in the room is seen at
   * once. It is null while the room has none.
   */
  get singlePC(): contracts.SharedConnection | null {
    return this.room.singlePC;
  }

  getPeerConnection(): RTCPeerConnection | undefined {
    return this.singlePC?.getPeerConnection();
  }

  getRoom(): contracts.Room {
    return this.room;
  }

  getUserId(): string {
    return this.userId;
  }

  getTinyId(): string {
    return this.tinyId;
  }

  getCurrentState(): ConnectionState {
    return this.currentState;
  }

  getIsReconnecting(): boolean {
    return this.singlePC?.isReconnecting ?? false;
  }

  getReconnectionCount(): number {
    return this.singlePC?.reconnectionCount ?? 0;
  }

  async startReconnection(): Promise<void> {
    await this.singlePC?.startReconnection();
  }

  /**
   * Tells the listeners and leaves the shared connection alone, as other links may still be using
   * it.
   */
  close(reason: string): void {
    this.log.info("close connection");
    this.emit("closed", reason);
  }

  /** Answers whether the state is new. */
  emitConnectionStateChangedEvent(state: ConnectionState): boolean {
    const prevState = this.currentState;
    // A repeated state emits nothing: CONNECTED after CONNECTED returns false.
    if (state === prevState) return false;

    const { room, isUplink } = this;
    const remoteUserId = isUplink ? undefined : this.userId;
    innerEmitter.emit(INNER_EVENT.PEER_CONNECTION_STATE_CHANGED, {
      room,
      prevState,
      state,
      remoteUserId,
    });
    // Set before the link's own event, so that its listeners already read the new state from
    // `getCurrentState`.
    this.currentState = state;
    this.emit("connection-state-changed", { prevState, state });
    return true;
  }

  /**
   * For callers that can't go on without signalling: it throws an INVALID_OPERATION error instead
   * of returning undefined.
   */
  protected requireSignalChannel(): contracts.SignalChannel {
    const { signalChannel } = this.room;
    if (signalChannel) return signalChannel;

    throw new CoreRtcError({
      code: CoreErrorCode.INVALID_OPERATION,
      message: `The media of ${this.userId} need a signal channel: enter a room first.`,
    });
  }
}
