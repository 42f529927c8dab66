/*
 * Turns the inner events of a call into numbered records and queues them for the local user until
 * a heartbeat collects them. The listeners are registered when the module loads, so importing it
 * is enough. Track and connection events pass through helpers that pick an id and drop what has
 * none; recordMonitorEvent then adds the time and queues the record. takeMonitorEvents gives the
 * queue out in the heartbeat's field names and empties it. Codec changes are also counted in
 * kvStatManager.
 */
import {
  ConnectionState,
  MediaType,
  MonitorEventId,
  MULTI_VIDEO_DATA_TYPE,
} from "../base/enums.ts";
import {
  INNER_EVENT,
  innerEmitter,
  type CodecImplementationChange,
} from "../base/internal-events.ts";
import { networkNow } from "../base/network-clock.ts";
import { DecoderKVKey, VideoKVKey } from "../base/reports/counter-keys.ts";
import { kvStatManager } from "../base/reports/counters.ts";
import type { HeartbeatEvent } from "../quality/heartbeat-record.ts";
import type { Room } from "../room/room.ts";
import type { LocalTrack } from "./local-track.ts";
import type { Track } from "./track.ts";

interface MonitorEvent {
  eventId: MonitorEventId;
  /** What the numbers mean depends on the event. */
  param1?: number;
  /**
   * Used only for the codec's number.
   */
  param2?: number;
  streamType?: number;
  /**
   * The other user whom the event is about. The record is still queued under the local user.
   */
  remoteUserId?: string;
}

const { MULTI_DATA_AUDIO, MULTI_DATA_BIG_IMG, MULTI_DATA_AUX_IMG } = MULTI_VIDEO_DATA_TYPE;
/**
 * The keys are in capitals because the lookup turns the codec's name into capitals first.
 */
const CODEC_NUMBERS = new Map([
  ["H264", 0],
  ["H265", 1],
  ["VP8", 2],
]);

/** The key moments of each user's call, until a heartbeat takes them to the service. */
const monitorEventQueue = new Map<string, (MonitorEvent & { timestamp: number })[]>();

/** A track without a room has no user yet, and nobody to tell. */
export function recordMonitorEvent(userId: string, event: MonitorEvent): void {
  if (!userId) return;

  // The first event makes the array. It is stored before the push, and both names refer to the
  // same one.
  const events = monitorEventQueue.get(userId) ?? [];
  monitorEventQueue.set(userId, events);
  // The time is taken now, not when the heartbeat collects the event, which may be much later.
  events.push({ ...event, timestamp: networkNow() });
}

/** Empties the user's queue. */
export function takeMonitorEvents(userId: string): HeartbeatEvent[] {
  // Nothing is kept back: a second call gives an empty list, so the caller must hold on to the
  // result for as long as it needs it.
  const events = monitorEventQueue.get(userId) ?? [];
  monitorEventQueue.delete(userId);
  return events.map((event) => ({
    uint32_event_id: event.eventId,
    uint64_date: event.timestamp,
    str_userid: event.remoteUserId,
    uint32_param1: event.param1,
    uint32_param2: event.param2,
    uint32_video_stream_type: event.streamType,
  }));
}

/** `kind` tells which device the user has lost. */
export function recordDeviceLoss(userId: string, kind: "audio" | "video"): void {
  // Shares its event id with describeRecapture. The first number tells them apart: 6 or 7 for a
  // loss, and 0, 2 or 8 for a recapture.
  const isAudio = kind === "audio";
  recordMonitorEvent(userId, {
    eventId: MonitorEventId.DEVICE_CAPTURE,
    param1: isAudio ? 6 : 7,
    streamType: isAudio ? MULTI_DATA_AUDIO : MULTI_DATA_BIG_IMG,
  });
}

innerEmitter.on(INNER_EVENT.JOIN_SUCCESS, ({ room }) =>
  recordMonitorEvent(room.userId, { eventId: MonitorEventId.JOIN }),
);
innerEmitter.on(INNER_EVENT.LEAVE_START, ({ room }) =>
  recordMonitorEvent(room.userId, { eventId: MonitorEventId.LEAVE }),
);

innerEmitter.on(INNER_EVENT.LOCAL_TRACK_PUBLISHED, ({ track }) => {
  const { PUBLISH_VIDEO, PUBLISH_AUX, PUBLISH_AUDIO } = MonitorEventId;
  recordTrackEvent(track, chooseByMediaType(track, PUBLISH_VIDEO, PUBLISH_AUX, PUBLISH_AUDIO));
});
innerEmitter.on(INNER_EVENT.LOCAL_TRACK_UNPUBLISHED, ({ track }) => {
  const { UNPUBLISH_VIDEO, UNPUBLISH_AUX, UNPUBLISH_AUDIO } = MonitorEventId;
  recordTrackEvent(
    track,
    chooseByMediaType(track, UNPUBLISH_VIDEO, UNPUBLISH_AUX, UNPUBLISH_AUDIO),
  );
});

// Only audio and video are told apart here, so a muted screen counts as video.
innerEmitter.on(INNER_EVENT.TRACK_MUTED, ({ track }) => {
  const { MUTE_AUDIO, MUTE_VIDEO, MUTE_REMOTE_AUDIO, MUTE_REMOTE_VIDEO } = MonitorEventId;
  if (track.isRemote)
    recordTrackEvent(track, track.isAudio ? MUTE_REMOTE_AUDIO : MUTE_REMOTE_VIDEO);
  else recordTrackEvent(track, track.isAudio ? MUTE_AUDIO : MUTE_VIDEO);
});
innerEmitter.on(INNER_EVENT.TRACK_UNMUTED, ({ track }) => {
  const { UNMUTE_AUDIO, UNMUTE_VIDEO, UNMUTE_REMOTE_AUDIO, UNMUTE_REMOTE_VIDEO } = MonitorEventId;
  if (track.isRemote)
    recordTrackEvent(track, track.isAudio ? UNMUTE_REMOTE_AUDIO : UNMUTE_REMOTE_VIDEO);
  else recordTrackEvent(track, track.isAudio ? UNMUTE_AUDIO : UNMUTE_VIDEO);
});

/** Screens have no numbers here. */
const SUBSCRIBED = new Map<number, MonitorEventId>([
  [MediaType.AUDIO, MonitorEventId.SUBSCRIBE_AUDIO],
  [MediaType.BIG_VIDEO, MonitorEventId.SUBSCRIBE_VIDEO],
  [MediaType.SMALL_VIDEO, MonitorEventId.SUBSCRIBE_SMALL_VIDEO],
]);
const UNSUBSCRIBED = new Map<number, MonitorEventId>([
  [MediaType.AUDIO, MonitorEventId.UNSUBSCRIBE_AUDIO],
  [MediaType.BIG_VIDEO, MonitorEventId.UNSUBSCRIBE_VIDEO],
  [MediaType.SMALL_VIDEO, MonitorEventId.UNSUBSCRIBE_SMALL_VIDEO],
]);
// A media type that is not in the map gives undefined, and recordTrackEvent then queues nothing.
innerEmitter.on(INNER_EVENT.REMOTE_TRACK_SUBSCRIBED, ({ track }) =>
  recordTrackEvent(track, SUBSCRIBED.get(track.mediaType)),
);
innerEmitter.on(INNER_EVENT.REMOTE_TRACK_UNSUBSCRIBED, ({ track }) =>
  recordTrackEvent(track, UNSUBSCRIBED.get(track.mediaType)),
);

innerEmitter.on(INNER_EVENT.SWITCH_DEVICE_SUCCESS, ({ track }) => {
  const { SWITCH_MICROPHONE, SWITCH_CAMERA } = MonitorEventId;
  recordTrackEvent(track, track.isAudio ? SWITCH_MICROPHONE : SWITCH_CAMERA);
});
innerEmitter.on(INNER_EVENT.LOCAL_TRACK_REPLACED, ({ track }) => {
  const { REPLACE_AUDIO, REPLACE_VIDEO } = MonitorEventId;
  recordTrackEvent(track, track.isAudio ? REPLACE_AUDIO : REPLACE_VIDEO);
});
// Goes past recordTrackEvent, which carries neither a number nor a stream type.
innerEmitter.on(INNER_EVENT.LOCAL_TRACK_RECAPTURE, ({ track, error }) =>
  recordMonitorEvent(track.userId, describeRecapture(track, Boolean(error))),
);

/**
 * One set of ids for each kind of connection, so that chooseLinkEvent can serve them all.
 */
interface LinkEventIds {
  connected: MonitorEventId;
  /** Only the signal channel tells of an end that no try to reconnect went before. */
  disconnected?: MonitorEventId;
  reconnecting: MonitorEventId;
  /**
   * For a CONNECTED that follows RECONNECTING; otherwise `connected` is used.
   */
  reconnected: MonitorEventId;
  /**
   * For a DISCONNECTED that follows RECONNECTING.
   */
  reconnectFailed: MonitorEventId;
}

const SIGNAL_EVENTS: LinkEventIds = {
  connected: MonitorEventId.SIGNAL_CONNECTED,
  disconnected: MonitorEventId.SIGNAL_DISCONNECTED,
  reconnecting: MonitorEventId.SIGNAl_RECONNECTING,
  reconnected: MonitorEventId.SIGNAL_RECONNECT_SUCCESS,
  reconnectFailed: MonitorEventId.SIGNAL_RECONNECT_FAIL,
};
const UPLINK_EVENTS: LinkEventIds = {
  connected: MonitorEventId.TRANSPORT_UPLINK_CONNECTED,
  reconnecting: MonitorEventId.TRANSPORT_UPLINK_RECONNECTING,
  reconnected: MonitorEventId.TRANSPORT_UPLINK_RECONNECT_SUCCESS,
  reconnectFailed: MonitorEventId.TRANSPORT_UPLINK_RECONNECT_FAIL,
};
const DOWNLINK_EVENTS: LinkEventIds = {
  connected: MonitorEventId.TRANSPORT_DOWNLINK_CONNECTED,
  reconnecting: MonitorEventId.TRANSPORT_DOWNLINK_RECONNECTING,
  reconnected: MonitorEventId.TRANSPORT_DOWNLINK_RECONNECT_SUCCESS,
  reconnectFailed: MonitorEventId.TRANSPORT_DOWNLINK_RECONNECT_FAIL,
};

innerEmitter.on(INNER_EVENT.SIGNAL_CONNECTION_STATE_CHANGED, (change) =>
  recordLinkEvent(change, SIGNAL_EVENTS),
);
// A remote user's id marks the connection that receives from that user; without one, it is the
// user's own uplink.
innerEmitter.on(INNER_EVENT.PEER_CONNECTION_STATE_CHANGED, (change) =>
  recordLinkEvent(change, change.remoteUserId ? DOWNLINK_EVENTS : UPLINK_EVENTS),
);

innerEmitter.on(INNER_EVENT.VIDEO_CODEC_IMPLEMENTATION_CHANGED, (change) => {
  // A remote user's id means that the change is in a decoder, otherwise in the encoder. Without a
  // stream type, the big picture is meant.
  const { userId, remoteUserId, codec, streamType = MULTI_DATA_BIG_IMG } = change;
  const hardwareNumber = getHardwareNumber(change);
  const codecNumber = CODEC_NUMBERS.get(codec.toUpperCase());
  recordMonitorEvent(userId, {
    eventId: remoteUserId ? MonitorEventId.VIDEO_DECODER : MonitorEventId.VIDEO_ENCODER,
    param1: hardwareNumber,
    param2: codecNumber,
    streamType,
    remoteUserId,
  });

  const { DECODER_HW_SW, DECODER_TYPE } = DecoderKVKey;
  const { ENCODER_HW_SW, ENCODER_TYPE } = VideoKVKey;
  const hardwareKey = remoteUserId ? DECODER_HW_SW : ENCODER_HW_SW;
  const codecKey = remoteUserId ? DECODER_TYPE : ENCODER_TYPE;
  kvStatManager.addEnum({ key: hardwareKey, value: hardwareNumber });
  // An unlisted codec has no number: its record goes out without param2, and only the hardware
  // number is counted.
  if (codecNumber !== undefined) kvStatManager.addEnum({ key: codecKey, value: codecNumber });
});

/**
 * Files the event under the user of the room, for remote tracks too. When anna subscribes to ben's
 * video, the record is in anna's queue and names ben as the remote user. Without a room or an id,
 * nothing is recorded.
 */
function recordTrackEvent(track: Track, eventId: MonitorEventId | undefined): void {
  if (!track.room || eventId === undefined) return;

  const remoteUserId = track.isRemote ? track.userId : undefined;
  recordMonitorEvent(track.room.userId, { eventId, remoteUserId });
}

/**
 * Whatever is neither the big video nor the screen is taken for audio.
 */
function chooseByMediaType(
  { mediaType }: Track,
  video: MonitorEventId,
  auxiliary: MonitorEventId,
  audio: MonitorEventId,
): MonitorEventId {
  if (mediaType === MediaType.BIG_VIDEO) return video;
  return mediaType === MediaType.AUX_VIDEO ? auxiliary : audio;
}

/**
 * A success gives 0 for any device. A failure gives 2 for audio and 8 for video, where the stream
 * type tells a screen from a camera.
 */
function describeRecapture(track: LocalTrack, hasFailed: boolean): MonitorEvent {
  const eventId = MonitorEventId.DEVICE_CAPTURE;
  if (track.isAudio) return { eventId, param1: hasFailed ? 2 : 0, streamType: MULTI_DATA_AUDIO };

  const isAuxiliary = track.mediaType === MediaType.AUX_VIDEO;
  const streamType = isAuxiliary ? MULTI_DATA_AUX_IMG : MULTI_DATA_BIG_IMG;
  return { eventId, param1: hasFailed ? 8 : 0, streamType };
}

function recordLinkEvent(
  change: { room: Room; prevState: string; state: string; remoteUserId?: string },
  ids: LinkEventIds,
): void {
  const eventId = chooseLinkEvent(change, ids);
  const { room, remoteUserId } = change;
  if (eventId !== undefined) recordMonitorEvent(room.userId, { eventId, remoteUserId });
}

/**
 * The state before decides between two ids. From RECONNECTING, CONNECTED gives `reconnected` and
 * DISCONNECTED gives `reconnectFailed`; from any other state they give `connected` and
 * `disconnected`, which may be missing. Other new states than these and RECONNECTING give
 * undefined, and no record.
 */
function chooseLinkEvent(
  { prevState, state }: { prevState: string; state: string },
  ids: LinkEventIds,
): MonitorEventId | undefined {
  const wasReconnecting = prevState === ConnectionState.RECONNECTING;
  if (state === ConnectionState.CONNECTED) return wasReconnecting ? ids.reconnected : ids.connected;
  if (state === ConnectionState.DISCONNECTED)
    return wasReconnecting ? ids.reconnectFailed : ids.disconnected;
  return state === ConnectionState.RECONNECTING ? ids.reconnecting : undefined;
}

/** The first implementation counts from 2, so that a change can be told from it. */
function getHardwareNumber(change: CodecImplementationChange): number {
  // Gives four distinct values: 3 for hardware and 2 for software at first, then 1 for hardware
  // and 0 for software after a change.
  return (change.isHWCodec ? 1 : 0) + (change.prevImplementation ? 0 : 2);
}
