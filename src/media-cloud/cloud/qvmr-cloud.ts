/*
 * Turns an application's calls about rooms, devices and pictures into work for one media client,
 * and answers by promises and emitted events. A second client of the same make serves device
 * trials, so the call and the trials keep separate effects. The constructor builds a part for each
 * concern around these clients, and most methods store a wish in a part or have it carried out
 * there. One shared cloud can create others, and ending it ends them too. The table at the end
 * wraps methods on the prototype, so a method's body alone doesn't show how its failure reaches
 * the caller.
 */
import { Emitter, isRecord, parseRecord } from "#common";
import { QVMR, RtcError, type Views } from "#media";

import { QVMRMediaMixingManager } from "../mixing/mixing-manager.ts";
import { ExitRoomReason, QVMRCloudErrorCode } from "../types/codes.ts";
import {
  type QVMRAppScene,
  QVMRAudioQuality,
  type QVMRBeautyStyle,
  QVMRDeviceType,
  QVMRLogLevel,
  type QVMRRoleType,
  type QVMRVideoQosPreference,
  type QVMRVideoStreamType,
} from "../types/enumerations.ts";
import type { QVMRCloudEvents } from "../types/events.ts";
import { ROLE_NAMES } from "../types/media-client-words.ts";
import type { QVMRDeviceInfo } from "../types/records.ts";
import { Camera } from "./camera.ts";
import { type Device, DeviceChoice, type DeviceUser } from "./device-choice.ts";
import { callExperimentalApi } from "./experimental-calls.ts";
import { ignoreAbort, isAbort, toCloudCode } from "./failures.ts";
import { QVMRCloudLogger } from "./logger.ts";
import { LostPeople } from "./lost-people.ts";
import { MediaEvents } from "./media-events.ts";
import { Microphone } from "./microphone.ts";
import { type BackgroundParams, type BeautyLevels, PictureEffects } from "./picture-effects.ts";
import {
  type EncoderParams,
  type RenderParams,
  toQosPreference,
  toStreamName,
} from "./picture-settings.ts";
import { RemoteVideos, type RemoteRenderParams } from "./remote-videos.ts";
import { type EntranceParams, RoomEntrance } from "./room-entrance.ts";
import { type ScreenParams, ScreenShare } from "./screen-share.ts";
import { wrapCalls } from "./wrapped-calls.ts";

/**
 * One object of this kind is shared by the whole class: the static callExperimentalAPI fills it,
 * and the constructor hands it to both clients.
 */
interface ClientOptions {
  enableSEI?: boolean;
  assetsPath?: string;
}
/**
 * Runs twice for each cloud, first for the call and then for the device trials. end() later leaves
 * and destroys both results.
 */
type CreateClient = (options: ClientOptions) => QVMR;

/** The media client knows no level between errors and silence. */
const CLIENT_LOG_LEVELS: ReadonlyMap<QVMRLogLevel, number> = new Map([
  [QVMRLogLevel.QVMRLogLevelVerbose, 0],
  [QVMRLogLevel.QVMRLogLevelDebug, 1],
  [QVMRLogLevel.QVMRLogLevelInfo, 2],
  [QVMRLogLevel.QVMRLogLevelWarn, 3],
  [QVMRLogLevel.QVMRLogLevelError, 4],
  [QVMRLogLevel.QVMRLogLevelFatal, 4],
  [QVMRLogLevel.QVMRLogLevelNone, 5],
]);
/**
 * Stands in for a level that the map doesn't hold, and is the same number as the map gives for
 * Info.
 */
const USUAL_LOG_LEVEL = 2;

/** What the media client takes for all remote users. */
const EVERYBODY = "*";

/**
 * Rooms, devices and remote views for calls, as one object. What happens is told as events; how callers learn of a
 * failure stands for each method below the class. Members with an underscore are for the media cloud's own parts.
 */
export class QVMRCloud extends Emitter<QVMRCloudEvents> {
  /**
   * Made on first demand and cleared on destruction, so the next request after that builds a new
   * cloud.
   */
  private static shared: QVMRCloud | undefined;
  /**
   * Holds the additional clouds so that the shared one can end them. A cloud that ends alone takes
   * itself out.
   */
  private static readonly subClouds = new Set<QVMRCloud>();
  /** For the clouds that are made from now on. */
  private static readonly clientOptions: ClientOptions = {};
  /**
   * Only ever grows, so the logger names cloud0, cloud1 and so on don't repeat after a cloud has
   * ended.
   */
  private static count = 0;

  /**
   * The argument counts only in the call that makes the instance. While a shared cloud exists, a
   * different createClient is ignored.
   */
  static getQVMRShareInstance(createClient?: CreateClient): QVMRCloud {
    this.shared ??= new QVMRCloud(createClient);
    return this.shared;
  }

  static destroyQVMRShareInstance(): void {
    // The list is taken before the fields are cleared, because end() also changes subClouds. With
    // no shared cloud its first entry is undefined, which the optional call below passes over.
    const clouds = [this.shared, ...this.subClouds];
    this.shared = undefined;
    this.subClouds.clear();
    for (const cloud of clouds) cloud?.end();
  }

  static setLogLevel(level: QVMRLogLevel, isUploaded?: boolean): void {
    QVMR.setLogLevel(CLIENT_LOG_LEVELS.get(level) ?? USUAL_LOG_LEVEL, isUploaded ?? true);
  }

  static callExperimentalAPI(text: string): void {
    // Text that yields no record leaves both names undefined, and the check of params then returns
    // without a change. For example, {"api":"enableSEI","params":{"enable":1}} stores true.
    const { api, params } = parseRecord(text) ?? {};
    if (!isRecord(params)) return;
    if (api === "enableSEI") this.clientOptions.enableSEI = Boolean(params.enable);
    if (api === "setAssetsPath") this.clientOptions.assetsPath = String(params.assetsPath);
  }

  readonly _logger = new QVMRCloudLogger(`cloud${QVMRCloud.count++}`);
  readonly _entrance: RoomEntrance;
  readonly _microphone: Microphone;
  readonly _remoteVideos: RemoteVideos;
  /**
   * Serves the call itself. MediaEvents is given this client alone, not the one for trials.
   */
  private readonly client: QVMR;
  /** Never enters a room: with it people try their devices before a call. */
  private readonly testClient: QVMR;
  private readonly camera: Camera;
  private readonly screenShare: ScreenShare;
  private readonly effects: PictureEffects;
  private readonly testEffects: PictureEffects;
  /**
   * The keys are the kinds that listDevices takes, and handleDeviceChange goes through the values,
   * so a further kind added here is covered by both.
   */
  private readonly devices: Record<"camera" | "microphone" | "speaker", DeviceChoice>;
  private readonly mediaEvents: MediaEvents;
  /**
   * Shared by three places: RemoteVideos and muteSound record in it what is wanted from whom, and
   * MediaEvents receives the same object. A second instance would split that knowledge.
   */
  private readonly lostPeople = new LostPeople();
  /**
   * Does two jobs: its signal takes the devicechange listener off the browser's object, which
   * outlives this cloud, and its aborted state marks the cloud as ended.
   */
  private readonly ending = new AbortController();
  /**
   * Remembers the last volume set for everybody, because getAudioPlayoutVolume reads it from here.
   * A volume set for a single person doesn't change it.
   */
  private playoutVolume = 100;

  /**
   * The order matters: the clients come first because the parts take them, the camera and
   * microphone come before the device choices that use them, and MediaEvents comes last because it
   * receives finished parts.
   */
  constructor(createClient: CreateClient = (options) => QVMR.create(options)) {
    super();
    // The screens' framework must leave it alone: a watched cloud could not use the browser's objects.
    Object.defineProperty(this, "__v_skip", { value: true });
    const client = createClient(QVMRCloud.clientOptions);
    const testClient = createClient(QVMRCloud.clientOptions);
    this.client = client;
    this.testClient = testClient;
    this._entrance = new RoomEntrance(client);
    this._remoteVideos = new RemoteVideos(client, this.lostPeople);
    this.screenShare = new ScreenShare(client);
    this.camera = new Camera(client, testClient);
    this._microphone = new Microphone(client, testClient, (volume) =>
      this.emit("onTestMicVolume", volume),
    );
    // Both effects report to the same handler, so a background failure in a trial and one in the
    // call arrive as the same onError code.
    this.effects = new PictureEffects(client, (error) => this.handleBackgroundError(error));
    this.testEffects = new PictureEffects(testClient, (error) => this.handleBackgroundError(error));

    const { QVMRDeviceTypeCamera, QVMRDeviceTypeMic, QVMRDeviceTypeSpeaker } = QVMRDeviceType;
    // Camera and microphone are parts that act as device users themselves. The speaker has no such
    // part, so this small object takes that place.
    const speaker: DeviceUser = {
      deviceID: undefined,
      // A static call: the speaker is chosen for the media library as a whole and not through this
      // cloud's client.
      switchTo: (deviceID) => QVMR.setCurrentSpeaker(deviceID),
    };
    // The list functions are handed over detached from QVMR, so they can't count on `this` being
    // that class.
    this.devices = {
      camera: this.createChoice(QVMRDeviceTypeCamera, this.camera, QVMR.getCameraList),
      microphone: this.createChoice(QVMRDeviceTypeMic, this._microphone, QVMR.getMicrophoneList),
      speaker: this.createChoice(QVMRDeviceTypeSpeaker, speaker, QVMR.getSpeakerList),
    };
    const { devices, screenShare, _entrance: entrance, lostPeople } = this;
    const parts = { cloud: this, devices, screenShare, entrance, lostPeople };
    this.mediaEvents = new MediaEvents(client, parts);
    // Pages that came over a network in the clear have no devices.
    navigator.mediaDevices?.addEventListener("devicechange", () => this.handleDeviceChange(), {
      signal: this.ending.signal,
    });
  }

  /** Another place in another room. Only the shared cloud has them. */
  createSubCloud(): QVMRCloud | undefined {
    // Also the answer for a shared cloud that was destroyed, since the static field no longer
    // points to it.
    if (this !== QVMRCloud.shared) return undefined;

    const cloud = new QVMRCloud();
    const { component, frameWorkType, language, latencyLevel, enableAutoPlayDialog, proxy } =
      this._entrance.settings;
    // A new object with six chosen settings replaces the new cloud's own. What
    // setDefaultStreamRecvMode stored in the shared cloud isn't among them, so it has to be set
    // again on the new one.
    cloud._entrance.settings = {
      component,
      frameWorkType,
      language,
      latencyLevel,
      enableAutoPlayDialog,
      proxy,
    };
    // `this` is the shared cloud here, so a page that listens there also hears of playback refused
    // in the additional rooms.
    cloud.client.on("autoplay-failed", (failure) => this.emit("onAutoPlayFailed", failure));
    QVMRCloud.subClouds.add(cloud);
    return cloud;
  }

  /** With the shared cloud all others end, too. */
  destroy(): void {
    // The static method has to do this for the shared cloud, because it also clears the field and
    // ends the others. A shared cloud destroyed a second time takes the other branch, where end()
    // returns at once.
    if (this === QVMRCloud.shared) QVMRCloud.destroyQVMRShareInstance();
    else this.end();
  }

  getSDKVersion(): string {
    return QVMR.VERSION;
  }

  // The room

  /** Whether voices and pictures come by themselves, from the next room on. */
  async setDefaultStreamRecvMode(audio: boolean, video: boolean): Promise<void> {
    const { settings } = this._entrance;
    // Anything but a boolean leaves the earlier setting alone: (false, undefined) turns off
    // automatic voices and keeps the choice for pictures.
    if (typeof audio === "boolean") settings.autoReceiveAudio = audio;
    if (typeof video === "boolean") settings.autoReceiveVideo = video;
  }

  async enterRoom(params: EntranceParams, scene: QVMRAppScene): Promise<void> {
    const { sdkAppId, userId, userSig } = params;
    // An empty text or an sdkAppId of 0 counts as missing too. The caller then gets onError and a
    // promise that resolves, but no onEnterRoom.
    if (!sdkAppId || !userId || !userSig) {
      this.tellMissing("sdkAppId, userId and userSig");
      return;
    }

    this._logger.update({ sdkAppId, userId });
    const startedAt = performance.now();
    try {
      await this._entrance.enter(params, scene);
    } catch (error) {
      const code = toCloudCode(RtcError.convertFrom(error), "enterRoom");
      // onEnterRoom carries one number for both outcomes, and its sign tells them apart. A failure
      // must therefore stay below zero: a code of -3000 passes as it is, while 5 or 0 becomes -1.
      this.emit("onEnterRoom", Math.min(code, -1));
      // Thrown on after the event, so that the wrapping named for enterRoom in the table below
      // also gets the error.
      throw error;
    }
    // Success is the time taken in whole milliseconds, never negative: 812.7 becomes 812, and 0.4
    // becomes 0.
    this.emit("onEnterRoom", Math.floor(performance.now() - startedAt));
  }

  /** Also turns off everything that the user has sent. Answers how many others stay, if the service says so. */
  async exitRoom(): Promise<number | undefined> {
    // stopScreenShare emits onScreenCaptureStopped whether or not a share ran. Without this check,
    // each exit would announce the end of a share that may never have begun.
    if (this.screenShare.isRunning) void this.stopScreenShare();
    // These calls are started but not awaited, so a slow device doesn't hold up leaving the room.
    // Their outcome is dropped here, and their failures are left to their own entries in the table
    // below.
    void this.resetQVMRCloud();
    void this.stopLocalPreview();
    void this.stopLocalAudio();
    const others = await this._entrance.leave();
    // Comes only once leaving has succeeded. If leave() rejects, neither this event nor the number
    // of others is delivered.
    this.emit("onExitRoom", ExitRoomReason.exitRoom);
    return others;
  }

  /** The next call begins unmuted and with the plain picture. */
  async resetQVMRCloud(): Promise<void> {
    // Only the wishes are reset. Unlike muteLocalVideo and muteLocalAudio, no update() follows to
    // apply them.
    this.camera.isPublished = true;
    this._microphone.isPublished = true;
    this._microphone.processing = {};
    this.mediaEvents.reset();
    // Both ends are started together. If one fails the promise rejects, but the other still runs
    // on.
    await Promise.all([this.effects.end(), this.testEffects.end()]);
  }

  async switchRole(role: QVMRRoleType): Promise<void> {
    const name = ROLE_NAMES[role];
    // A refusal is told by onSwitchRole with the client's code and message, and the promise still
    // resolves. Success uses the same event with code 0, so listeners must look at the code.
    try {
      await this.client.switchRole(name);
    } catch (error) {
      const { code, message } = RtcError.convertFrom(error);
      this.emit("onSwitchRole", code, message);
      return;
    }
    this.emit("onSwitchRole", 0, `switch role success, role = ${role}, ${name}`);
  }

  /** Brings `onUserVoiceVolume` at every interval, in milliseconds; 0 ends that. */
  async enableAudioVolumeEvaluation(interval: number): Promise<void> {
    return this.client.enableAudioVolumeEvaluation(interval);
  }

  // The own camera

  /** Phones say before the view whether the front camera is meant. */
  async startLocalPreview(
    ...args: [view?: Views] | [isFront: boolean, view: Views]
  ): Promise<void> {
    // The number of arguments decides the form. (true, view) gives that view and isFront true;
    // (view) or no argument leaves isFront undefined, so the camera isn't told of a side.
    const [view, isFront] = args.length === 2 ? [args[1], args[0]] : [args[0]];
    await this.camera.start(view, isFront);
    // Reached only when start() has succeeded; a camera that fails to start brings no ready event.
    this.emit("onCameraDidReady");
  }

  async updateLocalView(view: Views): Promise<void> {
    await this.camera.showIn(view);
  }

  async stopLocalPreview(): Promise<void> {
    await this.camera.stop();
  }

  /** The user goes on seeing the own picture. */
  async muteLocalVideo(isMuted = false): Promise<void> {
    // Muting changes what is sent and doesn't stop the camera, which is why it differs from
    // stopLocalPreview. Without an argument the call unmutes.
    this.camera.isPublished = !isMuted;
    await this.camera.update();
  }

  async switchCamera(isFront: boolean): Promise<void> {
    // The wish is stored first and then carried out by update(), so isFrontCamera() already
    // answers with the new side while the change is under way.
    this.camera.isFront = isFront;
    await this.camera.update();
  }

  isFrontCamera(): boolean {
    return this.camera.isFront;
  }

  async setVideoEncoderParam(params: EncoderParams): Promise<void> {
    await this.camera.setEncoder(params);
  }

  async setNetworkQosParam(params: { preference?: QVMRVideoQosPreference }): Promise<boolean> {
    const preference = toQosPreference(params.preference);
    this.camera.qosPreference = preference;
    // Without a usable preference the screen keeps its earlier one, while the camera takes over
    // the undefined value.
    this.screenShare.qosPreference = preference ?? this.screenShare.qosPreference;
    // Both are updated at the same time, and true is answered only when both have succeeded.
    await Promise.all([this.camera.update(), this.screenShare.update()]);
    return true;
  }

  async setLocalRenderParams(params: RenderParams): Promise<void> {
    await this.camera.setRendering(params);
  }

  async setVideoEncoderMirror(isMirrored: boolean): Promise<void> {
    this.camera.isMirroredForOthers = isMirrored;
    await this.camera.update();
  }

  async enableSmallVideoStream(isEnabled: boolean, params?: EncoderParams): Promise<void> {
    await this.camera.setSmallPicture(isEnabled, params);
  }

  /** The own picture with an empty user ID. Answers an address with the picture in it, or an empty text. */
  snapshotVideo(userId: string, streamType: QVMRVideoStreamType): string {
    // The client knows streams by name, while the event below returns the caller's own streamType,
    // so a listener can match it with the request.
    const choice = { userId, streamType: toStreamName(streamType) };
    const picture = this.client.getVideoSnapshot(choice);
    this.emit("onSnapshotComplete", userId, streamType, picture);
    return picture;
  }

  /** Makes the outgoing picture of several sources. */
  getMediaMixingManager(): QVMRMediaMixingManager {
    // The manager gets the cloud as well as its call client. end() tells the manager class when
    // this cloud is gone.
    return QVMRMediaMixingManager.getInstance(this, this.client);
  }

  /** For the mixing: sends its picture in place of the camera's. */
  async _startPublishVideoTrack({ videoTrack }: { videoTrack?: MediaStreamTrack }): Promise<void> {
    await this.camera.publishInstead(videoTrack);
  }

  async _stopPublishVideoTrack(videoTrack?: MediaStreamTrack): Promise<void> {
    await this.camera.endOtherTrack(videoTrack);
  }

  // The own microphone

  async startLocalAudio(quality = QVMRAudioQuality.QVMRAudioQualityDefault): Promise<void> {
    if (quality === QVMRAudioQuality.QVMRAudioQualitySpeech) {
      // Only a warning: the quality goes on to start() unchanged, and the call isn't refused.
      this._logger.warn(
        "Web qvmrCloud not support audioQuality of QVMRAudioQualitySpeech, and will use QVMRAudioQualityDefault",
      );
    }
    await this._microphone.start(quality);
    this.emit("onMicDidReady");
  }

  async stopLocalAudio(): Promise<void> {
    // Goes straight to the client, although starting goes through _microphone. The volume and the
    // mute wish kept there aren't touched by this.
    await this.client.stopLocalAudio();
  }

  async muteLocalAudio(isMuted = false): Promise<void> {
    // The same pattern as for the camera: the wish is stored, then applied, and leaving out the
    // argument unmutes.
    this._microphone.isPublished = !isMuted;
    await this._microphone.update();
  }

  async setAudioCaptureVolume(volume: number): Promise<void> {
    await this._microphone.setVolume(volume);
  }

  getAudioCaptureVolume(): number {
    return this._microphone.volume;
  }

  // The own screen

  async startScreenShare(
    view?: Views,
    _streamType?: unknown,
    params?: ScreenParams,
  ): Promise<void> {
    // A start that was aborted doesn't count as a failure here, while other errors go on. The
    // stream type only keeps its place among the arguments and isn't read.
    await ignoreAbort(this.screenShare.start(view, params));
  }

  async setSubStreamEncoderParam(params: EncoderParams): Promise<void> {
    await this.screenShare.setEncoder(params);
  }

  async stopScreenShare(): Promise<void> {
    await this.screenShare.stop();
    this.emit("onScreenCaptureStopped", 0);
  }

  // Programs of other systems choose a window before they show it. Browsers ask the user themselves.

  async startScreenCapture(): Promise<void> {
    this.tellNoScreenCapture();
  }

  async pauseScreenCapture(): Promise<void> {
    this.tellNoScreenCapture();
  }

  async resumeScreenCapture(): Promise<void> {
    this.tellNoScreenCapture();
  }

  async getScreenCaptureSources(): Promise<void> {
    this.tellNoScreenCapture();
  }

  async selectScreenCaptureTarget(): Promise<void> {
    this.tellNoScreenCapture();
  }

  // The others

  /** While the other shows nothing it only keeps the view: call it again after `onUserVideoAvailable`. */
  async startRemoteView(
    userID: string,
    view: Views | undefined,
    streamType: QVMRVideoStreamType,
  ): Promise<void> {
    await this._remoteVideos.show(userID, streamType, view);
  }

  async updateRemoteView(
    userID: string,
    view: Views,
    streamType: QVMRVideoStreamType,
  ): Promise<void> {
    // Passes the view alone, so the mirroring, fill mode and size choice stored for this picture
    // stay. Unlike startRemoteView it neither starts a picture nor records it as wanted.
    await this._remoteVideos.update(userID, streamType, { view });
  }

  async stopRemoteView(userID: string, streamType: QVMRVideoStreamType): Promise<void> {
    // The stored view and look survive this, so the picture can later be shown again without
    // naming the view.
    await this._remoteVideos.hide(userID, streamType);
  }

  async stopAllRemoteView(): Promise<void> {
    // Records main and sub pictures as unwanted for everybody, then stops them with one request.
    // The stored views are kept here too.
    await this._remoteVideos.hideAll();
  }

  async setRemoteRenderParams(
    userID: string,
    streamType: QVMRVideoStreamType,
    params: RemoteRenderParams,
  ): Promise<void> {
    await this._remoteVideos.update(userID, streamType, params);
  }

  async muteRemoteAudio(userID: string, isMuted = false): Promise<void> {
    // An empty ID is answered with onError and never reaches the client. Without a second argument
    // the person is heard again.
    if (userID) await this.muteSound(userID, isMuted);
    else this.tellMissing("userId");
  }

  /** Also of those who come later. */
  async muteAllRemoteAudio(isMuted: boolean): Promise<void> {
    await this.muteSound(EVERYBODY, isMuted);
  }

  async setRemoteAudioVolume(userID: string, volume: number): Promise<void> {
    return this.client.setRemoteAudioVolume(userID, volume);
  }

  async setAudioPlayoutVolume(volume: number): Promise<void> {
    // Stored before the client is asked, so getAudioPlayoutVolume gives the requested value even
    // if the request fails.
    this.playoutVolume = volume;
    return this.client.setRemoteAudioVolume(EVERYBODY, volume);
  }

  getAudioPlayoutVolume(): number {
    return this.playoutVolume;
  }

  async muteRemoteVideoStream(
    userID: string,
    isMuted: boolean,
    streamType: QVMRVideoStreamType,
  ): Promise<void> {
    // Muting stops the picture. Unmuting shows it again only if a view or look was stored for this
    // person and stream before; for someone never configured it does nothing, and startRemoteView
    // is needed.
    await this._remoteVideos.muteVideo(userID, isMuted, streamType);
  }

  /** Pictures stand still and voices fall silent; all of it goes on coming. */
  async muteAllRemoteVideoStreams(isMuted: boolean): Promise<void> {
    // Only the players are halted. Stored views and the record of what is wanted stay as they are,
    // unlike with stopAllRemoteView.
    const call = isMuted ? "pauseRemotePlayer" : "resumeRemotePlayer";
    await this.client.callExperimentalAPI(call, { userId: EVERYBODY });
  }

  // Devices

  getCameraDevicesList(): Promise<QVMRDeviceInfo[]> {
    return this.listDevices("camera", "getCameraDevicesList");
  }

  getMicDevicesList(): Promise<QVMRDeviceInfo[]> {
    return this.listDevices("microphone", "getMicDevicesList");
  }

  getSpeakerDevicesList(): Promise<QVMRDeviceInfo[]> {
    return this.listDevices("speaker", "getSpeakerDevicesList");
  }

  /** A device that doesn't run is used from its next start on. */
  async setCurrentCameraDevice(deviceID: string): Promise<false | undefined> {
    return this.devices.camera.choose(deviceID);
  }

  async setCurrentMicDevice(deviceID: string): Promise<false | undefined> {
    return this.devices.microphone.choose(deviceID);
  }

  async setCurrentSpeakerDevice(deviceID: string): Promise<false | undefined> {
    return this.devices.speaker.choose(deviceID);
  }

  getCurrentCameraDevice(): QVMRDeviceInfo {
    return this.devices.camera.getCurrent();
  }

  getCurrentMicDevice(): QVMRDeviceInfo {
    return this.devices.microphone.getCurrent();
  }

  getCurrentSpeakerDevice(): QVMRDeviceInfo {
    return this.devices.speaker.getCurrent();
  }

  async startCameraDeviceTest(view?: Views): Promise<void> {
    // Without a view no trial begins, and the promise resolves all the same.
    if (view) await this.camera.startTest(view);
  }

  async stopCameraDeviceTest(): Promise<void> {
    await this.camera.stopTest();
  }

  /** Brings `onTestMicVolume` at every interval, in milliseconds. */
  async startMicDeviceTest(interval: number): Promise<void> {
    await this._microphone.startTest(interval);
  }

  async stopMicDeviceTest(): Promise<void> {
    await this._microphone.stopTest();
  }

  // Effects

  /** Effects load when they begin. This loads one before, with its own files from `path` if that is given. */
  async useVirtualBackground(path?: string): Promise<void> {
    // One after the other: if loading fails for the call's client, the trial client isn't tried.
    await this.effects.installBackground(path);
    await this.testEffects.installBackground(path);
  }

  async useBeautyStyle(path?: string): Promise<void> {
    await this.effects.installBeauty(path);
    await this.testEffects.installBeauty(path);
  }

  async setVirtualBackground(params: BackgroundParams): Promise<void> {
    await this.effects.setBackground(params);
  }

  async setTestVirtualBackground(params: BackgroundParams): Promise<void> {
    await this.testEffects.setBackground(params);
  }

  /** Levels from 0 to 9. There is one style, whatever is asked for. */
  async setBeautyStyle(_style: QVMRBeautyStyle, ...levels: BeautyLevels): Promise<void> {
    await this.effects.setBeauty(...levels);
  }

  async setTestBeautyStyle(_style: QVMRBeautyStyle, ...levels: BeautyLevels): Promise<void> {
    await this.testEffects.setBeauty(...levels);
  }

  /** Takes a call that has no method of its own: {api, params} as JSON. Whatever isn't known does nothing. */
  async callExperimentalAPI(text: string): Promise<void> {
    const { api, params } = parseRecord(text) ?? {};
    // Returns silently, before anything is logged, if api is no text or params is no record.
    if (typeof api !== "string" || !isRecord(params)) return;

    this._logger.info("callExperimentalAPI", api, params);
    // Passes the cloud itself, which gives the function access to the members with an underscore.
    // The static method of nearly the same name only changes options for making clients.
    await callExperimentalApi(this, api, params);
  }

  /** Refusals of calls that make no sense at the moment are nobody's business. */
  _reportFailure(error: unknown, method: string): void {
    // Converted first, so that whatever was thrown has a code and a message for the steps below.
    const failure = RtcError.convertFrom(error);
    if (isAbort(failure)) return;

    const { code, message } = failure;
    this._logger.warn(`(${method}) failed - ${code} - ${message}`);
    // The log line above keeps the client's own code, while listeners get the cloud's code, which
    // also depends on the method that failed.
    this.emit("onError", toCloudCode(failure, method), message);
  }

  private async muteSound(userID: string, isMuted: boolean): Promise<void> {
    // The record holds what is wanted, so the flag is turned round: muting stores false. It is
    // written before the request and so remains even if the client refuses.
    this.lostPeople.handleWish(userID, "audio", !isMuted);
    await this.client.muteRemoteAudio(userID, isMuted);
  }

  private createChoice(
    type: QVMRDeviceType,
    user: DeviceUser,
    list: (mayAsk: boolean) => Promise<readonly Device[]>,
  ): DeviceChoice {
    // Each choice reports through this one event, with its arguments passed on as they come.
    return new DeviceChoice({ type, user, list }, (...change) =>
      this.emit("onDeviceChange", ...change),
    );
  }

  /**
   * The three list getters have no entry in the table below, so failures are handled here. They
   * bring onError and an empty list, which means that an empty list alone doesn't prove that there
   * are no devices.
   */
  private async listDevices(
    kind: keyof QVMRCloud["devices"],
    method: string,
  ): Promise<QVMRDeviceInfo[]> {
    try {
      return await this.devices[kind].list();
    } catch (error) {
      this._reportFailure(error, method);
      return [];
    }
  }

  private handleDeviceChange(): void {
    for (const choice of Object.values(this.devices)) {
      // Each kind catches its own failure, so a camera that can't be changed doesn't keep
      // microphone and speaker from following. Such failures are only logged.
      choice
        .handleDevicesChanged()
        .catch((error: unknown) => this._logger.warn("can't change to another device:", error));
    }
  }

  private handleBackgroundError(error: unknown): void {
    // The value may be undefined or carry an empty message; in both cases the fixed text is used.
    const message = (error as Error | undefined)?.message || "virtual background error";
    this.emit("onError", QVMRCloudErrorCode.VirtualBackgroundError, message);
  }

  private tellMissing(names: string): void {
    this.emit("onError", QVMRCloudErrorCode.ParameterMissing, `missing parameter: ${names}`);
  }

  /**
   * The methods that end here resolve normally, so callers learn only from onError that nothing
   * happened.
   */
  private tellNoScreenCapture(): void {
    const message = "Browsers offer no choice of windows. Use startScreenShare.";
    this.emit("onError", QVMRCloudErrorCode.ScreenCaptureUnsupported, message);
  }

  private end(): void {
    // Makes a second end harmless: the clients are left and destroyed once.
    if (this.ending.signal.aborted) return;

    QVMRCloud.subClouds.delete(this);
    QVMRMediaMixingManager.handleCloudEnded(this);
    this.ending.abort();
    // Removed before the clients leave, so the application hears nothing of the end, not even
    // onExitRoom.
    this.removeAllListeners();
    for (const client of [this.client, this.testClient]) {
      // Takes off the handlers on the client first, so that leaving the room doesn't set off work
      // in parts that are finished.
      client.off("*");
      // Not awaited, so destroy() returns before the clients are gone. A failure of one is logged
      // and doesn't hold back the other.
      endClient(client).catch((error: unknown) => this._logger.warn("can't end:", error));
    }
  }
}

// Runs once when the module loads. Because it works on the prototype, it holds for every cloud and
// also for calls from one method to another, as in exitRoom. The keys are method names, so a
// renamed method needs its entry renamed too.
wrapCalls(QVMRCloud.prototype, {
  setDefaultStreamRecvMode: "told",
  enterRoom: "told",
  exitRoom: "told",
  resetQVMRCloud: "told",
  switchRole: "told",
  enableAudioVolumeEvaluation: "told",

  startLocalPreview: "told",
  updateLocalView: "thrown",
  stopLocalPreview: "told",
  muteLocalVideo: "told",
  switchCamera: "thrown",
  setVideoEncoderParam: "told",
  setNetworkQosParam: "told and thrown",
  setLocalRenderParams: "told",
  setVideoEncoderMirror: "told",
  enableSmallVideoStream: "thrown",
  _startPublishVideoTrack: "told",
  _stopPublishVideoTrack: "thrown",

  startLocalAudio: "told",
  stopLocalAudio: "told",
  muteLocalAudio: "told",
  setAudioCaptureVolume: "told",

  startScreenShare: "thrown",
  setSubStreamEncoderParam: "told",
  stopScreenShare: "told",

  startRemoteView: "told",
  updateRemoteView: "thrown",
  stopRemoteView: "told",
  stopAllRemoteView: "told",
  setRemoteRenderParams: "told",
  muteRemoteAudio: "told",
  muteAllRemoteAudio: "told",
  setRemoteAudioVolume: "told",
  setAudioPlayoutVolume: "told",
  muteRemoteVideoStream: "told",
  muteAllRemoteVideoStreams: "told",

  setCurrentCameraDevice: "told and thrown",
  setCurrentMicDevice: "told and thrown",
  setCurrentSpeakerDevice: "told and thrown",
  startCameraDeviceTest: "told and thrown",
  stopCameraDeviceTest: "thrown",
  startMicDeviceTest: "told and thrown",
  stopMicDeviceTest: "thrown",

  useVirtualBackground: "thrown",
  useBeautyStyle: "thrown",
  setVirtualBackground: "thrown",
  setTestVirtualBackground: "thrown",
  setBeautyStyle: "thrown",
  setTestBeautyStyle: "thrown",
});

/** A client must be out of its room before it can end. */
async function endClient(client: QVMR): Promise<void> {
  // Both clients pass through here, also the one for trials that never entered a room. If leaving
  // fails, destroy() is skipped and the catch in end() logs the error.
  await client.exitRoom();
  client.destroy();
}
