/*
 * Holds the RTCPeerConnection of one media link and turns what the browser says of it into the
 * link's state. open() makes a connection and listens to it, and state changes pass through
 * setState(), which informs the shared history, the link and those who wait. When a connection
 * that worked is lost, Reconnection runs the owner's rebuild function; a loss before that goes to
 * the waiting caller, which can use outlastLoss() to try again.
 */
import { ConnectionState } from "../../../base/enums.ts";
import { CoreRtcError } from "../../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../../base/errors/error-message.ts";
import { ConnectionKVKey } from "../../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../../base/reports/counters.ts";
import { eventLogger, KIBANA_EVENT } from "../../../base/reports/event-log.ts";
import type { ScopedLogger } from "../../../base/reports/logger.ts";
import { ownConnectionRule } from "../../connection-rules.ts";
import type { Room } from "../../room.ts";
import type { SignalChannel } from "../../signal/signal-channel.ts";
import { ConnectionHistory } from "../connection-history.ts";
import { ConnectionWait } from "../connection-wait.ts";
import type { LinkTransport, MediaLink } from "../link.ts";
import { Reconnection } from "../reconnection.ts";
import { logSelectedCandidate } from "../selected-candidates.ts";

const LONGEST_COUNTED_CONNECTING_MS = 30_000;

/**
 * One for all links of this module, in both directions, so failures of different links add up.
 */
const history = new ConnectionHistory();

interface OwnConnectionOptions {
  readonly link: MediaLink;
  readonly room: Room;
  readonly signalChannel: SignalChannel;
  readonly log: ScopedLogger;
  readonly isUplink: boolean;
  /** Opens the connection anew, with all that it carries, unless it is told to stop. */
  readonly rebuild: (signal: AbortSignal) => Promise<void>;
}

/** The connection of a single link, for browsers and networks where one for all doesn't work. */
export class OwnConnection implements LinkTransport {
  private readonly connected: ConnectionWait;
  private readonly reconnection: Reconnection;
  private peerConnection: RTCPeerConnection | undefined;
  /** When the first of the attempts began that haven't worked yet. */
  private connectingSince: number | undefined;
  /**
   * Tells the first success, which is counted as a connection, from later ones, which may count as
   * reconnections.
   */
  private hasEverConnected = false;

  constructor(private readonly options: OwnConnectionOptions) {
    const { room, log, signalChannel, rebuild } = options;
    // A wait that runs out of time is a failed connection for the history.
    this.connected = new ConnectionWait(room, () => this.handleTimeout());
    this.reconnection = new Reconnection({
      log,
      signalChannel,
      attempt: rebuild,
      rule: ownConnectionRule,
    });
  }

  get isReconnecting(): boolean {
    return this.reconnection.isRunning;
  }

  get reconnectionCount(): number {
    return this.reconnection.count;
  }

  getPeerConnection(): RTCPeerConnection | undefined {
    return this.peerConnection;
  }

  /** Takes the place of an earlier one. */
  open(): RTCPeerConnection {
    const { room } = this.options;
    // The old connection goes first, and those who still wait for it fail with API_CALL_ABORTED.
    this.drop();
    // Kept over failed attempts: if one begins at 1000 ms and the next at 5000 ms connects at 7000
    // ms, the cost is 6000 ms.
    this.connectingSince ??= performance.now();
    const connection = new RTCPeerConnection({
      iceServers: room.getIceServers(),
      iceTransportPolicy: room.getIceTransportPolicy(),
      bundlePolicy: "max-bundle",
      rtcpMuxPolicy: "require",
    });
    // By the standard, calling close() on the connection fires no such event, so drop() doesn't
    // come back here as a loss.
    connection.onconnectionstatechange = () => this.handleState(connection);
    this.peerConnection = connection;
    return connection;
  }

  async waitForPeerConnectionConnected(): Promise<void> {
    // Asks for the link's state, which startReconnection() sets back before a new connection
    // exists, so callers wait for the new one.
    if (this.options.link.getCurrentState() !== ConnectionState.CONNECTED) {
      await this.connected.join();
    }
  }

  async startReconnection(): Promise<void> {
    // A second caller returns at once and doesn't wait for the run that is under way.
    if (this.isReconnecting) return;

    // Until the new connection works, nobody may take the old one's state for its own.
    this.setState(ConnectionState.DISCONNECTED);
    // Only a run that has failed is told to the link as an error; with other results there is
    // nothing left to do here.
    if ((await this.reconnection.run()) !== "failed") return;

    const { link, isUplink } = this.options;
    const key = isUplink ? "UPLINK_RECONNECTION_FAILED" : "DOWNLINK_RECONNECTION_FAILED";
    // Needed again, since an attempt may have moved the state to CONNECTING in the meantime.
    this.setState(ConnectionState.DISCONNECTED);
    link.emit(
      "error",
      new CoreRtcError({ code: CoreErrorCode[key], message: composeErrorMessage({ key }) }),
    );
  }

  /** What the line was lost for comes about with the next connection: that carries all that is wanted by then. */
  async outlastLoss(change: Promise<void>): Promise<void> {
    const { link } = this.options;
    try {
      await change;
    } catch (error) {
      // A refusal by the service would only be repeated, and a closed link wants no new
      // connection, so both go to the caller.
      if (link.isClosed || !isLoss(error)) throw error;

      await this.startReconnection();
      // If another run was already under way, the call above returned at once and the change is
      // left to that run. The first error is thrown only when no run is left and the link still
      // isn't connected.
      const isGivenUp =
        !this.isReconnecting && link.getCurrentState() !== ConnectionState.CONNECTED;
      if (isGivenUp) throw error;
    }
  }

  close(): void {
    // Stopped before the drop, so that no further attempt opens a connection that nobody would
    // close.
    this.reconnection.stop();
    this.drop();
    this.setState(ConnectionState.DISCONNECTED);
  }

  /** Closes what doesn't work, so that the next try begins anew. */
  drop(): void {
    this.peerConnection?.close();
    this.peerConnection = undefined;
    // This code is among LOSSES, so outlastLoss() takes a dropped wait for a loss and not for a
    // refusal.
    this.connected.fail(
      new CoreRtcError({ code: CoreErrorCode.API_CALL_ABORTED, message: "connection closed" }),
    );
  }

  private setState(state: ConnectionState): void {
    // The key is this object and not the peer connection, so a rebuilt connection doesn't count
    // twice. Any state but CONNECTED takes it out of the history.
    history.handleState(this, state === ConnectionState.CONNECTED);
    this.options.link.emitConnectionStateChangedEvent(state);
    // Those who wait go on only after the link has its new state.
    if (state === ConnectionState.CONNECTED) this.connected.succeed();
  }

  private handleState(connection: RTCPeerConnection): void {
    const { log } = this.options;
    const { connectionState, iceConnectionState } = connection;
    log.info(`connectionState: ${connectionState}, ICE: ${iceConnectionState}`);
    if (connectionState === "connecting") this.setState(ConnectionState.CONNECTING);
    if (connectionState === "connected") {
      void logSelectedCandidate(connection, log);
      const { userId } = this.options.room;
      eventLogger.logSuccessEvent({ eventType: KIBANA_EVENT.ICE_CONNECTION_STATE, userId });
      // Counted before the waiters are released, while isReconnecting still tells whether this is
      // a rebuilt connection.
      this.countConnection();
      this.setState(ConnectionState.CONNECTED);
    }
    // A browser may recover from "disconnected" by itself, so the connection is replaced here only
    // if the signal channel has a new way.
    if (connectionState === "disconnected" && this.options.signalChannel.hasNewWay) {
      void this.startReconnection();
    }
    if (connectionState === "failed" || connectionState === "closed") {
      this.handleLoss(`connection ${connectionState}. ICE Transport state: ${iceConnectionState}`);
    }
  }

  private countConnection(): void {
    // Already counted: a connection that drops to "disconnected" and recovers without open() adds
    // no second success.
    if (this.connectingSince === undefined) return;

    const cost = performance.now() - this.connectingSince;
    if (!this.hasEverConnected) {
      const key = ConnectionKVKey.OWN_CONNECTION;
      // A first connection that took 45000 ms is counted with 30000; the cost of a reconnection
      // isn't capped.
      kvStatManager.addSuccessEvent({ key, cost: Math.min(cost, LONGEST_COUNTED_CONNECTING_MS) });
    } else if (this.isReconnecting) {
      kvStatManager.addSuccessEvent({ key: ConnectionKVKey.OWN_RECONNECTION, cost });
    }
    this.hasEverConnected = true;
    this.connectingSince = undefined;
  }

  /** Whoever still waits for the connection decides what comes next; one that has worked is built anew. */
  private handleLoss(message: string): void {
    const { link } = this.options;
    const error = new CoreRtcError({ code: CoreErrorCode.ICE_TRANSPORT_ERROR, message });
    // Has to be read before the next line overwrites it.
    const hasWorked = link.getCurrentState() === ConnectionState.CONNECTED;
    this.setState(ConnectionState.DISCONNECTED);
    this.connected.fail(error);
    // A first connection that fails isn't rebuilt from here, or it would compete with the caller
    // whose wait has just failed.
    if (hasWorked) void this.startReconnection();
    link.emit("error", error);
  }

  private handleTimeout(): void {
    const { link, log, signalChannel } = this.options;
    // A timeout counts for a firewall only if the signal channel is connected; otherwise the whole
    // network may be down.
    if (!history.handleTimeout(signalChannel.isConnected)) return;

    log.warn("firewall restriction");
    link.emit("firewall-restriction");
  }
}

const LOSSES: readonly number[] = [
  CoreErrorCode.API_CALL_TIMEOUT,
  CoreErrorCode.API_CALL_ABORTED,
  CoreErrorCode.ICE_TRANSPORT_ERROR,
];

/** Whether the service was out of reach, and hasn't refused. */
export function isLoss(error: unknown): boolean {
  // Errors of other classes are no losses, so outlastLoss() throws them on without a new try.
  return error instanceof CoreRtcError && LOSSES.includes(error.code);
}
