/*
 * Keeps what describes a room apart from its connections: who the user is, the chosen settings,
 * the addresses and the user's own tracks. The constructor settles the options once, and
 * `identify` fills in the user when joining. Whether the room is joined is read from the inherited
 * state machine, and what is published or muted is worked out from `localTracks` on each read, so
 * neither needs a copy that could become outdated.
 */
import { MediaType, SMALL_MODE, UserRole, UserRoleNumber, type SmallMode } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import type { ErrorMessageKey } from "../base/errors/error-texts.ts";
import type { ConnectionStateChange } from "../base/internal-events.ts";
import type { SystemCheckResult } from "../base/platform/capability-check.ts";
import { IS_SPC_SUPPORTED } from "../base/platform/features.ts";
import { defaultSmallVideoProfile } from "../base/profiles.ts";
import { loggerManager, type ScopedLogger } from "../base/reports/logger.ts";
import type { Scene } from "../base/scene.ts";
import { StateMachine, type StateEvents } from "../base/state-machine.ts";
import type { MuteState, PublishState, ScheduleResult } from "../protocol/index.ts";
import type { HeartbeatReportWithTraffic } from "../quality/heartbeat-record.ts";
import type { NetworkQualityEvent } from "../quality/network-quality.ts";
import type { PcmFrame } from "../track/audio/pcm-tap.ts";
import type { LocalVideoTrack } from "../track/camera-track.ts";
import type { LocalTrack } from "../track/local-track.ts";
import type { LocalAudioTrack } from "../track/microphone-track.ts";
import type { FirstVideoFrame } from "../track/track-events.ts";
import type { PublishStateChange, RoomUser } from "../track/user-manager.ts";
import { RoomAddresses } from "./addresses.ts";
import type { AudioVolumeItem } from "./audio-volumes.ts";
import { writeBusinessInfo } from "./business-info.ts";
import type { CustomMessage } from "./custom-messages.ts";
import type { JoinParameters } from "./joining.ts";
import { findTrack, getMuteState, getPublishState } from "./publishing/local-state.ts";
import type { Downlink } from "./transport/downlink.ts";
import type { DumpedFrame, SeiMessage } from "./transport/encoded-frames.ts";

/**
 * All options may be left out; the `RoomBase` constructor decides what that means. Leaving out
 * `autoReceiveAudio`, `autoReceiveVideo`, `enableAutoPlayDialog` or `enableSPC` is not the same as
 * passing false, because these four default to true.
 */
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

/**
 * Each entry lists the arguments a listener gets, so an empty list means an event without any.
 */
export interface RoomEvents extends StateEvents {
  "peer-join": [user: RoomUser];
  "peer-leave": [userId: string];
  "signal-connection-state-changed": [change: ConnectionStateChange];
  "media-connection-state-changed": [change: ConnectionStateChange & { userId: string }];
  banned: [reason: string];
  "network-quality": [quality: NetworkQualityEvent];
  "audio-volume": [volumes: AudioVolumeItem[]];
  "sei-message": [message: SeiMessage];
  /**
   * Among others, sent when rejoining has failed for good while the room still counted as joined.
   */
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
  "sound-alone-changed": [isSoundAlone: boolean];
}

export const SDP_SEMANTICS_UNIFIED_PLAN = "unified-plan";
/**
 * These names are compared with the machine's `state`, so transitions must use exactly the same
 * strings.
 */
export const LEFT = "left";
export const JOINED = "joined";

/** Who is in a room and how: all that a room knows before it has any connection. */
export class RoomBase extends StateMachine<RoomEvents> {
  /**
   * Shared by all rooms and never lowered, so a number isn't used twice while the page lives.
   */
  private static count = 0;

  /**
   * Counted up before it is read: the first room gets 1 and logs as "r1". Field initialisers run
   * right after `super()`, so the constructor can already use it for the logger.
   */
  readonly seq = ++RoomBase.count;
  userId = "";
  sdkAppId = 0;
  userSig = "";
  privateMapKey = "";
  latencyLevel: number | undefined;
  /** Unset before the first join. */
  scene: Scene | undefined;
  roomId = "";
  tinyId = "";
  role: UserRole = UserRole.ANCHOR;
  useStringRoomId: boolean;
  /**
   * Rejoining sends these again, and gives up without an error while they are null.
   */
  joinParams: JoinParameters | null = null;
  isDestroyed = false;

  enableAutoPlayDialog: boolean;
  autoReceiveAudio: boolean;
  autoReceiveVideo: boolean;
  enableVolumeControlInIOS: boolean | undefined;
  enableSEI: boolean;
  enableSPC: boolean;
  enableChorus = false;
  preferHW: boolean;
  playoutDelay: { min: number; max: number } | undefined;
  jitterBufferDelay: { main?: number; aux?: number } | undefined;
  smallMode: SmallMode = SMALL_MODE.CANVAS;
  videoDecodeFallbackType: string | undefined;
  /**
   * Starts out all positive, so nothing is ruled out before a real result replaces it.
   */
  checkSystemResult: SystemCheckResult = createHopefulCheck();
  isUsingCachedSchedule = false;
  readonly sdpSemantics: string;
  readonly sdkType: number | undefined;
  readonly businessInfo: string | undefined;
  /**
   * This is the default profile object itself, not a copy. `readonly` protects only the field, so
   * changing a property here would change it for every room.
   */
  readonly smallStreamConfig = defaultSmallVideoProfile;

  readonly addresses: RoomAddresses;
  /**
   * A set, so adding a track twice has no effect, and lookups go through tracks in the order they
   * were added.
   */
  readonly localTracks = new Set<LocalTrack>();
  /** The own `MutedFlag` bits as the service lists them, 0 when it doesn't. */
  localPublishFlag = 0;
  /** The service can hardly keep up, and takes and gives no pictures here for now. */
  isSoundAlone = false;
  /** By what the service says: no way was found for their sound and pictures. This user may be one of them. */
  unreachableUsers: readonly string[] = [];
  protected readonly log: ScopedLogger;

  constructor(options: RoomOptions) {
    super("room");
    this.log = loggerManager.createLogger({ id: `r${this.seq}`, parent: options.logger });
    this.useStringRoomId = Boolean(options.useStringRoomId);
    // `??` replaces only undefined and null, so an explicit false is kept. With `||` nobody could
    // switch these settings off.
    this.autoReceiveAudio = options.autoReceiveAudio ?? true;
    this.autoReceiveVideo = options.autoReceiveVideo ?? true;
    this.enableAutoPlayDialog = options.enableAutoPlayDialog ?? true;
    this.enableVolumeControlInIOS = options.enableVolumeControlInIOS;
    // Both this and `enableSPC` need support by the platform, whatever was asked for. They differ
    // when left out: this one is then off, the other on.
    this.enableSEI = Boolean(options.enableSEI) && IS_SPC_SUPPORTED;
    this.enableSPC = (options.enableSPC ?? true) && IS_SPC_SUPPORTED;
    this.preferHW = Boolean(options.preferHW);
    this.sdkType = options.sdkType;
    this.sdpSemantics = options.sdpSemantics ?? SDP_SEMANTICS_UNIFIED_PLAN;
    this.businessInfo = writeBusinessInfo(options);
    this.addresses = new RoomAddresses(options.iceTransportPolicy);
  }

  /**
   * This and the next two getters compare the same state with different names, so at most one of
   * them is true at a time.
   */
  get isJoining(): boolean {
    return this.state === "joining";
  }

  get isJoined(): boolean {
    return this.state === JOINED;
  }

  get isLeft(): boolean {
    return this.state === LEFT;
  }

  get proxy_ws(): string {
    return this.addresses.websocketProxy;
  }

  /** Media go through a relay only, whatever the policy says. */
  get forceRelay(): boolean {
    return this.addresses.forceRelay;
  }

  /**
   * Written through to `addresses`, which holds the only copy, so the room and its addresses can't
   * disagree.
   */
  set forceRelay(isForced: boolean) {
    this.addresses.forceRelay = isForced;
  }

  get scheduleResult(): ScheduleResult {
    return this.addresses.scheduleResult;
  }

  get localMainAudioTrack(): LocalAudioTrack | undefined {
    // The cast is not checked at run time. It relies on tracks with the audio bit being microphone
    // tracks; the two getters below rely on the same for video.
    return findTrack(this.localTracks, MediaType.AUDIO) as LocalAudioTrack | undefined;
  }

  get localMainVideoTrack(): LocalVideoTrack | undefined {
    return findTrack(this.localTracks, MediaType.BIG_VIDEO) as LocalVideoTrack | undefined;
  }

  get localAuxVideoTrack(): LocalVideoTrack | undefined {
    return findTrack(this.localTracks, MediaType.AUX_VIDEO) as LocalVideoTrack | undefined;
  }

  /**
   * Counts tracks that are still being published as well as those that are, so it can be true
   * before the service has confirmed anything.
   */
  get publishState(): PublishState {
    return getPublishState(this.localTracks);
  }

  /**
   * A kind of media without a track reads as not muted, so false alone doesn't mean that something
   * is being sent. Look at `publishState` for that.
   */
  get muteState(): MuteState {
    return getMuteState(this.localTracks);
  }

  getLogger(): ScopedLogger {
    return this.log;
  }

  /**
   * Throws instead of answering, so it belongs before any work of joining begins. The error names
   * `join` as the refused call.
   */
  checkDestroy(): void {
    if (this.isDestroyed) throw createMisuseError("CLIENT_DESTROYED", { funName: "join" });
  }

  /**
   * Takes over the user, the application and the role, and passes both ids to the logger.
   * `roomId`, `privateMapKey`, `latencyLevel` and `joinParams` are not set here and remain the
   * caller's task.
   */
  identify(params: JoinParameters, scene: Scene): void {
    this.userId = params.userId;
    this.sdkAppId = params.sdkAppId;
    this.userSig = params.userSig;
    this.scene = scene;
    // The parameters carry the role as a number, while the room keeps a `UserRole`. Anything but
    // the audience number, a missing role included, makes the user an anchor; `toRoleNumber` goes
    // the other way when the service is asked.
    this.role = params.role === UserRoleNumber.AUDIENCE ? UserRole.AUDIENCE : UserRole.ANCHOR;
    this.log.setUserId(params.userId);
    this.log.setSdkAppId(params.sdkAppId);
  }
}

/**
 * For calls that don't fit the present state. It only builds the error, so the caller has to throw
 * it. `data` fills in the message and may be left out.
 */
export function createMisuseError(
  key: ErrorMessageKey,
  data?: Record<string, unknown>,
): CoreRtcError {
  return new CoreRtcError({
    code: CoreErrorCode.INVALID_OPERATION,
    message: composeErrorMessage({ key, data }),
  });
}

/** Until the check has answered, everything counts as possible. */
function createHopefulCheck(): SystemCheckResult {
  return {
    result: true,
    detail: {
      isBrowserSupported: true,
      isWebRTCSupported: true,
      isWebCodecsSupported: true,
      isMediaDevicesSupported: true,
      isScreenShareSupported: true,
      isSmallStreamSupported: true,
      isH264EncodeSupported: true,
      isVp8EncodeSupported: true,
      isH264DecodeSupported: true,
      isVp8DecodeSupported: true,
      isH265EncodeSupported: true,
      isH265DecodeSupported: true,
    },
  };
}
