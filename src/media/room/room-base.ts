import type * as contracts from "../base/contracts.ts";
import { SDP_SEMANTICS_UNIFIED_PLAN } from "../base/constants.ts";
import { MediaType, SMALL_MODE, UserRole, UserRoleNumber } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { composeErrorMessage } from "../base/errors/error-message.ts";
import type { ErrorMessageKey } from "../base/errors/error-texts.ts";
import { IS_SPC_SUPPORTED } from "../base/platform/features.ts";
import { defaultSmallVideoProfile } from "../base/profiles.ts";
import { loggerManager, type ScopedLogger } from "../base/reports/logger.ts";
import { StateMachine } from "../base/state-machine.ts";
import type { MuteState, PublishState, ScheduleResult } from "../protocol/index.ts";
import { RoomAddresses } from "./addresses.ts";
import { writeBusinessInfo } from "./business-info.ts";
import { findTrack, getMuteState, getPublishState } from "./publishing/local-state.ts";

export const LEFT = "left";
export const JOINED = "joined";

/** Who is in a room and how: all that a room knows before it has any connection. */
export class RoomBase extends StateMachine<contracts.RoomEvents> {
  private static count = 0;

  readonly seq = ++RoomBase.count;
  userId = "";
  sdkAppId = 0;
  userSig = "";
  privateMapKey = "";
  latencyLevel: number | undefined;
  scene: contracts.Scene | undefined;
  roomId = "";
  tinyId = "";
  role: UserRole = UserRole.ANCHOR;
  useStringRoomId: boolean;
  joinParams: contracts.JoinParameters | null = null;
  isDestroyed = false;

  enableAutoPlayDialog: boolean;
  autoReceiveAudio: boolean;
  autoReceiveVideo: boolean;
  enableVolumeControlInIOS: boolean | undefined;
  enableSEI: boolean;
  enableSPC: boolean;
  enableChorus = false;
  preferHW: boolean;
  playoutDelay: contracts.Room["playoutDelay"];
  jitterBufferDelay: contracts.Room["jitterBufferDelay"];
  smallMode: contracts.Room["smallMode"] = SMALL_MODE.CANVAS;
  videoDecodeFallbackType: string | undefined;
  checkSystemResult: contracts.SystemCheckResult = createHopefulCheck();
  isUsingCachedSchedule = false;
  readonly sdpSemantics: string;
  readonly sdkType: number | undefined;
  readonly businessInfo: string | undefined;
  readonly smallStreamConfig = defaultSmallVideoProfile;

  readonly addresses: RoomAddresses;
  readonly localTracks = new Set<contracts.LocalTrack>();
  localPublishFlag = 0;
  protected readonly log: ScopedLogger;

  constructor(options: contracts.RoomOptions) {
    super("room");
    this.log = loggerManager.createLogger({ id: `r${this.seq}`, parent: options.logger });
    this.useStringRoomId = Boolean(options.useStringRoomId);
    this.autoReceiveAudio = options.autoReceiveAudio ?? true;
    this.autoReceiveVideo = options.autoReceiveVideo ?? true;
    this.enableAutoPlayDialog = options.enableAutoPlayDialog ?? true;
    this.enableVolumeControlInIOS = options.enableVolumeControlInIOS;
    this.enableSEI = Boolean(options.enableSEI) && IS_SPC_SUPPORTED;
    this.enableSPC = (options.enableSPC ?? true) && IS_SPC_SUPPORTED;
    this.preferHW = Boolean(options.preferHW);
    this.sdkType = options.sdkType;
    this.sdpSemantics = options.sdpSemantics ?? SDP_SEMANTICS_UNIFIED_PLAN;
    this.businessInfo = writeBusinessInfo(options);
    this.addresses = new RoomAddresses(options.iceTransportPolicy);
  }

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

  get forceRelay(): boolean {
    return this.addresses.forceRelay;
  }

  set forceRelay(isForced: boolean) {
    this.addresses.forceRelay = isForced;
  }

  get scheduleResult(): ScheduleResult {
    return this.addresses.scheduleResult;
  }

  get localMainAudioTrack(): contracts.LocalAudioTrack | undefined {
    return findTrack(this.localTracks, MediaType.AUDIO) as contracts.LocalAudioTrack | undefined;
  }

  get localMainVideoTrack(): contracts.LocalVideoTrack | undefined {
    return findTrack(this.localTracks, MediaType.BIG_VIDEO) as
      | contracts.LocalVideoTrack
      | undefined;
  }

  get localAuxVideoTrack(): contracts.LocalVideoTrack | undefined {
    return findTrack(this.localTracks, MediaType.AUX_VIDEO) as
      | contracts.LocalVideoTrack
      | undefined;
  }

  get publishState(): PublishState {
    return getPublishState(this.localTracks);
  }

  get muteState(): MuteState {
    return getMuteState(this.localTracks);
  }

  getLogger(): ScopedLogger {
    return this.log;
  }

  checkDestroy(): void {
    if (this.isDestroyed) throw createMisuseError("CLIENT_DESTROYED", { funName: "join" });
  }

  identify(params: contracts.JoinParameters, scene: contracts.Scene): void {
    this.userId = params.userId;
    this.sdkAppId = params.sdkAppId;
    this.userSig = params.userSig;
    this.scene = scene;
    this.role = params.role === UserRoleNumber.AUDIENCE ? UserRole.AUDIENCE : UserRole.ANCHOR;
    this.log.setUserId(params.userId);
    this.log.setSdkAppId(params.sdkAppId);
  }
}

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
function createHopefulCheck(): contracts.SystemCheckResult {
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
