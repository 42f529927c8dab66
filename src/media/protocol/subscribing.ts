import type { DownlinkSsrcs } from "./rooms.ts";

/** What of a member is wanted. Without a small stream `smallVideo` brings the big one. */
export interface WantedMedia {
  audio: boolean;
  bigVideo: boolean;
  smallVideo: boolean;
  auxVideo: boolean;
}

/** "subscribe/v3": the member's media arrive under these SSRCs of the shared connection. */
export interface SharedSubscribeRequest extends WantedMedia {
  srcUserId: string;
  srcTinyId: string;
  customData: false;
  ssrc: DownlinkSsrcs;
}

/** "subscribe": the offer of a connection that receives one member. */
export interface SubscribeRequest extends WantedMedia {
  type: RTCSdpType;
  sdp: string;
  srcUserId: string;
  srcTinyId: string;
}

export interface SubscribeChangeRequest extends WantedMedia {
  srcTinyId: string;
}

/** The service keeps the SSRCs, so that "subscribe_change" may follow. */
export interface UnsubscribeRequest {
  srcTinyId: string;
  srcUserId: string;
}
