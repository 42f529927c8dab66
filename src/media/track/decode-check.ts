/*
 * Waits five seconds once a published track is being checked, then judges by the player's state,
 * the audio level or the count of decoded frames whether media that arrived is also played. A
 * decode error from the player cuts the wait short. Both ways lead to a report: counters, and on
 * failure also an uploaded event, log warnings and "decode-failed" on the track. A running check
 * holds one timer and two listeners, which stop() removes together before anything is reported.
 */
import type { VideoCodec } from "../base/enums.ts";
import { getDeviceModel, getOsNumber, getPlatformName } from "../base/platform/system.ts";
import { AudioKVKey, DecoderKVKey } from "../base/reports/counter-keys.ts";
import { countResult, kvStatManager } from "../base/reports/counters.ts";
import { eventLogger } from "../base/reports/event-log.ts";
import type { RemoteTrack } from "./remote-track.ts";

const DECODE_CHECK_DELAY_MS = 5000;

const CODEC_KEYS: ReadonlyMap<VideoCodec, number> = new Map([
  ["h264", DecoderKVKey.DECODE_H264_RESULT],
  ["h265", DecoderKVKey.DECODE_H265_RESULT],
  ["vp8", DecoderKVKey.DECODE_VP8_RESULT],
]);

/** Finds out whether what has come of a subscribed track can also be heard or seen. Of whoever is muted nothing comes. */
export class DecodeCheck {
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly track: RemoteTrack) {}

  /** Takes the place of a check that still runs. */
  start(): void {
    // start() is also the handler of "remote-publish-changed", so without this each change would
    // leave one more timer running. While the track is unpublished only that listener stays, and
    // publishing again begins a fresh wait.
    this.stop();
    const { track } = this;
    track.on("remote-publish-changed", this.start, this);
    if (!track.isRemotePublished) return;

    track.player.on("error", this.handlePlayerError, this);
    this.timer = setTimeout(() => this.finish(), DECODE_CHECK_DELAY_MS);
  }

  stop(): void {
    const { track } = this;
    clearTimeout(this.timer);
    track.off("remote-publish-changed", this.start, this);
    track.player.off("error", this.handlePlayerError, this);
  }

  private handlePlayerError(error: unknown): void {
    if ((error as Partial<MediaError>).code !== MediaError.MEDIA_ERR_DECODE) return;

    // Must come before the report, or the timer would tell of the same failure a second time.
    this.stop();
    this.reportFailure(error);
  }

  private finish(): void {
    this.stop();
    const { track } = this;
    // Silence proves nothing unless the track is subscribed, play was called and bytes came in.
    // Otherwise neither success nor failure is counted.
    const isExpected = track.isSubscribed && track.isPlayCalled && track.stat.bytesReceived > 0;
    if (!isExpected || track.ignoreDecodeError) return;
    if (track.player.isPlaying || this.hasDecoded()) this.reportDecoder(true);
    else this.reportFailure(0);
  }

  private hasDecoded(): boolean {
    const { track } = this;
    return track.isAudio ? track.getAudioLevel() > 0 : track.stat.framesDecoded > 0;
  }

  private reportDecoder(isWorking: boolean): void {
    const { isAudio, kind, room } = this.track;
    const codecKey = CODEC_KEYS.get(room.downlinkVideoCodec || "h264");
    countResult(
      isAudio ? [AudioKVKey.DECODE_RESULT] : [DecoderKVKey.DECODE_RESULT, codecKey],
      isWorking,
    );
    if (isWorking) return;

    const key = isAudio ? AudioKVKey.DECODE_FAILED_OS : DecoderKVKey.DECODE_FAILED_OS;
    const device = getDeviceModel() || getPlatformName();
    kvStatManager.addEnum({ key, value: getOsNumber() });
    eventLogger.uploadEvent({
      log: `stat-decode-failed-${kind}-${device}`,
      userId: room.userId,
    });
  }

  /**
   * `error` is passed on to those who listen for "decode-failed": the player's error, or 0 when
   * the wait ran out with nothing decoded.
   */
  private reportFailure(error: unknown): void {
    const { track } = this;
    const { isAudio, room, log } = track;
    this.reportDecoder(false);
    if (!isAudio) log.warn(`${room.downlinkVideoCodec || "h264"} decode failed`);
    const result = isAudio
      ? `audioLevel: ${track.getAudioLevel()}`
      : `framesDecoded: ${this.hasDecoded()}`;
    log.warn(`decode failed: isPlaying: ${track.player.isPlaying} ${result}`);
    track.emit("decode-failed", error);
  }
}
