/*
 * Gathers call statistics on a repeating task, keeps the newest report, hands it round inside the
 * page and sends it over the signal channel. A beat builds its report before it counts, emits or
 * sends anything, so a failed reading leaves the last report and the count as they were. After
 * sending, it looks at reconnection counts and may have the room join again. The send time and the
 * relay flag carry over from one beat to the next.
 */
import { TIMER_TYPE } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { getNumNetworkType } from "../base/platform/network-type.ts";
import { getDeviceModel } from "../base/platform/system.ts";
import { TaskTimer } from "../base/task-timer.ts";
import { innerVersion } from "../base/version.ts";
import { SignalCommand } from "../protocol/index.ts";
import type { HeartbeatReport } from "../quality/heartbeat-record.ts";
import { ownConnectionRule, sharedConnectionRule } from "./connection-rules.ts";
import type { Room } from "./room.ts";

const INTERVAL_MS = 2000;
const MAX_GAP_MS = 10_000;
const TERMINAL_TYPE = 15;

/** Every 2 s the room tells the service how the call goes, and looks whether its lines still hold. */
export class Heartbeat {
  count = 0;
  report: HeartbeatReport | undefined;

  private task: number | undefined;
  /**
   * Undefined until the first send after a start, so the time between a stop and the next start
   * isn't taken for a gap.
   */
  private lastSendTime: number | undefined;
  /** A room changes a dead relay once in its life. */
  private isRelayChanged = false;

  constructor(private readonly room: Room) {}

  start(): void {
    // A second start while the task runs keeps that task, so beats don't double. Failures end in
    // beatOrSkip, which lets the promise be dropped here.
    this.task ??= TaskTimer.run(TIMER_TYPE.RIC, () => void this.beatOrSkip(), {
      delay: INTERVAL_MS,
    });
  }

  stop(): void {
    if (this.task === undefined) return;

    this.room.getLogger().info("stopHeartbeat");
    TaskTimer.clearTask(this.task);
    this.task = undefined;
    this.lastSendTime = undefined;
  }

  reset(): void {
    // The relay flag survives a reset: the one change it stands for isn't granted again.
    this.stop();
    this.count = 0;
  }

  async beat(): Promise<void> {
    const { room } = this;
    const report = await this.createReport();
    this.report = report;
    this.count++;
    innerEmitter.emit(INNER_EVENT.HEARTBEAT_REPORT, { room, report });
    this.send(report);

    if (!this.isRelayChanged && this.isRelayMaybeFailed()) {
      // Set before the rejoin begins and not taken back if it fails, so the beats that follow
      // don't start another.
      this.isRelayChanged = true;
      void room.reJoin();
    }
  }

  /** A connection that closes meanwhile may refuse its figures. */
  private async beatOrSkip(): Promise<void> {
    try {
      await this.beat();
    } catch (error) {
      this.room.getLogger().warn("heartbeat failed", error);
    }
  }

  private async createReport(): Promise<HeartbeatReport> {
    const { room } = this;
    const { badCaseDetector, signalChannel, userId, tinyId } = room;
    const freezeMap = badCaseDetector?.getMonitorFreeze() ?? new Map<string, never>();
    const statistics = await room.statsCollector.getStatsReport({
      uplinkConnection: room.uplinkConnection,
      downlinkConnections: room.remotePublishedUserMap,
      freezeMap,
    });
    // Comes after the awaited statistics, which were given the freezes gathered so far. If they
    // reject, this line isn't reached.
    badCaseDetector?.resetMonitor();

    const { relayIp, clientIp } = room.getSignalInfo();
    return {
      str_sdk_version: innerVersion,
      uint64_datetime: Date.now(),
      msg_user_info: { str_identifier: userId, uint64_tinyid: tinyId },
      // What happens while the line is down waits for the next record.
      msg_event_msg: signalChannel?.isConnected ? room.parts.takeMonitorEvents(userId) : [],
      str_acc_ip: relayIp,
      str_client_ip: clientIp,
      ...statistics,
      msg_device_info: {
        uint32_terminal_type: TERMINAL_TYPE,
        str_device_name: getDeviceModel(),
        str_os_version: "",
        uint32_net_type: getNumNetworkType(),
        ...statistics.msg_device_info,
      },
    };
  }

  private send(report: HeartbeatReport): void {
    const { signalChannel, statsCollector } = this.room;
    if (!signalChannel) return;

    if (signalChannel.isConnected) {
      signalChannel.send(SignalCommand.QUALITY_REPORT, report);
      // Noted only when something was sent, so a long break of the line shows up as one large gap
      // at the next send.
      this.noteSendTime();
      if (!signalChannel.isOnline) {
        this.room.getLogger().warn("signal channel is not online");
        void signalChannel.startReconnection();
      }
    }
    this.room.emit("heartbeat-report", {
      ...report,
      bytes_sent: statsCollector.totalBytesSent + signalChannel.bytesSent,
      bytes_received: statsCollector.totalBytesReceived + signalChannel.bytesReceived,
      media_bytes_received: statsCollector.totalBytesReceived,
    });
  }

  private noteSendTime(): void {
    const now = Date.now();
    // The first send yields a gap of 0. With a last send at 1000 and now at 12500 the gap is
    // 11500, above 10000, and is logged.
    const gap = now - (this.lastSendTime ?? now);
    if (gap > MAX_GAP_MS) this.room.getLogger().warn(`heartbeat took ${gap}`);
    this.lastSendTime = now;
  }

  /** Whether the service answers and yet no media come through, although they once did. */
  private isRelayMaybeFailed(): boolean {
    const { signalChannel, singlePC, parts } = this.room;
    if ((signalChannel && !signalChannel.isOnline) || !parts.hasEverBeenConnected()) return false;
    if (singlePC) return singlePC.reconnectionCount > sharedConnectionRule.attemptsPerRelay;

    const links = this.room.getAllConnections();
    // An empty list would pass every(), so a room without connections must be ruled out first. A
    // single link within its limit is enough to keep the relay.
    return (
      links.length > 0 &&
      links.every((link) => link.getReconnectionCount() > ownConnectionRule.attemptsPerRelay)
    );
  }
}
