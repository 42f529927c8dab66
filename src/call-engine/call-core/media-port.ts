import { Emitter } from "#common";
import {
  MediaErrorCode,
  QVMRAppScene,
  QVMRAudioQuality,
  type QVMRCloud,
  QVMRCloudErrorCode,
  type QVMRRenderParams,
  QVMRRoleType,
  QVMRVideoMirrorType,
  QVMRVideoResolution,
  QVMRVideoResolutionMode,
  QVMRVideoStreamType,
} from "#media-cloud";

import { CallEngineErrorCode } from "../errors/error-codes.ts";
import { type CloudNews, type CloudOperations, JSQVMR } from "../services/media-bridge.ts";
import { CallFailure } from "./call-failure.ts";
import { ENTRANCE_PAUSE_MS, longestWaits } from "./call-rules.ts";
import type { CallUser } from "./chat-port.ts";
import { ask } from "./edge.ts";
import { type CallMediaType, QEPCallType, QEPVideoQuality } from "./values.ts";
import { pause } from "./waiting.ts";

export interface Room {
  readonly roomId: number;
  readonly strRoomId: string;
  readonly mediaType: CallMediaType;
}

export interface MediaPortEvents {
  entered: [userID: string];
  left: [userID: string];
  audioAvailable: [userID: string, isAvailable: boolean];
  videoAvailable: [userID: string, isAvailable: boolean];
  /** The user's own ID is empty. */
  volumes: [volumes: ReadonlyMap<string, number>];
  /** The user's own ID is empty. */
  qualities: [qualities: ReadonlyMap<string, number>];
  /** The service has taken this user out of the room. */
  removed: [];
  connectionLost: [];
  connectionRecovered: [];
  /** The media client may have left the room. */
  roomFailed: [];
}

/** How calls use rooms, camera and microphone. */
export interface MediaPort extends Pick<Emitter<MediaPortEvents>, "on"> {
  /** Keeps who enters the rooms from now on. */
  setUser(user: CallUser): Promise<void>;
  /** In groups a small picture is sent beside the usual one, for those whose line carries no more. */
  enter(room: Room, isGroup?: boolean): Promise<void>;
  /** Into the same room, after an accident. Whoever is still inside stays there. */
  enterAgain(room: Room): Promise<void>;
  /**
   * Stops camera and microphone too. Whatever is asked for later waits until it is done. Answers how many others stay in
   * the room, if the service says so soon.
   */
  leave(): Promise<number | undefined>;
  openCamera(viewID: string, isFront: boolean | undefined): Promise<void>;
  closeCamera(): Promise<void>;
  switchCamera(isFront: boolean): Promise<void>;
  openMicrophone(): Promise<void>;
  closeMicrophone(): Promise<void>;
  startRemoteView(userID: string, viewID: string): Promise<void>;
  stopRemoteView(userID: string): Promise<void>;
  setQuality(quality: QEPVideoQuality): Promise<void>;
  setLocalRenderParams(params: RenderParams): Promise<void>;
  setRemoteRenderParams(userID: string, params: RenderParams): Promise<void>;
  callExperimentalAPI(text: string): Promise<void>;
  setLogLevel(level: number): void;
  log(message: string): void;
  getCloud(): QVMRCloud;
  close(): void;
}

type RenderParams = Partial<QVMRRenderParams>;

const VOLUME_INTERVAL_MS = 500;
const { QVMRVideoStreamTypeBig: BIG_STREAM } = QVMRVideoStreamType;
const FRAMES_PER_SECOND = 15;
const SMALL_PICTURE = { videoWidth: 320, videoHeight: 240, videoBitrate: 150 };

const { QVMRVideoResolution_960_540, QVMRVideoResolution_1280_720, QVMRVideoResolution_1920_1080 } =
  QVMRVideoResolution;

const ENCODERS = {
  [QEPVideoQuality.kVideoQuality_540p]: {
    videoResolution: QVMRVideoResolution_960_540,
    videoBitrate: 850,
  },
  [QEPVideoQuality.kVideoQuality_720p]: {
    videoResolution: QVMRVideoResolution_1280_720,
    videoBitrate: 1200,
  },
  [QEPVideoQuality.kVideoQuality_1080p]: {
    videoResolution: QVMRVideoResolution_1920_1080,
    videoBitrate: 2000,
  },
};

/** The call screens know by one code each what is wrong with a device, whichever browser it is. */
const DEVICE_FAILURES: ReadonlyMap<number, CallEngineErrorCode> = new Map([
  [QVMRCloudErrorCode.CameraNotAuthorized, CallEngineErrorCode.ERROR_PERMISSION_DENIED],
  [QVMRCloudErrorCode.CameraStartFailed, CallEngineErrorCode.NOT_CAMERA_LIST],
  [QVMRCloudErrorCode.CameraOccupied, CallEngineErrorCode.NOT_CAMERA_LIST],
  [QVMRCloudErrorCode.CameraConstraintsUnsatisfied, CallEngineErrorCode.NOT_CAMERA_LIST],
  [QVMRCloudErrorCode.MicrophoneNotAuthorized, CallEngineErrorCode.ERROR_PERMISSION_DENIED],
  [QVMRCloudErrorCode.MicrophoneStartFailed, CallEngineErrorCode.NOT_MICROPHONE_LIST],
  [QVMRCloudErrorCode.MicrophoneOccupied, CallEngineErrorCode.NOT_MICROPHONE_LIST],
  [QVMRCloudErrorCode.MicrophoneConstraintsUnsatisfied, CallEngineErrorCode.NOT_MICROPHONE_LIST],
]);

/**
 * The service is out of reach, or doesn't answer. What it refuses has codes of its own only where the service's number
 * is -8 or begins with 70: any other refusal looks like a broken line, too.
 */
const LINE_FAILURES: readonly number[] = [
  MediaErrorCode.SERVER_ERROR,
  MediaErrorCode.OPERATION_FAILED,
];
const LOG_LEVEL = 1;

/** Most methods end normally also when they have failed. What happens meanwhile tells. */
interface RunningMethod {
  readonly successEvent: CloudNews[0] | undefined;
  hasSucceeded: boolean;
  failure?: CallFailure;
}

/** Rooms and devices over the media bridge. */
export class BridgedMedia extends Emitter<MediaPortEvents> implements MediaPort {
  private user: CallUser | undefined;
  private isInRoom = false;
  private hasSmallPicture = false;
  /** Until the room is left: as long as an entry takes that was still under way. */
  private exit: Promise<unknown> = Promise.resolve();
  /** The same, for what doesn't wait so long. */
  private leaving: Promise<unknown> = Promise.resolve();
  /** Counts the times that a room was left, by which an entry knows whether it is still wanted. */
  private exits = 0;
  private lowestLogLevel = 0;
  private readonly running = new Set<RunningMethod>();
  /** A page that goes can still say something, but waits for no answer. */
  private readonly pageGone = new Promise<undefined>((resolve) =>
    globalThis.addEventListener?.("pagehide", ({ persisted }) => !persisted && resolve(undefined)),
  );

  constructor(private readonly bridge: JSQVMR) {
    super();
    bridge.bindObserver({ onJSEvent: (...news) => this.handleNews(news), delete() {} });
  }

  /** Others would see a mirrored picture if the encoder weren't told apart. */
  async setUser(user: CallUser): Promise<void> {
    this.user = user;
    await this.setLocalRenderParams({ mirrorType: QVMRVideoMirrorType.QVMRVideoMirrorType_Auto });
    await this.run("setVideoEncoderMirror", [false]);
  }

  async enter(room: Room, isGroup = false): Promise<void> {
    const { exits } = this;
    void this.sendSmallPicture(isGroup);
    try {
      await this.enterPatiently(room);
    } catch (error) {
      if (!isStillInside(error)) throw error;

      // By now the next call may be on its way into its own room.
      this.checkWanted(exits);
      // It is an old room.
      void this.leave();
      await this.enterPatiently(room);
    }
    await this.run("enableAudioVolumeEvaluation", [VOLUME_INTERVAL_MS]);
  }

  async enterAgain(room: Room): Promise<void> {
    try {
      await this.enterPatiently(room);
    } catch (error) {
      if (!isStillInside(error)) throw error;
    }
  }

  leave(): Promise<number | undefined> {
    this.exits++;
    this.isInRoom = false;
    const exit = this.exitRoom();
    this.exit = exit;
    this.leaving = Promise.race([exit, pause(longestWaits.exit)]);
    return Promise.race([exit, pause(longestWaits.count), this.pageGone]);
  }

  async openCamera(viewID: string, isFront: boolean | undefined): Promise<void> {
    await this.run(
      "startLocalPreview",
      isFront === undefined ? [viewID] : [isFront, viewID],
      "onCameraDidReady",
    );
  }

  async closeCamera(): Promise<void> {
    await this.run("stopLocalPreview", []);
  }

  async switchCamera(isFront: boolean): Promise<void> {
    await this.run("switchCamera", [isFront]);
  }

  async openMicrophone(): Promise<void> {
    await this.run("muteLocalAudio", [false]);
    await this.run("startLocalAudio", [QVMRAudioQuality.QVMRAudioQualityDefault], "onMicDidReady");
  }

  async closeMicrophone(): Promise<void> {
    await this.run("muteLocalAudio", [true]);
  }

  async startRemoteView(userID: string, viewID: string): Promise<void> {
    await this.run("startRemoteView", [userID, viewID, BIG_STREAM]);
  }

  async stopRemoteView(userID: string): Promise<void> {
    await this.run("stopRemoteView", [userID, BIG_STREAM]);
  }

  async setQuality(quality: QEPVideoQuality): Promise<void> {
    const resMode = QVMRVideoResolutionMode.QVMRVideoResolutionModeLandscape;
    const encoder = { ...ENCODERS[quality], resMode, videoFps: FRAMES_PER_SECOND };
    await this.run("setVideoEncoderParam", [encoder]);
  }

  async setLocalRenderParams(params: RenderParams): Promise<void> {
    await this.run("setLocalRenderParams", [params]);
  }

  async setRemoteRenderParams(userID: string, params: RenderParams): Promise<void> {
    await this.run("setRemoteRenderParams", [userID, BIG_STREAM, params]);
  }

  callExperimentalAPI(text: string): Promise<void> {
    return JSQVMR.callExperimentalAPI(text);
  }

  setLogLevel(level: number): void {
    this.lowestLogLevel = level;
  }

  log(message: string): void {
    if (LOG_LEVEL < this.lowestLogLevel) return;

    JSQVMR.log(JSON.stringify({ file: "call-core", line: 0, message, level: LOG_LEVEL }));
  }

  getCloud(): QVMRCloud {
    return this.bridge.getQVMRCloud()!;
  }

  close(): void {
    this.removeAllListeners();
    this.bridge.unBindObserver();
    this.bridge.destroyQVMR();
  }

  /** A camera that runs or is opened later takes it along. */
  private async sendSmallPicture(isWanted: boolean): Promise<void> {
    if (isWanted === this.hasSmallPicture) return;

    this.hasSmallPicture = isWanted;
    try {
      await this.run("enableSmallVideoStream", [isWanted, SMALL_PICTURE]);
    } catch (error) {
      this.log(`The small picture stays as it was: ${String(error)}`);
    }
  }

  private async exitRoom(): Promise<number | undefined> {
    try {
      return (await ask(this.bridge, "exitRoom", [])) as number | undefined;
    } catch (error) {
      this.log(`The room wasn't left: ${String(error)}`);
      return undefined;
    }
  }

  /** A line that is away for a moment loses nobody the call. */
  private async enterPatiently(room: Room): Promise<void> {
    const { exits } = this;
    const lastTryAt = Date.now() + longestWaits.wayIntoRoom;
    for (;;) {
      try {
        await this.enterOnce(room);
        return;
      } catch (error) {
        const isLineBroken = LINE_FAILURES.includes((error as CallFailure).code);
        if (!isLineBroken || Date.now() >= lastTryAt) throw error;
      }
      await pause(ENTRANCE_PAUSE_MS);
      this.checkWanted(exits);
    }
  }

  private async enterOnce({ roomId, strRoomId, mediaType }: Room): Promise<void> {
    const { exits } = this;
    // The media client lets nobody in sooner, and until then it tells of the last room.
    await this.exit;
    this.checkWanted(exits);

    this.isInRoom = true;
    const { sdkAppId, userID, userSig } = this.user!;
    const role = QVMRRoleType.QVMRRoleAnchor;
    const params = { sdkAppId, userId: userID, userSig, roomId, strRoomId, role };
    const { QVMRAppSceneAudioCall, QVMRAppSceneVideoCall } = QVMRAppScene;
    const scene =
      mediaType === QEPCallType.AUDIO_CALL ? QVMRAppSceneAudioCall : QVMRAppSceneVideoCall;
    await this.runNow("enterRoom", [params, scene], "onEnterRoom");
    this.checkWanted(exits);
  }

  /** The call may have ended on the way into its room. */
  private checkWanted(exits: number): void {
    if (exits !== this.exits) throw new CallFailure(CallEngineErrorCode.ERROR_REQUEST_REFUSED);
  }

  private async run<Method extends keyof CloudOperations>(
    method: Method,
    args: CloudOperations[Method],
    successEvent?: CloudNews[0],
  ): Promise<void> {
    await this.leaving;
    await this.runNow(method, args, successEvent);
  }

  private async runNow<Method extends keyof CloudOperations>(
    method: Method,
    args: CloudOperations[Method],
    successEvent?: CloudNews[0],
  ): Promise<void> {
    const run: RunningMethod = { successEvent, hasSucceeded: successEvent === undefined };
    this.running.add(run);
    try {
      await ask(this.bridge, method, args);
    } catch (error) {
      throw toPublicFailure(error as CallFailure);
    } finally {
      this.running.delete(run);
    }
    if (!run.hasSucceeded) throw toPublicFailure(run.failure ?? new CallFailure(-1, method));
  }

  /** Whoever enters learns the failure from the entry itself. */
  private get isEntering(): boolean {
    return [...this.running].some(({ successEvent }) => successEvent === "onEnterRoom");
  }

  private handleNews(news: CloudNews): void {
    this.noteOutcome(news);
    // What is told late of the last room must not reach the next call.
    if (!this.isInRoom) return;

    const [name, data] = news;
    switch (name) {
      case "onError":
        if (LINE_FAILURES.includes(data.errCode) && !this.isEntering) this.emit("roomFailed");
        break;
      case "onExitRoom":
        this.isInRoom = false;
        this.emit("removed");
        break;
      case "onRemoteUserEnterRoom":
        this.emit("entered", data.userId);
        break;
      case "onRemoteUserLeaveRoom":
        this.emit("left", data.userId);
        break;
      case "onUserAudioAvailable":
        this.emit("audioAvailable", data.userId, data.available);
        break;
      case "onUserVideoAvailable":
        this.emit("videoAvailable", data.userId, data.available);
        break;
      case "onUserVoiceVolume":
        this.emit(
          "volumes",
          new Map(data.userVolumes.map(({ userId, volume }) => [userId, volume])),
        );
        break;
      case "onNetworkQuality": {
        const people = [data.localQuality, ...data.remoteQuality];
        this.emit("qualities", new Map(people.map(({ userId, quality }) => [userId, quality])));
        break;
      }
      case "onConnectionLost":
        this.emit("connectionLost");
        break;
      case "onConnectionRecovery":
        this.emit("connectionRecovered");
    }
  }

  private noteOutcome([name, data]: CloudNews): void {
    const isRefusal = name === "onEnterRoom" && data.result < 0;
    for (const run of this.running) {
      if (name === "onError") run.failure = new CallFailure(data.errCode, data.errMsg);
      else if (name !== run.successEvent) continue;
      else if (isRefusal) run.failure = new CallFailure(data.result);
      else run.hasSucceeded = true;
    }
  }
}

function isStillInside(error: unknown): boolean {
  return (error as CallFailure).code === QVMRCloudErrorCode.EnterRoomRepeated;
}

function toPublicFailure({ code, message }: CallFailure): CallFailure {
  return new CallFailure(DEVICE_FAILURES.get(code) ?? code, message);
}
