/*
 * Decides whether publishing a track has worked, from two independent signs: the track's publish
 * flag and the bytes its encoder has sent. A run settles its promise through whichever comes
 * first, the flag listeners or a timer that looks at the encoder after ten seconds. A bad uplink
 * or too few heartbeats count as success, since missing bytes prove nothing then. A silent encoder
 * gets one retry, if the track offers one, before the failure is emitted and thrown.
 */
import { LocalTrackEvent, NetworkQualityValue, type VideoCodec } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { getDeviceModel, getOsNumber, getPlatformName } from "../base/platform/system.ts";
import { AudioKVKey, VideoKVKey } from "../base/reports/counter-keys.ts";
import { countResult, kvStatManager } from "../base/reports/counters.ts";
import { eventLogger } from "../base/reports/event-log.ts";
import { INIT } from "../base/state-machine.ts";
import { delay } from "../base/waiting.ts";
import type { Room } from "../room/room.ts";
import type { LocalTrack } from "./local-track.ts";

const ENCODE_CHECK_DELAY_MS = 10_000;
/** Fewer in that time, and the statistics say nothing. */
const NEEDED_HEARTBEATS = 3;
const SECOND_CHANCE_MS = 5000;

const CODEC_KEYS: ReadonlyMap<VideoCodec, number> = new Map([
  ["h264", VideoKVKey.ENCODE_H264_RESULT],
  ["h265", VideoKVKey.ENCODE_H265_RESULT],
  ["vp8", VideoKVKey.ENCODE_VP8_RESULT],
]);

interface SendingStart {
  heartbeatCount: number;
  totalFrames: number | undefined;
}

/** Makes sure that a published track arrives: the service lists it, and its encoder sends something. */
export class PublishCheck {
  /**
   * Belongs to the latest run; cancel needs it to stop the encoder check.
   */
  private encodeCheckTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly track: LocalTrack) {}

  /** Done as soon as one of both is certain; fails when the track is taken back or its encoder sends nothing. */
  run(room: Room): Promise<void> {
    const { track } = this;
    return new Promise((resolve, reject) => {
      // Resolving here doesn't return: the timer below is still set, so a track that already has
      // its flag gets its encoder checked too. A failure then can't change the settled promise,
      // but it is still counted and emitted.
      if (track.hasFlag || track.isOff) resolve();
      else if (track.isPublishing) this.waitForFlag(room, resolve, reject);
      else {
        reject(createAbortion());
        return;
      }
      if (isUplinkBad(room)) {
        resolve();
        return;
      }

      // Taken now, so that the check can compare against what has happened since the start.
      const start = { heartbeatCount: room.heartbeatCount, totalFrames: this.countFrames() };
      // The false answer settles nothing and leaves the promise to the flag listeners.
      this.encodeCheckTimer = setTimeout(
        () => this.checkEncoder(room, start).then((isSending) => isSending && resolve(), reject),
        ENCODE_CHECK_DELAY_MS,
      );
    });
  }

  /**
   * Stops only the timer. The promise isn't settled by this, and the listeners of waitForFlag stay
   * until one of their own events comes.
   */
  cancel(): void {
    clearTimeout(this.encodeCheckTimer);
  }

  private waitForFlag(room: Room, resolve: () => void, reject: (error: Error) => void): void {
    const { track } = this;
    const handleFlagChange = () => {
      // The event comes from the room, so it may arrive while this track still lacks its flag;
      // then the waiting goes on.
      if (!track.hasFlag) return;
      stopWaiting();
      resolve();
    };
    const handleAbortion = () => {
      stopWaiting();
      reject(createAbortion());
    };
    // Takes off all three listeners together, so that the first outcome is the only one.
    const stopWaiting = () => {
      room.off("local-publish-flag-changed", handleFlagChange);
      track.off(INIT, handleAbortion);
      track.off("ready", handleAbortion);
    };
    room.on("local-publish-flag-changed", handleFlagChange);
    track.on(INIT, handleAbortion);
    track.on("ready", handleAbortion);
  }

  /** Answers nothing where nothing can be said: a track that captures nothing has nothing to send. */
  private async checkEncoder(room: Room, start: SendingStart): Promise<boolean> {
    const { track } = this;
    // With 7 heartbeats at the start and 9 now, the difference is 2, less than 3, and the track
    // passes unchecked.
    if (isUplinkBad(room) || room.heartbeatCount - start.heartbeatCount < NEEDED_HEARTBEATS)
      return true;
    if (!(track.isPublishing || track.isPublished) || !track.isMediaTrackActive) return false;

    const totalFrames = this.countFrames();
    // Without the first condition, two missing counts would be equal and warn on platforms that
    // don't count frames. This only warns; the bytes sent decide.
    if (totalFrames !== undefined && totalFrames === start.totalFrames)
      track.log.warn(`capture totalFrames is 0 during encode check, totalFrames ${totalFrames}`);
    const hasSentData = this.hasSentData();
    this.reportEncoder(room, hasSentData);
    if (hasSentData) return true;

    const codec = track.isAudio ? "" : `${room.videoCodec || "h264"} `.toUpperCase();
    track.log.warn(`${codec}encode failed`);
    if (await this.retryEncoder()) return true;

    // Emitted before the throw, so listeners hear of it even when the promise was resolved long
    // ago by the flag.
    track.emit(LocalTrackEvent.ENCODE_FAILED, track);
    throw new CoreRtcError({
      code: track.isAudio ? CoreErrorCode.AUDIO_ENCODE_FAILED : CoreErrorCode.VIDEO_ENCODE_FAILED,
      message: `${track.strMediaType} encode failed`,
    });
  }

  private reportEncoder({ videoCodec, userId }: Room, isWorking: boolean): void {
    const { isAudio, kind } = this.track;
    const codecKey = CODEC_KEYS.get(videoCodec || "h264");
    // Every check that gets this far is counted, good or bad; the system and device details below
    // are added for failures only.
    countResult(
      isAudio ? [AudioKVKey.ENCODE_RESULT] : [VideoKVKey.ENCODE_RESULT, codecKey],
      isWorking,
    );
    if (isWorking) return;

    const key = isAudio ? AudioKVKey.ENCODE_FAILED_OS : VideoKVKey.ENCODE_FAILED_OS;
    const device = getDeviceModel() || getPlatformName();
    kvStatManager.addEnum({ key, value: getOsNumber() });
    eventLogger.uploadEvent({ log: `stat-encode-failed-${kind}-${device}`, userId });
  }

  private async retryEncoder(): Promise<boolean> {
    const { track } = this;
    // The retry is optional on the track. If it rejects, the error goes straight to the caller of
    // run, and ENCODE_FAILED isn't emitted.
    if (!track.retryEncodeFailed) return false;

    track.log.warn("retry encode");
    await track.retryEncodeFailed(track);
    if (this.isArriving()) return true;

    // Only a track that isn't arriving right after the retry costs these five seconds more.
    await delay(SECOND_CHANCE_MS);
    return this.isArriving();
  }

  private isArriving(): boolean {
    return this.hasSentData() || this.track.hasFlag;
  }

  private hasSentData(): boolean {
    return this.track.stat.bytesSent > 0;
  }

  /** Some platforms don't. */
  private countFrames(): number | undefined {
    const track = this.track.mediaTrack as { stats?: { totalFrames?: number } } | null;
    return track?.stats?.totalFrames;
  }
}

function isUplinkBad(room: Room): boolean {
  const quality = room.networkQuality?.uplinkNetworkQuality ?? NetworkQualityValue.UNKNOWN;
  // POOR itself still counts as good enough; only values above it excuse a track.
  return quality > NetworkQualityValue.POOR;
}

function createAbortion(): CoreRtcError {
  return new CoreRtcError({ code: CoreErrorCode.API_CALL_ABORTED, message: "publish aborted" });
}
