/*
 * Listens to one room's network readings and heartbeats and gathers them into means for the report
 * at the end of a call. Each event adds one sample, and `describe` turns the means into the local
 * part of the record, while round trip, loss and capture cost are read directly. `close` ends the
 * listening only, so what was gathered can still be read afterwards.
 */
import { INNER_EVENT } from "../../base/internal-events.ts";
import type { Room } from "../../room/room.ts";
import type { UpStreamVideo } from "../heartbeat-record.ts";
import { RoomListener, type Contents } from "../room-listener.ts";
import { Mean } from "./mean.ts";
import { addLevel } from "./received-quality.ts";
import type { LocalStatistics } from "./report-record.ts";

/**
 * So many capture costs fill one mean; then the next begins.
 */
const COSTS_IN_MEAN = 100;

/** Gathers how well the own media left during a call. */
export class SentQuality {
  readonly rtt = new Mean();
  readonly loss = new Mean();
  private readonly fps = new Mean();
  private readonly bitrate = new Mean();
  private readonly width = new Mean();
  private readonly height = new Mean();
  private readonly audioLevel = new Mean();
  private captureCosts = new Mean();
  private knownCaptureCost: number | undefined;
  private beatsWithoutCapture = 0;
  private readonly listener = new RoomListener(this);

  constructor(readonly room: Room) {
    // The handlers use `this` but are passed as bare methods, so they depend on the listener,
    // which was given this object, to call them on it.
    this.listener
      .on(INNER_EVENT.NETWORK_QUALITY, this.handleNetworkQuality)
      .on(INNER_EVENT.HEARTBEAT_REPORT, this.handleHeartbeat);
  }

  /** Nothing when no sound was captured. */
  get audioCaptureCost(): number | undefined {
    // The mean of the last full hundred wins over the one being gathered, which counts only until
    // the first hundred is complete.
    return this.knownCaptureCost ?? (this.captureCosts.value || undefined);
  }

  describe(silenceDuration: number): LocalStatistics {
    // Rounded down because both share one number: 1280 by 720 becomes 1280 * 65536 + 720 =
    // 83,886,800, and half a pixel of width would spill 32,768 into the height.
    const [width, height] = [this.width, this.height].map(({ value }) => Math.floor(value));
    return {
      uint32_audio_capture_db: 100 * this.audioLevel.value,
      uint32_video_big_capture_fps: this.fps.value,
      uint32_video_big_bitrate: this.bitrate.value,
      uint32_video_big_resolution: width * 2 ** 16 + height,
      uint32_audio_capture_thread_health_zero_cnt: this.beatsWithoutCapture,
      uint32_after3a_silence_duration: silenceDuration,
    };
  }

  close(): void {
    this.listener.close();
  }

  private handleNetworkQuality({ uplink }: Contents<"NETWORK_QUALITY">): void {
    this.rtt.add(uplink.rtt);
    this.loss.add(uplink.loss);
  }

  private handleHeartbeat({ report }: Contents<"HEARTBEAT_REPORT">): void {
    const { msg_video_status: pictures, msg_audio_status: sound } = report.msg_up_stream_info;
    const [mainPicture] = pictures as [UpStreamVideo?];
    // Without a picture the means get no sample, as zeros would pull them down.
    if (mainPicture) this.addPicture(mainPicture);
    addLevel(this.audioLevel, sound.uint32_audio_level);
    this.addCaptureCost(report.msg_device_info.uint32_audio_capture_cost);
  }

  private addPicture(picture: UpStreamVideo): void {
    this.fps.add(picture.uint32_video_enc_fps);
    this.bitrate.add(picture.uint32_video_codec_bitrate);
    this.width.add(picture.uint32_video_width);
    this.height.add(picture.uint32_video_height);
  }

  private addCaptureCost(cost: number | undefined): void {
    if (cost) this.captureCosts.add(cost);
    const microphone = this.room.audioManager.localAudioTrack;
    // Only an exact 0 counts. A missing cost says that there was nothing to compare, and a muted
    // microphone may well be still.
    if (cost === 0 && microphone && !microphone.muted) this.beatsWithoutCapture++;
    if (this.captureCosts.count < COSTS_IN_MEAN) return;

    this.knownCaptureCost = this.captureCosts.value;
    // Without a new mean the count would stay above the limit, and each further cost would replace
    // the known value.
    this.captureCosts = new Mean();
  }
}
