/*
 * What the large objects of the media client offer each other. A class that implements one of them
 * says so with `import type * as contracts`, and a test needs no more than a fake of the members used.
 */
import type {
  BackupRelay,
  ClientAbility,
  DownlinkSsrcs,
  FallbackCodecPush,
  MuteState,
  PublishState,
  ScheduleResult,
  ServerAbility,
  SignalCommand,
} from "../protocol/index.ts";
import type {
  HeartbeatReport,
  HeartbeatReportWithTraffic,
  HeartbeatStatistics,
} from "../quality/heartbeat-record.ts";
import type {
  SignalChannelEvent,
  SignalResponse,
  SignalResponseEvent,
} from "../room/signal/commands.ts";
import type { FileDownloader } from "../plugins/file-downloader.ts";
import type { EncodedFrames } from "../room/transport/encoded-frames.ts";
import type { FrameWorker } from "../room/transport/frame-worker.ts";
import type { MediaSections } from "../room/transport/media-sections.ts";
import type { AudioMixDestination, LocalAudioPipeline } from "../track/audio/audio-chains.ts";
import type {
  BeautyParams,
  EffectModule,
  MaskRefiner,
  MatrixFunctions,
  VirtualBackgroundOptions,
} from "../track/graph/effect-contract.ts";
import type { QVMR } from "../client/media-client.ts";
import type { Emits } from "./emitter.ts";
import type {
  ConnectionState,
  FacingMode,
  HealthDetectorEvent,
  LocalTrackEvent,
  NetworkQualityMonitorEvent,
  NetworkQualityValue,
  PlayerState,
  RemoteStreamType,
  SmallMode,
  UserManagerEvent,
  UserRole,
  VideoContentHint,
} from "./enums.ts";
import type { CoreRtcError } from "./errors/core-rtc-error.ts";
import type { RemoteMuteState } from "./mute-state.ts";
import type { AudioProfile, VideoProfile } from "./profiles.ts";
import type { TurnServerOptions } from "./relay-servers.ts";
import type { ScopedLogger } from "./reports/logger.ts";
import type { StateEvents } from "./state-machine.ts";

export type { HeartbeatReport, HeartbeatReportWithTraffic, HeartbeatStatistics };

// The room

export type Scene = "rtc" | "live";

export interface JoinParameters {
  sdkAppId: number;
  userId: string;
  userSig: string;
  /** 20 speaks, 21 listens. */
  role: number;
  /** 0 when the room has a text for its name. */
  roomId: number;
  strRoomId: string;
  privateMapKey?: string;
  latencyLevel?: number;
  businessInfo?: string;
  streamId?: string;
  userDefineRecordId?: string;
  frameWorkType?: number;
  component?: number;
  language?: number;
  priority?: RTCPriorityType;
  useVp8?: boolean;
  useH265?: boolean;
  keepAlive?: boolean;
}

export interface RoomOptions {
  logger?: ScopedLogger;
  useStringRoomId?: boolean;
  autoReceiveAudio?: boolean;
  autoReceiveVideo?: boolean;
  enableAutoPlayDialog?: boolean;
  sdkType?: number;
  frameWorkType?: number;
  component?: number;
  language?: number;
  sdpSemantics?: string;
  iceTransportPolicy?: RTCIceTransportPolicy;
  enableMultiAuxStream?: boolean;
  enableSEI?: boolean;
  enableSPC?: boolean;
  preferHW?: boolean;
  enableVolumeControlInIOS?: boolean;
  businessInfo?: string;
  pureAudioPushMode?: number | string;
  userDefineRecordId?: string;
  userDefinePushArgs?: string;
}

export interface SwitchRoomOptions {
  roomId?: number;
  strRoomId?: string;
  userSig: string;
  privateMapKey?: string;
  autoSubscribeCount?: number;
}

export interface ProxyOptions {
  websocketProxy?: string;
  webtransportProxy?: string;
  loggerProxy?: string;
  scheduleProxy?: string | [main: string, backup: string];
  unifiedProxy?: string;
}

/** What this browser can do, as far as the check has answered; true until then. */
export interface SystemDetail {
  isBrowserSupported: boolean;
  isWebRTCSupported: boolean;
  isWebCodecsSupported: boolean;
  isMediaDevicesSupported: boolean;
  isScreenShareSupported: boolean;
  isSmallStreamSupported: boolean;
  isH264EncodeSupported: boolean;
  isVp8EncodeSupported: boolean;
  isH264DecodeSupported: boolean;
  isVp8DecodeSupported: boolean;
  isH265EncodeSupported: boolean;
  isH265DecodeSupported: boolean;
}

export interface SystemCheckResult {
  result: boolean;
  detail: SystemDetail;
}

export interface ConnectionStateChange {
  prevState: ConnectionState;
  state: ConnectionState;
}

export interface PublishStateChange {
  prevMuteState: RemoteMuteState;
  muteState: RemoteMuteState;
  flag: number;
}

export interface AudioVolumeItem {
  userId: string;
  /** 0 to 100. */
  volume: number;
  floatVolume: number;
}

export interface FirstVideoFrame {
  width: number;
  height: number;
  streamType: RemoteStreamType;
  /** Empty for the local user. */
  userId: string;
}

/** 40 ms of sound: one array, or one for each of two channels. */
export interface PcmFrame {
  /** Empty for the local user. */
  userId: string;
  sampleRate: number;
  channelCount: number;
  data: Float32Array | [Float32Array, Float32Array];
}

export interface SeiMessage {
  seiPayloadType: number;
  data: ArrayBuffer;
  userId: string;
  streamType: string;
}

export interface DumpedFrame {
  isAudio: boolean;
  data: ArrayBuffer;
  userId: string;
  streamType: string;
}

export interface CustomMessage {
  userId: string;
  cmdId: number;
  seq: number;
  data: ArrayBuffer;
}

export interface RoomEvents extends StateEvents {
  "peer-join": [user: RoomUser];
  "peer-leave": [userId: string];
  "signal-connection-state-changed": [change: ConnectionStateChange];
  "media-connection-state-changed": [change: ConnectionStateChange & { userId: string }];
  banned: [reason: string];
  "network-quality": [quality: NetworkQualityEvent];
  "audio-volume": [volumes: AudioVolumeItem[]];
  "sei-message": [message: SeiMessage];
  error: [error: CoreRtcError];
  "remote-publish-state-changed": [change: PublishStateChange];
  "remote-published": [downlink: Downlink];
  "remote-unpublished": [downlink: Downlink];
  "firewall-restriction": [];
  "heartbeat-report": [report: HeartbeatReportWithTraffic];
  "custom-message": [message: CustomMessage];
  layerData: [data: unknown];
  "first-video-frame": [frame: FirstVideoFrame];
  dump: [frame: DumpedFrame];
  "audio-frame": [frame: PcmFrame];
  "subscribe-small-video-changed": [choice: { userId: string; isSmall: boolean }];
  "local-publish-flag-changed": [flag: number];
  "ntp-time-updated": [offset?: number];
}

export interface BandwidthOptions {
  /** In kbit/s. */
  bandwidth: number;
  type: "audio" | "video";
  videoType?: "big" | "small" | "auxiliary";
}

/** One client's place in one room: it owns the channel, the connections and the managers. */
export interface Room extends Emits<RoomEvents> {
  readonly seq: number;
  userId: string;
  sdkAppId: number;
  userSig: string;
  /** Unset before the first join. */
  scene: Scene | undefined;
  roomId: string;
  tinyId: string;
  role: UserRole;
  useStringRoomId: boolean;
  joinParams: JoinParameters | null;
  readonly proxy_ws: string;
  privateMapKey: string;
  latencyLevel: number | undefined;
  readonly sdpSemantics: string;
  /** Media go through a relay only, whatever the policy says. */
  forceRelay: boolean;
  readonly isJoining: boolean;
  readonly isJoined: boolean;
  readonly isLeft: boolean;
  readonly isDestroyed: boolean;

  enableAutoPlayDialog: boolean;
  autoReceiveAudio: boolean;
  autoReceiveVideo: boolean;
  enableVolumeControlInIOS: boolean | undefined;
  enableSEI: boolean;
  enableSPC: boolean;
  enableChorus: boolean;
  preferHW: boolean;
  playoutDelay: { min: number; max: number } | undefined;
  jitterBufferDelay: { main?: number; aux?: number } | undefined;
  smallMode: SmallMode;
  videoDecodeFallbackType: string | undefined;
  checkSystemResult: SystemCheckResult;
  scheduleResult: ScheduleResult;

  readonly audioManager: AudioManager;
  readonly videoManager: VideoManager;
  readonly keyPointManager: KeyPointManager | undefined;
  readonly callDurationCalculator: CallDurationCalculator | undefined;
  readonly badCaseDetector: BadCaseDetector | undefined;
  readonly healthDetector: HealthDetector | undefined;
  readonly userManager: UserManager;
  readonly networkQuality: NetworkQualityMonitor | undefined;
  signalChannel: SignalChannel | null;
  uplinkConnection: Uplink | null;
  singlePC: SharedConnection | null;
  readonly scriptTransformWorker: Worker | undefined;

  readonly localTracks: Set<LocalTrack>;
  readonly localMainAudioTrack: LocalAudioTrack | undefined;
  readonly localMainVideoTrack: LocalVideoTrack | undefined;
  readonly localAuxVideoTrack: LocalVideoTrack | undefined;
  /** The own `MutedFlag` bits as the service lists them, 0 when it doesn't. */
  readonly localPublishFlag: number;
  readonly publishState: PublishState;
  readonly muteState: MuteState;
  readonly isMainStreamPublished: boolean;
  readonly isAuxStreamPublished: boolean;
  readonly hasAuxStream: boolean;
  readonly userMap: ReadonlyMap<string, RoomUser>;
  readonly remotePublishedUserMap: ReadonlyMap<string, Downlink>;
  readonly tinyIdToUserIdMap: ReadonlyMap<string, string>;
  readonly videoCodec: string;
  readonly downlinkVideoCodec: string;
  readonly enableCodecPipeline: boolean;
  readonly smallStreamConfig: VideoProfile;
  readonly heartbeatCount: number;
  readonly heartbeatReport: HeartbeatReport | undefined;

  join(params: JoinParameters, scene: Scene, frameWorkType: number): Promise<void>;
  leave(): Promise<void>;
  reJoin(): Promise<void>;
  destroy(): void;
  switchRole(role: UserRole): Promise<void>;
  switchRoom(options: SwitchRoomOptions): Promise<void>;
  /** While the room changes: settles once the service has told whose media come without being asked for. */
  readonly switchRoomSubedReq: Promise<void> | undefined;
  isSwitchRoomSupported(): boolean;
  schedule(params: JoinParameters, frameWorkType: number): Promise<void>;
  setProxyServer(proxy: string | ProxyOptions): void;
  setTurnServer(
    servers: TurnServerOptions | TurnServerOptions[],
    iceTransportPolicy?: RTCIceTransportPolicy,
  ): void;
  /** The room's own ones go before the given ones. */
  getIceServers(servers?: RTCIceServer[]): RTCIceServer[];
  getIceTransportPolicy(): RTCIceTransportPolicy;
  getSignalChannelUrl(): { mainUrl: string; backupUrl: string };
  getSignalInfo(): Partial<SignalInfo> & Pick<SignalInfo, "clientIp" | "relayIp">;
  getLogger(): ScopedLogger;
  checkConnectionsToReconnect(): void;
  syncUserList(): Promise<void>;

  publish(track: LocalTrack): Promise<void>;
  unpublish(track: LocalTrack): Promise<void>;
  addTrack(track: LocalTrack): Promise<void>;
  removeTrack(track: LocalTrack): Promise<void>;
  replaceTrack(track: LocalTrack): Promise<void>;
  setBandWidth(options: BandwidthOptions): Promise<void>;
  enableSmall(isOn: boolean): Promise<void>;
  subscribe(...tracks: RemoteTrack[]): Promise<void>;
  unsubscribe(...tracks: RemoteTrack[]): Promise<void>;
  /** Chooses between a user's big and small picture. */
  changeType(isSmall: boolean, user: { userId: string }): void;
  enableInsertableStreams(): Promise<void>;
  enableAudioVolumeEvaluation(interval?: number, backgroundTask?: boolean): void;
  requestRemoteFallbackToH264(): void;
  sendAbilityStatus(flags: Record<string, unknown>): Promise<void>;
  sendSignalMessage(request: SignalRequest): Promise<SignalResponse>;
  sendCustomMessage(message: { cmdId: number; data: ArrayBuffer }): void;
  /** What services answer that relay and mix. Nothing comes when the room is left meanwhile. */
  sendStartPublishCDN(data: object, isOwn?: boolean): Promise<SignalResponse | undefined>;
  sendStopPublishCDN(data: object, isOwn?: boolean): Promise<SignalResponse | undefined>;
  sendStartMixTranscode(data: object): Promise<SignalResponse | undefined>;
  sendStopMixTranscode(data: object): Promise<SignalResponse | undefined>;
  sendStartPushStreamToRoom(data: object): Promise<SignalResponse | undefined>;
  sendUpdatePushStreamToRoom(data: object): Promise<SignalResponse | undefined>;
  sendStopPushStreamToRoom(data: object): Promise<SignalResponse | undefined>;

  getLocalAudioStats(): Promise<unknown>;
  getLocalVideoStats(): Promise<unknown>;
  getRemoteAudioStats(): Promise<unknown>;
  getRemoteVideoStats(streamType?: RemoteStreamType): Promise<unknown>;
  getTransportStats(): Promise<unknown>;
}

export interface RoomUser {
  userId: string;
  tinyId: string;
  role: UserRole;
}

/** One who publishes, as the service lists them. */
export interface PublishedUser {
  userId: string;
  tinyId: string;
  flag: number;
  isRobot?: boolean;
  mixUserList?: unknown[];
}

export interface UserManagerEvents {
  [UserManagerEvent.USER_ADDED]: [user: RoomUser];
  [UserManagerEvent.USER_REMOVED]: [userId: string];
  [UserManagerEvent.PUBLISHER_ADDED]: [publisher: PublishedUser];
  [UserManagerEvent.PUBLISHER_REMOVED]: [userId: string];
  [UserManagerEvent.PUBLISH_STATE_CHANGED]: [change: PublishStateChange];
  [UserManagerEvent.SELF_LISTED]: [publisher: PublishedUser];
}

export interface UserManager extends Emits<UserManagerEvents> {
  mySelfId: string;
  readonly userMap: Map<string, RoomUser>;
  readonly remotePublishedUserMap: Map<string, Downlink>;
  readonly hasRobotUser: boolean;
  getPublishedUser(userId: string): Downlink | undefined;
  addUser(user: { userId: string; tinyId: string; role: number }): void;
  deleteUser(userId: string, reason?: number): void;
  setUserList(users: { userId: string; tinyId: string; role: number }[]): void;
  addRemotePublishedUser(downlink: Downlink): void;
  deleteRemotePublishedUser(userId: string): void;
  setRemotePublishedUserList(publishers: PublishedUser[]): void;
  clear(): void;
  removeAllListeners(): void;
}

// The signal channel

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

export type SignalChannelEvents = {
  [Event in SignalResponseEvent]: [response: SignalResponse<Event>];
} & {
  [SignalChannelEvent.SETUP_SUCCESS]: [setup: { signalInfo: SignalInfo }];
  [SignalChannelEvent.STATE_CHANGED]: [change: ConnectionStateChange];
  [SignalChannelEvent.CONNECTED]: [];
  [SignalChannelEvent.SETUP_FAILED]: [error: CoreRtcError];
  [SignalChannelEvent.DISCONNECTED]: [];
  [SignalChannelEvent.CLOSED]: [];
  [SignalChannelEvent.ONLINE]: [];
};

export interface SignalRequest<Event extends SignalResponseEvent = SignalResponseEvent> {
  command: SignalCommand;
  data?: object;
  responseCommand: Event;
  /** 5000 ms when not given. */
  timeout?: number;
  commandDesc?: string;
  enableLog?: boolean;
  addReceiveTime?: boolean;
}

export interface SignalChannel extends Emits<SignalChannelEvents> {
  keepAlive: boolean;
  /** Of the signal link in milliseconds; the network-quality monitor writes it. */
  rtt: number;
  readonly bytesSent: number;
  readonly bytesReceived: number;
  readonly isConnected: boolean;
  readonly isConnecting: boolean;
  /** Connected, and something was heard in the last 12 s. */
  readonly isOnline: boolean;
  connect(timeout?: number): Promise<void>;
  /** Answers the frame's `seq`, or nothing when the frame couldn't go out. */
  send(command: SignalCommand, data?: object): number | undefined;
  sendWaitForResponse<Event extends SignalResponseEvent>(
    request: SignalRequest<Event>,
  ): Promise<SignalResponse<Event>>;
  sendWaitForResponseWithRetry<Event extends SignalResponseEvent>(
    request: SignalRequest<Event> & { retries?: number; retryTimeout?: number },
  ): Promise<SignalResponse<Event>>;
  startReconnection(): Promise<void>;
  getCurrentState(): ConnectionState;
  getSignalInfo(): SignalInfo;
  getBackupRelayIpPair(): BackupRelay | undefined;
  clearBakRelayIps(): void;
  stopKeepAliveIn(seconds?: number): void;
  close(): void;
  destroy(): void;
}

// Connections

export interface LinkEvents {
  "connection-state-changed": [change: ConnectionStateChange];
  closed: [reason: string];
  error: [error: CoreRtcError];
  "firewall-restriction": [];
}

/** Either kind of link: with a connection of its own, or riding on the shared one. */
export interface Link {
  readonly userId: string;
  readonly tinyId: string;
  on: Emits<LinkEvents>["on"];
  off: Emits<LinkEvents>["off"];
  getPeerConnection(): RTCPeerConnection | undefined;
  getUserId(): string;
  getTinyId(): string;
  getCurrentState(): ConnectionState;
  getIsReconnecting(): boolean;
  getReconnectionCount(): number;
  startReconnection(): Promise<void>;
  close(reason: string): void;
}

export interface PublishOptions {
  localAudioTrack?: LocalAudioTrack;
  localVideoTrack?: LocalVideoTrack;
  isAuxiliary?: boolean;
}

export interface Uplink extends Link {
  /** The own published bits as the service lists them. */
  flag: number;
  readonly localMainAudioTrack: LocalAudioTrack | undefined;
  readonly localMainVideoTrack: LocalVideoTrack | undefined;
  readonly localAuxAudioTrack: LocalAudioTrack | undefined;
  readonly localAuxVideoTrack: LocalVideoTrack | undefined;
  readonly isMainStreamPublished: boolean;
  readonly isAuxStreamPublished: boolean;
  readonly videoCodec: string;
  publish(options: PublishOptions): Promise<void>;
  unpublish(options: Omit<PublishOptions, "isAuxiliary">): Promise<void>;
  doUnpublish(enableLog?: boolean): Promise<void>;
  addTrack(track: LocalTrack): Promise<void>;
  removeTrack(track: LocalTrack): Promise<void>;
  replaceTrack(track: LocalTrack): Promise<boolean>;
  enableSmall(isOn: boolean): Promise<void>;
  setBandwidth(options: BandwidthOptions): Promise<void>;
  sendMediaSettings(): void;
  getSSRC(): { audio: number; video: number; small: number; auxiliary: number };
  getVideoTrackId(kind?: "video" | "auxiliary"): string;
}

export interface SubscribeState {
  audio: boolean;
  video: boolean;
  smallVideo: boolean;
  auxiliary: boolean;
}

/** One remote user who publishes, with the three tracks that the user may send. */
export interface Downlink extends Link {
  /** The user's `MutedFlag` bits; a new value tells the three tracks. */
  flag: number;
  readonly isRobot: boolean;
  readonly role: UserRole;
  readonly muteState: RemoteMuteState;
  readonly subscribeState: SubscribeState;
  readonly ssrc: { audio: number; video: number; auxiliary: number };
  videoCodec: string;
  readonly audioReceiver: RTCRtpReceiver | undefined;
  readonly remoteAudioTrack: RemoteAudioTrack;
  readonly remoteVideoTrack: RemoteVideoTrack;
  readonly remoteAuxiliaryTrack: RemoteVideoTrack;
  readonly hasMainStream: boolean;
  readonly hasAuxStream: boolean;
  readonly isMainStreamSubscribed: boolean;
  readonly isAuxStreamSubscribed: boolean;
  subscribe(wanted: SubscribeState, streamType: RemoteStreamType): Promise<void>;
  unsubscribe(options: {
    remoteTracks: RemoteTrack[];
    streamType: RemoteStreamType;
  }): Promise<void>;
  getMainStreamVideoTrackId(): string;
  getAuxStreamVideoTrackId(): string;
  setDelay(delay: { audioDelay: number; videoDelay: number }): void;
  setJitterBufferDelay(delay: { mainDelay?: number; auxDelay?: number }): Promise<void>;
}

export interface SharedConnectionEvents {
  track: [event: RTCTrackEvent];
  "connection-state-changed": [change: ConnectionStateChange];
  "firewall-restriction": [];
  "spc-reconnected": [];
  error: [];
  "sei-message": [message: SeiMessage];
  dump: [frame: DumpedFrame];
}

/** What rides on the shared connection: the room tells it of a new one that took the old one's place. */
export interface SharedLink {
  installEvents(): void;
  onSinglePCReconnected(): Promise<void>;
}

export type SharedUplink = Uplink & SharedLink;
export type SharedDownlink = Downlink & SharedLink;

/** The one connection of a room; uplink and downlinks ride on it. */
export interface SharedConnection extends Emits<SharedConnectionEvents> {
  readonly currentState: ConnectionState;
  readonly isReconnecting: boolean;
  readonly reconnectionCount: number;
  readonly clientAbility: ClientAbility | undefined;
  readonly videoCodec: string;
  readonly downlinkVideoCodec: string;
  readonly isH264EncodeSupported: boolean;
  readonly isVP8EncodeSupported: boolean;
  readonly isH265EncodeSupported: boolean;
  readonly isUsingRelay: boolean;
  enableInsertableStreams: boolean;
  readonly scriptTransformWorker: Worker | undefined;
  /** Who sends and who is received in which part of the connection. */
  readonly sections: MediaSections;
  readonly encodedFrames: EncodedFrames;
  /** Takes the place of `encodedFrames` in browsers that give frames to workers only. */
  readonly frameWorker: FrameWorker | undefined;
  readonly autoSubscribedSsrcGroups: Map<string, DownlinkSsrcs[]>;
  readonly autoSubscribedUserMap: Map<string, { groupIndex: number }>;
  initialize(iceServers: RTCIceServer[]): Promise<ClientAbility>;
  setIceServers(iceServers: RTCIceServer[]): Promise<void>;
  connect(ability: ServerAbility, isReconnect?: boolean): Promise<void>;
  waitForPeerConnectionConnected(): Promise<void>;
  waitForReconnected(): Promise<void>;
  startReconnection(): Promise<void>;
  switchRelay(isRelay: boolean): Promise<void>;
  detectTCPAndUDP(rtt: { uplinkRTT: number; downlinkRTT: number }): void;
  requestRemoteFallbackToH264(): void;
  switchVideoEncoder(push: FallbackCodecPush): Promise<void>;
  getPeerConnection(): RTCPeerConnection | undefined;
  close(): void;
}

// Tracks

export interface DeviceRecord {
  kind: MediaDeviceKind;
  deviceId: string;
  groupId: string;
  label: string;
  getCapabilities?(): MediaTrackCapabilities;
}

export type View = string | HTMLElement;
export type Mirror = boolean | "view" | "publish" | "both";
export type ObjectFit = "cover" | "contain" | "fill";

export interface PlayOptions {
  muted?: boolean;
  objectFit?: ObjectFit;
  poster?: string;
  canvasRender?: boolean;
}

export interface PlayerStateChange {
  type: "audio" | "video";
  state: PlayerState;
  reason: string;
}

export interface VideoSizeChange {
  userId: string;
  streamType: RemoteStreamType;
  newWidth: number;
  newHeight: number;
}

export interface LocalPublishStateChange {
  mediaType: "audio" | "video" | "screen";
  state: "stopped" | "starting" | "started";
  prevState: "stopped" | "starting" | "started";
  reason?: "error" | "timeout" | "api-call";
  error?: unknown;
}

export interface DecodeDowngrade {
  state: string;
  reason?: number;
  [detail: string]: unknown;
}

/** The events of all tracks; those named by `LocalTrackEvent` are those of local ones. */
export interface TrackEvents extends StateEvents {
  "[*]": [previous: string];
  ready: [previous: string];
  publish: [previous: string];
  subscribe: [previous: string];
  "player-state-changed": [change: PlayerStateChange];
  mute: [track: Track];
  unmute: [track: Track];
  error: [error: unknown];
  "input-media-track-changed": [track: MediaStreamTrack | null, previous: MediaStreamTrack | null];
  "output-media-track-changed": [track: MediaStreamTrack | null];
  "first-video-frame": [frame: FirstVideoFrame];
  "video-size-changed": [change: VideoSizeChange];
  "connection-state-changed": [change: ConnectionStateChange];
  [LocalTrackEvent.DEVICE_AUTO_RECOVERED]: [device: { deviceId: string }];
  [LocalTrackEvent.DEVICE_CHANGED]: [device: DeviceRecord];
  [LocalTrackEvent.ERROR]: [];
  [LocalTrackEvent.PUBLISH_STATE_CHANGED]: [change: LocalPublishStateChange];
  [LocalTrackEvent.DEVICE_RECOVER_FAILED]: [error: unknown];
  [LocalTrackEvent.ENCODE_FAILED]: [track: Track];
  [LocalTrackEvent.TRACK_ENDED]: [];
  render: [picture: unknown];
  "decode-failed": [error?: unknown];
  "decode-downgrade-state-changed": [downgrade: DecodeDowngrade];
  "remote-publish-changed": [isPublished: boolean];
  "audio-frame-with-ntp": [frame: unknown];
}

export interface Track extends Emits<TrackEvents> {
  readonly id: string;
  userId: string;
  readonly isRemote: boolean;
  readonly kind: "audio" | "video";
  /** One bit of `MediaType`. */
  mediaType: number;
  readonly strMediaType: "audio" | "video" | "screen";
  readonly streamType: RemoteStreamType;
  readonly isAudio: boolean;
  readonly isScreen: boolean;
  readonly state: string;
  room: Room | undefined;
  readonly log: ScopedLogger;
  muted: boolean;
  readonly isPlayCalled: boolean;
  readonly player: MediaElementPlayer;
  /** What feeds the track. */
  readonly mediaTrack: MediaStreamTrack | null;
  /** What is played and published. */
  readonly outMediaTrack: MediaStreamTrack | null;
  readonly isMediaTrackActive: boolean;
  readonly trackSettings: MediaTrackSettings | undefined;
  play(view?: View | View[] | null, options?: PlayOptions): Promise<void>;
  stop(isImmediate?: boolean): void;
  resume(): Promise<void>;
  close(): void;
  setMute(muted: boolean): void | Promise<void>;
  setPlayerMute(muted: boolean): void;
  setMirror(mirror: Mirror | undefined): void;
  setAudioOutput(deviceId: string): Promise<void>;
  /** 0 upwards, 1 leaves it as it is. */
  setAudioVolume(volume: number): void;
  getAudioLevel(): number;
  getInternalAudioLevel(): number;
  getVideoFrame(): string;
  setInputMediaStreamTrack(track: MediaStreamTrack | null): void | Promise<void>;
  setOutputMediaStreamTrack(track: MediaStreamTrack | null): void;
}

export interface CaptureOptions {
  deviceId?: string;
  customSource?: MediaStreamTrack;
  useExactDeviceId?: boolean;
  retryWhenExactFailed?: boolean;
}

export interface LocalTrack extends Track {
  /** Sender statistics, replaced at every heartbeat. */
  stat: Record<string, number>;
  readonly deviceId: string | undefined;
  /** What was captured, before anything was done to it. */
  readonly sourceTrack: MediaStreamTrack | undefined;
  readonly profile: AudioProfile | VideoProfile;
  readonly isPublished: boolean;
  readonly isPublishing: boolean;
  /** Whether the caller gave what is sent. */
  readonly isUseCustomSource: boolean;
  readonly hasSmall: boolean;
  readonly hasFlag: boolean;
  readonly enableEncodeFrame: boolean;
  enableAutoSwitchWhenRecapturing: boolean;
  /** Each kind of track has options of its own. */
  capture(options?: object): Promise<MediaStream>;
  stopCapture(): void;
  publish(room: Room, uplinkPublish: Promise<void>): Promise<unknown>;
  unpublish(): void;
  encodeFrame(frame: EncodedFrame, isSmall?: boolean): EncodedFrame;
  switchDevice(deviceId: string): Promise<void>;
}

export interface AudioProcessing {
  echoCancellation: boolean;
  noiseSuppression: boolean;
  autoGainControl: boolean;
}

export interface LocalAudioTrack extends LocalTrack {
  readonly profile: AudioProfile & AudioProcessing;
  /** 0 to 1, from the sender's statistics; the room writes it. */
  volume: number;
  readonly pipeline: LocalAudioPipeline;
  setProfile(profile: Partial<AudioProfile & AudioProcessing>): void;
  setCaptureVolume(volume: number): void;
  update3A(processing: Partial<AudioProcessing>): Promise<void>;
  /** Behind the echo canceller and the denoiser; nothing without them. */
  getInternalAudioLevelAfter3A(): number | undefined;
  /** By the page's clock; 0 while something is to be heard. */
  readonly after3aSilenceStartTime: number;
  updateAfter3aSilenceStartTime(energy: number | undefined): void;
}

export interface LocalScreenAudioTrack extends LocalAudioTrack {
  sourceTrack: MediaStreamTrack | undefined;
}

export interface VideoCaptureOptions extends CaptureOptions {
  facingMode?: FacingMode;
  contentHint?: VideoContentHint;
}

export interface LocalVideoTrack extends LocalTrack {
  readonly profile: VideoProfile;
  readonly manager: VideoManager;
  avoidCropping: boolean;
  readonly contentHint: string;
  /** Set while a small stream is wanted. */
  readonly small: VideoProfile | undefined;
  readonly scaleResolutionDownBy: number;
  /** The uplink's way out of an encoder that sends nothing; there while the track is published. */
  retryEncodeFailed?: (track: LocalVideoTrack) => Promise<void>;
  capture(options?: VideoCaptureOptions): Promise<MediaStream>;
  /** An address shows that picture in place of the camera's. */
  setMute(muted: boolean | string): Promise<void>;
  setProfile(profile: Partial<VideoProfile>): void;
  applyProfile(): Promise<void>;
  updateSmallConfig(profile: VideoProfile): void;
  stopSmall(): void;
  isNeedToSwitchDevice(cameraId: string): boolean;
  setRotation(degrees: number): void;
  setContentHint(hint: string): void;
}

export interface ScreenCaptureOptions extends Partial<AudioProcessing> {
  systemAudio?: boolean;
  videoTrack?: MediaStreamTrack;
  audioTrack?: MediaStreamTrack;
  captureElement?: HTMLElement;
  preferDisplaySurface?: string;
  contentHint?: VideoContentHint;
}

export interface LocalScreenTrack extends Omit<LocalVideoTrack, "capture"> {
  /** Nothing where the browser doesn't tell. */
  readonly isShareCurrentTab: boolean | undefined;
  capture(options?: ScreenCaptureOptions): Promise<MediaStream>;
}

export interface RemoteTrack extends Track {
  /** Changes when the user is received over another kind of connection. */
  user: Downlink;
  readonly tinyId: string;
  /** Receiver statistics, written at every heartbeat. */
  readonly stat: Record<string, number>;
  readonly isSubscribing: boolean;
  readonly isSubscribed: boolean;
  /** Published and subscribed. */
  readonly isAvailable: boolean;
  readonly isRemotePublished: boolean;
  /** In milliseconds. */
  jitterBufferDelay: number;
  subscribe(pending?: Promise<unknown>): Promise<unknown>;
  unsubscribe(): void;
  waitHasMediaTrack(): Promise<void>;
  onFlagChanged(): void;
  checkDecodeResult(): void;
  /** Answers nothing for a frame that is to be dropped. */
  decodeFrame(frame: EncodedFrame): EncodedFrame | undefined;
}

export interface RemoteAudioTrack extends RemoteTrack {
  /** 0 to 1, from the receiver's statistics; the room writes it. */
  volume: number;
}

export interface RemoteVideoTrack extends RemoteTrack {
  readonly isBig: boolean;
  readonly isSmall: boolean;
  /** Pictures a second that were decoded before the last heartbeat, 0 when it isn't known. */
  readonly decodeFPS: number;
  setMediaType(mediaType: number): void;
  /** Whether a person who is shown without the room can be moved over the page. */
  setDraggable(isDraggable: boolean): void;
  updateAlphaRenderInfo(message: SeiMessage): void;
}

// Players

export interface PlayerEvents extends StateEvents {
  loadeddata: [];
  loadedmetadata: [];
  "media-track-changed": [track?: MediaStreamTrack | null];
  "player-state-changed": [change: PlayerStateChange];
  error: [error: unknown];
  resize: [size: { newWidth: number; newHeight: number }];
  "time-update": [milliseconds: number];
}

export interface PlayerOptions {
  id: string;
  log: ScopedLogger;
  track?: MediaStreamTrack | null;
  muted?: boolean;
  enableVolumeControlInIOS?: boolean;
}

export interface MediaElementPlayer extends Emits<PlayerEvents> {
  readonly id: string;
  readonly kind: "audio" | "video";
  readonly element: HTMLMediaElement | undefined;
  readonly track: MediaStreamTrack | null | undefined;
  readonly muted: boolean;
  readonly isPlaying: boolean;
  readonly isPaused: boolean;
  readonly isStopped: boolean;
  readonly isInAutoPlayFailedState: boolean;
  play(options?: PlayOptions): Promise<void>;
  /** The element may stay for the delay, so that a quick restart finds it. */
  stop(delay?: number): void;
  pause(): void;
  resume(): Promise<void>;
  setMuted(muted: boolean): void;
  setTrack(track: MediaStreamTrack | null): void;
  getElement(): HTMLMediaElement | undefined;
}

export interface VideoPlayer extends MediaElementPlayer {
  readonly container: HTMLElement | undefined;
  readonly viewMirror: boolean;
  readonly stat: { width: number; height: number; fps: number };
  setContainer(container: HTMLElement | null): void;
  setCanvas(canvas: HTMLCanvasElement | null, mode?: number): void;
  setViewMirror(isMirrored: boolean): void;
  setObjectFit(fit: ObjectFit): void;
  setPoster(poster: string): void;
  getVideoFrame(): string;
  calculateStat(): void;
}

export interface AudioPlayer extends MediaElementPlayer {
  setVolume(volume: number): void;
  setSinkId(deviceId: string): Promise<void>;
  getAudioLevel(): number;
  getInternalAudioLevel(): number;
}

// Managers

export type EncodedFrame = RTCEncodedAudioFrame | RTCEncodedVideoFrame;

/** Takes a frame with what its place in the pipeline adds, and answers the frame to pass on. */
export type FrameProcessor = (input: {
  frame: EncodedFrame;
  [detail: string]: unknown;
}) => EncodedFrame | undefined;

export interface FramePipelines {
  /** By pipeline type; a removed processor leaves its place empty. */
  readonly encodePipeline: (FrameProcessor | undefined)[];
  readonly decodePipeline: (FrameProcessor | undefined)[];
  addEncodeProcessor(entry: { processor: FrameProcessor; type: number }): void;
  addDecodeProcessor(entry: { processor: FrameProcessor; type: number }): void;
  removeEncodeProcessor(entry: { type: number }): void;
  removeDecodeProcessor(entry: { type: number }): void;
}

export type AudioReference = MediaStreamTrack | HTMLAudioElement | AudioNode;

/** `refId` is "em" for the ear monitor, "ra-" and the user for remote sound. `volume` is 0 to 100. */
export type AudioReferenceUpdate =
  | { type: "add"; audioReference: AudioReference; refId: string }
  | { type: "remove"; refId: string }
  | { type: "updateVolume"; refId: string; volume: number };

export interface AudioFrameConfig {
  enable: boolean;
  sampleRate?: number;
  channelCount?: number;
  port?: MessagePort;
}

/** Turns captured sound into what is published: mixed and processed, or as it came. */
export interface AudioManager extends FramePipelines {
  readonly mix: AudioMixDestination;
  /** Which tracks the echo canceller works on. */
  isLocalAudioNeedAudioProcess: boolean;
  isScreenAudioNeedAudioProcess: boolean;
  readonly localAudioTrack: LocalAudioTrack | undefined;
  readonly hasAudioTrack: boolean;
  readonly hasScreenAudioTrack: boolean;
  /** By user ID, the empty text for the local user. */
  readonly audioFrameEventConfigMap: Map<string, AudioFrameConfig>;
  readonly getPCMAbortCtrlMap: Map<string, AbortController>;
  changeInput(track: Track): void | Promise<void>;
  removeInput(track: Track): void;
  updateAudioReference(update: AudioReferenceUpdate): void;
  addAudioProcessor(
    mixNode: AudioNode,
    silentNode: AudioNode,
    localAudioWorkletNode?: AudioNode,
    screenAudioWorkletNode?: AudioNode,
  ): void;
  removeAudioProcessor(localAudioWorkletNode?: AudioNode, screenAudioWorkletNode?: AudioNode): void;
  addDenoiser(node: AudioNode): void;
  removeDenoiser(node: AudioNode): void;
  getPCM(callback: (frame: PcmFrame) => void, userId: string): AbortController | undefined;
  handleLocalTrackStarted(event: { userId: string; room: Room }): void;
  destroy(): void;
}

export type RenderMode = "auto" | "2d" | "webgl";

/** Turns the captured picture into what is published: drawn anew, or as it came. */
export interface VideoManager extends FramePipelines {
  readonly smallTrack: MediaStreamTrack | undefined;
  readonly hasSmall: boolean;
  readonly smallMode: SmallMode;
  mirror: boolean;
  rotation: number;
  /** Whether the camera is drawn over the shared screen. */
  mixScreen: boolean;
  /** "auto" draws with WebGL exactly while there is a virtual background. */
  renderMode: RenderMode;
  /** Plug-ins load it before they ask for effects. */
  Wasm: EffectModule | undefined;
  changeInput(track: Track): void | Promise<void>;
  removeInput(track: Track): void;
  leaveToMix(camera: Track): void;
  /** Settles once others see what was changed before the call. */
  update(): Promise<void>;
  setWatermark(options: WatermarkOptions): Promise<void>;
  deleteWatermark(type?: string): Promise<void>;
  initVirtualBackground(
    onAbort: (error: unknown) => void,
    mat4: MatrixFunctions,
    postProcessing: MaskRefiner,
  ): void;
  /** Nothing brings the real background back. Settles once others see the change. */
  setVirtualBackground(options?: VirtualBackgroundOptions): Promise<void>;
  setBeautyParams(params: BeautyParams): Promise<void>;
  stopBeauty(): Promise<void>;
  destroy(): void;
}

export interface WatermarkOptions {
  x?: number;
  y?: number;
  width?: number;
  height?: number;
  type?: string;
  zIndex?: number;
  imageUrl?: string;
  imageElement?: HTMLImageElement;
  fillVideo?: boolean;
}

// Quality

export interface NetworkQualityEvent {
  uplinkNetworkQuality: NetworkQualityValue;
  downlinkNetworkQuality: NetworkQualityValue;
  uplinkRTT: number;
  uplinkLoss: number;
  downlinkRTT: number;
  downlinkLoss: number;
  /** While a round trip takes long, where the service wants to know more. */
  pingResults?: Partial<PingResults>;
}

export interface PingResults {
  isPoorNetwork: boolean;
  timestamp: number;
  /** In milliseconds, for each host. */
  data: { domain: string; cost: number }[];
}

export interface NetworkQualityMonitor extends Emits<{
  [NetworkQualityMonitorEvent.NETWORK_QUALITY]: [quality: NetworkQualityEvent];
}> {
  readonly uplinkRTT: number;
  readonly downlinkRTT: number;
  readonly uplinkNetworkQuality: NetworkQualityValue;
  readonly downlinkNetworkQuality: NetworkQualityValue;
  setUplinkConnection(uplink: Uplink | null): void;
  stop(): void;
}

/** How many milliseconds a remote stream stood still since the last heartbeat, by "user_main" and "user_auxiliary". */
export interface FreezeMap {
  get(streamKey: string): { duration: number } | undefined;
}

export interface StatsCollector {
  readonly totalBytesSent: number;
  readonly totalBytesReceived: number;
  getStatsReport(connections: {
    uplinkConnection: Uplink | null;
    downlinkConnections: ReadonlyMap<string, Downlink>;
    freezeMap: FreezeMap;
  }): Promise<HeartbeatStatistics>;
  getSenderStats(uplink: Uplink): Promise<{ rtt: number }>;
  getReceiverStats(downlink: Downlink): Promise<{ userId: string; tinyId: string; rtt: number }>;
  reset(): void;
}

/** Tells of the present call, by stream key. */
export interface CallDurationCalculator {
  getDuration(streamKey: string, kind: "audio" | "video"): number;
  destroy(): void;
}

/** Tells of the present call, by stream key. Times are milliseconds. */
export interface BadCaseDetector {
  getDataFreezeDuration(streamKey: string): { dataFreeze: number; count: number };
  getRenderFreezeDuration(streamKey: string): { renderFreeze: number; count: number };
  isBlackStream(streamKey: string): boolean;
  getMonitorFreeze(): FreezeMap;
  resetMonitor(): void;
  destroy(): void;
}

export interface HealthDetector extends Emits<{
  [HealthDetectorEvent.BAD_HEALTH]: [problem: { isAux: boolean }];
}> {
  destroy(): void;
}

export interface KeyPointManager {
  /** 1 for the shared connection, 2 for one connection per stream. */
  setConnectionType(type: 1 | 2): void;
  destroy(): void;
}

// Plug-ins

/** What every plug-in is built with. */
export interface PluginCore {
  /** The client that it belongs to. */
  qvmr: QVMR;
  room: Room;
  log: ScopedLogger;
  /** Where the files lie that plug-ins load at run time: the page's own, unless `use` names another place. */
  assetsPath: string;
  fileDownloader: FileDownloader;
  initVisionTaskRegistry(assetsPath: string, name?: string): Promise<void>;
  /** For a plug-in that ended by itself: it can then be started again. */
  clearStarted(plugin: Plugin, group?: string): void;
  /** Fails where the microphone gives no sound to the page's audio context. */
  validateSourceNode(): void;
  [service: string]: unknown;
}

export interface PluginClass {
  readonly Name: string;
  readonly autoStart?: boolean;
  isSupported?(): boolean;
  new (core: PluginCore): Plugin;
}

export interface Plugin {
  readonly disableRandomCall?: boolean;
  getName(): string;
  getAlias(): string;
  /** With the alias it names one running use of the plug-in. */
  getGroup(options: unknown): string;
  getValidateRule(phase: "start" | "update" | "stop"): object;
  start(options?: unknown): unknown;
  update(options?: unknown): unknown;
  stop(options?: unknown): unknown;
  afterStart?(options?: unknown): unknown;
  destroy?(): void;
}
