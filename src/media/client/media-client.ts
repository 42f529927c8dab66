/*
 * Binds one room to the parts that handle own media, remote media, the speaker and plug-ins, and
 * offers them as a single set of calls. The parts get the client itself and reach the room and
 * each other through it, so the order in which the constructor builds them matters. Entering
 * copies the options to the room, joins, and then publishes what was started earlier; leaving or
 * switching clears the remote media but not the own devices. The static set of live clients serves
 * the calls and the CPU observer that all clients share. At the end of the module the methods are
 * wrapped, so their bodies hold only the work itself.
 */
import { Emitter, type Listener } from "#common";

import { isDebuggingWanted } from "../plugins/debug/debug-switch.ts";
import { AutomaticEchoCanceller } from "../plugins/echo-canceller/automatic-start.ts";
import { SEI } from "../plugins/sei/sei-plugin.ts";
import { createRoom } from "../room/create-room.ts";
import { getCameras, getMicrophones, getSpeakers, type DeviceRecord } from "../track/devices.ts";
import { wrapMethods } from "./calls/method-wrappers.ts";
import { guardStaticMethods } from "./calls/static-methods.ts";
import { FrameWorkType, UserRole, UserRoleNumber } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode, ErrorCode, ErrorCodeDictionary } from "../base/errors/error-codes.ts";
import { RtcError } from "../base/errors/public-error.ts";
import { listenerRegistry } from "../base/listener-registry.ts";
import { networkNow } from "../base/network-clock.ts";
import {
  checkSystemRequirementsInternal,
  type SystemCheckResult,
} from "../base/platform/capability-check.ts";
import { ApiKVKey } from "../base/reports/counter-keys.ts";
import { kvStatManager } from "../base/reports/counters.ts";
import { addExternalCount } from "../base/reports/external-counts.ts";
import { loggerManager, type ScopedLogger } from "../base/reports/logger.ts";
import { stringify } from "../base/text-forms.ts";
import { version } from "../base/version.ts";
import type { Plugin, PluginClass } from "../plugins/plugin.ts";
import type { CustomMessage } from "../room/custom-messages.ts";
import type { RoomOptions } from "../room/room-base.ts";
import type { SwitchRoomOptions } from "../room/room-switch.ts";
import type { Room } from "../room/room.ts";
import type { Track } from "../track/track.ts";
import { publishInBackground } from "./background-publishing.ts";
import { printBanner } from "./banner.ts";
import type {
  CreateOptions,
  EnterRoomOptions,
  LocalAudioOptions,
  LocalVideoOptions,
  RemoteVideoId,
  RemoteVideoOptions,
  ScreenShareOptions,
  StopRemoteVideoOptions,
  SwitchRoleOptions,
  TrackChoice,
} from "./call-options.ts";
import { cpuPressureObserver } from "./cpu-pressure.ts";
import { callExperimentalApi } from "./experimental-calls.ts";
import { LocalAudio } from "./local-audio.ts";
import { LocalVideo } from "./local-video.ts";
import { getPermissions, type PermissionOptions, type PermissionStates } from "./permissions.ts";
import { PluginHost } from "./plugin-host.ts";
import { publicCalls, staticCalls } from "./public-calls.ts";
import { PublicConstant } from "./public-constants.ts";
import { PublicEvent, type ClientEvents } from "./public-events.ts";
import { RemoteAudio } from "./remote-audio.ts";
import { getTrack, RemoteVideo } from "./remote-video.ts";
import { RoomEvents } from "./room-events.ts";
import { ScreenShare } from "./screen-share.ts";
import { setSpeakerOfAll, Speaker } from "./speaker.ts";
import { TrackAnnouncements } from "./track-announcements.ts";

type CreateRoom = (options: RoomOptions) => Room;
/**
 * The two forms are told apart by the presence of a `plugin` member, so a plug-in class must not
 * have a static member of that name.
 */
type PluginChoice = PluginClass | { plugin: PluginClass; assetsPath?: string };

/** Their arguments are large, or come so often that nothing else could be read. */
const UNLOGGED_EVENTS: ReadonlySet<string> = new Set([
  "audio-volume",
  "audio-frame",
  "network-quality",
  "statistics",
  "sei-message",
  "custom-message",
  "layerData",
]);

/**
 * The real-time media client: one place in one room at a time, with the own devices and the voices and
 * pictures of the others. What each call is checked for, waits for and writes down stands in `publicCalls`.
 * Members with an underscore are for the client's own parts.
 */
export class QVMR extends Emitter<ClientEvents> {
  static readonly VERSION = version;
  static readonly EVENT = PublicEvent;
  static readonly ERROR_CODE = ErrorCode;
  static readonly TYPE = PublicConstant;
  static readonly frameWorkType = FrameWorkType.WEBRTC;
  static readonly _loggerManager = loggerManager;
  static readonly _addKVStat = addExternalCount;
  /**
   * Holds clients from the end of a successful construction until `destroy`. `setCurrentSpeaker`
   * reaches all of them through it, and when it is empty the CPU observer is ended.
   */
  private static readonly liveClients = new Set<QVMR>();

  static create(options: CreateOptions = {}): QVMR {
    printBanner();
    return this._create(createRoom, options);
  }

  /**
   * Takes the factory as an argument, so a client can stand on anything that behaves like a room.
   * A constructor that throws leaves nothing in `liveClients`, and its error is reported under
   * "create", the name the caller knows.
   */
  static _create(createRoomOfClient: CreateRoom, options: CreateOptions = {}): QVMR {
    try {
      const client = new QVMR(createRoomOfClient, options);
      this.liveClients.add(client);
      return client;
    } catch (error) {
      throw RtcError.convertFrom(error, "create", options);
    }
  }

  /** From 0, which tells most, to 5, which tells nothing. */
  static setLogLevel(level: number, isUploaded?: boolean): void {
    loggerManager.setLogLevel(level);
    // Compared with true and false strictly: when the argument is left out, uploading stays as it
    // was.
    if (isUploaded === true) loggerManager.enableUploadLog();
    if (isUploaded === false) loggerManager.disableUploadLog();
  }

  /** Whether calls work in this browser, and what of them. */
  static async isSupported(): Promise<SystemCheckResult> {
    const { result, detail } = await checkSystemRequirementsInternal(this.frameWorkType);
    // The details are copied, so a caller who changes the answer doesn't change the object the
    // check returned.
    return { result, detail: { ...detail } };
  }

  static getPermissions(options: PermissionOptions = {}): Promise<PermissionStates> {
    return getPermissions(options);
  }

  /** Devices have names once the page may use one: the lists ask for that, unless told not to. */
  static getCameraList(requestPermission = true): Promise<DeviceRecord[]> {
    return getCameras(requestPermission);
  }

  static getMicrophoneList(requestPermission = true): Promise<DeviceRecord[]> {
    return getMicrophones(requestPermission);
  }

  static getSpeakerList(requestPermission = true): Promise<DeviceRecord[]> {
    return getSpeakers(requestPermission);
  }

  /** Of all clients. */
  static setCurrentSpeaker(deviceId: string): Promise<void> {
    return setSpeakerOfAll(this.liveClients, deviceId);
  }

  readonly _name = "QVMR";
  readonly _log: ScopedLogger = loggerManager.createLogger({ id: "qvmr" });
  readonly room: Room;
  readonly _announcements = new TrackAnnouncements((event) => this.emit("track", event));
  readonly _speaker: Speaker;
  /**
   * Field initialisers run before the constructor's body, so the parts created here receive a
   * client whose `room` is still undefined. They may keep the client, but must not read the room
   * in their own constructors. `_log` stands above them and is ready. `_speaker` and `pluginHost`
   * are built in the body, after the room.
   */
  readonly _localAudio = new LocalAudio(this);
  readonly _localVideo = new LocalVideo(this);
  readonly _screenShare = new ScreenShare(this);
  readonly _remoteAudio = new RemoteAudio(this);
  readonly _remoteVideo = new RemoteVideo(this);
  private readonly pluginHost: PluginHost;
  private readonly echoCanceller = new AutomaticEchoCanceller(this);
  /**
   * What the last `enterRoom` was called with, kept even if that join failed and after leaving.
   * `enterAnew` needs it for whatever a room switch doesn't name.
   */
  private enterRoomParams: EnterRoomOptions | undefined;

  private constructor(createRoomOfClient: CreateRoom, options: CreateOptions) {
    super();
    // The screens' framework must leave it alone: a watched client could not use the browser's objects.
    Object.defineProperty(this, "__v_skip", { value: true });
    const { plugins = [], assetsPath, ...roomOptions } = options;
    // `plugins` and `assetsPath` are held back for the client, and the rest goes to the room. The
    // logger stands last, so it wins over one in the options.
    this.room = createRoomOfClient({ ...roomOptions, logger: this._log });
    this._speaker = new Speaker(this);
    this.pluginHost = new PluginHost(this, assetsPath);
    // Built for its effect alone. It needs `room`, so it can't move up among the field
    // initialisers.
    new RoomEvents(this);
    // Goes on after the constructor has returned, so nothing may rely on the active speaker being
    // known as soon as a client exists.
    void this._speaker.findActive();
    // Changing each frame costs time, so that only those pay who asked for it.
    if (this.room.enableSEI) this.use(SEI);
    // Comes after the SEI plug-in, so a second one of that name in the list isn't installed.
    for (const plugin of plugins) this.use(plugin);
    if (isDebuggingWanted()) void this.pluginHost.load("Debug");
  }

  get _plugins(): ReadonlyMap<string, Plugin> {
    return this.pluginHost.plugins;
  }

  // The room

  /** Done when the client is in the room. What was started before is then sent, too. */
  async enterRoom(options: EnterRoomOptions): Promise<void> {
    const { room } = this;
    // Stored before the join, so it describes the latest attempt and not the latest success.
    this.enterRoomParams = options;
    const { proxy, roomId, strRoomId = "", scene = "rtc", role } = options;
    if (proxy) room.setProxyServer(proxy);
    // A proxy may be a plain string or an object. The object goes to `setProxyServer` as a whole,
    // and its TURN server, if there is one, is set separately.
    if (typeof proxy === "object" && proxy.turnServer) {
      room.setTurnServer(proxy.turnServer, proxy.iceTransportPolicy);
    }
    // These three are written at each entrance, with their defaults if left out, so nothing of an
    // earlier room lingers.
    room.enableAutoPlayDialog = options.enableAutoPlayDialog ?? true;
    room.autoReceiveAudio = options.autoReceiveAudio ?? true;
    room.autoReceiveVideo = options.autoReceiveVideo ?? false;
    // Unlike the three above, this and the two delays are written only when given: a value from an
    // earlier entrance stays in force otherwise. A delay of 0 counts as not given.
    if (typeof options.preferHW === "boolean") room.preferHW = options.preferHW;
    if (options.playoutDelay) room.playoutDelay = options.playoutDelay;
    if (options.jitterBufferDelay) room.jitterBufferDelay = options.jitterBufferDelay;
    // A numeric ID wins over a string: only "garden" gives true, but 7 together with "garden"
    // gives false. An ID of 0 counts as none.
    room.useStringRoomId = Boolean(strRoomId) && !roomId;

    const { sdkAppId, userId, userSig, privateMapKey, latencyLevel, businessInfo } = options;
    const { userDefineRecordId, frameWorkType, component, language } = options;
    const { priority, useVp8, useH265, keepAlive } = options;
    // The fields are listed one by one, so a new option reaches the room only once it is added
    // here, too. Any role but audience, also none at all, joins as an anchor.
    await room.join(
      {
        sdkAppId,
        userId,
        userSig,
        privateMapKey,
        latencyLevel,
        businessInfo,
        userDefineRecordId,
        frameWorkType,
        component,
        language,
        priority,
        useVp8,
        useH265,
        keepAlive,
        role: role === UserRole.AUDIENCE ? UserRoleNumber.AUDIENCE : UserRoleNumber.ANCHOR,
        roomId: roomId ?? 0,
        strRoomId,
      },
      scene,
      QVMR.frameWorkType,
    );
    // Has to follow the join. If that fails, this is skipped, and the started tracks wait for the
    // next entrance.
    this.publishStarted();
    // One observer serves all clients; it is ended only when the last of them is destroyed.
    void cpuPressureObserver.start();
  }

  /** The own devices stay on for the next room. Answers how many others stay in this one, if the service says so. */
  exitRoom(): Promise<number | undefined> {
    return this._exitRoom();
  }

  /**
   * Works outside a room as well: there is then nothing to leave and no number to answer, but
   * remote media is still cleared. If leaving fails, the error goes to the caller and nothing is
   * cleared.
   */
  async _exitRoom(): Promise<number | undefined> {
    const others = this.room.isJoined ? await this.room.leave() : undefined;
    this.clearRemoteMedia();
    return others;
  }

  /**
   * Prefers the room's own switch. Where that isn't supported, times out or is answered with a
   * failed switch, the client leaves and enters again instead; any other error goes to the caller.
   */
  async switchRoom(options: SwitchRoomOptions): Promise<void> {
    if (!this.room.isSwitchRoomSupported()) {
      await this.enterAnew(options);
      return;
    }

    // The people of the old room don't come along, so their voices and pictures go before the
    // switch begins. Should the fallback be needed, `exitRoom` clears a second time.
    this.clearRemoteMedia();
    try {
      await this.room.switchRoom(options);
    } catch (error) {
      // Errors of another type get no code here, and so are passed on below rather than taken for
      // a reason to enter anew.
      const code = error instanceof CoreRtcError ? error.code : undefined;
      const isTimeout = code === CoreErrorCode.API_CALL_TIMEOUT;
      if (!isTimeout && code !== CoreErrorCode.SWITCH_ROOM_FAILED) throw error;

      const failure = isTimeout ? "timeout" : "failed";
      this._log.warn(`switchRoom ${failure}, fallback to exitRoom() and enterRoom()`);
      await this.enterAnew(options);
    }
  }

  /** An audience only listens and watches. */
  async switchRole(role: UserRole, options: SwitchRoleOptions = {}): Promise<void> {
    const { room } = this;
    // Only undefined means "leave it", so a latency level of 0 is written. Both values are set
    // before the request and stay set if it fails.
    if (options.privateMapKey !== undefined) room.privateMapKey = options.privateMapKey;
    if (options.latencyLevel !== undefined) room.latencyLevel = options.latencyLevel;
    await room.switchRole(role);
    // Tracks started while in the audience are sent only now. Going the other way, nothing is
    // withdrawn here.
    if (role === UserRole.ANCHOR) this.publishStarted();
  }

  /** Fails in a room, and then changes nothing. */
  destroy(): void {
    // Must stay first: it throws while the client is in a room, and none of the steps below could
    // be undone.
    this.room.destroy();
    this.pluginHost.destroy();
    this.echoCanceller.destroy();
    this._speaker.destroy();
    listenerRegistry.remove(this);
    // Done before the devices are stopped, so what those stops emit no longer reaches the page's
    // listeners.
    this.removeAllListeners();
    QVMR.liveClients.delete(this);
    if (QVMR.liveClients.size === 0) cpuPressureObserver.destroy();
    // In their turn: a camera that is just being opened is closed, too.
    const stops = [this.stopLocalAudio(), this.stopLocalVideo(), this.stopScreenShare()];
    // `destroy` doesn't wait for the stops, so nobody else would catch a failure, and it would
    // surface as an unhandled rejection.
    for (const stop of stops) stop.catch(() => undefined);
  }

  // The own microphone, camera and screen

  startLocalAudio(options: LocalAudioOptions = {}): Promise<void> {
    return this._localAudio.start(options);
  }

  updateLocalAudio(options: LocalAudioOptions): Promise<void> {
    return this._localAudio.update(options);
  }

  stopLocalAudio(): Promise<void> {
    return this._localAudio.stop();
  }

  startLocalVideo(options: LocalVideoOptions = {}): Promise<void> {
    return this._localVideo.start(options);
  }

  updateLocalVideo(options: LocalVideoOptions): Promise<void> {
    return this._localVideo.update(options);
  }

  stopLocalVideo(): Promise<void> {
    return this._localVideo.stop();
  }

  startScreenShare(options: ScreenShareOptions = {}): Promise<void> {
    return this._screenShare.start(options);
  }

  updateScreenShare(options: ScreenShareOptions): Promise<void> {
    return this._screenShare.update(options);
  }

  stopScreenShare(): Promise<void> {
    return this._stopScreenShare();
  }

  /**
   * Lets the client's own parts end the sharing without passing through the public method and what
   * is wrapped around it.
   */
  _stopScreenShare(): Promise<void> {
    return this._screenShare.stop();
  }

  // The others

  startRemoteVideo(options: RemoteVideoOptions): Promise<void> {
    return this._remoteVideo.start(options);
  }

  updateRemoteVideo(options: RemoteVideoOptions): Promise<void> {
    return this._remoteVideo.update(options);
  }

  /** With the user ID "*" nobody is seen any more. */
  async stopRemoteVideo({ userId, streamType = "main" }: StopRemoteVideoOptions): Promise<void> {
    // For everybody, `streamType` plays no part.
    if (userId === "*") await this._remoteVideo.stopAll();
    else await this._stopRemoteVideo({ userId, streamType });
  }

  _stopRemoteVideo(video: RemoteVideoId, unsubscribe?: boolean): Promise<void> {
    return this._remoteVideo.stop(video, unsubscribe);
  }

  /** The user ID "*" means everybody, also those who come later. */
  muteRemoteAudio(userId: string, mute: boolean): Promise<void> {
    return this._remoteAudio.mute(userId, mute);
  }

  _startRemoteAudio({ userId }: { userId: string }): Promise<void> {
    return this._remoteAudio.start(userId);
  }

  async _stopRemoteAudio({ userId }: { userId: string }, unsubscribe?: boolean): Promise<void> {
    if (userId !== "*") {
      await this._remoteAudio.stop(userId, unsubscribe);
      return;
    }
    // Copied into an array, since the map may change while the stops are under way.
    const users = [...this.room.remotePublishedUserMap.keys()];
    // For "*", one user's failure neither holds up the others nor reaches the caller; for a single
    // user ID it does reach the caller.
    await Promise.allSettled(users.map((id) => this._stopRemoteAudio({ userId: id }, unsubscribe)));
  }

  /** 0 upwards, 100 leaves the voice as it is. The user ID "*" means everybody, also those who come later. */
  setRemoteAudioVolume(userId: string, volume: number): void {
    this._remoteAudio.setVolume(userId, volume);
  }

  /** Brings "audio-volume" at every interval, in milliseconds; 0 ends that. */
  enableAudioVolumeEvaluation(interval = 2000, enableInBackground = false): void {
    this.room.enableAudioVolumeEvaluation(interval, enableInBackground);
  }

  /** Of this client alone; `QVMR.setCurrentSpeaker` is for all. */
  setCurrentSpeaker(deviceId: string): Promise<void> {
    return this._speaker.choose(deviceId);
  }

  _setCurrentSpeaker(deviceId: string): void {
    this._speaker.apply(deviceId);
  }

  // Tracks and pictures

  getAudioTrack(choice: string | TrackChoice = {}): MediaStreamTrack | null {
    // A plain string is short for `{ userId }`; the raw track is then meant, as `processed` stays
    // undefined.
    const { userId, streamType, processed } =
      typeof choice === "string" ? { userId: choice } : choice;
    const own = streamType === "sub" ? this._screenShare.audioTrack : this._localAudio.track;
    // With a user ID, `streamType` is ignored, as each user has a single audio track. Somebody who
    // isn't in the map gives null in the end.
    const track = userId ? this.room.remotePublishedUserMap.get(userId)?.remoteAudioTrack : own;
    return pickMediaTrack(track, processed);
  }

  getVideoTrack(choice: TrackChoice = {}): MediaStreamTrack | null {
    return pickMediaTrack(this.findVideoTrack(choice), choice.processed);
  }

  /** What is seen at this moment, as an address with the picture in it; empty when there is none. */
  getVideoSnapshot(choice: TrackChoice = {}): string {
    return this.findVideoTrack(choice)?.getVideoFrame() ?? "";
  }

  // Plug-ins and messages

  /** Answers the installed plug-in; a second one of the same name isn't installed. */
  use(choice: PluginChoice): Plugin {
    const { plugin, assetsPath } = "plugin" in choice ? choice : { plugin: choice };
    // Recognised by name and set before the installation, so the plug-in finds the room prepared
    // from its first moment.
    if (plugin.Name === "Chorus") this.room.enableChorus = true;
    return this.pluginHost.install(plugin, assetsPath);
  }

  /**
   * Also true for a built-in plug-in that isn't loaded yet: "AudioMixer" is known while `_plugins`
   * is still empty.
   */
  hasPlugin(name: string): boolean {
    return this.pluginHost.has(name);
  }

  /**
   * Starting, updating and stopping share one path in the plug-in host. A built-in plug-in needs
   * no `use` before: its first start loads it by name.
   */
  startPlugin(name: string, options?: unknown): Promise<unknown> {
    return this.pluginHost.call("start", name, options);
  }

  updatePlugin(name: string, options?: unknown): Promise<unknown> {
    return this.pluginHost.call("update", name, options);
  }

  stopPlugin(name: string, options?: unknown): Promise<unknown> {
    return this.pluginHost.call("stop", name, options);
  }

  /** Travels inside the picture, and arrives together with the frame. */
  sendSEIMessage(
    buffer: ArrayBuffer,
    options: { seiPayloadType?: 5 | 243; toSubStream?: boolean } = {},
  ): void {
    const plugin = this._plugins.get("SEI");
    // Without the plug-in the message is dropped silently, and isn't counted either.
    if (!plugin) return;

    const small = this._localVideo.track?.small !== undefined;
    // The order decides: 243 is only a default, which the caller's options replace, while `small`
    // comes last and can't be overridden. `{ seiPayloadType: 5 }` with no small picture becomes 5
    // and `small: false`.
    plugin.update({ buffer, options: { seiPayloadType: 243, ...options, small } });
    kvStatManager.addCount({ key: ApiKVKey.sendSEIMessage, useUV: true });
  }

  /** To everybody in the room. */
  sendCustomMessage(message: Pick<CustomMessage, "cmdId" | "data">): void {
    this.room.sendCustomMessage(message);
    // Counted after sending, so a message that the room refuses with an error isn't counted.
    kvStatManager.addCount({ key: ApiKVKey.sendCustomMessage, useUV: true });
  }

  async callExperimentalAPI(name: string, options?: unknown): Promise<unknown> {
    this._log.info(`callExperimentalAPI(${name}, ${stringify(options)})`);
    try {
      // The `await` is needed: without it a rejected promise would leave the `try` block unseen,
      // and the caller would get the unconverted error.
      return await callExperimentalApi(this, name, options);
    } catch (error) {
      throw RtcError.convertFrom(error, "callExperimentalAPI", options);
    }
  }

  /** By the service's clock, in milliseconds. */
  getNetworkTime(): number {
    return networkNow();
  }

  // Events

  override on<Name extends keyof ClientEvents>(
    event: Name,
    handler: Listener<ClientEvents[Name]>,
    context?: unknown,
  ): this {
    this._log.debug("on", event);
    super.on(event, handler, context);
    // Frames of the own microphone must be tapped explicitly, so this event takes more than adding
    // a listener.
    if (event === "audio-frame") this.tapOwnAudio();
    return this;
  }

  /** With "*" nobody listens to anything any more. */
  override off<Name extends keyof ClientEvents>(
    event: Name | "*",
    handler?: Listener<ClientEvents[Name]>,
    context?: unknown,
  ): this {
    this._log.debug("off", event);
    if (event === "*") this.removeAllListeners();
    else if (handler) super.off(event, handler, context);
    const isAboutFrames = event === "audio-frame" || event === "*";
    // Asked after the removal: with two listeners for frames, the first `off` leaves the taps
    // running and the second ends them.
    if (isAboutFrames && !this.hasListeners("audio-frame")) this.endAudioTaps();
    return this;
  }

  override emit<Name extends keyof ClientEvents>(event: Name, ...args: ClientEvents[Name]): void {
    if (!UNLOGGED_EVENTS.has(event)) this._log.debug(`emit ${event}`, ...args);
    super.emit(event, ...args);
  }

  /**
   * A listener's exception ends here as a log entry and is not thrown again, so a mistake in the
   * page's handler doesn't fail the call that emitted the event. `String` also copes with a symbol
   * as the event's name.
   */
  protected override handleListenerError(event: PropertyKey, originError: unknown): void {
    const error = new RtcError({
      code: ErrorCode.OPERATION_FAILED,
      extraCode: ErrorCodeDictionary.EVENT_HANDLER_ERROR,
      messageParams: { eventName: String(event) },
      originError,
    });
    this._log.error(error, originError);
  }

  /**
   * Called after a join and after becoming an anchor. Each part knows by itself whether it has
   * something to send. None of this is awaited, so entering a room can be done before the tracks
   * are out.
   */
  private publishStarted(): void {
    const { room, _localAudio, _localVideo, _screenShare } = this;
    if (_localAudio.isToBePublished) publishInBackground(room, _localAudio.track);
    if (_localVideo.isToBePublished) publishInBackground(room, _localVideo.track);
    if (_screenShare.isToBePublished) _screenShare.publish();
  }

  private clearRemoteMedia(): void {
    this._remoteAudio.clear();
    this._remoteVideo.clear();
  }

  /** Changes rooms by way of the door. Who speaks now speaks there, too. */
  private async enterAnew(options: SwitchRoomOptions): Promise<void> {
    // Read before leaving, from the room and not from the stored options: somebody who entered as
    // audience and became an anchor since must enter the next room as an anchor.
    const { role } = this.room;
    await this.exitRoom();
    // Later entries win: the stored options first, then the present role, then what the caller
    // gave. This counts on an earlier `enterRoom`; without one there would be no user ID to enter
    // with.
    await this.enterRoom({ ...this.enterRoomParams!, role, ...options });
  }

  /**
   * Without a user ID the own pictures are meant: the camera for "main", the shared screen for
   * anything else. An unknown user gives undefined.
   */
  private findVideoTrack({ userId, streamType = "main" }: TrackChoice) {
    if (!userId) {
      return streamType === "main" ? this._localVideo.track : this._screenShare.track;
    }
    const user = this.room.remotePublishedUserMap.get(userId);
    return user && getTrack(user, streamType);
  }

  private tapOwnAudio(): void {
    const { audioManager } = this.room;
    const configs = audioManager.audioFrameEventConfigMap;
    // An existing entry is kept, so a further listener doesn't reset settings that were made
    // before.
    if (!configs.has("")) configs.set("", { enable: true });
    // A microphone that is already on has had its start, so that start is reported again here;
    // otherwise its frames would not come until it was restarted.
    if (this._localAudio.track) {
      audioManager.handleLocalTrackStarted({ userId: "", room: this.room });
    }
  }

  private endAudioTaps(): void {
    const taps = this.room.audioManager.getPCMAbortCtrlMap;
    for (const tap of taps.values()) tap.abort("off");
    // An aborted controller can't be used again, so the entries have to go, or a later tap would
    // find one that has already ended.
    taps.clear();
  }
}

// Changes the prototype once, when the module loads. Calls through `this` are therefore wrapped as
// well, such as `exitRoom` in `enterAnew` or the three stops in `destroy`.
wrapMethods(QVMR.prototype, publicCalls);
wrapMethods(QVMR as Pick<typeof QVMR, "_create">, staticCalls);
// The methods are named one by one, so a new static method isn't covered until it is listed here.
guardStaticMethods(QVMR, [
  "create",
  "setLogLevel",
  "isSupported",
  "getPermissions",
  "getCameraList",
  "getMicrophoneList",
  "getSpeakerList",
]);

/**
 * Gives the processed track only if one was asked for and differs from the raw one; otherwise the
 * raw track, even when `processed` is true.
 */
function pickMediaTrack(
  track: Pick<Track, "mediaTrack" | "outMediaTrack"> | undefined,
  isProcessed = false,
): MediaStreamTrack | null {
  if (!track) return null;
  const { mediaTrack, outMediaTrack } = track;
  // The processed track is handed out as a clone, so a caller who stops it doesn't end the one in
  // use here, and has to stop the clone when done. The raw track is the client's own object:
  // stopping that ends it for the client, too.
  return isProcessed && outMediaTrack && outMediaTrack !== mediaTrack
    ? outMediaTrack.clone()
    : mediaTrack;
}
