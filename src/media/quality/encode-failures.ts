/*
 * Looks in each heartbeat for a published camera or microphone that has sent before but is no
 * longer encoded, and uploads an event once this has lasted three beats. `check` judges the record
 * against the room's tracks, and `note` keeps a separate count for sound and pictures between the
 * beats.
 */
import { MULTI_VIDEO_DATA_TYPE } from "../base/enums.ts";
import { eventLogger, KIBANA_EVENT } from "../base/reports/event-log.ts";
import type { Room } from "../room/room.ts";
import type { LocalTrack } from "../track/local-track.ts";
import type { HeartbeatReport } from "./heartbeat-record.ts";

/** So many heartbeats in a row make a failure. */
const FAILURE_BEATS = 3;

type Kind = "audio" | "video";

const EVENT_TYPES: Readonly<Record<Kind, string>> = {
  audio: KIBANA_EVENT.AUDIO_ENCODE_FAILED_DURING_CALL,
  video: KIBANA_EVENT.VIDEO_ENCODE_FAILED_DURING_CALL,
};

/** Tells the report service when a microphone or a camera goes on, but its encoder has stopped. */
export class EncodeFailures {
  private readonly beats: Record<Kind, number> = { audio: 0, video: 0 };

  constructor(private readonly room: Room) {}

  check({ msg_up_stream_info: sent }: HeartbeatReport): void {
    const tracks = [...this.room.localTracks];
    const camera = tracks.find(({ kind, isScreen }) => kind === "video" && !isScreen);
    // The track must have sent something already, so that one just starting is no failure. A beat
    // that stops here leaves the count as it was.
    if (camera && !camera.isUseCustomSource && hasSent(camera)) {
      for (const picture of sent.msg_video_status) {
        if (picture.uint32_video_stream_type !== MULTI_VIDEO_DATA_TYPE.MULTI_DATA_BIG_IMG) continue;

        const isEncoded =
          picture.uint32_video_codec_bitrate > 0 || picture.uint32_video_enc_fps > 0;
        const isCaptured = picture.uint32_video_capture_fps > 0;
        // An encoder without captured pictures has nothing to do, so that is not held against it.
        this.note("video", isCaptured && !isEncoded && camera.isPublished);
      }
    }

    const microphone = tracks.find(({ kind }) => kind === "audio");
    if (microphone && hasSent(microphone)) {
      const isEncoded = sent.msg_audio_status.uint32_audio_codec_bitrate > 0;
      this.note("audio", !isEncoded && microphone.isPublished);
    }
  }

  private note(kind: Kind, isFailing: boolean): void {
    this.beats[kind] = isFailing ? this.beats[kind] + 1 : 0;
    // Compared for equality, so a long failure is told once, at its third beat. A good beat sets
    // the count to 0, and a later failure is told again.
    if (this.beats[kind] !== FAILURE_BEATS) return;

    eventLogger.uploadEvent({ log: `stat-${EVENT_TYPES[kind]}`, userId: this.room.userId });
  }
}

function hasSent({ isMediaTrackActive, stat }: LocalTrack): boolean {
  return isMediaTrackActive && stat.bytesSent > 0;
}
