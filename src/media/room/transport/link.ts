/*
 * Gives sending and receiving links a common base: identity, log, connection state and the order
 * of their changes. The subclass supplies the transport, and questions about the connection are
 * passed on to it. State changes go out both to the whole program and to the link's own listeners.
 * Closing is announced through an event, which also ends the waits that depend on the link.
 */
import { Emitter } from "#common";

import { ConnectionState } from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import {
  INNER_EVENT,
  innerEmitter,
  type ConnectionStateChange,
} from "../../base/internal-events.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { Room } from "../room.ts";
import type { SignalChannel } from "../signal/signal-channel.ts";
import { createConnectionAbort } from "./connection-wait.ts";

export interface LinkEvents {
  "connection-state-changed": [change: ConnectionStateChange];
  /**
   * The reason also ends up in the error of each wait that the closing breaks off.
   */
  closed: [reason: string];
  error: [error: CoreRtcError];
  "firewall-restriction": [];
}

export interface LinkOptions {
  userId: string;
  tinyId: string;
  room: Room;
}

/** The connection under a link: the one that all share, or the link's own. */
export interface LinkTransport {
  readonly isReconnecting: boolean;
  readonly reconnectionCount: number;
  getPeerConnection(): RTCPeerConnection | undefined;
  startReconnection(): Promise<void>;
  waitForPeerConnectionConnected(): Promise<void>;
}

/** One user's media on their way: what the local user sends, or what is received of a remote one. */
export abstract class MediaLink extends Emitter<LinkEvents> {
  readonly userId: string;
  readonly tinyId: string;
  protected readonly room: Room;
  protected readonly log: ScopedLogger;
  /** For good. */
  isClosed = false;
  /**
   * Decides whether events and logs name a remote user; for an uplink that field stays undefined.
   */
  private readonly isUplink: boolean;
  private currentState: ConnectionState = ConnectionState.DISCONNECTED;
  /** What changes the link's media happens one after the other. */
  private lastChange: Promise<unknown> = Promise.resolve();

  protected constructor({ userId, tinyId, room }: LinkOptions, isUplink: boolean) {
    super();
    this.userId = userId;
    this.tinyId = tinyId;
    this.room = room;
    this.isUplink = isUplink;
    this.log = room.getLogger().createChild({
      id: "n",
      userId: room.userId,
      sdkAppId: room.sdkAppId,
      remoteUserId: isUplink ? undefined : userId,
      isLocal: isUplink,
    });
  }

  /**
   * Read afresh at each call, so a subclass may change its transport at any time. With null there
   * is no connection, the link counts as not reconnecting with 0 attempts, and a reconnection ends
   * without doing anything.
   */
  protected abstract get transport(): LinkTransport | null;

  getPeerConnection(): RTCPeerConnection | undefined {
    return this.transport?.getPeerConnection();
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
    return this.transport?.isReconnecting ?? false;
  }

  getReconnectionCount(): number {
    return this.transport?.reconnectionCount ?? 0;
  }

  async startReconnection(): Promise<void> {
    await this.transport?.startReconnection();
  }

  /**
   * The flag is set before the event, so listeners already find the link closed. The transport and
   * the connection state are left untouched here.
   */
  close(reason: string): void {
    this.log.info("close connection");
    this.isClosed = true;
    this.emit("closed", reason);
  }

  /** Answers whether the state is new. */
  emitConnectionStateChangedEvent(state: ConnectionState): boolean {
    const prevState = this.currentState;
    if (state === prevState) return false;

    const { room } = this;
    const remoteUserId = this.isUplink ? undefined : this.userId;
    // Stored before anybody is told, so a listener that asks for the state gets the new one, and
    // one that reports the same state again causes no second event.
    this.currentState = state;
    innerEmitter.emit(INNER_EVENT.PEER_CONNECTION_STATE_CHANGED, {
      room,
      prevState,
      state,
      remoteUserId,
    });
    this.emit("connection-state-changed", { prevState, state });
    return true;
  }

  /**
   * For work that can't go on without signaling: it throws at once instead of handing on an absent
   * channel.
   */
  protected requireSignalChannel(): SignalChannel {
    const { signalChannel } = this.room;
    if (signalChannel) return signalChannel;

    throw new CoreRtcError({
      code: CoreErrorCode.INVALID_OPERATION,
      message: `The media of ${this.userId} need a signal channel: enter a room first.`,
    });
  }

  /**
   * The caller gets the failure of its own change, while the queue keeps a version that never
   * rejects. If A fails, B still starts once A has settled. A change must not wait for another
   * turn of the same link, as that turn would wait for it in return.
   */
  protected takeTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const turn = this.lastChange.then(change);
    this.lastChange = turn.catch(() => {});
    return turn;
  }

  /** Closing the link ends the wait at once. */
  protected failWhenClosed<Result>(work: Promise<Result>): Promise<Result> {
    // The work itself isn't cancelled; its later result is merely ignored. A closing that happened
    // before this call isn't noticed, since only the event counts.
    return new Promise((resolve, reject) => {
      const handleClose = (reason: string) => reject(createConnectionAbort(reason));
      this.once("closed", handleClose);
      // The listener goes away whichever way the work ends, so finished waits don't pile up on the
      // link.
      work.finally(() => this.off("closed", handleClose)).then(resolve, reject);
    });
  }
}
