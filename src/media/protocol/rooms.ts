import type { ClientAbility, ServerAbility } from "./abilities.ts";
import type { PublishedUserRecord } from "./pushes.ts";
import type { SceneNumber, UserRoleNumber } from "./shared-values.ts";

/** "join/v2" with an ability, over one shared connection; "join" without. */
export interface JoinRequest {
  roomId: string;
  useStringRoomId: boolean;
  userSig: string;
  qvmrRole: UserRoleNumber;
  qvmrScene: SceneNumber;
  ability?: ClientAbility;
  privateMapKey?: string;
  latencyLevel?: number;
  sdpSemantics?: string;
  version?: string;
  ua?: string;
  terminalType?: number;
  netType?: number;
  /** So spelled on the wire. */
  bussinessInfo?: string;
  sdkType?: unknown;
  receiveMix?: boolean;
  isChorus?: boolean;
  enableNtpAudioFrame?: boolean;
}

/** The `tinyId` stands beside this, in the frame. */
export interface JoinAnswer {
  publishers: PublishedUserRecord[];
  ability?: ServerAbility;
  relayOuterIp: string;
  relayInnerIp: string;
  relayPort: number;
  bakRelayIps: BackupRelay[];
  iceServer?: RTCIceServer;
  endReportExtend?: string;
  reportToken?: string;
}

export interface BackupRelay {
  relayOuterIp?: string;
  relayInnerIp?: string;
  relayPort?: number;
  iceServer?: RTCIceServer;
}

/** First request on a new socket after a lost one. */
export interface ReconnectRequest {
  roomId: string;
  useStringRoomId: boolean;
  relayInnerIp: string;
  relayOuterIp: string;
  relayPort: number;
}

/** Services that tell nothing are common: whoever leaves doesn't wait for long. */
export interface LeaveAnswer {
  /** How many are still in the room. */
  others?: number;
}

export interface UserListAnswer {
  userList: RoomUserRecord[];
}

export interface RoomUserRecord {
  userId: string;
  srcTinyId: string;
  role: UserRoleNumber;
}

export interface ChangeRoleRequest {
  role: UserRoleNumber;
  privateMapKey?: string;
  latencyLevel?: number;
}

/** Times travel as texts, in milliseconds. */
export interface NetworkTimeRequest {
  clientSendTime: string;
}

export interface NetworkTimeAnswer {
  serverRecvTime: string;
  serverSendTime: string;
}

export interface SwitchRoomRequest {
  currRoomId: string;
  targetRoomId: string;
  useStringRoomId: boolean;
  userSig: string;
  privateMapKey?: string;
  ability?: ClientAbility;
  /** One group of SSRCs for each of the first publishers of the new room. */
  subscribe: DownlinkSsrcs[];
}

/** Drawn by the client; big and small picture share the first two video numbers. 0 means none. */
export interface DownlinkSsrcs {
  audioSsrc: number;
  bigVideoSsrc: number;
  bigVideoRtxSsrc: number;
  auxVideoSsrc: number;
  auxVideoRtxSsrc: number;
}

/** The media connection failed while the socket works. The answer brings a fresh ability of the service. */
export interface RebuildConnectionRequest {
  ability: ClientAbility;
}

export interface RebuildConnectionAnswer {
  ability: ServerAbility;
}

/** Not answered and not kept: it goes to the other members in the order of arrival. */
export interface CustomMessageRequest {
  /** 1 to 10. */
  cmdId: number;
  /** Base64 of 1 to 1000 bytes. */
  msg: string;
  ordered: boolean;
  reliable: boolean;
  streamSeq: number;
}
