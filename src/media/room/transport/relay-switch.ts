import { ConnectionState } from "../../base/enums.ts";
import { ConnectionKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { longestWaits } from "../connection-rules.ts";
import type { Room } from "../room.ts";
import type { SignalChannel } from "../signal/signal-channel.ts";

/** So many slow round trips in a row are more than a hiccup. */
const SLOW_SAMPLES = 5;

/** The connection that is to go another way. */
interface SwitchedConnection {
  readonly log: ScopedLogger;
  readonly currentState: ConnectionState;
  readonly isUsingRelay: boolean;
  readonly isClosed: boolean;
  startReconnection(): Promise<void>;
  stopReconnection(): void;
}

/** Lets the media go through a relay when the direct way is much slower than the signal's, and back when that is no better. */
export class RelaySwitch {
  private isRelayTried = false;
  private slowSamples = 0;

  constructor(
    private readonly connection: SwitchedConnection,
    private readonly room: Room,
    private readonly signalChannel: SignalChannel,
  ) {}

  /** Takes a round trip of the media, in milliseconds. */
  handleRtt({ uplinkRTT, downlinkRTT }: { uplinkRTT: number; downlinkRTT: number }): void {
    const { connection, room } = this;
    const isDecided = this.isRelayTried && !room.forceRelay;
    if (connection.currentState !== ConnectionState.CONNECTED || isDecided) return;
    if (room.getIceServers().length === 0) return;

    const { rttRatioThreshold, rttThreshold } = room.scheduleResult.config?.useTurnTcpInfo ?? {};
    const mediaRtt = Math.max(uplinkRTT, downlinkRTT);
    const signalRtt = this.signalChannel.rtt;
    if (!rttRatioThreshold || !rttThreshold || !mediaRtt || !signalRtt) return;

    const ratio = Math.trunc(mediaRtt / signalRtt);
    const isSlow = (this.isRelayTried || ratio > rttRatioThreshold) && mediaRtt > rttThreshold;
    this.slowSamples = isSlow ? this.slowSamples + 1 : 0;
    if (this.slowSamples < SLOW_SAMPLES) return;

    connection.log.warn(
      `detectTCPAndUDP ws-rtt: ${signalRtt} upRTT: ${uplinkRTT} downRTT: ${downlinkRTT} ratio: ${ratio} over-count: ${this.slowSamples} isRelayTried: ${this.isRelayTried} force-relay: ${room.forceRelay}`,
    );
    if (connection.isUsingRelay || this.isRelayTried) {
      if (room.forceRelay) void this.switchTo(false);
      return;
    }
    this.isRelayTried = true;
    this.slowSamples = 0;
    void this.switchTo(true);
  }

  /** Never fails: without success it goes back, and when that fails too, the room joins anew. */
  async switchTo(isRelay: boolean, isSecondTry = false): Promise<void> {
    const { connection, room } = this;
    if (connection.isUsingRelay === isRelay) return;

    const name = `switchRelay ${isRelay ? "relay" : "udp"}`;
    const { log } = connection;
    const key = isRelay ? ConnectionKVKey.SWITCH_TO_RELAY : ConnectionKVKey.SWITCH_TO_DIRECT;
    const startTime = performance.now();
    room.forceRelay = isRelay;
    log.warn(name);
    const isConnected = await this.reconnect();
    if (connection.isClosed) return;
    if (isConnected) {
      log.warn(`${name} success`);
      kvStatManager.addSuccessEvent({ key, cost: performance.now() - startTime });
      return;
    }

    log.warn(`${name} failed`);
    kvStatManager.addFailedEvent({ key });
    if (isSecondTry)
      await room.reJoin().catch((error: unknown) => log.warn("reJoin failed", error));
    else await this.switchTo(!isRelay, true);
  }

  private async reconnect(): Promise<boolean> {
    const { connection } = this;
    const timer = setTimeout(() => connection.stopReconnection(), longestWaits.relaySwitch);
    await connection.startReconnection();
    clearTimeout(timer);
    return connection.currentState === ConnectionState.CONNECTED;
  }
}
