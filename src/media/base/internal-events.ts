/*
 * Names the events that the parts of the client tell each other, types what each one carries, and
 * creates the emitter they share. `INNER_EVENT` gives every event a string id, and `InnerEvents`
 * uses those ids as keys to the argument list of the event. The emitter takes that map as its type
 * argument. Apart from `Emitter` the imports are types only, so this module does not load rooms or
 * tracks at runtime.
 */
import { Emitter } from "#common";

import type { ScheduleResult } from "../protocol/index.ts";
import type { HeartbeatReport } from "../quality/heartbeat-record.ts";
import type { JoinParameters } from "../room/joining.ts";
import type { Room } from "../room/room.ts";
import type { Downlink } from "../room/transport/downlink.ts";
import type { SubscribeState } from "../room/transport/received-tracks.ts";
import type { LocalTrack } from "../track/local-track.ts";
import type { MediaElementPlayer, PlayerStateChange } from "../track/players/media-player.ts";
import type { RemoteTrack } from "../track/remote-track.ts";
import type { RemoteVideoTrack } from "../track/remote-video-track.ts";
import type { Track } from "../track/track.ts";
import type { PublishStateChange, PublishedUser } from "../track/user-manager.ts";
import type { ConnectionState, RemoteStreamType, VideoCodec } from "./enums.ts";
import type { LogRecord } from "./reports/logger.ts";

/**
 * Joined into the payloads of both the signal and the peer connection, so one handler can read
 * either.
 */
export interface ConnectionStateChange {
  prevState: ConnectionState;
  state: ConnectionState;
}

/**
 * The ids must stay unique, since two names with one id would be the same event. `as const` keeps
 * them literal types, without which they could not serve as keys of `InnerEvents`.
 */
export const INNER_EVENT = {
  ROOM_DESTROY: "1",
  JOIN_START: "21",
  JOIN_SCHEDULE_SUCCESS: "22",
  JOIN_SIGNAL_CONNECTION_START: "23",
  JOIN_SIGNAL_CONNECTION_END: "24",
  JOIN_SEND_CMD: "25",
  JOIN_RECEIVED_CMD_RES: "26",
  JOIN_SUCCESS: "27",
  JOIN_FAILED: "28",
  LEAVE_START: "51",
  LEAVE_SEND_CMD: "52",
  LEAVE_SUCCESS: "53",
  PUBLISH_START: "61",
  SEND_FIRST_VIDEO_FRAME: "62",
  PUBLISH_FAILED: "63",
  SUBSCRIBE_START: "81",
  SUBSCRIBE_SUCCESS: "82",
  UNSUBSCRIBE_SUCCESS: "83",
  SUBSCRIBE_FAILED: "84",

  LOCAL_TRACK_CAPTURE_START: "101",
  LOCAL_TRACK_CAPTURE_SUCCESS: "102",
  LOCAL_TRACK_CAPTURE_FAILED: "103",
  LOCAL_TRACK_PUBLISHED: "104",
  LOCAL_TRACK_UNPUBLISHED: "105",
  LOCAL_TRACK_REPLACED: "106",
  SWITCH_DEVICE_SUCCESS: "107",
  TRACK_MUTED: "108",
  TRACK_UNMUTED: "109",
  REMOTE_TRACK_SUBSCRIBED: "110",
  REMOTE_TRACK_UNSUBSCRIBED: "111",
  LOCAL_TRACK_RECAPTURE: "112",
  LOCAL_AUDIO_STARTED: "113",
  LOCAL_AUDIO_STOPPED: "114",
  REMOTE_AUDIO_STARTED: "115",
  REMOTE_AUDIO_STOPPED: "116",

  PLAY_TRACK_START: "151",
  PLAYER_STATE_CHANGED: "152",
  VIDEO_LOADED_DATA: "153",
  AUTOPLAY_DIALOG_CLICK_CONFIRM: "154",
  AUDIO_CONTEXT_LONG_SUSPENDED: "155",
  REMOTE_VIDEO_PLAY_START: "156",
  REMOTE_VIDEO_PLAY_FINISH: "157",

  SIGNAL_CONNECTION_STATE_CHANGED: "201",
  PEER_CONNECTION_STATE_CHANGED: "202",
  SINGLE_CONNECTION_STAT: "203",
  SPC_RECONNECTED: "204",
  HEARTBEAT_REPORT: "251",
  RECEIVED_PUBLISHED_USER_LIST: "252",
  REMOTE_PUBLISH_STATE_CHANGED: "253",
  AUDIO_LEVEL_INTERVAL: "260",
  NETWORK_QUALITY: "261",
  VIDEO_CODEC_IMPLEMENTATION_CHANGED: "262",
  QUALITY_LIMITATION_CHANGED: "263",
  LOG: "264",
  AUDIO_PROCESSOR_DEBUG: "265",
  SSO_SWITCH: "266",
  SWITCH_ROOM_START: "401",
  SWITCH_ROOM_SUCCESS: "407",
  SWITCH_ROOM_FAILED: "408",
} as const;

/**
 * The base of payloads that belong to one room. Events that carry just a `track` have no `room` of
 * their own to compare.
 */
interface OfRoom {
  room: Room;
}

/**
 * Names the stream as well as the user, because one user's streams are subscribed to separately.
 */
interface OfSubscription extends OfRoom {
  streamType: RemoteStreamType;
  remotePublishedUser: Downlink;
}

/** `userId` is empty for the local user. */
interface OfUserAudio extends OfRoom {
  userId: string;
}

/** How long the parts of the schedule request took, in milliseconds. */
export interface ScheduleCost {
  totalCost: number;
  local: number;
  dns: number;
  tcp: number;
  tls: number;
  request: number;
  response: number;
}

/** An encoder's when there is a `streamType`, a decoder's when there is a `remoteUserId`. */
export interface CodecImplementationChange {
  userId: string;
  prevImplementation: string;
  implementation: string;
  codec: VideoCodec;
  isHWCodec: boolean;
  /**
   * A plain number, unlike the `RemoteStreamType` of a subscription.
   */
  streamType?: number;
  remoteUserId?: string;
}

/**
 * One remote user's share of `NETWORK_QUALITY`. The uplink there has no delays, only `rtt` and
 * `loss`.
 */
export interface DownlinkQuality {
  userId: string;
  rtt: number;
  loss: number;
  audioDelay: number;
  videoDelay: number;
}

/**
 * Each value is the tuple of arguments that goes with the event: `[event: X]` means one, `[]`
 * none. Nothing here forces a new id to get an entry, so add both together.
 */
export interface InnerEvents {
  [INNER_EVENT.ROOM_DESTROY]: [event: OfRoom];
  [INNER_EVENT.JOIN_START]: [event: OfRoom & { roomId: string; params: JoinParameters }];
  /** The cost is missing when an earlier answer was used again. */
  [INNER_EVENT.JOIN_SCHEDULE_SUCCESS]: [
    event: OfRoom & { schedule: ScheduleResult; detailCost?: ScheduleCost },
  ];
  [INNER_EVENT.JOIN_SIGNAL_CONNECTION_START]: [event: OfRoom];
  /**
   * The end is told whether or not connecting worked; a set `error` marks the failure.
   */
  [INNER_EVENT.JOIN_SIGNAL_CONNECTION_END]: [event: OfRoom & { error?: unknown }];
  [INNER_EVENT.JOIN_SEND_CMD]: [event: OfRoom];
  /**
   * An answer alone is no success: `JOIN_SUCCESS` or `JOIN_FAILED` tells how joining ended.
   */
  [INNER_EVENT.JOIN_RECEIVED_CMD_RES]: [event: OfRoom & { code: number }];
  [INNER_EVENT.JOIN_SUCCESS]: [event: OfRoom];
  [INNER_EVENT.JOIN_FAILED]: [event: OfRoom & { error: unknown }];
  [INNER_EVENT.LEAVE_START]: [event: OfRoom];
  [INNER_EVENT.LEAVE_SEND_CMD]: [event: OfRoom];
  /**
   * Carries the id itself, so a listener need not read it from a room that has been left.
   */
  [INNER_EVENT.LEAVE_SUCCESS]: [event: OfRoom & { roomId: string }];
  [INNER_EVENT.PUBLISH_START]: [event: OfRoom];
  [INNER_EVENT.SEND_FIRST_VIDEO_FRAME]: [event: OfRoom];
  [INNER_EVENT.PUBLISH_FAILED]: [event: OfRoom];
  [INNER_EVENT.SUBSCRIBE_START]: [event: OfSubscription & { subscribeState: SubscribeState }];
  [INNER_EVENT.SUBSCRIBE_SUCCESS]: [event: OfSubscription];
  [INNER_EVENT.UNSUBSCRIBE_SUCCESS]: [event: OfSubscription];
  /**
   * Tells neither the stream nor the cause, unlike `SUBSCRIBE_START` and `JOIN_FAILED`.
   */
  [INNER_EVENT.SUBSCRIBE_FAILED]: [event: OfRoom];

  [INNER_EVENT.LOCAL_TRACK_CAPTURE_START]: [event: { track: LocalTrack }];
  /** `cost` in milliseconds. */
  [INNER_EVENT.LOCAL_TRACK_CAPTURE_SUCCESS]: [event: { track: LocalTrack; cost: number }];
  [INNER_EVENT.LOCAL_TRACK_CAPTURE_FAILED]: [event: { track: LocalTrack; error: unknown }];
  /**
   * Has the room, which `LOCAL_TRACK_UNPUBLISHED` lacks; whoever pairs the two must match them by
   * `track`.
   */
  [INNER_EVENT.LOCAL_TRACK_PUBLISHED]: [event: OfRoom & { track: LocalTrack }];
  [INNER_EVENT.LOCAL_TRACK_UNPUBLISHED]: [event: { track: LocalTrack }];
  [INNER_EVENT.LOCAL_TRACK_REPLACED]: [event: { track: LocalTrack }];
  [INNER_EVENT.SWITCH_DEVICE_SUCCESS]: [event: { track: LocalTrack }];
  /**
   * Typed as `Track`, so a listener must not take it for a local one without checking.
   */
  [INNER_EVENT.TRACK_MUTED]: [event: { track: Track }];
  [INNER_EVENT.TRACK_UNMUTED]: [event: { track: Track }];
  [INNER_EVENT.REMOTE_TRACK_SUBSCRIBED]: [event: { track: RemoteTrack }];
  [INNER_EVENT.REMOTE_TRACK_UNSUBSCRIBED]: [event: { track: RemoteTrack }];
  /**
   * One event with an optional `error`, not a pair for success and failure as with the first
   * capture.
   */
  [INNER_EVENT.LOCAL_TRACK_RECAPTURE]: [event: { track: LocalTrack; error?: unknown }];
  [INNER_EVENT.LOCAL_AUDIO_STARTED]: [event: OfUserAudio];
  [INNER_EVENT.LOCAL_AUDIO_STOPPED]: [event: OfUserAudio];
  [INNER_EVENT.REMOTE_AUDIO_STARTED]: [event: OfUserAudio];
  [INNER_EVENT.REMOTE_AUDIO_STOPPED]: [event: OfUserAudio];

  [INNER_EVENT.PLAY_TRACK_START]: [event: { track: Track }];
  [INNER_EVENT.PLAYER_STATE_CHANGED]: [event: PlayerStateChange & { track: Track }];
  [INNER_EVENT.VIDEO_LOADED_DATA]: [event: { track: Track }];
  /**
   * Without room or track it cannot be narrowed down, so every client on the page hears it as its
   * own.
   */
  [INNER_EVENT.AUTOPLAY_DIALOG_CLICK_CONFIRM]: [];
  /**
   * Serves both directions: `isSuspended` is false once the context runs again.
   */
  [INNER_EVENT.AUDIO_CONTEXT_LONG_SUSPENDED]: [event: { isSuspended: boolean }];
  /**
   * Track and player together let a listener match this start with its `REMOTE_VIDEO_PLAY_FINISH`.
   */
  [INNER_EVENT.REMOTE_VIDEO_PLAY_START]: [
    event: { track: RemoteVideoTrack; player: MediaElementPlayer },
  ];
  [INNER_EVENT.REMOTE_VIDEO_PLAY_FINISH]: [
    event: { track: RemoteVideoTrack; player: MediaElementPlayer },
  ];

  /**
   * The intersection makes one flat object: `room`, `prevState` and `state` side by side.
   */
  [INNER_EVENT.SIGNAL_CONNECTION_STATE_CHANGED]: [event: OfRoom & ConnectionStateChange];
  /** Without a `remoteUserId` it is the uplink's. */
  [INNER_EVENT.PEER_CONNECTION_STATE_CHANGED]: [
    event: OfRoom & ConnectionStateChange & { remoteUserId?: string },
  ];
  /** In milliseconds. */
  [INNER_EVENT.SINGLE_CONNECTION_STAT]: [
    event: OfRoom & { stat: { ice: number; dtls: number; peerConnection: number } },
  ];
  [INNER_EVENT.SPC_RECONNECTED]: [event: OfRoom];
  [INNER_EVENT.HEARTBEAT_REPORT]: [event: OfRoom & { report: HeartbeatReport }];
  /**
   * Brings a whole list of users at once, where `REMOTE_PUBLISH_STATE_CHANGED` brings a single
   * change.
   */
  [INNER_EVENT.RECEIVED_PUBLISHED_USER_LIST]: [
    event: OfRoom & { publishedUserList: PublishedUser[] },
  ];
  [INNER_EVENT.REMOTE_PUBLISH_STATE_CHANGED]: [event: OfRoom & PublishStateChange];
  [INNER_EVENT.AUDIO_LEVEL_INTERVAL]: [event: { interval: number }];
  /**
   * There is one uplink but a list of downlinks, told apart by their `userId`.
   */
  [INNER_EVENT.NETWORK_QUALITY]: [
    event: OfRoom & { uplink: { rtt: number; loss: number }; downlinks: DownlinkQuality[] },
  ];
  [INNER_EVENT.VIDEO_CODEC_IMPLEMENTATION_CHANGED]: [event: CodecImplementationChange];
  /**
   * Identified by `userId` and `streamType`, not by a room.
   */
  [INNER_EVENT.QUALITY_LIMITATION_CHANGED]: [
    event: {
      userId: string;
      reason: string;
      prevReason: string;
      streamType: number;
      isQosClearFirst: boolean;
    },
  ];
  [INNER_EVENT.LOG]: [event: { log: LogRecord }];
  [INNER_EVENT.AUDIO_PROCESSOR_DEBUG]: [
    event: OfRoom & { data: unknown; type: "dump" | "dump-screen-audio" },
  ];
  [INNER_EVENT.SSO_SWITCH]: [event: { enable: boolean }];
  [INNER_EVENT.SWITCH_ROOM_START]: [event: OfRoom];
  /**
   * Gives both ids, so a listener need not derive either from `room`; the start and the failure
   * carry none.
   */
  [INNER_EVENT.SWITCH_ROOM_SUCCESS]: [
    event: OfRoom & { currentRoomId: string; targetRoomId: string },
  ];
  [INNER_EVENT.SWITCH_ROOM_FAILED]: [event: OfRoom & { error: unknown }];
}

/** The page's one bus, for all clients: who serves one room compares the `room` of what it hears. */
export const innerEmitter = new Emitter<InnerEvents>();
