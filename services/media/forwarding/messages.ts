/** What rooms and forwarding say to each other. Everything can travel between threads. */

import type { MessagePort } from "node:worker_threads";
import type { CodecName } from "#media/protocol";
import type { Disturbance } from "./bad-network.ts";

/** One codec as a client numbers it. */
export interface CodecNumbers {
  readonly name: CodecName;
  readonly payload: number;
  /** Payload type of its retransmissions, 0 without them. */
  readonly rtx: number;
}

/** What a client said of its end of a connection. */
export interface ClientEnd {
  /** What one account may cause has a limit, whatever rooms it is in, and tests can make the network of one person bad. */
  readonly userId: string;
  readonly fingerprint: { readonly hash: string; readonly value: string };
  readonly incoming: readonly CodecNumbers[];
  readonly outgoing: readonly CodecNumbers[];
  /**
   * Numbers of the header extensions, 0 without them. By the first two, packets of a kind are numbered so that whoever
   * gets them can tell when each arrived.
   */
  readonly soundFeedbackExtension: number;
  readonly pictureFeedbackExtension: number;
  readonly soundLevelExtension: number;
}

/** What the client has to know of this end. */
export interface ServiceEnd {
  readonly ufrag: string;
  readonly password: string;
  readonly fingerprint: { readonly hash: string; readonly value: string };
  readonly addresses: readonly Address[];
}

export interface Address {
  readonly ip: string;
  readonly port: number;
}

/** A source lives as long as its publisher is in the room; what carries it may change. */
export interface Feed {
  readonly source: number;
  readonly isPicture: boolean;
  readonly connection: number;
  readonly ssrc: number;
  readonly rtxSsrc: number;
}

/** What a receiver gets under one SSRC of its connection. */
export interface Showing {
  readonly connection: number;
  readonly ssrc: number;
  readonly rtxSsrc: number;
  readonly isPicture: boolean;
  readonly isScreen: boolean;
  /** 0 shows nothing and keeps the stream. */
  readonly source: number;
  /** The same picture in small, for lines that don't carry the other one; 0 without it. */
  readonly smallSource: number;
}

export type ForwardingCommand =
  | { readonly type: "open"; readonly connection: number; readonly client: ClientEnd }
  | { readonly type: "close"; readonly connection: number }
  | { readonly type: "feed"; readonly feed: Feed }
  | { readonly type: "remove-source"; readonly source: number }
  /** Asks for news as soon as the next packet of a source arrives. */
  | { readonly type: "expect"; readonly source: number }
  | { readonly type: "show"; readonly showing: Showing }
  | { readonly type: "remove-stream"; readonly connection: number; readonly ssrc: number }
  /** Opens the way to another thread. */
  | { readonly type: "meet"; readonly neighbour: MessagePort }
  /** Asks for the figures since the last time. */
  | { readonly type: "count" }
  | { readonly type: "disturb"; readonly disturbance: Disturbance };

export type ForwardingNews =
  | { readonly type: "opened"; readonly connection: number; readonly service: ServiceEnd }
  | { readonly type: "not-opened"; readonly connection: number; readonly reason: string }
  | { readonly type: "arrived"; readonly source: number }
  | { readonly type: "lost"; readonly connection: number }
  /** How much of a picture the lines carry, in kilobits a second; 0 when they carry all of it. */
  | { readonly type: "picture-limit"; readonly source: number; readonly kilobits: number }
  /** Which part of the last second the thread had something to do, from 0 to 1. */
  | { readonly type: "load"; readonly load: number }
  | { readonly type: "figures"; readonly figures: readonly ConnectionFigures[] };

/** Since the last figures. */
export interface ConnectionFigures {
  readonly connection: number;
  /** Whether a way for sound and picture was ever found. */
  readonly isConnected: boolean;
  readonly sound: PacketCount;
  readonly pictures: PacketCount;
  /** The line is too poor for the call that it carries. */
  readonly isPoor: boolean;
  /** Milliseconds; missing until a receiver has reported. */
  readonly roundTrip?: number;
}

export interface PacketCount {
  readonly expected: number;
  readonly received: number;
}
