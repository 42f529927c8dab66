/*
 * Puts a room together by choosing the concrete class behind each factory that `RoomParts` asks
 * for. The room gets these as one table, so an implementation is swapped here and not in the room.
 * The same table serves every room made here, and what differs between rooms comes in through the
 * arguments. The downlink factories also settle where a remote user's tracks come from.
 */
import {
  checkSystemRequirementsInternal,
  type SystemCheckResult,
} from "../base/platform/capability-check.ts";
import { BadCaseDetector } from "../quality/bad-case-detector.ts";
import { CallDurationCalculator } from "../quality/call-duration.ts";
import { KeyPointManager } from "../quality/call-report/key-point-manager.ts";
import { NetworkQualityMonitor } from "../quality/network-quality.ts";
import { StatsCollector } from "../quality/statistics-collector.ts";
import { AudioManager } from "../track/audio/audio-manager.ts";
import { VolumeMeter } from "../track/audio/volume-meter.ts";
import { takeMonitorEvents } from "../track/monitor-events.ts";
import { RemoteAudioTrack } from "../track/remote-audio-track.ts";
import { RemoteAuxiliaryTrack, RemoteVideoTrack } from "../track/remote-video-track.ts";
import { UserManager } from "../track/user-manager.ts";
import { VideoManager } from "../track/video-manager.ts";
import { reportEnvironment } from "./environment-report.ts";
import type { RoomOptions } from "./room-base.ts";
import type { RoomParts } from "./room-parts.ts";
import { Room } from "./room.ts";
import { hasEverBeenConnected } from "./transport/connection-history.ts";
import type { Downlink } from "./transport/downlink.ts";
import { HealthDetector } from "./transport/health-detector.ts";
import type { ReceivedTracks } from "./transport/received-tracks.ts";
import { SinglePeerConnection } from "./transport/shared-connection.ts";
import { SinglePcDownlinkConnection } from "./transport/shared-downlink.ts";
import { SinglePcUplinkConnection } from "./transport/shared-uplink.ts";
import { DownlinkConnection } from "./transport/connection-per-stream/own-downlink.ts";
import { UplinkConnection } from "./transport/connection-per-stream/own-uplink.ts";
import { generateUniqueSsrc } from "./transport/unique-ssrc.ts";

/** A room with all that belongs to it. */
export function createRoom(options: RoomOptions): Room {
  // `parts` is declared further down, which works because it is read only when this function is
  // called, after the module has been evaluated.
  return new Room(options, parts);
}

/**
 * Shared by all rooms, so an entry must not keep anything that belongs to a single room.
 */
const parts: RoomParts = {
  createUserManager: (userId, log) => new UserManager(userId, log),
  createAudioManager: (room) => new AudioManager(room),
  createVideoManager: (room) => new VideoManager(room),
  createStatsCollector: (room, log) => new StatsCollector(room, log),

  createSharedConnection: (options) => new SinglePeerConnection(options),
  createSharedUplink: (options) => new SinglePcUplinkConnection(options),
  createSharedDownlink: (options) =>
    new SinglePcDownlinkConnection({
      ...options,
      // Stands after the spread, so it wins over a field of the same name in the options.
      createTracks: (downlink) => createRemoteTracks(options.room, downlink),
    }),
  createOwnUplink: (options) => new UplinkConnection(options),
  // `tracks` is taken out of the options here; the connection gets it only by way of
  // `createTracks`.
  createOwnDownlink: ({ tracks, ...options }) =>
    new DownlinkConnection({
      ...options,
      // Tracks that exist already are used again, so references to them held elsewhere stay good
      // when the connection changes. Otherwise new ones are made.
      createTracks: (downlink) =>
        tracks ? handOver(tracks, downlink) : createRemoteTracks(options.room, downlink),
    }),
  createHealthDetector: (room) => new HealthDetector(room),

  generateUniqueSsrc,
  hasEverBeenConnected,
  // A function, so that each call reads the present state; a plain value would stay as it was when
  // the table was built.
  isVolumeMeterRunning: () => VolumeMeter.isRunning,
  takeMonitorEvents,
  checkSystem,

  createNetworkQualityMonitor: (options) => new NetworkQualityMonitor(options),
  createKeyPointManager: (room, options) => new KeyPointManager(room, options),
  createCallDurationCalculator: (room) => new CallDurationCalculator(room),
  createBadCaseDetector: (room) => new BadCaseDetector(room),
};

/** Tells the report service, too, what kind of browser joins. */
async function checkSystem(frameWorkType: number): Promise<SystemCheckResult> {
  const result = await checkSystemRequirementsInternal(frameWorkType);
  // Not awaited: the result goes back without waiting for the devices to be counted or the codecs
  // to be examined.
  void reportEnvironment(result.detail);
  return result;
}

/**
 * Makes all three tracks at once, whatever the user publishes at that moment.
 */
function createRemoteTracks(room: Room, downlink: Downlink): ReceivedTracks {
  return {
    remoteAudioTrack: new RemoteAudioTrack(room, downlink),
    remoteVideoTrack: new RemoteVideoTrack(room, downlink),
    remoteAuxiliaryTrack: new RemoteAuxiliaryTrack(room, downlink),
  };
}

function handOver(tracks: ReceivedTracks, downlink: Downlink): ReceivedTracks {
  const { remoteAudioTrack, remoteVideoTrack, remoteAuxiliaryTrack } = tracks;
  for (const track of [remoteAudioTrack, remoteVideoTrack, remoteAuxiliaryTrack]) {
    // The tracks still point to the downlink they had before; from here on they belong to the new
    // one.
    track.user = downlink;
  }
  // A new object with just these three, so nothing else that `tracks` may carry gets into the new
  // downlink.
  return { remoteAudioTrack, remoteVideoTrack, remoteAuxiliaryTrack };
}
