/*
 * Emits an `audio-volume` event at a fixed interval, with one entry for each remote user who has
 * audio. Each tick asks anew whether a volume meter runs. If none does, the tick reads the
 * receivers into the remote tracks, and a second, slower task reads the sender into the local
 * track. Both tasks write into the tracks' `volume`, and the event is built from the remote
 * tracks; the local user isn't in it.
 */
import { TIMER_TYPE } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { TaskTimer } from "../base/task-timer.ts";
import type { LocalAudioTrack } from "../track/microphone-track.ts";
import type { Room } from "./room.ts";
import type { Downlink } from "./transport/downlink.ts";

export interface AudioVolumeItem {
  userId: string;
  /** 0 to 100. */
  volume: number;
  /**
   * Taken unscaled from `getInternalAudioLevel`, so it isn't simply `volume` divided by 100.
   */
  floatVolume: number;
}

const SHORTEST_INTERVAL_MS = 100;
const SHORTEST_STATISTICS_INTERVAL_MS = 500;

type AudioStatistics = RTCStats & { audioLevel?: number };

/** Tells again and again how loud everybody is. Where no volume meter runs, the levels come from the connections. */
export class AudioVolumes {
  private task: number | undefined;
  private senderTask: number | undefined;

  constructor(private readonly room: Room) {}

  /** An interval of 0 ends it. */
  evaluate(interval: number, backgroundTask?: boolean): void {
    // A second call replaces the running tasks; without this, two intervals would emit side by
    // side.
    this.stop();
    if (interval <= 0) return;

    // An interval of 16 becomes 100, and 250.7 becomes 250.
    const delay = Math.floor(Math.max(interval, SHORTEST_INTERVAL_MS));
    innerEmitter.emit(INNER_EVENT.AUDIO_LEVEL_INTERVAL, { interval: delay });
    this.task = TaskTimer.run(
      TIMER_TYPE.INTERVAL_IN_WORKER,
      () => this.tell(delay, backgroundTask),
      { delay, backgroundTask },
    );
  }

  stop(): void {
    if (this.task !== undefined) TaskTimer.clearTask(this.task);
    this.task = undefined;
    this.stopReadingSender();
  }

  private tell(interval: number, backgroundTask?: boolean): void {
    const isMeterRunning = this.room.parts.isVolumeMeterRunning();
    if (isMeterRunning) this.stopReadingSender();
    else this.startReadingSender(interval, backgroundTask);

    const speakers = [...this.room.remotePublishedUserMap.values()].filter(
      ({ muteState }) => muteState.hasAudio,
    );
    const volumes = speakers.map((downlink) => {
      const { userId, muteState, remoteAudioTrack } = downlink;
      // Sets back what an earlier tick may have read from the connection, so an old level doesn't
      // outlive a mute or the start of a meter.
      if (isMeterRunning || !muteState.audioAvailable || !remoteAudioTrack.isSubscribed) {
        remoteAudioTrack.volume = 0;
      } else void readReceiver(downlink);
      // `readReceiver` runs up to its first `await` before this line. A level from a
      // synchronization source is therefore in this event already, one from the statistics not
      // before the next.
      return {
        userId,
        volume: Math.floor(remoteAudioTrack.getAudioLevel() * 100),
        floatVolume: remoteAudioTrack.getInternalAudioLevel(),
      };
    });
    this.room.emit("audio-volume", volumes);
  }

  private startReadingSender(interval: number, backgroundTask?: boolean): void {
    // Without a sender nothing starts, and the next tick tries again.
    if (this.senderTask !== undefined || !this.findSender()) return;

    const delay = Math.max(interval, SHORTEST_STATISTICS_INTERVAL_MS);
    this.room.getLogger().warn(`updateAudioLevelFromSenderStat ${delay}`);
    this.senderTask = TaskTimer.run(TIMER_TYPE.INTERVAL_IN_WORKER, () => void this.readSender(), {
      delay,
      backgroundTask,
    });
  }

  private stopReadingSender(): void {
    if (this.senderTask === undefined) return;

    this.room.getLogger().warn("stopUpdateAudioLevelFromSenderStat");
    TaskTimer.clearTask(this.senderTask);
    this.senderTask = undefined;
    const track = this.room.uplinkConnection?.localMainAudioTrack;
    if (track) track.volume = 0;
  }

  private async readSender(): Promise<void> {
    const found = this.findSender();
    if (!found) {
      this.stopReadingSender();
      return;
    }

    const statistics = await found.sender.getStats();
    // The task may have been stopped during the wait; a late result would overwrite the 0 that
    // `stopReadingSender` has set.
    if (this.senderTask === undefined) return;
    for (const { type, audioLevel } of listStatistics(statistics)) {
      if (type === "media-source" && audioLevel) found.track.volume = audioLevel;
    }
  }

  private findSender(): { sender: RTCRtpSender; track: LocalAudioTrack } | undefined {
    const uplink = this.room.uplinkConnection;
    const track = uplink?.localMainAudioTrack;
    // Reads the first sender alone, so the main audio has to be the first one in the connection.
    const sender = uplink?.getPeerConnection()?.getSenders()[0];
    return track && sender && { sender, track };
  }
}

async function readReceiver({ remoteAudioTrack, audioReceiver }: Downlink): Promise<void> {
  if (!audioReceiver?.getSynchronizationSources) return;

  const [source] = audioReceiver.getSynchronizationSources();
  if (typeof source?.audioLevel === "number") {
    // Doubled and capped: 0.3 becomes 0.6, and 0.7 becomes 1.
    remoteAudioTrack.volume = Math.min(2 * source.audioLevel, 1);
    return;
  }
  // Reached when no source carries a level. This way is slower, and its levels are taken as they
  // are.
  for (const { type, audioLevel } of listStatistics(await audioReceiver.getStats())) {
    if (type === "inbound-rtp" && typeof audioLevel === "number") {
      remoteAudioTrack.volume = audioLevel;
    }
  }
}

function listStatistics(report: RTCStatsReport): AudioStatistics[] {
  const statistics: AudioStatistics[] = [];
  report.forEach((entry: AudioStatistics) => statistics.push(entry));
  return statistics;
}
