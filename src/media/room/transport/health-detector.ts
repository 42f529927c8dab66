/*
 * Raises an alarm when an H.264 hardware encoder keeps up its frame rate but stays below half the
 * wanted bitrate. A codec change of the local user's own picture switches the listening to the
 * room's heartbeat reports on or off. Each report outside the pause updates two ratios, which are
 * then judged together, and a run of bad reports leads to the event. The counter and the time of
 * the last alarm carry over from report to report.
 */
import { Emitter } from "#common";

import { HealthDetectorEvent, MULTI_VIDEO_DATA_TYPE, VideoCodec } from "../../base/enums.ts";
import {
  INNER_EVENT,
  innerEmitter,
  type CodecImplementationChange,
} from "../../base/internal-events.ts";
import { environment } from "../../base/platform/environment.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { HeartbeatReportWithTraffic } from "../../quality/heartbeat-record.ts";
import type { Room } from "../room.ts";

const { MULTI_DATA_BIG_IMG, MULTI_DATA_AUX_IMG } = MULTI_VIDEO_DATA_TYPE;
const BITS_IN_KILOBIT = 1000;
const BAD_BITRATE_HEALTH = 0.5;
const GOOD_FPS_HEALTH = 0.9;
/**
 * Three bad reports pass without an alarm; the fourth raises it.
 */
const TOLERATED_BAD_REPORTS = 3;
const PAUSE_AFTER_ALARM_MS = 30_000;

/** Notices when the hardware encodes every frame of the camera, but with far too few bits. */
export class HealthDetector extends Emitter<{
  [HealthDetectorEvent.BAD_HEALTH]: [problem: { isAux: boolean }];
}> {
  private readonly log: ScopedLogger;
  /**
   * Both ratios begin as healthy and keep their last value when a report lacks the numbers for
   * them.
   */
  private mainFpsHealth = 1;
  private mainBitrateHealth = 1;
  private badReports = 0;
  private lastAlarmTime = 0;

  constructor(private readonly room: Room) {
    super();
    this.log = room.getLogger().createChild({ id: "h-d" });
    // On other platforms nothing is ever subscribed, so the detector stays idle.
    if (environment.IS_ANDROID || !environment.IS_CHROME) return;

    innerEmitter.on(
      INNER_EVENT.VIDEO_CODEC_IMPLEMENTATION_CHANGED,
      this.handleImplementation,
      this,
    );
  }

  destroy(): void {
    innerEmitter.off(
      INNER_EVENT.VIDEO_CODEC_IMPLEMENTATION_CHANGED,
      this.handleImplementation,
      this,
    );
    this.room.off("heartbeat-report", this.handleReport, this);
  }

  private handleImplementation(change: CodecImplementationChange): void {
    const { userId, remoteUserId, streamType, isHWCodec, codec } = change;
    const isOwnCamera =
      userId === this.room.userId && !remoteUserId && streamType !== MULTI_DATA_AUX_IMG;
    if (!isOwnCamera || codec !== VideoCodec.H264) return;

    if (isHWCodec) this.room.on("heartbeat-report", this.handleReport, this);
    else this.room.off("heartbeat-report", this.handleReport, this);
  }

  private handleReport({ msg_up_stream_info }: HeartbeatReportWithTraffic): void {
    // Reports during the pause are dropped unread, so they neither raise nor clear the count.
    if (Date.now() - this.lastAlarmTime < PAUSE_AFTER_ALARM_MS) return;

    const profile = this.room.localMainVideoTrack?.profile;
    const status = msg_up_stream_info.msg_video_status.find(
      ({ uint32_video_stream_type }) => uint32_video_stream_type === MULTI_DATA_BIG_IMG,
    );
    // A zero or absent rate leaves the old ratio in place, which also avoids dividing by zero.
    if (status?.uint32_video_enc_fps && status.uint32_video_capture_fps) {
      this.mainFpsHealth = status.uint32_video_enc_fps / status.uint32_video_capture_fps;
    }
    if (status?.uint32_video_codec_bitrate && profile) {
      // A reported 600,000 becomes 600; against a profile of 1500 the health is 0.4, which is bad.
      const bitrate = status.uint32_video_codec_bitrate / BITS_IN_KILOBIT;
      this.mainBitrateHealth = bitrate / profile.bitrate;
    }
    this.judge();
  }

  private judge(): void {
    const { mainBitrateHealth, mainFpsHealth } = this;
    this.log.debug(`mainBitrateHealth: ${mainBitrateHealth} mainFpsHealth: ${mainFpsHealth}`);
    // Only a ratio above 0.5 clears the count. Exactly 0.5, or a low bitrate together with a low
    // frame rate, leaves it as it is.
    if (mainBitrateHealth > BAD_BITRATE_HEALTH) this.badReports = 0;
    if (mainBitrateHealth >= BAD_BITRATE_HEALTH || mainFpsHealth <= GOOD_FPS_HEALTH) return;

    this.badReports++;
    if (this.badReports <= TOLERATED_BAD_REPORTS) return;

    // Cleared before the event goes out, so the next alarm needs four new bad reports after the
    // pause.
    this.badReports = 0;
    this.lastAlarmTime = Date.now();
    this.log.warn(`bad main bitrate health: ${mainBitrateHealth}`);
    this.emit(HealthDetectorEvent.BAD_HEALTH, { isAux: false });
  }
}
