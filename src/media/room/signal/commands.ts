/*
 * Names the events of the signal channel and ties each one to the type of its payload. A frame's
 * number becomes an event text through `getSignalEvent`, and a listener for that text receives a
 * `SignalResponse` whose `data` type follows from it. The channel's own events share the same
 * event map, so one typed emitter can carry both kinds. A new name in `SignalCommandCode` needs a
 * text here before the code compiles, while its payload type is optional. The lookup table is
 * built once on loading and typed as read-only.
 */
import type { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import type { ConnectionStateChange } from "../../base/internal-events.ts";
import {
  SignalCommandCode,
  type BackupRelay,
  type BannedPush,
  type CustomMessagePush,
  type FallbackCodecPush,
  type PictureLimitPush,
  type IncomingSignalFrame,
  type JoinAnswer,
  type LeaveAnswer,
  type NetworkStatisticsPush,
  type NetworkTimeAnswer,
  type PeerJoinPush,
  type PeerLeavePush,
  type PublishedUsersPush,
  type RebuildConnectionAnswer,
  type SessionAnswer,
  type SwitchedSubscriptionsPush,
  type UserListAnswer,
  type ValueOf,
} from "../../protocol/index.ts";

/**
 * Handed to listeners of SETUP_SUCCESS. `tinyId`, `endReportExtend` and `reportToken` may be
 * missing, so check them before use; the other fields are required, `bakRelayIps` included, though
 * that list may be empty.
 */
export interface SignalInfo {
  tinyId?: string;
  clientIp: string;
  signalIp: string;
  relayIp: string;
  relayInnerIp: string;
  relayPort: number;
  endReportExtend?: string;
  bakRelayIps: BackupRelay[];
  /** Never logged. */
  reportToken?: string;
}

/**
 * Maps each event to the tuple of its listener's arguments. The first half is derived from the
 * event texts, so a new response event appears here by itself; the second half lists the channel's
 * own events by hand, and a new one must be added there. An empty tuple means that the listener
 * gets no argument.
 */
export type SignalChannelEvents = {
  [Event in SignalResponseEvent]: [response: SignalResponse<Event>];
} & {
  /**
   * These computed keys work because `SignalChannelEvent` is declared `as const`: each member has
   * a literal type. With plain `string` members, the compiler would refuse them as keys.
   */
  [SignalChannelEvent.SETUP_SUCCESS]: [setup: { signalInfo: SignalInfo }];
  [SignalChannelEvent.STATE_CHANGED]: [change: ConnectionStateChange];
  [SignalChannelEvent.CONNECTED]: [];
  [SignalChannelEvent.SETUP_FAILED]: [error: CoreRtcError];
  [SignalChannelEvent.DISCONNECTED]: [];
  [SignalChannelEvent.CLOSED]: [];
  [SignalChannelEvent.ONLINE]: [];
};

/** The events under which the signal channel passes frames on, by the names of their numbers. */
export const SignalResponseEvent = {
  CLIENT_BANNED: "client-banned",
  CHANNEL_SETUP_RESULT: "channel-setup-result",
  CHANNEL_RECONNECT_RESULT: "channel-reconnect-result",
  JOIN_ROOM_RESULT: "join-room-result",
  PEER_JOIN: "peer-join",
  PEER_LEAVE: "peer-leave",
  LEAVE_ROOM_RESULT: "leave-room-result",
  STREAM_ADDED: "stream-added",
  STREAM_REMOVED: "stream-removed",
  UPLINK_NETWORK_STATS: "uplink-network-stats",
  UPDATE_REMOTE_MUTE_STAT: "update-remote-mute-stat",
  PUBLISH_RESULT: "publish-result",
  PUBLISH_STATE_CHANGE_RESULT: "publish-state-change-result",
  UNPUBLISH_RESULT: "unpublish-result",
  SUBSCRIBE_RESULT: "subscribe-result",
  UNSUBSCRIBE_RESULT: "unsubscribe-result",
  SUBSCRIBE_CHANGE_RESULT: "subscribe-change-result",
  MUTE_RESULT: "mute-result",
  UPDATE_OFFER_RESULT: "update-offer-result",
  START_PUBLISH_QUELMAR_CDN_RES: "start-publish-quelmar-cdn-res",
  STOP_PUBLISH_QUELMAR_CDN_RES: "stop-publish-quelmar-cdn-res",
  START_PUBLISH_GIVEN_CDN_RES: "start-publish-given-cdn-res",
  STOP_PUBLISH_GIVEN_CDN_RES: "stop-publish-given-cdn-res",
  START_MIX_TRANSCODE_RES: "start-mix-transcode-res",
  STOP_MIX_TRANSCODE_RES: "stop-mix-transcode-res",
  START_PUBLISH_CDN_STREAM_RES: "start-publish-cdn-stream-res",
  UPDATE_PUBLISH_CDN_STREAM_RES: "update-publish-cdn-stream-res",
  STOP_PUBLISH_CDN_STREAM_RES: "stop-publish-cdn-stream-res",
  USER_LIST_RES: "user-list-res",
  SWITCH_ROLE_RES: "switch_role_res",
  UPDATE_CONSTRAINT_CONFIG_RES: "update-contraint-config-res",
  REBUILD_PEER_CONNECTION_RES: "rebuild-pc-res",
  SPC_PUBLISH_RESULT: "spc-publish-result",
  SPC_SUBSCRIBE_RESULT: "spc-subscribe-result",
  ABILITY_STATUS_REPORT_RESULT: "ability-status-report",
  SERVER_FIRST_PACKAGE_RECEIVED: "first-pkg-received",
  RECEIVE_CUSTOM_MSG: "receive-custom-msg",
  FALLBACK_CODEC: "fallback-codec",
  PICTURE_LIMIT: "picture-limit",
  SEND_SWITCH_ROOM_RES: "send-switch-room-res",
  SEND_SWITCH_ROOM_SUBED_REQ: "send-switch-room-subed-res",
  UPDATE_NETWORK_TIME_RESULT: "update_network_time_result",
  CUSTOM_CMD_RES: "custom-cmd-res",
} as const satisfies Record<keyof typeof SignalCommandCode, string>;
/**
 * Shares its name with the constant above: in a type position it is the union of the texts, in an
 * expression the object itself.
 */
export type SignalResponseEvent = ValueOf<typeof SignalResponseEvent>;

/**
 * Turns the name-to-number table round by joining both tables on the name. The cast is needed
 * because `Object.entries` types its keys as plain `string`; the `satisfies` clause above makes
 * the compiler demand a text for every name. If two names shared a number, the later one would
 * win.
 */
const eventsByCode: ReadonlyMap<number, SignalResponseEvent> = new Map(
  Object.entries(SignalCommandCode).map(([name, code]) => [
    code,
    SignalResponseEvent[name as keyof typeof SignalCommandCode],
  ]),
);

/** A number without a name is passed on as a text. */
export function getSignalEvent(code: number): string {
  // The fallback is why this returns `string` and not `SignalResponseEvent`: a number such as
  // 9999, if it had no name, would come out as "9999", which the event types do not know.
  return eventsByCode.get(code) ?? String(code);
}

/** They come so often that their receipt is not logged. */
export const quietSignalCodes: ReadonlySet<number> = new Set([
  SignalCommandCode.UPDATE_REMOTE_MUTE_STAT,
  SignalCommandCode.UPLINK_NETWORK_STATS,
  SignalCommandCode.USER_LIST_RES,
  SignalCommandCode.MUTE_RESULT,
  SignalCommandCode.SERVER_FIRST_PACKAGE_RECEIVED,
  SignalCommandCode.RECEIVE_CUSTOM_MSG,
  SignalCommandCode.UPDATE_NETWORK_TIME_RESULT,
]);

/** The channel's own events, beside the frames that it passes on. */
export const SignalChannelEvent = {
  SETUP_SUCCESS: "1",
  STATE_CHANGED: "2",
  CONNECTED: "3",
  SETUP_FAILED: "5",
  DISCONNECTED: "6",
  CLOSED: "7",
  /** After a loss: the line is back, and the member in the room. */
  ONLINE: "8",
} as const;

/** What the frames bring whose `data` somebody reads. */
interface SignalFrameContents {
  "client-banned": BannedPush;
  "join-room-result": JoinAnswer;
  "peer-join": PeerJoinPush;
  "peer-leave": PeerLeavePush;
  "leave-room-result": LeaveAnswer;
  "uplink-network-stats": NetworkStatisticsPush;
  "update-remote-mute-stat": PublishedUsersPush;
  "publish-result": SessionAnswer;
  "subscribe-result": SessionAnswer;
  "update-offer-result": SessionAnswer;
  "user-list-res": UserListAnswer;
  "rebuild-pc-res": RebuildConnectionAnswer;
  "receive-custom-msg": CustomMessagePush;
  "fallback-codec": FallbackCodecPush;
  "picture-limit": PictureLimitPush;
  "send-switch-room-subed-res": SwitchedSubscriptionsPush;
  /**
   * The keys must equal the event texts, here with underscores. The compiler does not compare
   * them: a misspelt key would merely leave its event's contents `unknown`.
   */
  update_network_time_result: NetworkTimeAnswer;
}

/** A frame as the channel passes it on; `receiveTime` is there when the request asked for it. */
export interface SignalResponse<Event extends SignalResponseEvent = SignalResponseEvent> {
  /**
   * An event missing from `SignalFrameContents` gets `unknown`, so its reader must narrow the
   * contents first. The condition is applied to each member of a union, and `unknown` absorbs the
   * rest: a plain `SignalResponse`, without a type argument, therefore has unknown contents, while
   * `SignalResponse<"peer-join">` has those of `PeerJoinPush`.
   */
  data: IncomingSignalFrame<
    Event extends keyof SignalFrameContents ? SignalFrameContents[Event] : unknown
  > & { receiveTime?: number };
}
