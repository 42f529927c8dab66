/*
 * Holds the state and the connections of one user's stay in a room, and hands most of the work to
 * helpers that get the room itself and reach its parts through it. `join` and `leave` run as state
 * transitions; the methods from `schedule` to `startBeating` are the steps of which an entry is
 * made, and they fill `signalChannel`, `singlePC` and `networkQuality`. `reset` takes these down
 * again, after a call as well as on `destroy`. Events of the parts are passed on as events of the
 * room, so users listen in one place.
 */
import {
  CONNECTION_CLOSED_REASON,
  NetworkQualityMonitorEvent,
  RemoteStreamType,
  UserRole,
  VideoCodec,
} from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { IS_INSERTABLE_STREAM_SUPPORTED, IS_SPC_SUPPORTED } from "../base/platform/features.ts";
import type { TurnServerOptions } from "../base/relay-servers.ts";
import { eventLogger } from "../base/reports/event-log.ts";
import { Scene } from "../base/scene.ts";
import { setLoggerProxy } from "../base/settings.ts";
import { INIT, TransitionError } from "../base/state-machine.ts";
import { stringify } from "../base/text-forms.ts";
import { version } from "../base/version.ts";
import { SignalCommand } from "../protocol/index.ts";
import type { BadCaseDetector } from "../quality/bad-case-detector.ts";
import type { CallDurationCalculator } from "../quality/call-duration.ts";
import type { KeyPointManager } from "../quality/call-report/key-point-manager.ts";
import type { HeartbeatReport } from "../quality/heartbeat-record.ts";
import type { NetworkQualityMonitor } from "../quality/network-quality.ts";
import type { StatsCollector } from "../quality/statistics-collector.ts";
import type { AudioManager } from "../track/audio/audio-manager.ts";
import type { LocalVideoTrack } from "../track/camera-track.ts";
import type { LocalTrack } from "../track/local-track.ts";
import type { RemoteTrack } from "../track/remote-track.ts";
import type { RoomUser, UserManager } from "../track/user-manager.ts";
import type { VideoManager } from "../track/video-manager.ts";
import type { ProxyOptions } from "./addresses.ts";
import { AudioVolumes } from "./audio-volumes.ts";
import { CallStatistics } from "./call-statistics.ts";
import { longestWaits, setRetryCount } from "./connection-rules.ts";
import { CustomMessages } from "./custom-messages.ts";
import { Entrance } from "./entrance.ts";
import { Heartbeat } from "./heartbeat.ts";
import { Joining, type JoinParameters } from "./joining.ts";
import { NetworkTime } from "./network-time.ts";
import { People } from "./people.ts";
import { LocalPublishing } from "./publishing/local-publishing.ts";
import { Subscriptions } from "./publishing/subscriptions.ts";
import { Rejoining } from "./rejoining.ts";
import { askToRelay } from "./relaying.ts";
import { askForRole } from "./role.ts";
import { createMisuseError, JOINED, LEFT, RoomBase, type RoomOptions } from "./room-base.ts";
import type { RoomParts } from "./room-parts.ts";
import { RoomSwitch, type SwitchRoomOptions } from "./room-switch.ts";
import { scheduleProxy, sendScheduleRequest } from "./schedule.ts";
import { SignalResponseEvent, type SignalResponse, type SignalInfo } from "./signal/commands.ts";
import type { SignalRequest } from "./signal/requests.ts";
import { connectSignals } from "./signal/room-signals.ts";
import { SignalChannel } from "./signal/signal-channel.ts";
import type { Downlink } from "./transport/downlink.ts";
import type { HealthDetector } from "./transport/health-detector.ts";
import type { MediaLink } from "./transport/link.ts";
import { isLost, isSilent } from "./transport/lost-connections.ts";
import type { SinglePeerConnection } from "./transport/shared-connection.ts";
import type { BandwidthOptions, Uplink } from "./transport/uplink.ts";

/** One client's place in one room: it owns the lines to the service and knows who does what. */
export class Room extends RoomBase {
  readonly keyPointManager: KeyPointManager | undefined;
  readonly callDurationCalculator: CallDurationCalculator | undefined;
  readonly badCaseDetector: BadCaseDetector | undefined;
  readonly healthDetector: HealthDetector | undefined;
  readonly audioManager: AudioManager;
  readonly videoManager: VideoManager;
  readonly statsCollector: StatsCollector;
  readonly userManager: UserManager;
  /**
   * Made along with the signal channel and dropped by `reset`, so every call after a `leave` gets
   * a new one.
   */
  networkQuality: NetworkQualityMonitor | undefined;
  /**
   * Can outlive a call, since `leave` may keep a connected line open. That it is set therefore
   * doesn't mean that the room is joined.
   */
  signalChannel: SignalChannel | null = null;
  uplinkConnection: Uplink | null = null;
  /**
   * Null between calls and while each stream has a connection of its own, so readers need an
   * answer for both cases.
   */
  singlePC: SinglePeerConnection | null = null;

  readonly people: People;
  /**
   * These helpers are built before the constructor's body runs, when `audioManager`, `userManager`
   * and the like are still unset. Their constructors may keep the room but must not read those.
   * `people` needs the user manager at once and is therefore made in the constructor.
   */
  readonly publishing = new LocalPublishing(this);
  readonly subscriptions = new Subscriptions(this);
  readonly roomSwitch = new RoomSwitch(this);
  private readonly heartbeat = new Heartbeat(this);
  /**
   * Shared by `joining` and `rejoining`, so it has to be declared before them.
   */
  private readonly entrance = new Entrance(this);
  private readonly joining = new Joining(this, this.entrance);
  private readonly rejoining = new Rejoining(this, this.entrance);
  private readonly audioVolumes = new AudioVolumes(this);
  private readonly networkTime = new NetworkTime(this);
  private readonly statistics = new CallStatistics(this);
  private customMessages: CustomMessages | undefined;
  /**
   * Never goes back to false: neither `reset` nor a later schedule brings the shared connection
   * back to this room.
   */
  private hasGivenUpSharedConnection = false;

  constructor(
    options: RoomOptions,
    readonly parts: RoomParts,
  ) {
    super(options);
    // Each factory gets a room that is only half built and finds just the parts that were set
    // above it: the one for the audio manager, for instance, finds no `userManager` yet. Keep that
    // in mind when changing the order.
    this.keyPointManager = parts.createKeyPointManager?.(this, options);
    this.callDurationCalculator = parts.createCallDurationCalculator?.(this);
    this.badCaseDetector = parts.createBadCaseDetector?.(this);
    this.audioManager = parts.createAudioManager(this);
    this.videoManager = parts.createVideoManager(this);
    this.statsCollector = parts.createStatsCollector(this, this.log);
    this.userManager = parts.createUserManager(this.userId, this.log);
    this.people = new People(this, this.userManager);
    this.healthDetector = parts.createHealthDetector?.(this);
  }

  get heartbeatCount(): number {
    return this.heartbeat.count;
  }

  get heartbeatReport(): HeartbeatReport | undefined {
    return this.heartbeat.report;
  }

  get scriptTransformWorker(): Worker | undefined {
    return this.singlePC?.scriptTransformWorker;
  }

  get videoCodec(): VideoCodec {
    // Without a shared connection there is no agreed codec to ask for, and H264 is the answer.
    return this.singlePC?.videoCodec ?? VideoCodec.H264;
  }

  get downlinkVideoCodec(): VideoCodec {
    return this.singlePC?.downlinkVideoCodec ?? VideoCodec.H264;
  }

  get enableCodecPipeline(): boolean {
    // One step in any of the four pipelines is enough: 0 + 1 for audio and 0 + 0 for video gives
    // true.
    return [this.audioManager, this.videoManager].some(
      ({ encodePipeline, decodePipeline }) => encodePipeline.length + decodePipeline.length > 0,
    );
  }

  get isMainStreamPublished(): boolean {
    return this.uplinkConnection?.isMainStreamPublished ?? false;
  }

  get isAuxStreamPublished(): boolean {
    return this.uplinkConnection?.isAuxStreamPublished ?? false;
  }

  get hasAuxStream(): boolean {
    return [...this.remotePublishedUserMap.values()].some(({ hasAuxStream }) => hasAuxStream);
  }

  get userMap(): ReadonlyMap<string, RoomUser> {
    return this.userManager.userMap;
  }

  get remotePublishedUserMap(): ReadonlyMap<string, Downlink> {
    return this.userManager.remotePublishedUserMap;
  }

  get tinyIdToUserIdMap(): ReadonlyMap<string, string> {
    // Built anew at each reading, so it is a snapshot that doesn't follow later changes. Read it
    // once before a loop instead of inside it.
    return new Map([...this.userMap.values()].map(({ tinyId, userId }) => [tinyId, userId]));
  }

  /** While the room changes: settles once the service has told whose media come without being asked for. */
  get switchRoomSubedReq(): Promise<void> | undefined {
    return this.roomSwitch.subscriptionsKnown;
  }

  // Coming and going

  async join(params: JoinParameters, scene: Scene, frameWorkType: number): Promise<void> {
    try {
      await this.changeState(
        {
          action: "join",
          from: [INIT, LEFT],
          to: JOINED,
          // Only a joined room takes a list of publishers.
          success: (publishers) => this.people.handlePublishers({ userList: publishers }),
        },
        () => this.joining.join(params, scene, frameWorkType),
      );
    } catch (error) {
      // The state machine wraps what a step has thrown; callers get the error itself.
      const cause = getCause(error);
      // A non-zero `extraCode` is the service's own answer, so the way to it works and the proxies
      // are kept. After any other failure they are forgotten, and the next join goes without them.
      // `isJoined` covers a second `join` during a call: it fails as well, but must not touch the
      // proxies in use.
      const isRefused = cause instanceof CoreRtcError && cause.extraCode !== 0;
      if (!this.isJoined && !isRefused) this.addresses.forgetProxies();
      throw cause;
    }
  }

  /** Never fails: a room that can't be entered again tells it as an error. */
  reJoin(): Promise<void> {
    return this.rejoining.reJoin();
  }

  /** Answers how many others stay, if the service says so. */
  async leave(): Promise<number | undefined> {
    let others: number | undefined;
    try {
      // `sayGoodbye` catches a failed last heartbeat and a missing answer, so a silent service
      // doesn't keep the room from being left.
      others = await this.changeState({ action: "leave", from: [JOINED], to: LEFT }, () =>
        this.sayGoodbye(),
      );
    } catch (error) {
      throw getCause(error);
    }
    // Sent before `reset`, while listeners can still find the people and connections of the call.
    innerEmitter.emit(INNER_EVENT.LEAVE_SUCCESS, { room: this, roomId: this.roomId });
    this.reset(true);
    return others;
  }

  /** Ends all connections. A line that is to stay open waits for the next join. */
  reset(keepAlive = false): void {
    // Also runs for rooms that never got in, by way of `destroy`, so every step has to cope with
    // parts that were not made.
    this.heartbeat.reset();
    this.networkTime.stop();
    this.people.clear();
    this.networkQuality?.stop();
    this.networkQuality = undefined;
    this.publishing.closeUplink(CONNECTION_CLOSED_REASON.LOCAL_LEAVE);
    // A line stays open only if the caller wishes it, the channel is meant for it and it is still
    // connected. `destroy` passes no wish, so there the channel always goes.
    if (keepAlive && this.signalChannel?.keepAlive && this.signalChannel.isConnected) {
      this.signalChannel.stopKeepAliveIn();
    } else this.dropSignalChannel();
    this.localPublishFlag = 0;
    this.isSoundAlone = false;
    this.unreachableUsers = [];
    this.statsCollector.reset();
    this.closeSharedConnection();
    this.addresses.forgetSchedule();
  }

  destroy(): void {
    if (this.isDestroyed) return;
    // Refused before anything is changed, so the call goes on undisturbed and can still be left.
    if (this.isJoined) {
      this.log.warn("please call leave() before destroy().");
      throw createMisuseError("INVALID_DESTROY");
    }

    this.log.info("destroy room");
    // Set before the join is aborted, so that whoever handles its error already finds the room
    // destroyed. It also makes a second `destroy` return at once.
    this.isDestroyed = true;
    // Ends a join that is still under way; `reset` then takes down what that join had built so
    // far.
    this.joining.abort(createMisuseError("CLIENT_DESTROYED", { funName: "join" }));
    this.reset();
    this.audioManager.destroy();
    this.videoManager.destroy();
    this.keyPointManager?.destroy();
    this.callDurationCalculator?.destroy();
    this.badCaseDetector?.destroy();
    this.healthDetector?.destroy();
    this.audioVolumes.stop();
    innerEmitter.emit(INNER_EVENT.ROOM_DESTROY, { room: this });
    // Comes last, so that events caused by the steps above still reach the room's listeners.
    this.removeAllListeners();
  }

  async switchRole(role: UserRole): Promise<void> {
    if (role === this.role) return;

    // Whoever becomes a listener stops sending before the service is asked, not after its answer.
    if (role === UserRole.AUDIENCE) {
      this.publishing.closeUplink(CONNECTION_CLOSED_REASON.SWITCH_ROLE);
    }
    await askForRole(this, role);
    // Reached only when the service has agreed; after a failed request the old role stays.
    this.role = role;
  }

  isSwitchRoomSupported(): boolean {
    return this.roomSwitch.isSupported();
  }

  switchRoom(options: SwitchRoomOptions): Promise<void> {
    return this.roomSwitch.switchTo(options);
  }

  // What the join is made of

  async schedule(params: JoinParameters, frameWorkType: number): Promise<void> {
    const { userId, sdkAppId, userSig, useStringRoomId } = this;
    // The role goes along for live rooms only and is `undefined` in the other scene.
    const { isCached, result, detailCost } = await sendScheduleRequest({
      userId,
      sdkAppId,
      userSig,
      useStringRoomId,
      roomId: String(useStringRoomId ? params.strRoomId : params.roomId),
      version,
      frameWorkType,
      role: this.scene === Scene.LIVE ? params.role : undefined,
      latencyLevel: params.latencyLevel,
    });
    this.isUsingCachedSchedule = isCached;
    // The relay servers' user names and passwords must not get into the log.
    const shownResult = stringify(result, { keysToExclude: ["username", "credential"] });
    this.log.info(`schedule cache:${Number(isCached)} ${shownResult}`);
    // The room can't report anything before it is in, so the flag is kept until the join is
    // answered.
    if (isCached) this.reportAfterJoin({ scheduleCache: 1 });

    // The merge is shallow. A new `config` replaces the old one as a whole: of { a: 1, b: 2 }, a
    // result with { a: 3 } leaves no `b`. Keys that the result lacks keep their earlier values.
    const schedule = { ...this.scheduleResult, ...result };
    this.addresses.scheduleResult = schedule;
    const { retryCount, loggerDomain, videoDecodeFallback, smallMode, singlePC } =
      schedule.config ?? {};
    // Compared with `undefined`, so that a count of 0 is taken over too. This setting and the
    // logger's address are handed to other modules without naming the room, so they are not bound
    // to it.
    if (retryCount !== undefined) setRetryCount(retryCount);
    if (loggerDomain) setLoggerProxy(loggerDomain);
    this.videoDecodeFallbackType = videoDecodeFallback ?? this.videoDecodeFallbackType;
    this.smallMode = smallMode ?? this.smallMode;
    // Without a word from the service the present choice stays. Otherwise three things must come
    // together: a yes from the service, a browser that can do it, and a room that has not fallen
    // back before.
    if (singlePC !== undefined) {
      this.enableSPC = singlePC && IS_SPC_SUPPORTED && !this.hasGivenUpSharedConnection;
    }
    innerEmitter.emit(INNER_EVENT.JOIN_SCHEDULE_SUCCESS, { room: this, schedule, detailCost });
  }

  async checkSystem(frameWorkType: number): Promise<void> {
    const result = await this.parts.checkSystem?.(frameWorkType);
    if (result) this.checkSystemResult = result;
  }

  /** The kept channel of the last call, when it is this user's; else a new one. */
  prepareSignalChannel(): SignalChannel {
    const { signalChannel: known, userId, sdkAppId } = this;
    // Both the user and the app must match: a line opened for "ben" is not used for "anna".
    const isOwn = known?.userId === userId && known.sdkAppId === sdkAppId;
    // Dropping has to come before creating, since it also clears `customMessages`, which
    // `createSignalChannel` sets. The other way round the new ones would be lost.
    if (known && !isOwn) this.dropSignalChannel();
    const channel = known && isOwn ? known : this.createSignalChannel();
    this.signalChannel = channel;

    // A monitor that is already there stays, together with its listener; a second listener would
    // emit each quality twice.
    if (!this.networkQuality) {
      this.networkQuality = this.parts.createNetworkQualityMonitor?.({
        room: this,
        signalChannel: channel,
      });
      this.networkQuality?.on(NetworkQualityMonitorEvent.NETWORK_QUALITY, (quality) =>
        this.emit("network-quality", quality),
      );
    }
    return channel;
  }

  requireSignalChannel(): SignalChannel {
    if (this.signalChannel) return this.signalChannel;
    throw new CoreRtcError({ code: CoreErrorCode.INVALID_OPERATION, message: "not join" });
  }

  createSharedConnection(signalChannel: SignalChannel): SinglePeerConnection {
    const connection = this.parts.createSharedConnection({ room: this, signalChannel });
    connection.on("sei-message", (message) => this.emit("sei-message", message));
    connection.on("dump", (frame) => this.emit("dump", frame));
    connection.on("firewall-restriction", () => this.emit("firewall-restriction"));
    // Only the first error of a connection starts the way back, so later ones of the same
    // connection can't start it again. Nobody waits for the result here.
    connection.once("error", () => void this.rejoining.fallBack());
    // Set after the listeners are attached, so whoever finds the connection on the room can rely
    // on its events being passed on.
    this.singlePC = connection;
    return connection;
  }

  closeSharedConnection(): void {
    this.singlePC?.close();
    this.singlePC = null;
  }

  /** For good: from now on each stream has a connection of its own. */
  giveUpSharedConnection(): void {
    this.log.warn("fallback to multi pc");
    eventLogger.uploadEvent({ log: "stat-fallback", userId: this.userId });
    this.hasGivenUpSharedConnection = true;
    this.enableSPC = false;
    this.closeSharedConnection();
  }

  startBeating(): void {
    this.heartbeat.start();
    this.people.startSync();
    if (this.enableChorus) this.networkTime.start();
  }

  // Lines

  getSignalInfo(): Partial<SignalInfo> & Pick<SignalInfo, "clientIp" | "relayIp"> {
    // Without a channel the two addresses are empty strings and all other fields are absent, which
    // is why the type is partial.
    return this.signalChannel?.getSignalInfo() ?? { clientIp: "", relayIp: "" };
  }

  getSignalChannelUrl(): { mainUrl: string; backupUrl: string } {
    return this.addresses.getSignalAddresses();
  }

  /** The room's own ones go before the given ones. */
  getIceServers(servers?: RTCIceServer[]): RTCIceServer[] {
    return this.addresses.getIceServers(servers);
  }

  getIceTransportPolicy(): RTCIceTransportPolicy {
    return this.addresses.getIceTransportPolicy();
  }

  setTurnServer(
    servers: TurnServerOptions | TurnServerOptions[],
    iceTransportPolicy?: RTCIceTransportPolicy,
  ): void {
    // `flat` lets one server and a list go the same way: one becomes a list of one. Only the urls
    // are logged, not the rest of the options.
    const urls = [servers].flat().map(({ url }) => url);
    this.log.info("set turn server:", urls, iceTransportPolicy ?? "");
    this.addresses.setTurnServers(servers, iceTransportPolicy);
  }

  setProxyServer(proxy: string | ProxyOptions): void {
    this.addresses.setProxies(proxy);
    // Read back from `addresses`, because `proxy` may be a plain string as well as an object. An
    // empty websocket proxy gives way to the webtransport one.
    const { websocketProxy, webtransportProxy } = this.addresses;
    this.reportAfterJoin({
      sched_domain: scheduleProxy.main,
      sched_back_domain: scheduleProxy.backup,
      signal_domain: websocketProxy || webtransportProxy,
    });
  }

  /** The downlinks first, then the uplink. */
  getAllConnections(): MediaLink[] {
    const downlinks = [...this.remotePublishedUserMap.values()];
    return this.uplinkConnection ? [...downlinks, this.uplinkConnection] : downlinks;
  }

  /** Browsers close connections of sleeping pages without a word, and wait long for one whose network is gone. */
  checkConnectionsToReconnect(): void {
    // When all media share one connection, only that one is checked, and the links are not gone
    // through one by one.
    if (this.singlePC) {
      void this.checkSharedConnection(this.singlePC);
      return;
    }
    for (const link of this.getAllConnections()) {
      // A link that is already reconnecting is passed over, so that it isn't started twice. Links
      // are judged by their state alone; only the shared connection is also checked for silence.
      if (link.getIsReconnecting() || !isLost(link.getPeerConnection())) continue;
      this.log.warn(`[${link.userId}] pc is lost but not reconnect`);
      void link.startReconnection();
    }
  }

  syncUserList(): Promise<void> {
    return this.people.sync();
  }

  // Media

  publish(track: LocalTrack): Promise<void> {
    return this.publishing.publish(track);
  }

  unpublish(track: LocalTrack): Promise<void> {
    return this.publishing.unpublish(track);
  }

  addTrack(track: LocalTrack): Promise<void> {
    return this.publishing.addTrack(track);
  }

  removeTrack(track: LocalTrack): Promise<void> {
    return this.publishing.removeTrack(track);
  }

  replaceTrack(track: LocalTrack): Promise<void> {
    return this.publishing.replaceTrack(track);
  }

  setBandWidth(options: BandwidthOptions): Promise<void> {
    return this.publishing.setBandWidth(options);
  }

  /** Lets what was said of a picture hold also for the one that is being sent. */
  tuneSender(track: LocalVideoTrack): Promise<void> {
    return this.publishing.tuneSender(track);
  }

  /** Lets the profiles of the local tracks hold also for what is being sent. */
  applyProfiles(): Promise<void> {
    return this.publishing.applyProfiles();
  }

  enableSmall(isOn: boolean): Promise<void> {
    return this.publishing.enableSmall(isOn);
  }

  subscribe(...tracks: RemoteTrack[]): Promise<void> {
    return this.subscriptions.subscribe(...tracks);
  }

  unsubscribe(...tracks: RemoteTrack[]): Promise<void> {
    return this.subscriptions.unsubscribe(...tracks);
  }

  /** Chooses between a user's big and small picture. */
  changeType(isSmall: boolean, user: { userId: string }): void {
    this.subscriptions.changeType(isSmall, user);
  }

  /** A connection gets access to encoded frames only when it begins. */
  async enableInsertableStreams(): Promise<void> {
    const { singlePC } = this;
    if (!singlePC || singlePC.enableInsertableStreams || !IS_INSERTABLE_STREAM_SUPPORTED) return;

    // Set before the waiting begins, so that a second call meanwhile returns at once and doesn't
    // rebuild the connection again.
    singlePC.enableInsertableStreams = true;
    // Lets a connection that is still being set up finish first; the rebuilding then starts from a
    // working one.
    await singlePC.waitForPeerConnectionConnected();
    await singlePC.startReconnection();
  }

  requestRemoteFallbackToH264(): void {
    this.singlePC?.requestRemoteFallbackToH264();
  }

  enableAudioVolumeEvaluation(interval = 2000, backgroundTask?: boolean): void {
    this.audioVolumes.evaluate(interval, backgroundTask);
  }

  // Messages and reports

  sendCustomMessage(message: { cmdId: number; data: ArrayBuffer }): void {
    // `customMessages` comes and goes with the signal channel, so without a channel the call does
    // nothing.
    this.customMessages?.send(message);
  }

  async sendSignalMessage(request: SignalRequest): Promise<SignalResponse> {
    // Being `async` turns the throw of `requireSignalChannel` into a rejection, so callers meet
    // every failure in the same way.
    return this.requireSignalChannel().sendWaitForResponseWithRetry(request);
  }

  /** The service only counts these flags: nothing depends on its answer. */
  async sendAbilityStatus(flags: Record<string, unknown>): Promise<void> {
    // Resolves also without a channel and after a failed request, so `reportAfterJoin` can let go
    // of the promise.
    await this.signalChannel
      ?.sendWaitForResponse({
        command: SignalCommand.ABILITY_STATUS_REPORT,
        data: flags,
        responseCommand: SignalResponseEvent.ABILITY_STATUS_REPORT_RESULT,
        commandDesc: "ability status report",
      })
      .catch(() => undefined);
  }

  /** To the service's own network, or to one that the data name. */
  sendStartPublishCDN(data: object, isOwn = true): Promise<SignalResponse | undefined> {
    const { START_PUBLISHING, START_PUSH_USER_CDN } = SignalCommand;
    return askToRelay(this, isOwn ? START_PUBLISHING : START_PUSH_USER_CDN, data);
  }

  sendStopPublishCDN(data: object, isOwn = true): Promise<SignalResponse | undefined> {
    // Each kind of network has its own stop command, so `isOwn` has to be the same as it was at
    // the start.
    const { STOP_PUBLISHING, STOP_PUSH_USER_CDN } = SignalCommand;
    return askToRelay(this, isOwn ? STOP_PUBLISHING : STOP_PUSH_USER_CDN, data);
  }

  sendStartMixTranscode(data: object): Promise<SignalResponse | undefined> {
    return askToRelay(this, SignalCommand.START_MCU_MIX, data);
  }

  sendStopMixTranscode(data: object): Promise<SignalResponse | undefined> {
    return askToRelay(this, SignalCommand.STOP_MCU_MIX, data);
  }

  sendStartPushStreamToRoom(data: object): Promise<SignalResponse | undefined> {
    return askToRelay(this, SignalCommand.START_PUBLISH_CDN_STREAM, data);
  }

  sendUpdatePushStreamToRoom(data: object): Promise<SignalResponse | undefined> {
    return askToRelay(this, SignalCommand.UPDATE_PUBLISH_CDN_STREAM, data);
  }

  sendStopPushStreamToRoom(data: object): Promise<SignalResponse | undefined> {
    return askToRelay(this, SignalCommand.STOP_PUBLISH_CDN_STREAM, data);
  }

  async getLocalAudioStats(): Promise<unknown> {
    return this.statistics.getLocalAudio();
  }

  async getLocalVideoStats(): Promise<unknown> {
    return this.statistics.getLocalVideo();
  }

  async getRemoteAudioStats(): Promise<unknown> {
    return this.statistics.getRemoteAudio();
  }

  async getRemoteVideoStats(
    streamType: RemoteStreamType = RemoteStreamType.Main,
  ): Promise<unknown> {
    return this.statistics.getRemoteVideo(streamType);
  }

  getTransportStats(): Promise<unknown> {
    return this.statistics.getTransport();
  }

  private async checkSharedConnection(shared: SinglePeerConnection): Promise<void> {
    // Kept for the comparison below, since the check for silence takes time and the verdict holds
    // only for the connection that was looked at.
    const connection = shared.getPeerConnection();
    // The state is looked at first, because it is known at once. Only a connection that seems to
    // be well is checked for silence: it can call itself connected and still bring nothing.
    if (!isLost(connection) && !(await isSilent(connection))) return;
    // It may have been built anew meanwhile.
    if (shared.getPeerConnection() !== connection) return;

    this.log.warn("spc pc is lost but not reconnect");
    await shared.startReconnection();
  }

  private createSignalChannel(): SignalChannel {
    // Read for each new channel, so proxies that were set or forgotten since the last one count.
    const { mainUrl, backupUrl } = this.getSignalChannelUrl();
    // The first scheduled domain is passed on only under a unified proxy. Without one, or without
    // any domains, it is `undefined`.
    const { unifiedProxy, scheduleResult } = this.addresses;
    const channel = new SignalChannel({
      room: this,
      sdkAppId: this.sdkAppId,
      userId: this.userId,
      userSig: this.userSig,
      url: mainUrl,
      backupUrl,
      signalDomainWhenUnifiedProxy: unifiedProxy ? scheduleResult.domains?.[0] : undefined,
    });
    connectSignals(this, channel);
    // Bound to this one channel: a new channel needs new ones, and the listener below has to be
    // attached again.
    this.customMessages = new CustomMessages(this, channel);
    this.customMessages.on("message", (message) => this.emit("custom-message", message));
    return channel;
  }

  private dropSignalChannel(): void {
    // Works without a channel too, so callers needn't ask first. Setting the field to null makes
    // `requireSignalChannel` throw from here on.
    this.signalChannel?.destroy();
    this.signalChannel = null;
    this.customMessages?.close();
    this.customMessages = undefined;
  }

  private async sayGoodbye(): Promise<number | undefined> {
    innerEmitter.emit(INNER_EVENT.LEAVE_START, { room: this });
    // Awaited so that the last report is out before the leave command. If it fails, that is only
    // logged, and the leaving goes on.
    await this.heartbeat.beat().catch((error: unknown) => this.log.debug("last heartbeat:", error));
    this.log.info("leave() => leaving room");
    innerEmitter.emit(INNER_EVENT.LEAVE_SEND_CMD, { room: this });
    // Without a line there is nobody to say goodbye to. The room is left all the same, only the
    // number of the others stays unknown.
    if (!this.signalChannel?.isConnected) return undefined;

    try {
      // Sent once and with a time limit of its own, so a service that keeps quiet delays the
      // leaving only that long.
      const { data: frame } = await this.signalChannel.sendWaitForResponse({
        command: SignalCommand.LEAVE,
        responseCommand: SignalResponseEvent.LEAVE_ROOM_RESULT,
        timeout: longestWaits.goodbye,
        enableLog: false,
      });
      return frame.data.others;
    } catch (error) {
      this.log.debug("the service doesn't say who stays:", error);
      // `undefined` means unknown and must not be read as 0, which would say that nobody stays.
      return undefined;
    }
  }

  private reportAfterJoin(flags: Record<string, unknown>): void {
    // All rooms share the emitter, so an answer meant for another room is passed over and the
    // listener stays. The first answer for this room takes it off, so the flags go out once. Each
    // call adds its own listener: two calls before a join lead to two reports.
    const handleAnswer = ({ room }: { room: Room }) => {
      if (room !== this) return;
      innerEmitter.off(INNER_EVENT.JOIN_RECEIVED_CMD_RES, handleAnswer);
      void this.sendAbilityStatus(flags);
    };
    innerEmitter.on(INNER_EVENT.JOIN_RECEIVED_CMD_RES, handleAnswer);
  }
}

function getCause(error: unknown): unknown {
  // Only a transition error that has a cause is unwrapped. One without a cause and errors of any
  // other kind are returned as they are, so there is always something to throw.
  return error instanceof TransitionError && error.cause ? error.cause : error;
}
