/*
 * Takes a sample of all that a room's connections have counted, and has the heartbeat's figures
 * worked out from the difference to the sample before. The received streams are read first, then
 * the sent ones, either from one shared set of reports or from each link's own connection. Along
 * the way the tracks get their new `stat`. Sample and time are replaced only at the end, so
 * everything within one heartbeat is measured against the previous one. A reset makes the next
 * heartbeat start from nothing.
 */
import type { ScopedLogger } from "../base/reports/logger.ts";
import type { Room } from "../room/room.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { MediaLink } from "../room/transport/link.ts";
import type { Uplink } from "../room/transport/uplink.ts";
import type { FreezeMonitorMap } from "./freeze-monitor.ts";
import { describeInterval, type MediaSample } from "./heartbeat-figures.ts";
import type { HeartbeatStatistics } from "./heartbeat-record.ts";
import { ReceivedMediaReader, type ReceivedMedia } from "./received-media.ts";
import { SentMediaReader, type SentMedia } from "./sent-media.ts";
import { findMediaPath, readReports, type WebRtcReport } from "./webrtc-reports.ts";

/**
 * Stands in as long as there is no earlier heartbeat to measure from.
 */
const FIRST_INTERVAL_SECONDS = 2;
/**
 * A slower read is only logged; its reports are used all the same.
 */
const SLOW_READ_MS = 2000;
/**
 * Never changed in place: each heartbeat puts a new sample in its stead, so a reset can hand out
 * this one again.
 */
const NOTHING: MediaSample = { sent: undefined, received: [], playout: undefined };

/** Reads what the connections of a room count, for its heartbeat and for the tracks themselves. */
export class StatsCollector {
  totalBytesSent = 0;
  totalBytesReceived = 0;

  private readonly sentMedia: SentMediaReader;
  private readonly receivedMedia: ReceivedMediaReader;
  private previousSample = NOTHING;
  private previousTime: number | undefined;

  constructor(
    private readonly room: Room,
    private readonly log: ScopedLogger,
  ) {
    this.sentMedia = new SentMediaReader(log);
    this.receivedMedia = new ReceivedMediaReader(room, log);
  }

  /** What is sent suffers from what the line carries, as far as the browser tells. */
  get isOutgoingLinePoor(): boolean {
    // The reader keeps its last verdict when the uplink goes, so that verdict counts only while
    // there is one.
    return this.room.uplinkConnection !== null && this.sentMedia.line.isPoor;
  }

  async getStatsReport({
    uplinkConnection,
    downlinkConnections,
    freezeMap,
  }: {
    uplinkConnection: Uplink | null;
    downlinkConnections: ReadonlyMap<string, Downlink>;
    freezeMap: Pick<FreezeMonitorMap, "get">;
  }): Promise<HeartbeatStatistics> {
    // Undefined makes each link read its own connection. An empty list doesn't: the room then has
    // a shared connection with nothing to tell, and the streams come out missing or as zeros.
    const sharedReports = await this.readSharedConnection();
    const received: ReceivedMedia[] = [];
    for (const downlink of downlinkConnections.values()) {
      received.push(await this.getReceiverStats(downlink, sharedReports));
    }
    const current: MediaSample = {
      sent: uplinkConnection
        ? await this.getSenderStats(uplinkConnection, sharedReports)
        : undefined,
      received,
      playout: findPlayout(sharedReports),
    };
    // Taken after the reads have been waited for, so the time they cost belongs to the interval.
    const seconds = this.getInterval();
    const statistics = describeInterval({
      previous: this.previousSample,
      current,
      seconds,
      freezeMap,
    });
    this.noteAudioDelays(statistics);
    const isCapturing = (statistics.msg_device_info.uint32_audio_capture_cost ?? 0) > 0;
    if (current.sent && isCapturing) {
      // Without plug-ins there is no processed level and the microphone's own is used. A processed
      // level of 0 is kept, since it means silence.
      const { processedAudioLevel = current.sent.audio.micAudioLevel } = current.sent;
      uplinkConnection?.localMainAudioTrack?.updateAfter3aSilenceStartTime(processedAudioLevel);
    }
    this.previousSample = current;
    // Must stay behind the reads: the sender's capture rate and the interval above both reckon
    // from the old time.
    this.previousTime = Date.now();
    return statistics;
  }

  /**
   * Can also be called on its own, and then reads the uplink's connection itself. It still moves
   * the watched state on and replaces the tracks' `stat`.
   */
  async getSenderStats(
    uplink: Uplink,
    sharedReports?: readonly WebRtcReport[],
  ): Promise<SentMedia> {
    const reports = sharedReports ?? (await this.readLink(uplink, "sender"));
    const media = this.sentMedia.read(uplink, reports, this.getInterval());
    const { audio, video, auxiliary } = media;
    // The path's count goes first. If it is 0 or unknown, the bytes of the streams are added up
    // instead.
    this.totalBytesSent =
      findMediaPath(reports).bytesSent || audio.bytesSent + video.bytesSent + auxiliary.bytesSent;
    // A round trip of 0 means unknown here, so the room's own measurement takes its place, if
    // there is one.
    media.rtt ||= this.room.networkQuality?.uplinkRTT ?? 0;

    // Both sound tracks share one object, so a change through one shows in the other.
    for (const track of [uplink.localMainAudioTrack, uplink.localAuxAudioTrack]) {
      if (track) track.stat = audio;
    }
    // The object is replaced as a whole. It carries `framesCaptured`, from which the next read
    // works out the camera's rate.
    if (uplink.localMainVideoTrack) uplink.localMainVideoTrack.stat = video;
    if (uplink.localAuxVideoTrack) uplink.localAuxVideoTrack.stat = auxiliary;
    return media;
  }

  async getReceiverStats(
    downlink: Downlink,
    sharedReports?: readonly WebRtcReport[],
  ): Promise<ReceivedMedia> {
    const reports = sharedReports ?? (await this.readLink(downlink, "receiver"));
    const media = this.receivedMedia.read(downlink, reports);
    const { audio, video, auxiliary } = media;
    const streams = [audio, video, auxiliary];
    // Missing streams add nothing when the path has no count of its own.
    this.totalBytesReceived =
      findMediaPath(reports).bytesReceived ||
      streams.reduce((sum, stream) => sum + (stream?.bytesReceived ?? 0), 0);
    media.rtt ||= this.room.networkQuality?.uplinkRTT ?? 0;
    return media;
  }

  /** For the next call. */
  reset(): void {
    this.previousSample = NOTHING;
    this.previousTime = undefined;
    this.sentMedia.reset();
    this.receivedMedia.reset();
    const video = this.room.localMainVideoTrack;
    // The track may outlive the call. With its count at 0, the next read takes the source's rate
    // instead of a difference that reaches back into the last call.
    if (video) video.stat.framesCaptured = 0;
  }

  /** In seconds, since the last heartbeat. */
  private getInterval(): number {
    if (this.previousTime === undefined) return FIRST_INTERVAL_SECONDS;
    return (Date.now() - this.previousTime) / 1000;
  }

  /** Once for everybody who rides on it; nothing when the room has none. */
  private async readSharedConnection(): Promise<WebRtcReport[] | undefined> {
    const { singlePC } = this.room;
    if (!singlePC) return undefined;

    const connection = singlePC.getPeerConnection();
    const startTime = performance.now();
    // A shared connection that isn't there yet gives an empty list and not undefined, so the links
    // don't go looking for their own.
    const reports = connection ? await readReports(connection) : [];
    const cost = Math.round(performance.now() - startTime);
    if (cost > SLOW_READ_MS) this.log.warn(`getStats cost ${cost}ms`);
    return reports;
  }

  /**
   * A link without a connection, or one whose reading fails, gives an empty list. One broken link
   * thus doesn't cost the heartbeat its figures on the others.
   */
  private async readLink(link: MediaLink, role: "sender" | "receiver"): Promise<WebRtcReport[]> {
    const connection = link.getPeerConnection();
    if (!connection) return [];
    try {
      return await readReports(connection);
    } catch (error) {
      this.log.warn(`failed to getStats on ${role} connection`, error);
      return [];
    }
  }

  /**
   * Carries the sound delay from the finished record back to the tracks. Users who are no longer
   * published are passed over, and a missing figure leaves the old one; a 0 is written.
   */
  private noteAudioDelays({ msg_down_stream_info: users }: HeartbeatStatistics): void {
    for (const { msg_user_info: user, msg_audio_status: audio } of users) {
      const track = this.room.remotePublishedUserMap.get(user.str_identifier)?.remoteAudioTrack;
      if (track && audio.uint32_audio_cache_ms !== undefined) {
        track.stat.jitterBufferDelay = audio.uint32_audio_cache_ms;
      }
    }
  }
}

/**
 * Undefined when the browser has no such entry, which is different from an entry whose durations
 * are 0.
 */
function findPlayout(reports: readonly WebRtcReport[] = []): MediaSample["playout"] {
  const report = reports.find(({ type }) => type === "media-playout");
  return (
    report && {
      total: report.totalSamplesDuration ?? 0,
      synthesized: report.synthesizedSamplesDuration ?? 0,
    }
  );
}
