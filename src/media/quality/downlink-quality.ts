/*
 * Measures the round trip and the packet loss of the connections that bring remote media, and
 * tells them for each user. A reading collects the users' distinct connections, asks the connected
 * ones for their WebRTC statistics and compares the packet counters with those kept from the
 * reading before. The kept counters are all that links two readings: after `forget`, the next one
 * only sets a new base and tells of nobody.
 */
import type { DownlinkQuality } from "../base/internal-events.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import type { Room } from "../room/room.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import { findMediaPath, isStream, readReports } from "./webrtc-reports.ts";

interface PacketCounts {
  lost: number;
  received: number;
}

type ConnectionQuality = Pick<DownlinkQuality, "rtt" | "loss">;

const DISCONNECTED_STATES: ReadonlySet<RTCPeerConnectionState> = new Set([
  "disconnected",
  "failed",
  "closed",
]);

/** Reads how well each remote user's media arrive. Losses are those since the reading before. */
export class DownlinkReader {
  private readonly packetCounts = new Map<RTCPeerConnection, PacketCounts>();

  constructor(
    private readonly room: Room,
    private readonly log: ScopedLogger,
  ) {}

  /** Nobody is told of a connection before its second reading. */
  async read(): Promise<DownlinkQuality[]> {
    const users = [...this.room.remotePublishedUserMap.values()];
    // Several users may share a connection, which is read once for all of them.
    const connections = new Set(users.map((user) => user.getPeerConnection()));
    // Connections that no user has any longer would otherwise be held by the map for good. A Map
    // allows deleting while its keys are walked.
    for (const known of this.packetCounts.keys()) {
      if (!connections.has(known)) this.packetCounts.delete(known);
    }
    const qualities = new Map<RTCPeerConnection | undefined, ConnectionQuality | undefined>();
    for (const connection of connections) {
      // A user may have no connection yet. One that is only interrupted keeps its old counters, so
      // the first loss told after the break covers the whole gap.
      if (connection?.connectionState !== "connected") continue;
      qualities.set(connection, await this.measure(connection));
    }
    return users.flatMap((user) => {
      const quality = qualities.get(user.getPeerConnection());
      return quality ? [{ ...quality, ...describeUser(user) }] : [];
    });
  }

  forget(): void {
    this.packetCounts.clear();
  }

  private async measure(connection: RTCPeerConnection): Promise<ConnectionQuality | undefined> {
    const counts: PacketCounts = { lost: 0, received: 0 };
    let rtt = 0;
    try {
      const reports = await readReports(connection);
      // A round trip of 0 or none is replaced by that of the uplink, and by 0 when that is unknown
      // too.
      rtt = findMediaPath(reports).rtt || (this.room.networkQuality?.uplinkRTT ?? 0);
      for (const report of reports) {
        if (!isStream(report, "inbound-rtp", "audio") && !isStream(report, "inbound-rtp", "video"))
          continue;
        // Sound and pictures of all users on this connection go into one sum, so those users share
        // one loss.
        counts.lost += report.packetsLost ?? 0;
        counts.received += report.packetsReceived ?? 0;
      }
    } catch (error) {
      this.log.debug("a connection tells no statistics:", error);
      return undefined;
    }
    // A failed reading returns before this point and leaves the old counters, so the next loss
    // spans both intervals.
    const before = this.packetCounts.get(connection);
    this.packetCounts.set(connection, counts);
    return before && { rtt, loss: getLoss(before, counts) };
  }
}

/** In whole percent. */
export function toPercent(lost: number, expected: number): number {
  // The lost count can fall, since WebRTC lets late duplicates lower it. Stopping at 0 also avoids
  // 0 / 0 when no packet was expected.
  return lost <= 0 ? 0 : Math.round((lost / expected) * 100);
}

export function isPeerConnectionDisconnected(connection: RTCPeerConnection | undefined): boolean {
  // A missing connection is not a disconnected one, nor is one that is still being set up.
  return connection !== undefined && DISCONNECTED_STATES.has(connection.connectionState);
}

function getLoss(before: PacketCounts, now: PacketCounts): number {
  const lost = now.lost - before.lost;
  const received = now.received - before.received;
  // The sum falls when a stream leaves the connection, and then no loss can be told. Otherwise 2
  // more lost and 98 more received give 2 / 100, so 2 percent.
  return received < 0 ? 0 : toPercent(lost, lost + received);
}

function describeUser(user: Downlink): Omit<DownlinkQuality, keyof ConnectionQuality> {
  const { userId, remoteAudioTrack, remoteVideoTrack } = user;
  return {
    userId,
    audioDelay: remoteAudioTrack.stat.end2EndDelay,
    videoDelay: remoteVideoTrack.stat.end2EndDelay,
  };
}
