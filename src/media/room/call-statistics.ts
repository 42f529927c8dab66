/*
 * Gives out the figures of a room's tracks as records keyed by user id. The audio and video
 * methods only read the `stat` that each track holds at that moment, while `getTransport` asks the
 * statistics collector and has to be awaited. Nothing is stored here.
 */
import { RemoteStreamType } from "../base/enums.ts";
import type { Room } from "./room.ts";
import type { Downlink } from "./transport/downlink.ts";

type TrackStatistics = Record<string, number>;

/**
 * Stands in while there is no local track. It is handed out itself, not as a copy, so whoever
 * writes into it changes the zeros for later callers.
 */
const NO_AUDIO: TrackStatistics = { bytesSent: 0, packetsSent: 0, audioLevel: 0 };
const NO_VIDEO: TrackStatistics = {
  bytesSent: 0,
  packetsSent: 0,
  framesEncoded: 0,
  framesSent: 0,
  frameWidth: 0,
  frameHeight: 0,
  fpsCapture: 0,
};

/** What the last heartbeat has found out about the tracks of a room, by user. */
export class CallStatistics {
  constructor(private readonly room: Room) {}

  getLocalAudio(): Record<string, TrackStatistics> {
    return { [this.room.userId]: this.room.localMainAudioTrack?.stat ?? NO_AUDIO };
  }

  getLocalVideo(): Record<string, TrackStatistics> {
    return { [this.room.userId]: this.room.localMainVideoTrack?.stat ?? NO_VIDEO };
  }

  getRemoteAudio(): Record<string, TrackStatistics> {
    return this.collect(({ muteState, remoteAudioTrack }) =>
      muteState.hasAudio ? remoteAudioTrack.stat : undefined,
    );
  }

  getRemoteVideo(streamType: RemoteStreamType): Record<string, TrackStatistics> {
    return this.collect(({ muteState, remoteVideoTrack, remoteAuxiliaryTrack }) => {
      // Any type other than `Main` is answered with the auxiliary stream.
      if (streamType === RemoteStreamType.Main) {
        return muteState.hasVideo ? remoteVideoTrack.stat : undefined;
      }
      return muteState.hasAuxiliary ? remoteAuxiliaryTrack.stat : undefined;
    });
  }

  async getTransport(): Promise<{ rtt: number; downlinksRTT: Record<string, number> }> {
    const { uplinkConnection, remotePublishedUserMap, statsCollector } = this.room;
    const sender = uplinkConnection && (await statsCollector.getSenderStats(uplinkConnection));
    // Asks for all receivers at once; if one request rejects, the whole call does.
    const receivers = await Promise.all(
      [...remotePublishedUserMap.values()].map((downlink) =>
        statsCollector.getReceiverStats(downlink),
      ),
    );
    return {
      rtt: sender?.rtt ?? 0,
      downlinksRTT: Object.fromEntries(receivers.map(({ userId, rtt }) => [userId, rtt])),
    };
  }

  private collect(
    read: (downlink: Downlink) => TrackStatistics | undefined,
  ): Record<string, TrackStatistics> {
    // Users without figures are left out rather than shown with zeros: if only the first of two
    // has audio, the record has one key.
    const entries = [...this.room.remotePublishedUserMap].flatMap(([userId, downlink]) => {
      const statistics = read(downlink);
      return statistics ? [[userId, statistics] as const] : [];
    });
    return Object.fromEntries(entries);
  }
}
