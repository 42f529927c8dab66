/*
 * Compares two samples of a room's media counters and makes the rates, levels and costs of a
 * heartbeat from them. `describeInterval` passes the samples to three independent parts, for the
 * device, the sent and the received media, which pair each stream with its earlier self and work
 * out the growth. Nothing is remembered between calls: the caller keeps the earlier sample and
 * tells how many seconds lie between the two. That time is a divisor almost everywhere, so it must
 * be above 0.
 */
import { AUDIO_LEVEL_SCALE, MULTI_VIDEO_DATA_TYPE, RemoteStreamType } from "../base/enums.ts";
import type { FreezeMonitorMap } from "./freeze-monitor.ts";
import type {
  DownStreamAudio,
  DownStreamRecord,
  DownStreamVideo,
  HeartbeatDevice,
  HeartbeatStatistics,
  UpStreamAudio,
  UpStreamRecord,
  UpStreamVideo,
} from "./heartbeat-record.ts";
import type { ReceivedMedia, ReceivedPicture, ReceivedSound } from "./received-media.ts";
import type { SentMedia, SentPicture } from "./sent-media.ts";
import { getStreamKey } from "./stream-key.ts";

/** All counters of a room's connections at one moment. */
export interface MediaSample {
  /** Missing while nothing is published. */
  sent: SentMedia | undefined;
  received: ReceivedMedia[];
  /** Seconds of sound that the page has played, and how much of it was made up. */
  playout: { total: number; synthesized: number } | undefined;
}

/**
 * The freezes are only read here. They must already cover the same interval, since their durations
 * are passed on as they are.
 */
interface Interval {
  readonly previous: MediaSample;
  readonly current: MediaSample;
  readonly seconds: number;
  readonly freezeMap: Pick<FreezeMonitorMap, "get">;
}

const { MULTI_DATA_BIG_IMG, MULTI_DATA_SMALL_IMG, MULTI_DATA_AUX_IMG } = MULTI_VIDEO_DATA_TYPE;
const AUDIO_ENERGY_SCALE = 1_000_000;
const AUDIO_FORMAT = 11;
/** Costs are told for so many seconds. */
const COST_SECONDS = 2;
/** Less made-up sound than this part of the interval is not heard. */
const AUDIBLE_CONCEALMENT = 1 / 5;

/**
 * One object serves every interval without sent media, so whoever receives it must not change it.
 */
const NOTHING_SENT: UpStreamRecord = {
  msg_audio_status: {
    uint32_audio_format: AUDIO_FORMAT,
    uint32_audio_sample_rate: 0,
    uint32_audio_codec_bitrate: 0,
    uint32_audio_receive: 0,
    uint32_audio_origin_lost: 0,
    uint32_audio_level: 0,
    uint32_audio_energy: 0,
    uint32_audio_capture_energy_after3a: 0,
  },
  msg_video_status: [],
  msg_network_status: { uint32_bitrate: 0, uint32_rtt: 0, uint32_lost: 0 },
};

/** Turns two samples into what passed between them. A stream that the earlier one lacks has no rates yet. */
export function describeInterval(interval: Interval): HeartbeatStatistics {
  return {
    msg_device_info: describeDevice(interval),
    msg_up_stream_info: describeSent(interval),
    msg_down_stream_info: describeReceived(interval),
  };
}

function describeDevice({ previous, current, seconds }: Interval): HeartbeatDevice {
  const device: HeartbeatDevice = {};
  // Scales the growth to an interval of 2 seconds, whatever its real length. 1.5 s more sound
  // within 2 s gives 2 * floor(1500 / 2) = 1500, and 3 s within 4 s gives 1500 as well.
  const toCost = (before: number, now: number) =>
    COST_SECONDS * Math.floor((1000 * grow(before, now)) / seconds);

  const captured = current.sent?.audio.totalSamplesDuration;
  const capturedBefore = previous.sent?.audio.totalSamplesDuration;
  // With a total of 0 or none on either side the cost is left out. A cost of 0 therefore says
  // something else: sound had been captured before, but the total did not grow.
  if (captured && capturedBefore) {
    device.uint32_audio_capture_cost = toCost(capturedBefore, captured);
  }
  if (current.playout && previous.playout) {
    // Sound that was made up is taken off what was played. If the total grows by 2 s and the
    // synthesized part by 0.5 s, within 2 s, the cost is 2000 - 500 = 1500.
    device.uint32_audio_play_cost =
      toCost(previous.playout.total, current.playout.total) -
      toCost(previous.playout.synthesized, current.playout.synthesized);
  }
  return device;
}

function describeSent({ previous, current, seconds }: Interval): UpStreamRecord {
  const { sent } = current;
  if (!sent) return NOTHING_SENT;

  const audio = describeSentSound(sent, previous.sent, seconds);
  const pictures = [
    describeSentPicture(MULTI_DATA_BIG_IMG, sent.video, previous.sent?.video, seconds),
    describeSentPicture(MULTI_DATA_SMALL_IMG, sent.small, previous.sent?.small, seconds),
    describeSentPicture(MULTI_DATA_AUX_IMG, sent.auxiliary, previous.sent?.auxiliary, seconds),
  ].filter((picture) => picture !== undefined);
  // The sum starts with the sound, so the network rate holds sound and all sent pictures. A stream
  // in its first interval adds 0.
  const bitrate = pictures.reduce(
    (sum, picture) => sum + picture.uint32_video_codec_bitrate,
    audio.uint32_audio_codec_bitrate,
  );
  return {
    msg_audio_status: audio,
    msg_video_status: pictures,
    msg_network_status: { uint32_bitrate: bitrate, uint32_lost: 0, uint32_rtt: sent.rtt },
  };
}

function describeSentSound(
  { audio, processedAudioLevel }: SentMedia,
  previous: SentMedia | undefined,
  seconds: number,
): UpStreamAudio {
  // Without earlier bytes the rate is 0, since the whole total would show up as a peak. Unlike
  // with pictures, a total that fell gives 0 too and is not counted anew.
  const bytesBefore = previous?.audio.bytesSent;
  const record: UpStreamAudio = {
    uint32_audio_level: audio.audioLevel * AUDIO_LEVEL_SCALE,
    uint32_audio_energy: audio.totalAudioEnergy * AUDIO_ENERGY_SCALE,
    uint32_audio_codec_bitrate: bytesBefore
      ? toBitrate(grow(bytesBefore, audio.bytesSent), seconds)
      : 0,
  };
  // A microphone level of 0 is left out, whereas the processed level below is told even when it is
  // 0.
  if (audio.micAudioLevel) {
    record.uint32_mic_audio_level = audio.micAudioLevel * AUDIO_LEVEL_SCALE;
  }
  if (processedAudioLevel !== undefined) {
    record.uint32_audio_capture_energy_after3a = processedAudioLevel * AUDIO_LEVEL_SCALE;
  }
  return record;
}

function describeSentPicture(
  streamType: number,
  picture: SentPicture,
  previous: SentPicture | undefined,
  seconds: number,
): UpStreamVideo | undefined {
  // A stream that never sent anything gets no entry, and the caller filters it out.
  if (!picture.bytesSent) return undefined;

  // Counters that fell belong to a new connection, and count from 0.
  const isNew = !previous?.bytesSent;
  // The bytes decide for all counters of the picture. If they fell from 9000 to 3000, each counter
  // is taken from 0, and 2 seconds give 12,000 bits a second.
  const before = previous && previous.bytesSent <= picture.bytesSent ? previous : undefined;
  const count = (name: keyof SentPicture) => grow(before?.[name] ?? 0, picture[name]);
  // A new stream has rates of 0, but its plain counts, such as key frames, hold everything since
  // it began.
  const rate = (name: keyof SentPicture) => (isNew ? 0 : Math.round(count(name) / seconds));
  // Costs of encoding and sending are per second: a total encode time that grew by 0.5 in 2
  // seconds gives 1000 * 0.5 / 2 = 250.
  return {
    uint32_video_stream_type: streamType,
    uint32_video_codec_fps: rate("framesSent"),
    uint32_video_capture_fps: picture.fpsCapture,
    uint32_video_width: picture.frameWidth,
    uint32_video_height: picture.frameHeight,
    uint32_video_codec_bitrate: isNew ? 0 : toBitrate(count("bytesSent"), seconds),
    uint32_video_enc_fps: rate("framesEncoded"),
    uint32_key_frame_count: count("keyFramesEncoded"),
    uint32_nack_count: count("nackCount"),
    uint32_pli_count: count("pliCount"),
    uint32_encode_cost: Math.round((1000 * count("totalEncodeTime")) / seconds),
    uint32_send_packet_cost: Math.round((1000 * count("totalPacketSendDelay")) / seconds),
    uint32_video_arq_packets: count("retransmittedPacketsSent"),
  };
}

/** Who has just begun to publish has nothing to compare with, and is told of the next time. */
function describeReceived({ previous, current, seconds, freezeMap }: Interval): DownStreamRecord[] {
  return current.received.flatMap((media) => {
    const { userId, tinyId, rtt, audio, video, auxiliary, isSmallSubscribed } = media;
    // Samples are paired by `tinyId`, while the freezes further down are found by `userId`.
    const before = previous.received.find((entry) => entry.tinyId === tinyId);
    if (!before) return [];

    // After a change between the big and the small picture the earlier counters belong to another
    // size. The main picture is then left out for one interval, while sound and the auxiliary
    // picture go on.
    const isSameSize = before.isSmallSubscribed === isSmallSubscribed;
    const mainType = isSmallSubscribed ? MULTI_DATA_SMALL_IMG : MULTI_DATA_BIG_IMG;
    const getFreezeMs = (stream: RemoteStreamType) =>
      freezeMap.get(getStreamKey(userId, stream))?.duration ?? 0;
    // Gives a list of one entry or none, so that a picture missing in either sample leaves no gap
    // when the lists are joined.
    const describe = (
      type: number,
      stream: RemoteStreamType,
      now: ReceivedPicture | undefined,
      earlier: ReceivedPicture | undefined,
    ) =>
      now && earlier ? [describePicture(type, now, earlier, seconds, getFreezeMs(stream))] : [];
    return {
      msg_user_info: { str_identifier: userId, uint64_tinyid: tinyId },
      msg_network_status: { uint32_rtt: rtt, uint32_bitrate: 0, uint32_lost: 0 },
      msg_audio_status: audio && before.audio ? describeSound(audio, before.audio, seconds) : {},
      msg_video_status: [
        ...describe(mainType, RemoteStreamType.Main, video, isSameSize ? before.video : undefined),
        ...describe(MULTI_DATA_AUX_IMG, RemoteStreamType.Aux, auxiliary, before.auxiliary),
      ],
    };
  });
}

function describeSound(
  sound: ReceivedSound,
  before: ReceivedSound,
  seconds: number,
): DownStreamAudio {
  const bitrate = toBitrate(grow(before.bytesReceived, sound.bytesReceived), seconds);
  // The lost packets are also added to the received ones below, so that field tells how many were
  // expected: 40 that came and 2 lost make 42.
  const lost = grow(before.packetsLost, sound.packetsLost);
  const record: DownStreamAudio = {
    uint32_audio_p2p_delay: sound.p2pDelay,
    uint32_audio_cache_ms: getBufferDelay(sound, before),
    uint32_audio_codec_bitrate: bitrate,
    uint32_audio_total_bitrate: bitrate,
    uint32_audio_level: sound.audioLevel * AUDIO_LEVEL_SCALE,
    uint32_audio_energy: sound.totalAudioEnergy * AUDIO_ENERGY_SCALE,
    uint32_audio_receive: grow(before.packetsReceived, sound.packetsReceived) + lost,
    uint32_audio_origin_lost: lost,
  };
  const blockMs = getConcealedMs(sound, before, seconds);
  // The limit is a fifth of the interval, so 400 ms of 2 s, and exactly 400 is still left out. A
  // missing field means that nothing worth telling was heard.
  if (blockMs > 1000 * seconds * AUDIBLE_CONCEALMENT) record.uint32_audio_block_time = blockMs;
  return record;
}

function describePicture(
  streamType: number,
  picture: ReceivedPicture,
  before: ReceivedPicture,
  seconds: number,
  freezeMs: number,
): DownStreamVideo {
  const rate = (name: "framesReceived" | "framesDecoded") =>
    Math.round(grow(before[name], picture[name]) / seconds);
  const bitrate = toBitrate(grow(before.bytesReceived, picture.bytesReceived), seconds);
  const receivedFps = rate("framesReceived");
  // Width and height are not counters and could keep their last value after a stream has stopped.
  // Without bytes or frames in the interval they are told as 0.
  const isAlive = bitrate > 0 || receivedFps > 0;
  const lost = grow(before.packetsLost, picture.packetsLost);
  return {
    uint32_video_stream_type: streamType,
    uint32_video_receive_fps: receivedFps,
    uint32_video_width: isAlive ? picture.frameWidth : 0,
    uint32_video_height: isAlive ? picture.frameHeight : 0,
    uint32_video_codec_bitrate: bitrate,
    uint32_video_receive: grow(before.packetsReceived, picture.packetsReceived) + lost,
    uint32_video_origin_lost: lost,
    uint32_video_block_time: freezeMs,
    uint32_video_dec_fps: rate("framesDecoded"),
    uint32_video_codec_fps: picture.fpsRender,
    uint32_video_cache_ms: getBufferDelay(picture, before),
    uint32_video_p2p_delay: picture.p2pDelay,
    uint32_video_codec: picture.codec,
  };
}

type Buffered = Pick<ReceivedSound, "totalJitter" | "totalJitterCount">;

/** The mean time in milliseconds that sound or pictures waited to be played. */
function getBufferDelay(now: Buffered, before: Buffered): number {
  const count = grow(before.totalJitterCount, now.totalJitterCount);
  // Growth of the summed delay, divided by how many items left the buffer: 4 s over 80 of them are
  // 50 ms. The check avoids a division by 0 when none did.
  return count > 0 ? Math.floor((1000 * grow(before.totalJitter, now.totalJitter)) / count) : 0;
}

/** How long sound was made up that can be heard. */
function getConcealedMs(sound: ReceivedSound, before: ReceivedSound, seconds: number): number {
  // A count of 0 on either side ends it here, so the first concealed samples of a stream only
  // serve as the base for the next interval.
  if (!sound.concealedSamples || !before.concealedSamples) return 0;

  const received = sound.totalSamplesReceived - before.totalSamplesReceived;
  const concealed = sound.concealedSamples - before.concealedSamples;
  const silent = sound.silentConcealedSamples - before.silentConcealedSamples;
  // The audible share of the new samples is applied to the interval, which makes the sample rate
  // unnecessary: 48,000 of 96,000 in 2 s are 1000 ms. More silent than concealed samples give a
  // negative time, which the caller's limit keeps out.
  return received > 0 ? Math.floor(((concealed - silent) / received) * 1000 * seconds) : 0;
}

/** A counter that fell tells nothing. */
function grow(before: number, now: number): number {
  // From 9000 to 3000 the growth is 0 and not -6000, so no figure built on it turns negative.
  return Math.max(0, now - before);
}

function toBitrate(bytes: number, seconds: number): number {
  // Bytes become bits per second: 1000 bytes in 2 seconds are 4000.
  return Math.round((8 * bytes) / seconds);
}
