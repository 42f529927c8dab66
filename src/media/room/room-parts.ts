import type {
  AudioManager,
  BadCaseDetector,
  CallDurationCalculator,
  Downlink,
  HealthDetector,
  KeyPointManager,
  NetworkQualityMonitor,
  Room,
  RoomOptions,
  SharedConnection,
  SharedDownlink,
  SharedUplink,
  SignalChannel,
  StatsCollector,
  SystemCheckResult,
  Uplink,
  UserManager,
  VideoManager,
} from "../base/contracts.ts";
import type { ScopedLogger } from "../base/reports/logger.ts";
import type { HeartbeatEvent } from "../quality/heartbeat-record.ts";
import type { ReceivedTracks } from "./transport/received-tracks.ts";

export interface UplinkOptions {
  userId: string;
  tinyId: string;
  room: Room;
}

export interface DownlinkOptions extends UplinkOptions {
  flag: number;
  isRobot?: boolean;
}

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

  createSharedConnection(options: { room: Room; signalChannel: SignalChannel }): SharedConnection;
  createSharedUplink(options: UplinkOptions): SharedUplink;
  createSharedDownlink(options: DownlinkOptions): SharedDownlink;
  createOwnUplink(options: UplinkOptions & OwnConnectionOptions): Uplink;
  /** The tracks of an earlier connection live on in the new one. */
  createOwnDownlink(
    options: DownlinkOptions & OwnConnectionOptions & { tracks?: ReceivedTracks },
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
