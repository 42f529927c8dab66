/*
 * Decides whether the data of a signal command has the shape that its handler relies on. Small
 * checks for numbers, texts and switches are combined into records, one for each kind of request,
 * and the handlers in the command table run only after theirs has passed. The checks are type
 * guards, and the Pick and Omit types name the fields they vouch for. They look at shape and range
 * alone; whether a room, a member or a signature is right is decided later.
 */
import {
  MAX_CUSTOM_MESSAGE_BYTES,
  MAX_ROOM_ID_LENGTH,
  SceneNumber,
  UserRoleNumber,
  type ClientAbility,
  type CodecEntry,
  type CustomMessageRequest,
  type DownlinkSsrcs,
  type HeaderExtension,
  type JoinRequest,
  type MuteState,
  type PublishRequest,
  type PublishState,
  type ReconnectRequest,
  type SharedPublishRequest,
  type SharedSubscribeRequest,
  type SubscribeChangeRequest,
  type SubscribeRequest,
  type SwitchRoomRequest,
  type UnsubscribeRequest,
  type WantedMedia,
} from "#media/protocol";
import {
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isText,
  isWholeNumber,
  type Check,
} from "../../requests/request-checks.ts";

export { isAnything } from "../../requests/request-checks.ts";

/**
 * Bounds the codec and extension lists, and also the groups of numbers in a room switch.
 */
const MAX_ENTRIES = 100;

const isBoolean: Check<boolean> = (value): value is boolean => typeof value === "boolean";

/** Clients leave out what is off. */
const isSwitch = isOptional(isBoolean) as Check<boolean>;

/**
 * An unsigned 32-bit number: 4294967295 passes, 4294967296 doesn't. Zero is allowed, because
 * clients use it for a stream that they don't send.
 */
const isSsrc: Check<number> = (value): value is number =>
  isWholeNumber(value) && value >= 0 && value <= 0xffffffff;

/**
 * A room's number arrives as text even when useStringRoomId is false. The text check comes first,
 * since the length is only meaningful on a string.
 */
const isRoomId: Check<string> = (value): value is string =>
  isText(value) && value !== "" && value.length <= MAX_ROOM_ID_LENGTH;

/**
 * RTP gives the payload type 7 bits, so 127 is the highest.
 */
const isPayloadType: Check<number> = (value): value is number =>
  isWholeNumber(value) && value >= 0 && value <= 127;

/**
 * The cast claims a whole CodecEntry, yet only these four fields are checked. Code that starts to
 * read another field needs a check for it here first.
 */
const isCodec = isRecordOf<Pick<CodecEntry, "payload" | "codec" | "fmtp" | "rtx">>({
  payload: isPayloadType,
  codec: isText,
  fmtp: isText,
  rtx: isPayloadType,
}) as Check<CodecEntry>;

/** One byte holds number and length. */
const isExtension = isRecordOf<HeaderExtension>({
  id: (value): value is number => isWholeNumber(value) && value >= 1 && value <= 255,
  uri: isText,
});

const isCodecList = isListOf(isCodec, MAX_ENTRIES);
const isExtensionList = isListOf(isExtension, MAX_ENTRIES);

/**
 * Video lists decoders apart from codecs, as what a client can receive decides whether a room may
 * stay with H264.
 */
export const isAbility = isRecordOf<Pick<ClientAbility, "dtls" | "audio" | "video">>({
  dtls: isRecordOf({ hash: isText, fingerprint: isText }) as Check<ClientAbility["dtls"]>,
  audio: isRecordOf({ codecs: isCodecList, extensions: isExtensionList }),
  video: isRecordOf({ codecs: isCodecList, decoders: isCodecList, extensions: isExtensionList }),
}) as Check<ClientAbility>;

const isRole = isOneOf(UserRoleNumber.ANCHOR, UserRoleNumber.AUDIENCE);

/** What a room has to know of somebody who comes in. */
export type Entry = Pick<
  JoinRequest,
  "roomId" | "useStringRoomId" | "userSig" | "qvmrRole" | "qvmrScene"
>;

/**
 * Shared by both join checks, so a field added here is demanded of clients with and without a
 * shared connection.
 */
const entryFields = {
  roomId: isRoomId,
  useStringRoomId: isBoolean,
  userSig: isText,
  qvmrRole: isRole,
  qvmrScene: isOneOf(SceneNumber.RTC, SceneNumber.LIVE),
};

export const isJoinRequest = isRecordOf<Entry>(entryFields);

export const isSharedJoinRequest = isRecordOf<Entry & { ability: ClientAbility }>({
  ...entryFields,
  ability: isAbility,
});

/**
 * Has no signature field: resuming checks the one that belongs to the socket.
 */
export const isReconnectRequest = isRecordOf<Pick<ReconnectRequest, "roomId" | "useStringRoomId">>({
  roomId: isRoomId,
  useStringRoomId: isBoolean,
});

export const isRoleRequest = isRecordOf({ role: isRole });

export const isPublishState = isRecordOf<PublishState>({
  audio: isSwitch,
  bigVideo: isSwitch,
  smallVideo: isSwitch,
  auxVideo: isSwitch,
});

/**
 * Small video has no mute switch of its own, unlike in the publish state.
 */
export const isMuteState = isRecordOf<MuteState>({
  audio: isSwitch,
  bigVideo: isSwitch,
  auxVideo: isSwitch,
});

/**
 * All eight numbers have to be there. A kind that isn't sent is marked by 0, not by leaving its
 * field out, whereas the switches in the two states may be missing.
 */
export const isSharedPublishRequest = isRecordOf<SharedPublishRequest>({
  audioSsrc: isSsrc,
  audioRtxSsrc: isSsrc,
  bigVideoSsrc: isSsrc,
  bigVideoRtxSsrc: isSsrc,
  smallVideoSsrc: isSsrc,
  smallVideoRtxSsrc: isSsrc,
  auxVideoSsrc: isSsrc,
  auxVideoRtxSsrc: isSsrc,
  state: isPublishState,
  muteState: isMuteState,
});

export const isStateRequest = isRecordOf({ state: isPublishState });

/**
 * Spread into the three subscribe checks, so the switches lie at the top level of those requests
 * and not in a record of their own.
 */
const wantedMedia = {
  audio: isSwitch,
  bigVideo: isSwitch,
  smallVideo: isSwitch,
  auxVideo: isSwitch,
};

/**
 * One group of numbers for one watched publisher. Audio has no retransmission number, and small
 * video has none at all.
 */
export const isDownlinkSsrcs = isRecordOf<DownlinkSsrcs>({
  audioSsrc: isSsrc,
  bigVideoSsrc: isSsrc,
  bigVideoRtxSsrc: isSsrc,
  auxVideoSsrc: isSsrc,
  auxVideoRtxSsrc: isSsrc,
});

export const isSharedSubscribeRequest = isRecordOf<
  Omit<SharedSubscribeRequest, "srcUserId" | "customData">
>({ srcTinyId: isText, ssrc: isDownlinkSsrcs, ...wantedMedia });

export const isSubscribeChangeRequest = isRecordOf<SubscribeChangeRequest>({
  srcTinyId: isText,
  ...wantedMedia,
});

export const isUnsubscribeRequest = isRecordOf<Pick<UnsubscribeRequest, "srcTinyId">>({
  srcTinyId: isText,
});

export const isRebuildRequest = isRecordOf({ ability: isAbility });

export type SwitchRequest = Pick<
  SwitchRoomRequest,
  "targetRoomId" | "useStringRoomId" | "userSig" | "ability" | "subscribe"
>;

/**
 * The number of groups in subscribe limits how many publishers are shown at once after the switch.
 * Without an ability, no codec is agreed on anew.
 */
export const isSwitchRequest = isRecordOf<SwitchRequest>({
  targetRoomId: isRoomId,
  useStringRoomId: isBoolean,
  userSig: isText,
  ability: isOptional(isAbility),
  subscribe: isListOf(isDownlinkSsrcs, MAX_ENTRIES),
});

/**
 * The session description is only known to be text here; OwnConnections reads it and refuses an
 * offer that it can't use.
 */
export const isPublishRequest = isRecordOf<Pick<PublishRequest, "sdp" | "state">>({
  sdp: isText,
  state: isPublishState,
});

export const isSubscribeRequest = isRecordOf<
  Pick<SubscribeRequest, "sdp" | "srcTinyId"> & WantedMedia
>({ sdp: isText, srcTinyId: isText, ...wantedMedia });

export const isCustomMessage = isRecordOf<Omit<CustomMessageRequest, "reliable">>({
  cmdId: (value): value is number => isWholeNumber(value) && value >= 1 && value <= 10,
  // The text check must come first, as the byte count works on a string.
  msg: (value): value is string =>
    isText(value) && isBase64OfLength(value, MAX_CUSTOM_MESSAGE_BYTES),
  ordered: isBoolean,
  streamSeq: isWholeNumber,
});

function isBase64OfLength(text: string, maxBytes: number): boolean {
  // The size is reckoned from the text without decoding it: 4 characters without padding count as
  // 3 bytes, "QUI=" as 2. The limit thus applies to the message itself, not to its longer base64
  // form. An empty message is refused.
  return text !== "" && Buffer.byteLength(text, "base64") <= maxBytes;
}
