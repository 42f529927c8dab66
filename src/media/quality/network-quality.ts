/*
 * Rates the uplink and the downlink of a room and announces both on a 2 s timer. Statistics and
 * state changes from the signal channel set the uplink's level between ticks, while the tick
 * itself starts the reading of the downlinks. That reading is asynchronous and isn't waited for,
 * so measured downlink figures are told one tick later. Level, round trip and loss of a direction
 * are set together, so an event doesn't mix old and new ones. A round trip above the service's
 * threshold also sets off pings to hosts, whose results travel with the events.
 */
import { Emitter } from "#common";

import {
  ConnectionState,
  NetworkQualityMonitorEvent,
  NetworkQualityValue,
  TIMER_TYPE,
} from "../base/enums.ts";
import {
  INNER_EVENT,
  innerEmitter,
  type ConnectionStateChange,
  type DownlinkQuality,
} from "../base/internal-events.ts";
import { ConnectionKVKey } from "../base/reports/counter-keys.ts";
import { kvStatManager } from "../base/reports/counters.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import { TaskTimer } from "../base/task-timer.ts";
import { AnswerCode, type NetworkStatisticsPush, type RemoteDelay } from "../protocol/index.ts";
import type { Room } from "../room/room.ts";
import {
  SignalChannelEvent,
  SignalResponseEvent,
  type SignalResponse,
} from "../room/signal/commands.ts";
import type { SignalChannel } from "../room/signal/signal-channel.ts";
import type { Uplink } from "../room/transport/uplink.ts";
import { pingDomain } from "./domain-ping.ts";
import { DownlinkReader, isPeerConnectionDisconnected, toPercent } from "./downlink-quality.ts";

export interface NetworkQualityEvent {
  uplinkNetworkQuality: NetworkQualityValue;
  downlinkNetworkQuality: NetworkQualityValue;
  uplinkRTT: number;
  uplinkLoss: number;
  downlinkRTT: number;
  downlinkLoss: number;
  /** This client gets fewer voices or smaller pictures than it wants, or others don't hear or see it as they should. */
  isLinePoor: boolean;
  /** While a round trip takes long, where the service wants to know more. */
  pingResults?: Partial<PingResults>;
}

export interface PingResults {
  isPoorNetwork: boolean;
  timestamp: number;
  /** In milliseconds, for each host. */
  data: { domain: string; cost: number }[];
}

type PingSettings = NonNullable<Room["scheduleResult"]["config"]>["pingDomainInfo"];

const { UNKNOWN, EXCELLENT, GOOD, POOR, BAD, VERY_BAD, DISCONNECTED } = NetworkQualityValue;
const INTERVAL_MS = 2000;
/** A host that takes longer is hard to reach. */
const SLOW_PING_MS = 700;

/** From this loss in percent, or this round trip in milliseconds, the network is that bad. The worse of the two counts. */
const LIMITS = [
  { level: VERY_BAD, loss: 50, rtt: 500 },
  { level: BAD, loss: 30, rtt: 350 },
  { level: POOR, loss: 20, rtt: 200 },
  { level: GOOD, loss: 10, rtt: 100 },
];

/** Rates every 2 s how well the room's media travel: what is sent by what the service counts, what is received by the own connections. */
export class NetworkQualityMonitor extends Emitter<{
  [NetworkQualityMonitorEvent.NETWORK_QUALITY]: [quality: NetworkQualityEvent];
}> {
  static readonly EVENT_NETWORK_QUALITY = NetworkQualityMonitorEvent.NETWORK_QUALITY;
  /** Of all rooms of the page: the hosts are the same for them. */
  private static lastPingTime = 0;

  uplinkRTT = 0;
  uplinkLoss = 0;
  downlinkRTT = 0;
  downlinkLoss = 0;
  /** As the service finds it. */
  private isRatedPoor = false;

  private readonly room: Room;
  private readonly signalChannel: SignalChannel;
  private readonly log: ScopedLogger;
  private readonly downlinkReader: DownlinkReader;
  private downlinks: DownlinkQuality[] = [];
  /**
   * One object for the monitor's lifetime, filled in place: an event sent before the first pings
   * are done holds it empty and shows their results later.
   */
  private readonly pingResults: Partial<PingResults> = {};
  /**
   * Undefined while stopped, which `start`, `stop` and a reading that comes back late all check.
   */
  private task: number | undefined;
  private uplinkLevel: NetworkQualityValue = UNKNOWN;
  private downlinkLevel: NetworkQualityValue = UNKNOWN;

  constructor({ signalChannel, room }: { signalChannel: SignalChannel; room: Room }) {
    super();
    this.room = room;
    this.signalChannel = signalChannel;
    this.log = room.getLogger().createChild({ id: "q" });
    this.downlinkReader = new DownlinkReader(room, this.log);
    this.start();
  }

  get uplinkNetworkQuality(): NetworkQualityValue {
    return this.uplinkLevel;
  }

  get downlinkNetworkQuality(): NetworkQualityValue {
    return this.downlinkLevel;
  }

  /**
   * The constructor calls this, so another call has an effect only after `stop`. Without the
   * check, a second timer would tell everything twice.
   */
  start(): void {
    if (this.task !== undefined) {
      this.log.info("network quality calculating is already started");
      return;
    }

    this.log.debug("start network quality calculating");
    const { signalChannel } = this;
    signalChannel.on(SignalResponseEvent.UPLINK_NETWORK_STATS, this.handleUplinkStatistics, this);
    signalChannel.on(SignalChannelEvent.STATE_CHANGED, this.handleConnectionState, this);
    this.task = TaskTimer.run(TIMER_TYPE.RIC, () => this.tell(), { delay: INTERVAL_MS });
  }

  /** The last levels stay. */
  stop(): void {
    if (this.task === undefined) return;

    this.log.debug("stopped");
    const { signalChannel } = this;
    signalChannel.off(SignalResponseEvent.UPLINK_NETWORK_STATS, this.handleUplinkStatistics, this);
    signalChannel.off(SignalChannelEvent.STATE_CHANGED, this.handleConnectionState, this);
    TaskTimer.clearTask(this.task);
    this.task = undefined;
    this.downlinkReader.forget();
    // The first tick after a restart passes this list on before its own reading is done, so old
    // links mustn't remain in it.
    this.downlinks = [];
  }

  /** The room tells of each new uplink, and of its end. */
  setUplinkConnection(uplink: Uplink | null): void {
    if (uplink)
      uplink.on("connection-state-changed", (change) => this.handleConnectionState(change));
    else this.rateUplink(UNKNOWN);
  }

  private get isLinePoor(): boolean {
    return this.isRatedPoor || this.room.statsCollector.isOutgoingLinePoor;
  }

  private handleUplinkStatistics({
    data: { code, data },
  }: SignalResponse<typeof SignalResponseEvent.UPLINK_NETWORK_STATS>): void {
    // After a failed answer, the last rating, the delays and the poor flag all stay.
    if (code !== AnswerCode.OK) return;

    this.updateDelays(data.delay);
    this.isRatedPoor = data.isLinePoor ?? false;
    if (data.wsRtt) this.signalChannel.rtt = data.wsRtt;
    const uplink = this.room.uplinkConnection;
    if (!uplink) this.rateUplink(UNKNOWN);
    else if (isPeerConnectionDisconnected(uplink.getPeerConnection()))
      this.rateUplink(DISCONNECTED);
    else this.readUplink(data);
  }

  /** Of either line: the signal channel's or the uplink's. */
  private handleConnectionState({ state }: ConnectionStateChange): void {
    // States other than these two change nothing. A line that comes back lifts the level from
    // DISCONNECTED only, so a measured rating isn't overwritten.
    if (state === ConnectionState.DISCONNECTED) this.rateUplink(DISCONNECTED);
    // The next figures tell more.
    else if (state === ConnectionState.CONNECTED && this.uplinkLevel === DISCONNECTED) {
      this.rateUplink(VERY_BAD);
    }
  }

  private tell(): void {
    // Who is gone is known at once; what the connections count is told the next time.
    void this.readDownlinks();
    // Without a network, no figures come that would say so.
    if (isPeerConnectionDisconnected(this.room.uplinkConnection?.getPeerConnection())) {
      this.rateUplink(DISCONNECTED);
    }
    // Taken after the two ratings above, which may have set the figures to 0 in this tick; read
    // earlier, they would belong to the old levels.
    const { room, uplinkRTT, uplinkLoss, downlinkRTT, downlinkLoss } = this;
    innerEmitter.emit(INNER_EVENT.NETWORK_QUALITY, {
      room,
      uplink: { rtt: uplinkRTT, loss: uplinkLoss },
      downlinks: this.downlinks,
    });
    room.singlePC?.detectTCPAndUDP({ uplinkRTT, downlinkRTT });

    const pingSettings = room.scheduleResult.config?.pingDomainInfo;
    // With a threshold of 100, 300 ms is slow and exactly 100 isn't. Without settings the
    // threshold is infinite, so nothing is slow and no host is asked.
    const isSlow = Math.max(uplinkRTT, downlinkRTT) > (pingSettings?.rttThreshold ?? Infinity);
    this.emit(NetworkQualityMonitor.EVENT_NETWORK_QUALITY, {
      uplinkNetworkQuality: this.uplinkLevel,
      downlinkNetworkQuality: this.downlinkLevel,
      uplinkRTT,
      uplinkLoss,
      downlinkRTT,
      downlinkLoss,
      isLinePoor: this.isLinePoor,
      ...(pingSettings && { pingResults: isSlow ? this.pingResults : {} }),
    });
    if (isSlow) void this.pingDomains(pingSettings);
  }

  /**
   * Sound and picture packets are pooled. With 100 expected and 65 received, the loss is 35 %,
   * which is above 30 and gives BAD as long as the round trip isn't above 500 ms.
   */
  private readUplink(counts: NetworkStatisticsPush): void {
    const expected = counts.expectAudPkg + counts.expectVidPkg;
    const received = counts.recvAudPkg + counts.recvVidPkg;
    // Nothing was due and nothing came, so there is no loss to work out and the last rating stays.
    if (expected === 0 && received === 0) return;

    const loss = toPercent(expected - received, expected);
    this.rateUplink(getNetworkQuality(loss, counts.rtt), counts.rtt, loss);
  }

  /**
   * Callers without figures leave both at 0, so a lost uplink doesn't count as slow in `tell`.
   */
  private rateUplink(level: NetworkQualityValue, rtt = 0, loss = 0): void {
    const previous = this.uplinkLevel;
    this.uplinkRTT = rtt;
    this.uplinkLoss = loss;
    this.uplinkLevel = level;
    this.logChange("uplink", previous, level, rtt, loss);
  }

  private async readDownlinks(): Promise<void> {
    const users = [...this.room.remotePublishedUserMap.values()];
    // `every` is also true for an empty list, hence the look at the number of users below: nobody
    // there means UNKNOWN, all lines down means DISCONNECTED.
    const isLost = users.every((user) => isPeerConnectionDisconnected(user.getPeerConnection()));
    if (isLost) {
      this.downlinks = [];
      this.rateDownlink(users.length > 0 ? DISCONNECTED : UNKNOWN);
      return;
    }

    const downlinks = await this.downlinkReader.read();
    // The monitor may have been stopped during the reading; going on would fill the list that
    // `stop` emptied and change the last levels.
    if (this.task === undefined) return;

    this.downlinks = downlinks;
    const { rtt, loss } = getAverageLossAndRTT(downlinks);
    // An empty list averages to 0 and 0, which would pass for EXCELLENT, so it is rated UNKNOWN
    // instead.
    this.rateDownlink(downlinks.length > 0 ? getNetworkQuality(loss, rtt) : UNKNOWN, rtt, loss);
  }

  private rateDownlink(level: NetworkQualityValue, rtt = 0, loss = 0): void {
    const previous = this.downlinkLevel;
    this.downlinkRTT = rtt;
    this.downlinkLoss = loss;
    this.downlinkLevel = level;
    this.logChange("downlink", previous, level, rtt, loss);
  }

  private logChange(link: string, from: number, to: number, rtt: number, loss: number): void {
    if (from === to) return;

    const signalRtt = this.signalChannel.rtt;
    this.log.info(`${link} ${from} -> ${to}, rtt: ${rtt}, loss: ${loss} ws-rtt: ${signalRtt}`);
  }

  private updateDelays(delays: readonly RemoteDelay[] = []): void {
    const { tinyIdToUserIdMap, remotePublishedUserMap } = this.room;
    // The service names users by another id than the room does. Entries whose user isn't among the
    // published ones are passed over.
    for (const { srcTinyId, audioDelay, videoDelay } of delays) {
      const userId = tinyIdToUserIdMap.get(srcTinyId) ?? "";
      remotePublishedUserMap.get(userId)?.setDelay({ audioDelay, videoDelay });
    }
  }

  private async pingDomains(settings: PingSettings): Promise<void> {
    const timestamp = Date.now();
    const hasWaited = (interval: number) =>
      timestamp - NetworkQualityMonitor.lastPingTime > 1000 * interval;
    // The interval is in seconds, the timestamps are in milliseconds.
    if (!settings || !hasWaited(settings.interval)) return;

    // Set before the first await, so that ticks during slow pings don't start another round.
    NetworkQualityMonitor.lastPingTime = timestamp;
    const data = await Promise.all(
      settings.domain.map(async (domain) => ({
        domain,
        cost: (await pingDomain(domain)).totalCost,
      })),
    );
    // One slow host is enough: a cost of 900 makes the network poor, exactly 700 doesn't.
    const isPoorNetwork = data.some(({ cost }) => cost > SLOW_PING_MS);
    Object.assign(this.pingResults, { isPoorNetwork, timestamp, data });
    for (const { cost } of data) kvStatManager.addSuccessEvent({ key: ConnectionKVKey.PING, cost });
    this.log.warn(`All ping results: ${JSON.stringify(data)}`);
  }
}

export function getNetworkQuality(loss: number, rtt: number): NetworkQualityValue {
  // Takes the first entry with either value above its limit, so `LIMITS` has to run from the worst
  // level to the mildest: 5 % and 400 ms pass VERY_BAD and stop at BAD. A value equal to a limit
  // doesn't reach it.
  const reached = LIMITS.find((limit) => loss > limit.loss || rtt > limit.rtt);
  return reached?.level ?? EXCELLENT;
}

/**
 * Plain mean over the links, rounded to whole numbers: losses of 10 and 25 give 18. An empty list
 * is divided by 1 and gives 0 instead of NaN.
 */
export function getAverageLossAndRTT(links: readonly { loss: number; rtt: number }[]) {
  const average = (field: "loss" | "rtt") =>
    Math.round(links.reduce((sum, link) => sum + link[field], 0) / (links.length || 1));
  return { rtt: average("rtt"), loss: average("loss") };
}
