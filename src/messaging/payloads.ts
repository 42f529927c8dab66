import type { ToldField } from "./groups/group-fields.ts";
import { ElementType } from "./protocol/index.ts";
import type { GroupProfile } from "./records.ts";

/**
 * What each kind of message carries, by its type. A new kind begins here; its element class goes to
 * messages/elements/ and is registered with the message factory. Whoever shows messages adds what it is called
 * and how it is drawn: the compiler says where.
 */
export interface MessagePayloads {
  [ElementType.MSG_TEXT]: TextContent;
  [ElementType.MSG_CUSTOM]: CustomContent;
  [ElementType.MSG_FACE]: FaceContent;
  [ElementType.MSG_LOCATION]: LocationContent;
  [ElementType.MSG_IMAGE]: ImageContent;
  [ElementType.MSG_FILE]: FileContent;
  [ElementType.MSG_VIDEO]: VideoContent;
  [ElementType.MSG_AUDIO]: AudioContent;
  [ElementType.MSG_MERGER]: MergerContent;
  [ElementType.MSG_STREAM]: StreamContent;
  [ElementType.MSG_GRP_TIP]: GroupTipContent;
  [ElementType.MSG_GRP_SYS_NOTICE]: GroupNoticeContent;
}

export type MessageType = keyof MessagePayloads;

/** The payload of a message, if the message is of that type. Its sender may have left out any field. */
export function payloadOf<Type extends MessageType>(
  message: { readonly type: string; readonly payload: object | null },
  type: Type,
): Readonly<Partial<MessagePayloads[Type]>> | undefined {
  if (message.type !== type) return undefined;
  return (message.payload as Partial<MessagePayloads[Type]> | null) ?? undefined;
}

export interface TextContent {
  text: string;
}

/** Only the applications understand it. */
export interface CustomContent {
  data: string;
  description: string;
  extension: string;
}

/** A sticker: which one it is, the application knows. */
export interface FaceContent {
  index: number;
  data: string;
}

export interface LocationContent {
  description: string;
  longitude: number;
  latitude: number;
}

export interface ImageContent {
  /** 1 JPEG, 2 GIF, 3 PNG, 4 BMP, 255 any other. */
  imageFormat: number;
  uuid: string;
  /** The same picture in three sizes, the full one first. */
  imageInfoArray: ImageRendition[];
}

export interface ImageRendition {
  instanceID: number;
  /** 1 full size, 2 large, 3 thumbnail. */
  sizeType: number;
  /** The same for whoever shows it: 0 full size, 1 thumbnail, 2 large. */
  type: number;
  /** In bytes. */
  size: number;
  width: number;
  height: number;
  imageUrl: string;
  /** The address to show: while the picture is sent, that of the file on this device. */
  url: string;
}

export interface FileContent {
  downloadFlag: number;
  fileUrl: string;
  uuid: string;
  fileName: string;
  /** In bytes. */
  fileSize: number;
}

export interface VideoContent {
  remoteVideoUrl: string;
  /** The address to play: while the video is sent, that of the file on this device. */
  videoUrl: string;
  videoFormat: string;
  videoSecond: number;
  /** In bytes. */
  videoSize: number;
  videoDownloadFlag: number;
  videoUUID: string;
  thumbUUID: string;
  thumbFormat: string;
  thumbWidth: number;
  thumbHeight: number;
  thumbSize: number;
  thumbUrl: string;
  thumbDownloadFlag: number;
  /** Each is the same as the `thumb` field of its name. */
  snapshotWidth: number;
  snapshotHeight: number;
  snapshotSize: number;
  snapshotUrl: string;
}

export interface AudioContent {
  downloadFlag: number;
  second: number;
  /** In bytes. */
  size: number;
  /** The address to play: while the sound is sent, that of the file on this device. */
  url: string;
  remoteAudioUrl: string;
  uuid: string;
}

/** Several messages that are forwarded as one. */
export interface MergerContent {
  /** Empty while the messages are kept at the service, under the keys below. */
  messageList: MergedMessage[];
  title: string;
  abstractList: string[];
  /** For clients that cannot show merged messages. */
  compatibleText: string;
  version: number;
  downloadKey: string;
  pbDownloadKey: string;
  layersOverLimit: boolean;
}

export interface MergedMessage {
  ID: string;
  from: string;
  messageSender: string;
  messageReceiver?: string;
  receiverUserID?: string;
  receiverGroupID?: string;
  nick: string;
  avatar: string;
  /** In seconds. */
  time: number;
  clientTime: number;
  messageRandom: number;
  messageSequence: number;
  clientSequence: number;
  cloudCustomData: string;
  messageBody: { readonly type: string; readonly payload: object }[] | null;
}

/** A text that its sender writes piece by piece. */
export interface StreamContent {
  streamMessageID: string;
  compatibleText: string;
  /** What has come so far. */
  markdown: string;
  binaryData: Uint8Array;
  errorCode: number;
  errorMessage: string;
  isStreamEnded: boolean;
  chunks: StreamChunk[];
  latestIndex: number;
}

export interface StreamChunk {
  eventType?: number;
  /** From 1 on. */
  index: number;
  markdown: string;
  isLast?: boolean;
  binaryData?: Uint8Array;
}

/** What the members of a group read about it among their messages. */
export interface GroupTipContent {
  /** One of `GRP_TIP_…`. */
  operationType: number;
  operatorID: string;
  operatorInfo: GroupTipMember;
  userIDList: string[];
  memberList: GroupTipMember[];
  /** After somebody has come or gone. */
  memberCount?: number;
  groupProfile: GroupOfNotice;
  /** The changed fields alone. */
  newGroupProfile: Partial<ChangedGroupProfile>;
}

export interface GroupTipMember {
  userID: string;
  nick?: string;
  avatar?: string;
  /** 400 the owner, 300 an administrator. */
  role?: number;
  /** In seconds. */
  muteTime?: number;
}

export interface GroupOfNotice {
  from?: string;
  to?: string;
  groupID?: string;
  groupName?: string;
}

export type ChangedGroupProfile = Pick<GroupProfile, Exclude<ToldField, "name">> & {
  groupName: string;
};

/** What the service tells one user about a group. */
export interface GroupNoticeContent {
  operationType: number;
  operatorID: string;
  groupProfile: GroupOfNotice & { type?: string };
  /** The remark that came with an application or its answer. */
  handleMessage: string;
  /** These two go back to the service with the answer to an application. */
  messageKey: number | string;
  authentication: string;
  messageRemindType: string;
  userDefinedField: string;
  /** Of a ban from a live group. */
  duration: number;
  muteTime: number;
  inviteeInfoList: Pick<GroupTipMember, "userID" | "nick" | "avatar">[];
  inviteeList: string[];
}
