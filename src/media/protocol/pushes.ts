import type { PictureKind } from "./publishing.ts";
import type { BannedReason, PeerLeaveReason, UserRoleNumber, VideoCodec } from "./shared-values.ts";

/** First frame on every socket. */
export interface SetupPush {
  clientIp: string;
  signalInnerIp: string;
  /** The service's clock in milliseconds. */
  svrTime?: number;
}

/** Every 2 s: the member's own packets since the last push, and the delay of everybody it receives. */
export interface NetworkStatisticsPush {
  expectAudPkg: number;
  expectVidPkg: number;
  recvAudPkg: number;
  recvVidPkg: number;
  /** Of the media path, in milliseconds. */
  rtt: number;
  /** Of the signal socket. */
  wsRtt: number;
  delay: RemoteDelay[];
  /** The line of whoever gets this push carries too little for the call, or loses too much of it. */
  isLinePoor?: boolean;
}

export interface RemoteDelay {
  srcTinyId: string;
  audioDelay: number;
  videoDelay: number;
}

/** Everybody who publishes, the receiver of the push included. */
export interface PublishedUsersPush {
  userList: PublishedUserRecord[];
  mixRobotList: MixRobotRecord[];
  /** Stands for a mixed stream; our own service names none. */
  fakeMixUser?: MixRobotRecord;
  /** The service can hardly keep up: whoever receives this push sends no pictures for now. */
  isSoundAlone?: boolean;
  /** Who is in the room, and yet no way for sound and picture was found, as behind some firewalls. */
  unreachableUsers?: string[];
}

/**
 * How much of one of the receiver's own pictures the lines of those who watch it carry, at most four times a second.
 * Clients that don't know it send what they like, and the service leaves out what doesn't fit.
 */
export interface PictureLimitPush {
  kind: PictureKind;
  /** 0 is no limit. */
  kilobits: number;
}

export interface PublishedUserRecord {
  userId: string;
  srcTinyId: string;
  /** A sum of `MutedFlag` bits. */
  flag: number;
}

export interface MixRobotRecord extends PublishedUserRecord {
  mixUserList?: unknown[];
}

export interface PeerJoinPush {
  userId: string;
  srcTinyId: string;
  role: UserRoleNumber;
}

export interface PeerLeavePush {
  userId: string;
  srcTinyId: string;
  reason: PeerLeaveReason;
}

export interface BannedPush {
  reason: BannedReason;
}

export interface CustomMessagePush {
  srcTinyId: string;
  cmdId: number;
  streamSeq: number;
  msg: string;
  ordered: boolean;
}

/** After "switch_room": who is received under which group of the request. */
export interface SwitchedSubscriptionsPush {
  userList: { userId: string; srcTinyId: string; groupIndex: number }[];
}

/** The room turns to another codec, and the client switches its video encoder. */
export interface FallbackCodecPush {
  codec: VideoCodec;
}
