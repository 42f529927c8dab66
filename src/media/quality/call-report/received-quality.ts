/*
 * Gathers how the media of remote users arrived and reduces it to one StreamQuality per stream. A
 * publish event opens the figures of a stream, heartbeats add rates, sizes and sound levels,
 * network events add loss and delays, and the first playing event fixes the time of the first
 * picture. Heartbeat and player figures for a stream that hasn't been opened are dropped. Streams
 * are kept by `getStreamKey` and network figures by user id, so the main and auxiliary streams of
 * a user share the same loss and delays.
 */
import {
  AUDIO_LEVEL_SCALE,
  MULTI_VIDEO_DATA_TYPE,
  PlayerState,
  RemoteStreamType,
  UserRoleNumber,
} from "../../base/enums.ts";
import { INNER_EVENT } from "../../base/internal-events.ts";
import { VideoKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import { MutedFlag } from "../../protocol/index.ts";
import type { Room } from "../../room/room.ts";
import type { Downlink } from "../../room/transport/downlink.ts";
import type { RemoteVideoTrack } from "../../track/remote-video-track.ts";
import type { DownStreamAudio, DownStreamVideo } from "../heartbeat-record.ts";
import { RoomListener, type Contents } from "../room-listener.ts";
import { getStreamKey } from "../stream-key.ts";
import { LONGEST_WAIT_MS, type CallTimes } from "./call-times.ts";
import type { FirstFrames } from "./first-frames.ts";
import { Mean } from "./mean.ts";
import type { StreamQuality } from "./report-record.ts";

const { MULTI_DATA_BIG_IMG, MULTI_DATA_AUX_IMG } = MULTI_VIDEO_DATA_TYPE;
/**
 * Stretches a share between 0 and 1 so that it survives the rounding to integers: 0.987654 becomes
 * 987 654.
 */
const ALL_PICTURES = 1_000_000;

/** What was measured of one remote stream. */
class StreamFigures {
  readonly fps = new Mean();
  readonly videoBitrate = new Mean();
  readonly audioBitrate = new Mean();
  readonly audioLevel = new Mean();
  width = 0;
  height = 0;
  /**
   * The latest share of decoded among received frames, not a mean. It is 0 until frames are
   * received.
   */
  decodedShare = 0;
  /**
   * A sum over the heartbeats, which the report limits to the play time.
   */
  audioBlockTime = 0;
  audioBufferDelay = 0;
  /** From the start of the join until the first picture was shown. */
  firstPictureTime: number | undefined;

  constructor(
    readonly userId: string,
    readonly tinyId: string,
    readonly streamType: RemoteStreamType,
  ) {}
}

/** What was measured of the way from one remote user. */
class NetworkFigures {
  readonly loss = new Mean();
  readonly audioDelay = new Mean();
  readonly videoDelay = new Mean();
}

/** Gathers how well the media of the others came during a call. */
export class ReceivedQuality {
  private readonly streams = new Map<string, StreamFigures>();
  private readonly networks = new Map<string, NetworkFigures>();
  private readonly listener = new RoomListener(this);

  constructor(
    readonly room: Room,
    private readonly times: CallTimes,
    private readonly firstFrames: FirstFrames,
  ) {
    this.listener
      .on(INNER_EVENT.REMOTE_PUBLISH_STATE_CHANGED, this.handlePublishState)
      .on(INNER_EVENT.PLAYER_STATE_CHANGED, this.handlePlayerState)
      .on(INNER_EVENT.NETWORK_QUALITY, this.handleNetworkQuality)
      .on(INNER_EVENT.HEARTBEAT_REPORT, this.handleHeartbeat);
  }

  describe(): StreamQuality[] {
    // Streams aren't removed when a user stops publishing, so those that ended before the leave
    // are told as well.
    return [...this.streams].map(([key, stream]) => this.describeStream(key, stream));
  }

  close(): void {
    this.listener.close();
  }

  private handlePublishState({
    prevMuteState: before,
    muteState: now,
  }: Contents<"REMOTE_PUBLISH_STATE_CHANGED">): void {
    // Sound, big and small picture form one main stream. Only the step from none of them to at
    // least one opens it; a camera turned on while the sound is already there adds nothing.
    const hasMain = ({ hasAudio, hasVideo, hasSmall }: typeof now) =>
      hasAudio || hasVideo || hasSmall;
    if (!hasMain(before) && hasMain(now)) this.addStream(now.userId, RemoteStreamType.Main);
    if (!before.hasAuxiliary && now.hasAuxiliary) this.addStream(now.userId, RemoteStreamType.Aux);
  }

  private handlePlayerState({ track, state }: Contents<"PLAYER_STATE_CHANGED">): void {
    if (!track.isRemote || track.isAudio || state !== PlayerState.PLAYING) return;

    const { userId, streamType } = track;
    const stream = this.streams.get(getStreamKey(userId, streamType));
    const bit = streamType === RemoteStreamType.Main ? MutedFlag.VIDEO : MutedFlag.AUX;
    // Undefined marks a picture that hasn't been shown, so a measured time of 0 would count as
    // done. Later plays don't change the time.
    if (!stream || stream.firstPictureTime !== undefined) return;
    // A stream published after the user entered would show how late it began, not how long the
    // user waited for it.
    if (!this.firstFrames.wasPublished(userId, bit)) return;

    stream.firstPictureTime = Date.now() - this.times.enter.uint64_start_time;
    // The counter gets the full time, while the report caps it: 10 000 goes here as it is and
    // becomes 5000 there.
    kvStatManager.addNumber({ key: VideoKVKey.FIRST_PICTURE_TIME, value: stream.firstPictureTime });
  }

  private handleNetworkQuality({ downlinks }: Contents<"NETWORK_QUALITY">): void {
    for (const { userId, loss, audioDelay, videoDelay } of downlinks) {
      const network = this.networks.get(userId) ?? new NetworkFigures();
      this.networks.set(userId, network);
      // A loss of 0 is a real measurement and counts, while a delay of 0 means that it isn't
      // known. Samples of 0 and 10 give a loss of 5, but 0 and 30 give a delay of 30.
      network.loss.add(loss);
      network.audioDelay.addKnown(audioDelay);
      network.videoDelay.addKnown(videoDelay);
    }
  }

  private handleHeartbeat({ report }: Contents<"HEARTBEAT_REPORT">): void {
    for (const record of report.msg_down_stream_info) {
      const { str_identifier: userId } = record.msg_user_info;
      const user = this.room.remotePublishedUserMap.get(userId);
      // The tracks hang on the user, so a record of somebody who is no longer in the room's map
      // can't be matched.
      if (!user) continue;

      for (const picture of record.msg_video_status) this.addPicture(user, picture);
      const { msg_audio_status: sound } = record;
      // The order matters: with an empty audio status the audio track isn't touched at all.
      if (isComplete(sound) && user.remoteAudioTrack.isSubscribed) this.addSound(user, sound);
    }
  }

  private addStream(userId: string, streamType: RemoteStreamType): void {
    const key = getStreamKey(userId, streamType);
    // This is looked up once, when the stream is opened. If the user isn't in the map by then, "0"
    // stays for the rest of the call.
    const tinyId = this.room.remotePublishedUserMap.get(userId)?.tinyId || "0";
    // A stream that is published again continues its earlier figures.
    if (!this.streams.has(key))
      this.streams.set(key, new StreamFigures(userId, tinyId, streamType));
  }

  private addPicture(user: Downlink, picture: DownStreamVideo): void {
    const track = findTrack(user, picture.uint32_video_stream_type);
    const stream = track && this.streams.get(getStreamKey(user.userId, track.streamType));
    if (!stream) return;

    stream.fps.add(picture.uint32_video_receive_fps);
    stream.videoBitrate.add(picture.uint32_video_codec_bitrate);
    // The first size that isn't 0 stays; a 0 leaves the place open for a later heartbeat.
    stream.width ||= picture.uint32_video_width;
    stream.height ||= picture.uint32_video_height;
    const { framesReceived, framesDecoded } = track.stat;
    // Without received frames the division would give NaN, and the last known share is kept
    // instead.
    if (framesReceived) stream.decodedShare = framesDecoded / framesReceived;
  }

  private addSound(user: Downlink, sound: DownStreamAudio): void {
    const stream = this.streams.get(getStreamKey(user.userId, RemoteStreamType.Main));
    if (!stream) return;

    stream.audioBitrate.add(sound.uint32_audio_codec_bitrate);
    addLevel(stream.audioLevel, sound.uint32_audio_level);
    // A delay of 0 doesn't wipe out one that was known before.
    stream.audioBufferDelay =
      user.remoteAudioTrack.stat.jitterBufferDelay || stream.audioBufferDelay;
    stream.audioBlockTime += sound.uint32_audio_block_time ?? 0;
  }

  private describeStream(key: string, stream: StreamFigures): StreamQuality {
    // Both helpers of the room may be absent, and durations, freezes and counts are 0 then.
    // Blocked times are limited to the play time, so a stream isn't reported as frozen for longer
    // than it played.
    const { callDurationCalculator: durations, badCaseDetector: badCases } = this.room;
    const network = this.networks.get(stream.userId) ?? new NetworkFigures();
    const audioPlayTime = durations?.getDuration(key, "audio") ?? 0;
    const videoPlayTime = durations?.getDuration(key, "video") ?? 0;
    const { dataFreeze = 0, count = 0 } = badCases?.getDataFreezeDuration(key) ?? {};
    const { renderFreeze = 0 } = badCases?.getRenderFreezeDuration(key) ?? {};
    // The detector's word isn't enough: the mean rate must also be below one frame per second. A
    // mean of 0.9 still counts as black, one of 1 doesn't.
    const isBlack = badCases?.isBlackStream(key) === true && Math.floor(stream.fps.value) === 0;
    const isMain = stream.streamType === RemoteStreamType.Main;
    // A mean of 0 stands for no known delay and is left undefined, so that it isn't read as an
    // instant arrival. The total needs both parts: 80 and 40 give 120, while 80 without a buffer
    // delay gives undefined.
    const audioDelay = network.audioDelay.value || undefined;
    return {
      msg_user_info: {
        str_identifier: stream.userId,
        str_tinyid: stream.tinyId,
        uint32_role: UserRoleNumber.ANCHOR,
      },
      uint32_video_avg_fps: stream.fps.value,
      uint32_video_width: stream.width,
      uint32_video_height: stream.height,
      uint32_video_avg_bitrate: stream.videoBitrate.value,
      uint32_video_block_time: Math.min(dataFreeze, videoPlayTime),
      uint32_video_play_time: videoPlayTime,
      uint32_audio_block_time: Math.min(stream.audioBlockTime, audioPlayTime),
      uint32_audio_play_time: audioPlayTime,
      uint32_audio_play_db: 100 * stream.audioLevel.value,
      uint32_avg_down_loss: network.loss.value,
      uint32_stream_type: isMain ? MULTI_DATA_BIG_IMG : MULTI_DATA_AUX_IMG,
      uint32_video_block_count: count,
      uint32_audio_block_count: 0,
      uint32_audio_bitrate: stream.audioBitrate.value,
      uint32_video_black_screen_subjective: isBlack ? 1 : 0,
      uint32_audio_recv_bitrate: stream.audioBitrate.value,
      uint32_video_external_block_time: Math.min(renderFreeze, videoPlayTime),
      uint32_video_consume_render_rate: ALL_PICTURES * stream.decodedShare,
      uint32_video_render_first:
        stream.firstPictureTime && Math.min(stream.firstPictureTime, LONGEST_WAIT_MS),
      uint32_audio_network_p2p_delay: audioDelay,
      uint32_p2p_delay:
        audioDelay && stream.audioBufferDelay ? audioDelay + stream.audioBufferDelay : undefined,
      uint32_video_network_p2p_delay: network.videoDelay.value || undefined,
    };
  }
}

/** Silence says nothing of how loud somebody is. */
export function addLevel(mean: Mean, level: number): void {
  const share = level / AUDIO_LEVEL_SCALE;
  // A level counts from one hundredth of the scale on. A share of 0.5 gives 50 and is added, one
  // of 0.009 gives 0 and would only pull the mean down.
  if (Math.floor(100 * share) > 0) mean.add(share);
}

/** Small pictures don't count. */
function findTrack(user: Downlink, streamNumber: number): RemoteVideoTrack | undefined {
  // The auxiliary track is taken whether or not it is subscribed, the main one only while it is.
  // Without a match `addPicture` drops the figures.
  if (streamNumber === MULTI_DATA_AUX_IMG) return user.remoteAuxiliaryTrack;
  const isMain = streamNumber === MULTI_DATA_BIG_IMG && user.remoteVideoTrack.isSubscribed;
  return isMain ? user.remoteVideoTrack : undefined;
}

function isComplete(sound: Partial<DownStreamAudio>): sound is DownStreamAudio {
  // A heartbeat may carry an empty object in place of the sound figures. One key is taken as a
  // sign that the fields are there, which is what the type guard promises to `addSound`.
  return Object.keys(sound).length > 0;
}
