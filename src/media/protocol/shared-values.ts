export type ValueOf<Table> = Table[keyof Table];

/** The bits of a publisher's `flag`: what is published and what of it is muted. */
export const MutedFlag = {
  VIDEO: 1,
  SMALL: 2,
  AUX: 4,
  AUDIO: 8,
  VIDEO_MUTE: 16,
  AUX_MUTE: 32,
  AUDIO_MUTE: 64,
} as const;

/** The flag of a list entry that speaks for another room; no entry of our own service has it. */
export const CROSS_ROOM_BIT = 128;

export const VideoCodec = {
  H264: "h264",
  H265: "h265",
  VP8: "vp8",
  VP9: "vp9",
  AV1: "av1",
} as const;
export type VideoCodec = ValueOf<typeof VideoCodec>;
export type CodecName = VideoCodec | "opus";

export const UserRoleNumber = { ANCHOR: 20, AUDIENCE: 21 } as const;
export type UserRoleNumber = ValueOf<typeof UserRoleNumber>;

export const SceneNumber = { RTC: 1, LIVE: 2 } as const;
export type SceneNumber = ValueOf<typeof SceneNumber>;

/** `reason` of the push that a member is gone. */
export const PeerLeaveReason = { LEFT: 0, LOST: 1, REMOVED: 2, ROLE_CHANGED: 3 } as const;
export type PeerLeaveReason = ValueOf<typeof PeerLeaveReason>;

/** `reason` of the push that this client was removed from the room. */
export const BannedReason = {
  BANNED: "banned",
  KICK: "kick",
  USER_TIME_OUT: "user_time_out",
  ROOM_DISBAND: "room_disband",
} as const;
export type BannedReason = ValueOf<typeof BannedReason>;

/** Stream IDs that mark sound with picture, and the screen, in session descriptions. Neither contains the other. */
export const MAIN_STREAM_MSID = "main-stream";
export const AUX_STREAM_MSID = "aux-stream";
