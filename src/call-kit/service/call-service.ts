import type { GroupMemberProfile, GroupProfile } from "#chat-engine";
import { pickBy } from "es-toolkit";

import {
  CALL_KIT_VERSION,
  CallCameraPosition,
  type CallFeatureButton,
  CallKitLanguage,
  type CallLayoutMode,
  type CallLogLevel,
  CallMediaType,
  CallRole,
  CallRoomIdType,
  CallStatus,
  CallStatusName,
  type CallVideoDisplayMode,
  LOG_PREFIX,
} from "../constants.ts";
import { createTranslate } from "../languages/text-lookup.ts";
import type { CallStoreKey } from "../store/call-state.ts";
import { createUserInfo } from "../store/call-user-info.ts";
import type {
  CallAnswer,
  CallEngine,
  CallsParams,
  ChatInstance,
  InviteParams,
  OfflinePushInfo,
} from "./call-engine.ts";
import { CallMedia } from "./call-media.ts";
import { getCallKitMessage } from "./call-record.ts";
import { CallTimer } from "./call-timer.ts";
import { updateDeviceList } from "./device-lists.ts";
import { EngineEventHandler } from "./engine-events.ts";
import { type CreateCallEngine, EngineLogin, type LoginParams } from "./engine-login.ts";
import { addPageUnloadHook } from "./page-unload.ts";
import { changeLocalUser, getRemoteUserProfile, writeRemoteUsers } from "./participants.ts";
import { handleDevicePermissionError, isRepeatedCallError } from "./permissions.ts";
import { checkRingtoneUrl } from "./ringtone.ts";
import { dialingName, getCallStatusName } from "./status-name.ts";
import { CallViewConfig } from "./view-config.ts";

/** What the host wants to hear of calls. */
export interface CallCallbacks {
  readonly beforeCalling?: () => unknown;
  readonly afterCalling?: () => unknown;
  readonly onMinimized?: (oldValue: boolean, newValue: boolean) => unknown;
  readonly onMessageSentByMe?: (message: object) => unknown;
  readonly kickedOut?: (contents: object) => unknown;
  readonly statusChanged?: (change: {
    readonly oldStatus: CallStatusName;
    readonly newStatus: CallStatusName;
  }) => unknown;
}

/** Back to their defaults when a call ends. Their watchers hear of it from the status. */
const KEYS_OF_ONE_CALL: readonly CallStoreKey[] = [
  "callRole",
  "callMediaType",
  "callerUserInfo",
  "callDuration",
  "callTips",
  "toastInfo",
  "bigScreenUserId",
  "isClickable",
  "pusher",
  "player",
  "pusherId",
  "SHOW_PERMISSION_TIP",
  "NetWorkStatus",
  "groupID",
  "roomID",
  "roomIdType",
  "showSelectUser",
];
/** The same for switches, which tell their watchers themselves. */
const SWITCHES_OF_ONE_CALL: readonly CallStoreKey[] = [
  "isMinimized",
  "isEarPhone",
  "enableVirtualBackground",
  "isMuteSpeaker",
];

/** Through this the call screens and the chat place, answer and end calls. */
export class CallService extends CallMedia {
  private static instance: CallService | undefined;

  protected readonly login: EngineLogin;
  private readonly viewConfig = CallViewConfig.getInstance();
  private readonly timer = new CallTimer((duration) =>
    this.store.update("call", "callDuration", duration),
  );
  private callbacks: CallCallbacks = {};
  private defaultOfflinePushInfo: OfflinePushInfo | undefined;

  /** Whoever starts the call kit says how the engine is made. */
  static getInstance(createEngine?: CreateCallEngine): CallService {
    if (createEngine) this.instance ??= new CallService(createEngine);
    if (!this.instance) throw new Error("The call kit has not been started.");
    return this.instance;
  }

  constructor(createEngine: CreateCallEngine) {
    super();
    console.log(`${LOG_PREFIX}version: ${CALL_KIT_VERSION}`);
    this.login = new EngineLogin(createEngine, new EngineEventHandler(this));
    this.store.watch("call", { callStatus: (status) => this.handleStatus(status) });
    addPageUnloadHook(() => this.handleExceptionExit());
  }

  /** Logs the call engine in. The same user with a new signature keeps the call that runs. */
  init(params: LoginParams): Promise<void> {
    return this.login.logIn(params);
  }

  /** Only without a call. */
  async destroyed(): Promise<void> {
    const { callStatus } = this.store.getData("call");
    if (callStatus !== CallStatus.IDLE) {
      throw new Error(`please destroyed when status is idle, current status: ${callStatus}`);
    }
    await this.login.logOut();
  }

  /** Nobody may go on talking as the user who has left. */
  handleLogout(): Promise<void> {
    return this.login.logOut(() => this.handleExceptionExit());
  }

  /** Calls one person, several, or members of a chat group. Nothing happens while there is a call. */
  async calls(params: CallsParams): Promise<void> {
    await this.repeatedCalls.avoid("calls", async () => {
      if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) return;

      const engine = this.requireEngine();
      const isPresent = this.beginCall();
      this.showOutgoingCall(params);
      updateDeviceList(engine);
      void this.showProfiles(params.userIDList, isPresent);
      this.executeExternalBeforeCalling();

      try {
        const offlinePushInfo = { ...this.getDefaultOfflinePushInfo(), ...params.offlinePushInfo };
        const answer = await engine.calls({ ...params, offlinePushInfo });
        if (isPresent()) await this.handleCallPlaced(answer);
      } catch (error) {
        if (isPresent()) this.handleCallError("calls", error);
      }
    });
  }

  async accept(): Promise<void> {
    await this.repeatedCalls.avoid("accept", async () => {
      if (this.store.getData("call", "callStatus") !== CallStatus.CALLING) return;

      const engine = this.requireEngine();
      const isPresent = this.presentCall.join();
      this.store.update("call", "callStatus", CallStatus.CONNECTED);
      updateDeviceList(engine);
      try {
        await engine.accept();
        if (!isPresent()) return;

        this.store.update("call", "isClickable", true);
        this.startTimer();
        await this.startOwnMedia();
      } catch (error) {
        if (!isPresent() || isRepeatedCallError(error)) return;

        console.warn(`${LOG_PREFIX}accept failed, error: `, error);
        handleDevicePermissionError(error, CallMediaType.AUDIO, engine);
        this.endCall();
      }
    });
  }

  async reject(): Promise<void> {
    await this.leaveCall("reject");
  }

  async hangup(): Promise<void> {
    await this.leaveCall("hangup");
  }

  /** Enters a group call that is under way. */
  async join(params: { callId: string }): Promise<void> {
    await this.repeatedCalls.avoid("join", async () => {
      if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) return;

      const engine = this.requireEngine();
      const isPresent = this.beginCall();
      try {
        await engine.join(params);
        if (!isPresent()) return;

        this.store.update("call", "isClickable", true);
        this.startTimer();
        this.store.updateStore({
          callRole: CallRole.CALLEE,
          isGroup: true,
          callStatus: CallStatus.CONNECTED,
          callMediaType: this.store.getData("call", "callMediaType") || CallMediaType.AUDIO,
        });
        updateDeviceList(engine);
        await this.applyVideoResolution();
        if (!isPresent()) return;

        changeLocalUser({ isEnter: true });
        await this.openMicrophone();
      } catch (error) {
        if (isPresent()) this.handleCallError("join", error);
      }
    });
  }

  /** Whoever is in the call or invited already is left out. */
  async inviteUser(params: InviteParams): Promise<void> {
    await this.repeatedCalls.avoid("inviteUser", async () => {
      if (this.store.getData("call", "callStatus") === CallStatus.IDLE) return;

      const isPresent = this.presentCall.join();
      const profiles = await getRemoteUserProfile(params.userIDList, this.getKov());
      if (!isPresent()) return;

      const users = this.store.getData("call", "remoteUserInfoList");
      const known = new Set(users.map(({ userId }) => userId));
      const added = profiles.filter(({ userId }) => !known.has(userId) && known.add(userId));
      if (added.length === 0) return;

      writeRemoteUsers([...users, ...added]);
      try {
        await this.engine?.inviteUser(params);
      } catch (error) {
        console.warn(`${LOG_PREFIX}inviteUser failed, error: `, error);
        if (!isPresent()) return;

        // Else they would seem to be on their way for ever, and could not be invited again.
        const invited = this.store.getData("call", "remoteUserInfoList");
        writeRemoteUsers(
          invited.filter(
            (user) => user.isEnter || added.every(({ userId }) => userId !== user.userId),
          ),
        );
      }
    });
  }

  /** Turns a video call into a voice call. */
  async switchCallMediaType(): Promise<void> {
    const { callMediaType } = this.store.getData("call");
    if (callMediaType === CallMediaType.AUDIO) {
      console.warn(`${LOG_PREFIX}switchCallMediaType failed, ${callMediaType} not support.`);
      return;
    }

    await this.attempt("switchCallMediaType", async (engine, isPresent) => {
      const oldStatus = getCallStatusName(this.store.getData("call"));
      await engine.switchCallMediaType(CallMediaType.AUDIO);
      if (!isPresent()) return;

      this.store.update("call", "callMediaType", CallMediaType.AUDIO);
      changeLocalUser({ isVideoAvailable: false });
      this.tellStatus(oldStatus, getCallStatusName(this.store.getData("call")));
    });
  }

  /** For a page that goes, and a user who logs out. */
  async handleExceptionExit(): Promise<void> {
    const { callStatus, callRole } = this.store.getData("call");
    if (callStatus === CallStatus.IDLE) return;

    const isRinging = callStatus === CallStatus.CALLING && callRole === CallRole.CALLEE;
    await (isRinging ? this.reject() : this.hangup());
    // An earlier press may still be waiting for its answer.
    if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) this.endCall();
  }

  /** Minimises the call view, or brings it back. */
  toggleMinimize(): void {
    const oldValue = this.store.getData("call", "isMinimized");
    console.log(`${LOG_PREFIX}toggleMinimize: ${oldValue} -> ${!oldValue}`);
    this.store.update("call", "isMinimized", !oldValue);
    this.callbacks.onMinimized?.(oldValue, !oldValue);
  }

  setCallback(callbacks: CallCallbacks): void {
    this.callbacks = { ...this.callbacks, ...pickBy(callbacks, Boolean) };
  }

  executeExternalBeforeCalling(): void {
    this.callbacks.beforeCalling?.();
  }

  executeExternalAfterCalling(): void {
    this.callbacks.afterCalling?.();
  }

  handleMessageSent(message: object): void {
    this.callbacks.onMessageSentByMe?.(message);
  }

  handleKickedOut(contents: object): void {
    this.callbacks.kickedOut?.(contents);
  }

  tellStatus(oldStatus: CallStatusName, newStatus: CallStatusName): void {
    this.callbacks.statusChanged?.({ oldStatus, newStatus });
  }

  setDefaultOfflinePushInfo(info: OfflinePushInfo): void {
    this.defaultOfflinePushInfo = info;
  }

  getDefaultOfflinePushInfo(): OfflinePushInfo {
    if (this.defaultOfflinePushInfo) return this.defaultOfflinePushInfo;

    const { localUserInfo, translate } = this.store.getData("call");
    return {
      title: localUserInfo.displayUserInfo,
      description: translate("you have a new call"),
    };
  }

  setLanguage(language: CallKitLanguage): void {
    if (!Object.values(CallKitLanguage).includes(language)) return;

    this.store.update("call", "language", language);
    // Whoever watches the lookup shows its texts again.
    const translate = createTranslate(() => this.store.getData("call", "language"));
    this.store.update("call", "translate", translate);
  }

  enableFloatWindow(isEnabled: boolean): void {
    this.store.update("call", "enableFloatWindow", isEnabled);
  }

  /** Whether the button that blurs the background is offered. */
  enableVirtualBackground(isOffered: boolean): void {
    this.store.update("call", "isShowEnableVirtualBackground", isOffered);
  }

  setVideoDisplayMode(mode: CallVideoDisplayMode): void {
    this.store.update("call", "displayMode", mode);
  }

  hideFeatureButton(name: CallFeatureButton): void {
    this.viewConfig.hideFeatureButton(name);
  }

  setLocalViewBackgroundImage(address: string): void {
    this.viewConfig.setLocalViewBackgroundImage(address);
  }

  /** The user ID "*" means everybody. */
  setRemoteViewBackgroundImage(userID: string, address: string): void {
    this.viewConfig.setRemoteViewBackgroundImage(userID, address);
  }

  setLayoutMode(mode: CallLayoutMode): void {
    this.viewConfig.setLayoutMode(mode);
  }

  setCameraDefaultState(isOpen: boolean): void {
    this.viewConfig.setCameraDefaultState(isOpen);
  }

  /** Takes the address of an MP3 file. */
  async setCallingBell(address: string): Promise<void> {
    if (await checkRingtoneUrl(address)) {
      this.login.bell?.setBellProperties({ calleeBellFilePath: address });
    } else {
      console.warn(`${LOG_PREFIX}setCallingBell failed, filePath: ${address}`);
    }
  }

  /** Lets calls come in without a tone. */
  enableMuteMode(isMuted: boolean): void {
    this.login.bell?.setBellProperties({ isMuteBell: isMuted });
    this.login.bell?.setBellMute(isMuted);
  }

  async setSelfInfo(profile: { nickName: string; avatar: string }): Promise<void> {
    await this.attempt("setSelfInfo", (engine) => engine.setSelfInfo(profile));
  }

  setLogLevel(level: CallLogLevel): void {
    this.engine?.setLogLevel(level);
  }

  callExperimentalAPI(text: string): void {
    const { api, params } = JSON.parse(text) ?? {};
    if (api === "forceUseV2API" && params) {
      this.store.update("call", "isForceUseV2API", Boolean(params.enable));
    }
  }

  /** Members of the chat group in which the call is. */
  async getGroupMemberList(count: number, offset: number): Promise<readonly GroupMemberProfile[]> {
    const groupID = this.store.getData("call", "groupID");
    try {
      const answer = await this.getKov()?.getGroupMemberList({ groupID, count, offset });
      return answer?.data.memberList ?? [];
    } catch (error) {
      console.warn(`${LOG_PREFIX}getGroupMember failed, error: `, error);
      return [];
    }
  }

  async getGroupProfile(): Promise<Partial<GroupProfile>> {
    const groupID = this.store.getData("call", "groupID");
    try {
      const answer = await this.getKov()?.getGroupProfile({ groupID });
      return answer?.data.group ?? {};
    } catch (error) {
      console.warn(`${LOG_PREFIX}getGroupProfile failed, error: `, error);
      return {};
    }
  }

  /** What a message of the chat says of a call. */
  getCallMessage(message: {
    readonly payload: object | null;
  }): ReturnType<typeof getCallKitMessage> {
    return getCallKitMessage(message);
  }

  getKov(): ChatInstance | undefined {
    return this.login.chat ?? this.engine?.getKov();
  }

  getQEPCallEngineInstance(): CallEngine | undefined {
    return this.engine;
  }

  startTimer(): void {
    this.timer.start();
  }

  /** From now on no operation of an earlier call changes anything. Answers how to ask whether this one is still there. */
  beginCall(): () => boolean {
    return this.presentCall.begin();
  }

  /** Clears the screen of the call, whoever has ended it. */
  endCall(): void {
    this.presentCall.cancel();
    this.executeExternalAfterCalling();

    const oldStatus = getCallStatusName(this.store.getData("call"));
    this.timer.stop();
    this.store.reset("call", [...KEYS_OF_ONE_CALL, ...SWITCHES_OF_ONE_CALL]);
    if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) {
      this.store.reset("call", ["callStatus"], true);
    }
    for (const key of SWITCHES_OF_ONE_CALL) this.store.notify("call", key);
    changeLocalUser({ isVideoAvailable: false, isAudioAvailable: false, isEnter: false });
    writeRemoteUsers([]);
    this.store.update("call", "cameraPosition", CallCameraPosition.FRONT);

    const newStatus = getCallStatusName(this.store.getData("call"));
    if (newStatus !== oldStatus) this.tellStatus(oldStatus, newStatus);
  }

  private showOutgoingCall({ userIDList, type, chatGroupID = "" }: CallsParams): void {
    const isGroup = chatGroupID !== "" || userIDList.length > 1;
    const isWaiting = isGroup || this.store.getData("call", "isMinimized");
    const users = userIDList.map((userID) => createUserInfo(userID));
    // The status comes last: its watcher plays the caller's tone.
    this.store.updateStore({
      callMediaType: type,
      callRole: CallRole.CALLER,
      remoteUserInfoList: users,
      remoteUserInfoExcludeVolumeList: users,
      isGroup,
      callTips: isWaiting ? "wait to be called" : "caller calling message",
      groupID: chatGroupID,
      callStatus: CallStatus.CALLING,
    });
    this.tellStatus(CallStatusName.IDLE, dialingName(isGroup));
  }

  /** Names and pictures come while the call is being placed, so that it rings sooner. */
  private async showProfiles(
    userIDList: readonly string[],
    isPresent: () => boolean,
  ): Promise<void> {
    const profiles = await getRemoteUserProfile(userIDList, this.getKov());
    if (!isPresent()) return;

    const users = this.store.getData("call", "remoteUserInfoList");
    writeRemoteUsers(
      users.map((user) => profiles.find(({ userId }) => userId === user.userId) ?? user),
    );
  }

  private async handleCallPlaced(answer: CallAnswer | undefined): Promise<void> {
    if (answer?.code !== 0) {
      this.endCall();
      return;
    }

    this.store.update("call", "isClickable", true);
    this.setRoomId(answer.data?.roomID, answer.data?.strRoomID);
    await this.startOwnMedia();
  }

  setRoomId(roomID = 0, strRoomID = ""): void {
    const isText = roomID === 0 && strRoomID !== "";
    this.store.updateStore({
      roomID: isText ? strRoomID : roomID,
      roomIdType: isText ? CallRoomIdType.STRING_ROOM_ID : CallRoomIdType.NUMBER_ROOM_ID,
    });
  }

  private async leaveCall(way: "reject" | "hangup"): Promise<void> {
    await this.repeatedCalls.avoid(way, async () => {
      if (this.store.getData("call", "callStatus") === CallStatus.IDLE) return;

      const isPresent = this.presentCall.join();
      try {
        await this.engine?.[way]();
      } catch (error) {
        console.debug(`${LOG_PREFIX}${way} failed, error: `, error);
      }
      // The engine's event has ended it by now, unless the engine had no call yet.
      if (isPresent()) this.endCall();
    });
  }

  private handleCallError(operation: string, error: unknown): void {
    if (isRepeatedCallError(error)) return;

    handleDevicePermissionError(error, CallMediaType.AUDIO, this.engine);
    console.warn(`${LOG_PREFIX}${operation} failed, error: `, error);
    this.endCall();
    throw error;
  }

  private handleStatus(callStatus: CallStatus): void {
    const { bell } = this.login;
    const { callRole, callMediaType, isGroup, remoteUserInfoList } = this.store.getData("call");
    bell?.setBellProperties({ callRole, callStatus });
    if (callStatus === CallStatus.CALLING) {
      void bell?.play();
      return;
    }

    bell?.stop();
    if (callStatus !== CallStatus.CONNECTED) return;

    this.store.update("call", "callTips", "");
    this.tellStatus(dialingName(isGroup), getCallStatusName(this.store.getData("call")));
    if (!isGroup && callMediaType === CallMediaType.VIDEO) {
      this.switchScreen(remoteUserInfoList[0]?.domId ?? "");
    }
  }
}
