import type { SmallMode, UserRole } from "../base/enums.ts";
import type { AudioProfile, VideoProfile } from "../base/profiles.ts";
import type { TurnServerOptions } from "../base/relay-servers.ts";
import type { Scene } from "../base/scene.ts";
import type { View } from "../base/views.ts";
import type { PluginClass } from "../plugins/plugin.ts";
import type { ProxyOptions } from "../room/addresses.ts";
import type { JoinParameters } from "../room/joining.ts";
import type { RoomOptions } from "../room/room-base.ts";
import type { AudioProcessing } from "../track/capture.ts";
import type { FillMode } from "../track/graph/object-fit.ts";
import type { Mirror } from "../track/track.ts";

/** "sub" is a shared screen. */
export type PublicStreamType = "main" | "sub";
export type Views = View | View[] | null;
type QosPreference = "smooth" | "clear";

export interface CreateOptions extends RoomOptions {
  plugins?: PluginClass[];
  /** Where plug-ins find their files, unless `use` names another place. */
  assetsPath?: string;
}

type CopiedJoinParameters = Pick<
  JoinParameters,
  | "userDefineRecordId"
  | "businessInfo"
  | "privateMapKey"
  | "latencyLevel"
  | "frameWorkType"
  | "component"
  | "language"
  | "priority"
  | "useVp8"
  | "useH265"
  | "keepAlive"
>;

export interface EnterRoomOptions extends CopiedJoinParameters {
  sdkAppId: number;
  userId: string;
  userSig: string;
  /** Wins over `strRoomId`. The number 5 and the text "5" are two rooms. */
  roomId?: number;
  strRoomId?: string;
  scene?: Scene;
  role?: UserRole;
  proxy?: string | EntranceProxy;
  enableAutoPlayDialog?: boolean;
  autoReceiveAudio?: boolean;
  autoReceiveVideo?: boolean;
  preferHW?: boolean;
  playoutDelay?: { min: number; max: number };
  jitterBufferDelay?: { main?: number; aux?: number };
}

export interface EntranceProxy extends ProxyOptions {
  turnServer?: TurnServerOptions | TurnServerOptions[];
  iceTransportPolicy?: RTCIceTransportPolicy;
}

export interface SwitchRoleOptions {
  privateMapKey?: string;
  latencyLevel?: number;
}

export interface LocalAudioOptions {
  publish?: boolean;
  mute?: boolean;
  option?: Partial<Omit<AudioProcessing, "echoCancellation">> & {
    microphoneId?: string;
    audioTrack?: MediaStreamTrack;
    /** 100 leaves the sound as it is. */
    captureVolume?: number;
    /** 0 to 100: how loud people hear themselves. */
    earMonitorVolume?: number;
    profile?: string | Partial<AudioProfile>;
    echoCancellation?: boolean | "remote-only" | "all";
  };
}

export interface LocalVideoOptions {
  view?: Views;
  publish?: boolean;
  /** False starts without a camera. */
  capture?: boolean;
  /** An address shows that picture in place of the camera's. */
  mute?: boolean | string;
  option?: {
    cameraId?: string;
    useFrontCamera?: boolean;
    videoTrack?: MediaStreamTrack;
    profile?: string | Partial<VideoProfile>;
    fillMode?: FillMode;
    mirror?: Mirror;
    /** A second, smaller picture for those who want it; false ends it. */
    small?: boolean | string | Partial<VideoProfile>;
    smallMode?: SmallMode;
    rotation?: number;
    qosPreference?: QosPreference;
    avoidCropping?: boolean;
    retryWhenExactFailed?: boolean;
  };
}

export interface ScreenShareOptions {
  view?: Views;
  publish?: boolean;
  muteSystemAudio?: boolean;
  /** "main" sends the screen in place of the camera. */
  streamType?: PublicStreamType;
  option?: Partial<AudioProcessing> & {
    profile?: string | Partial<VideoProfile>;
    systemAudio?: boolean;
    fillMode?: FillMode;
    videoTrack?: MediaStreamTrack;
    audioTrack?: MediaStreamTrack;
    captureElement?: HTMLElement;
    preferDisplaySurface?: string;
    qosPreference?: QosPreference;
  };
}

export interface RemoteVideoId {
  userId: string;
  streamType: PublicStreamType;
}

export interface RemoteVideoOptions extends RemoteVideoId {
  view?: Views;
  option?: {
    fillMode?: FillMode;
    mirror?: boolean;
    poster?: string;
    canvasRender?: boolean;
    /** Whether a person who comes without the room can be moved over the page; true when not given. */
    draggable?: boolean;
    /** Of the main stream: receives the smaller picture. */
    small?: boolean;
    /** Receives only while one of the views is on the screen. */
    receiveWhenViewVisible?: boolean;
    viewRoot?: HTMLElement;
  };
}

/** Every user with "*"; then no stream type is needed. */
export type StopRemoteVideoOptions = Pick<RemoteVideoId, "userId"> & Partial<RemoteVideoId>;

/** Without a user ID it is the own track. */
export interface TrackChoice {
  userId?: string;
  streamType?: PublicStreamType;
  /** What is played or sent, in place of what came in. */
  processed?: boolean;
}
