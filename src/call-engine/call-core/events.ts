import type { CallMediaType } from "./values.ts";

/** What the call engine tells. Each event's text is its own name. */
export const QEPCallEvent = {
  ERROR: "ERROR",
  SDK_READY: "SDK_READY",
  KICKED_OUT: "KICKED_OUT",
  MESSAGE_SENT_BY_ME: "MESSAGE_SENT_BY_ME",
  ON_CALL_RECEIVED: "ON_CALL_RECEIVED",
  /** The same as ON_CALL_RECEIVED. */
  INVITED: "INVITED",
  ON_CALL_BEGIN: "ON_CALL_BEGIN",
  ON_CALL_NOT_CONNECTED: "ON_CALL_NOT_CONNECTED",
  /** This and the next are the same as ON_CALL_NOT_CONNECTED. */
  ON_CALL_CANCELED: "ON_CALL_CANCELED",
  CALLING_CANCEL: "CALLING_CANCEL",
  CALLING_END: "CALLING_END",
  USER_ENTER: "USER_ENTER",
  USER_LEAVE: "USER_LEAVE",
  REJECT: "REJECT",
  LINE_BUSY: "LINE_BUSY",
  NO_RESP: "NO_RESP",
  ON_USER_INVITING: "ON_USER_INVITING",
  CALL_TYPE_CHANGED: "CALL_TYPE_CHANGED",
  CALL_MESSAGE: "CALL_MESSAGE",
  USER_VOICE_VOLUME: "USER_VOICE_VOLUME",
  ON_USER_NETWORK_QUALITY_CHANGED: "ON_USER_NETWORK_QUALITY_CHANGED",
  USER_VIDEO_AVAILABLE: "USER_VIDEO_AVAILABLE",
  USER_AUDIO_AVAILABLE: "USER_AUDIO_AVAILABLE",
  DEVICED_UPDATED: "DEVICED_UPDATED",
  /** Never told: whoever subscribes to it hears of devices. */
  onDeviceChange: "onDeviceChange",
} as const;

/** Why a call is over. */
export type EndReason =
  | "cancelled"
  | "rejected"
  | "insecurePage"
  | "busy"
  | "noAnswer"
  | "hangup"
  | "handledElsewhere"
  | "refused"
  | "roomFailed"
  | "alone"
  | "connectionLost"
  | "removed"
  | "groupLost"
  | "overheard"
  | "kickedOut"
  | "loggedOut";

/** What comes with each event that the call core raises. */
export interface CallEventContents {
  readonly ERROR: { readonly code: number; readonly message: string };
  readonly KICKED_OUT: { readonly reason: "kickedOffline" };
  readonly ON_CALL_RECEIVED: ReceivedCall;
  readonly ON_CALL_BEGIN: { readonly callId: string };
  readonly ON_CALL_NOT_CONNECTED: { readonly callId: string; readonly reason: EndReason };
  readonly CALLING_END: {
    readonly callId: string;
    readonly reason: EndReason;
    /** In seconds. */
    readonly duration: number;
  };

  readonly USER_ENTER: { readonly userID: string };
  readonly USER_LEAVE: { readonly userID: string };
  readonly REJECT: {
    readonly userID: string;
    /** The browser gives the other's page no microphone, since it came unencrypted. */
    readonly isPageInsecure?: boolean;
  };
  readonly LINE_BUSY: { readonly userID: string };
  readonly NO_RESP: { readonly userIDList: readonly string[] };
  /** Somebody else invites a further person. */
  readonly ON_USER_INVITING: { readonly userID: string };
  readonly CALL_TYPE_CHANGED: { readonly newCallType: CallMediaType };

  readonly USER_AUDIO_AVAILABLE: { readonly userID: string; readonly isAudioAvailable: boolean };
  readonly USER_VIDEO_AVAILABLE: { readonly userID: string; readonly isVideoAvailable: boolean };
  readonly USER_VOICE_VOLUME: {
    readonly volumeMap: readonly { readonly userId: string; readonly audioVolume: number }[];
  };
  readonly ON_USER_NETWORK_QUALITY_CHANGED: {
    readonly networkQualityList: readonly { readonly userId: string; readonly quality: number }[];
  };

  /** A message that the chat shows as a line of the call. */
  readonly CALL_MESSAGE: object;
  readonly MESSAGE_SENT_BY_ME: { readonly data: object };
}

export type CoreEventName = keyof CallEventContents;

export interface ReceivedCall {
  readonly callId: string;
  /** Who has sent the invitation. */
  readonly callerId: string;
  readonly callMediaType: CallMediaType;
  readonly inviteData: { readonly callType: CallMediaType };
  /** Everybody else who is in the call or invited to it. */
  readonly calleeIdList: readonly string[];
  /** Empty without a chat group. */
  readonly chatGroupID: string;
  readonly roomID: number;
  readonly strRoomID: string;
  readonly userData: string;
}
