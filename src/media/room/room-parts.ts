import type { SystemCheckResult } from "../base/platform/capability-check.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import type { BadCaseDetector } from "../quality/bad-case-detector.ts";
import type { CallDurationCalculator } from "../quality/call-duration.ts";
import type { KeyPointManager } from "../quality/call-report/key-point-manager.ts";
import type { HeartbeatEvent } from "../quality/heartbeat-record.ts";
import type { NetworkQualityMonitor } from "../quality/network-quality.ts";
import type { StatsCollector } from "../quality/statistics-collector.ts";
import type { AudioManager } from "../track/audio/audio-manager.ts";
import type { UserManager } from "../track/user-manager.ts";
import type { VideoManager } from "../track/video-manager.ts";
import type { RoomOptions } from "./room-base.ts";
import type { Room } from "./room.ts";
import type { SignalChannel } from "./signal/signal-channel.ts";
import type { Downlink, DownlinkOptions } from "./transport/downlink.ts";
import type { HealthDetector } from "./transport/health-detector.ts";
import type { LinkOptions } from "./transport/link.ts";
import type { ReceivedTracks } from "./transport/received-tracks.ts";
import type { SinglePeerConnection } from "./transport/shared-connection.ts";
import type { SinglePcDownlinkConnection } from "./transport/shared-downlink.ts";
import type { SinglePcUplinkConnection } from "./transport/shared-uplink.ts";
import type { Uplink } from "./transport/uplink.ts";

/** A room makes the tracks of its downlinks itself. */
type NewDownlink = Omit<DownlinkOptions, "createTracks">;

interface OwnConnectionOptions {
  signalChannel: SignalChannel;
}

/**
 * What a room is made of. The room decides when each part begins and ends; `create-room.ts` says which
 * classes they are. A room does without the parts that are optional.
 */
export interface RoomParts {
  createUserManager(userId: string, log: ScopedLogger): UserManager;
  createAudioManager(room: Room): AudioManager;
  createVideoManager(room: Room): VideoManager;
  createStatsCollector(room: Room, log: ScopedLogger): StatsCollector;

  createSharedConnection(options: {
    room: Room;
    signalChannel: SignalChannel;
  }): SinglePeerConnection;
  createSharedUplink(options: LinkOptions): SinglePcUplinkConnection;
  createSharedDownlink(options: NewDownlink): SinglePcDownlinkConnection;
  createOwnUplink(options: LinkOptions & OwnConnectionOptions): Uplink;
  /** The tracks of an earlier connection live on in the new one. */
  createOwnDownlink(
    options: NewDownlink & OwnConnectionOptions & { tracks?: ReceivedTracks },
  ): Downlink;
  createHealthDetector?(room: Room): HealthDetector;

  /** One that the page has never handed out before. */
  generateUniqueSsrc(): number;
  /** Whether any media connection of the page has ever worked. */
  hasEverBeenConnected(): boolean;
  isVolumeMeterRunning(): boolean;
  /** The user's key moments since the last call, as the heartbeat tells them. */
  takeMonitorEvents(userId: string): HeartbeatEvent[];

  /** What this browser can do, found out while the join goes on. */
  checkSystem?(frameWorkType: number): Promise<SystemCheckResult>;

  createNetworkQualityMonitor?(options: {
    room: Room;
    signalChannel: SignalChannel;
  }): NetworkQualityMonitor;
  createKeyPointManager?(room: Room, options: RoomOptions): KeyPointManager;
  createCallDurationCalculator?(room: Room): CallDurationCalculator;
  createBadCaseDetector?(room: Room): BadCaseDetector;
}
