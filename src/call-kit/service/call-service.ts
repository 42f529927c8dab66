import type { GroupMemberProfile, GroupProfile } from "#chat-engine";

import {
  CALL_KIT_VERSION,
  CallCameraPosition,
  CallMediaType,
  CallRole,
  CallRoomIdType,
  CallStatus,
  CallStatusName,
  LOG_PREFIX,
} from "../constants.ts";
import type { CallStoreKey } from "../store/call-state.ts";
import { CallStore } from "../store/call-store.ts";
import type { CallEngine, CallsParams, ChatInstance, InviteParams } from "./call-engine.ts";
import { CallMedia } from "./call-media.ts";
import { getCallKitMessage } from "./call-record.ts";
import { CallSettings } from "./call-settings.ts";
import { CallTimer } from "./call-timer.ts";
import { EngineEventHandler } from "./engine-events.ts";
import { type CreateCallEngine, EngineLogin, type LoginParams } from "./engine-login.ts";
import { addPageUnloadHook } from "./page-unload.ts";
import {
  changeLocalUser,
  getRemoteUserProfile,
  introduceUser,
  showProfiles,
  writeRemoteUsers,
} from "./participants.ts";
import { isRepeatedCallError, tellFailedCall } from "./permissions.ts";
import { PresentCall } from "./present-call.ts";
import { dialingName, getCallStatusName } from "./status-name.ts";

/** Back to their defaults when a call ends. Their watchers hear of it from the status. */
const KEYS_OF_ONE_CALL: readonly CallStoreKey[] = [
  "callRole",
  "callMediaType",
  "callerUserInfo",
  "callDuration",
  "callTips",
  "toastInfo",
  "isSoundAlone",
  "bigScreenUserId",
  "isClickable",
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
  "enableVirtualBackground",
  "isMuteSpeaker",
];

/** Through this the call screens and the chat place, answer and end calls. */
export class CallService {
  private static instance: CallService | undefined;

  readonly media: CallMedia;
  readonly settings: CallSettings;
  private readonly store = CallStore.getInstance();
  private readonly login: EngineLogin;
  private readonly presentCall: PresentCall;
  private readonly timer = new CallTimer((duration) =>
    this.store.update("call", "callDuration", duration),
  );

  /** Whoever starts the call kit says how the engine is made. */
  static getInstance(createEngine?: CreateCallEngine): CallService {
    if (createEngine) this.instance ??= new CallService(createEngine);
    if (!this.instance) throw new Error("The call kit has not been started.");
    return this.instance;
  }

  constructor(createEngine: CreateCallEngine) {
    console.log(`${LOG_PREFIX}version: ${CALL_KIT_VERSION}`);
    this.login = new EngineLogin(createEngine, new EngineEventHandler(this));
    this.presentCall = new PresentCall(this.login);
    this.media = new CallMedia(this.login, this.presentCall);
    this.settings = new CallSettings(this.login, this.presentCall);
    this.store.watch("call", { callStatus: (status) => this.handleStatus(status) });
    addPageUnloadHook(() => this.handlePageUnload());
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

  /** Calls one person, several, or members of a chat group. There is one call at a time. */
  async calls(params: CallsParams): Promise<void> {
    await this.presentCall.runOnce("calls", async () => {
      if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) {
        this.store.update("call", "toastInfo", { content: "is-already-calling" });
        return;
      }

      const engine = this.login.requireEngine();
      const isPresent = this.beginCall();
      this.showOutgoingCall(params);
      void showProfiles(params.userIDList, this.getKov(), isPresent);
      this.settings.executeExternalBeforeCalling();

      try {
        const offlinePushInfo = {
          ...this.settings.getDefaultOfflinePushInfo(),
          ...params.offlinePushInfo,
        };
        const { data } = await engine.calls({ ...params, offlinePushInfo });
        if (!isPresent()) return;

        this.store.update("call", "isClickable", true);
        this.setRoomId(data.roomID, data.strRoomID);
        await this.media.start(params.type);
      } catch (error) {
        if (isPresent()) this.handleCallError("calls", error);
      }
    });
  }

  async accept(): Promise<void> {
    await this.presentCall.runOnce("accept", async () => {
      if (this.store.getData("call", "callStatus") !== CallStatus.CALLING) return;

      const engine = this.login.requireEngine();
      const isPresent = this.presentCall.join();
      const acceptedType = this.store.getData("call", "callMediaType");
      this.store.update("call", "callStatus", CallStatus.CONNECTED);
      try {
        await engine.accept();
        if (!isPresent()) return;

        this.store.update("call", "isClickable", true);
        this.startTimer();
        await this.media.start(acceptedType);
      } catch (error) {
        if (isRepeatedCallError(error)) return;

        console.warn(`${LOG_PREFIX}accept failed, error: `, error);
        // Without a microphone the engine has declined by now, so the call is over. The user still wants to know why.
        tellFailedCall(error, "accept-error", engine);
        if (isPresent()) this.endCall();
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
    await this.presentCall.runOnce("join", async () => {
      if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) return;

      const engine = this.login.requireEngine();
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
        await this.media.start(CallMediaType.AUDIO);
      } catch (error) {
        if (isPresent()) this.handleCallError("join", error);
      }
    });
  }

  /** Whoever is in the call or invited already is left out. */
  async inviteUser(params: InviteParams): Promise<void> {
    await this.presentCall.runOnce("inviteUser", async () => {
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
        await this.login.engine?.inviteUser(params);
      } catch (error) {
        console.warn(`${LOG_PREFIX}inviteUser failed, error: `, error);
        if (!isPresent()) return;

        tellFailedCall(error, "call-error", this.login.engine);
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

    await this.presentCall.attempt("switchCallMediaType", async (engine, isPresent) => {
      const oldStatus = this.statusName;
      await engine.switchCallMediaType(CallMediaType.AUDIO);
      if (!isPresent()) return;

      this.store.update("call", "callMediaType", CallMediaType.AUDIO);
      changeLocalUser({ isVideoAvailable: false });
      this.settings.tellStatus(oldStatus, this.statusName);
    });
  }

  /** For a page that goes, and a user who logs out. */
  async handleExceptionExit(): Promise<void> {
    if (this.store.getData("call", "callStatus") === CallStatus.IDLE) return;

    await (this.isRinging ? this.reject() : this.hangup());
    // An earlier press may still be waiting for its answer.
    if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) this.endCall();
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
    this.presentCall.end();
    this.settings.executeExternalAfterCalling();

    const oldStatus = this.statusName;
    this.timer.stop();
    this.store.reset("call", [...KEYS_OF_ONE_CALL, ...SWITCHES_OF_ONE_CALL]);
    if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) {
      this.store.reset("call", ["callStatus"], true);
    }
    for (const key of SWITCHES_OF_ONE_CALL) this.store.notify("call", key);
    changeLocalUser({ isVideoAvailable: false, isAudioAvailable: false, isEnter: false });
    writeRemoteUsers([]);
    this.store.update("call", "cameraPosition", CallCameraPosition.FRONT);

    const newStatus = this.statusName;
    if (newStatus !== oldStatus) this.settings.tellStatus(oldStatus, newStatus);
  }

  setRoomId(roomID = 0, strRoomID = ""): void {
    const isText = roomID === 0 && strRoomID !== "";
    this.store.updateStore({
      roomID: isText ? strRoomID : roomID,
      roomIdType: isText ? CallRoomIdType.STRING_ROOM_ID : CallRoomIdType.NUMBER_ROOM_ID,
    });
  }

  /** Minimises the call view, or brings it back. */
  toggleMinimize(): void {
    const oldValue = this.store.getData("call", "isMinimized");
    console.log(`${LOG_PREFIX}toggleMinimize: ${oldValue} -> ${!oldValue}`);
    this.store.update("call", "isMinimized", !oldValue);
    this.settings.tellMinimized(oldValue, !oldValue);
  }

  /** Chooses whose picture is the large one. */
  switchScreen(viewID: string): void {
    if (viewID) this.store.update("call", "bigScreenUserId", viewID);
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

  /** Nobody, or the one who has this user ID. */
  async findGroupMember(userID: string): Promise<readonly GroupMemberProfile[]> {
    const groupID = this.store.getData("call", "groupID");
    try {
      const options = { groupID, userIDList: [userID] };
      const answer = await this.getKov()?.getGroupMemberProfile(options);
      return answer?.data.memberList ?? [];
    } catch (error) {
      console.warn(`${LOG_PREFIX}findGroupMember failed, error: `, error);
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
    return this.login.chat ?? this.login.engine?.getKov();
  }

  getQEPCallEngineInstance(): CallEngine | undefined {
    return this.login.engine;
  }

  /** Somebody calls this user. */
  private get isRinging(): boolean {
    const { callStatus, callRole } = this.store.getData("call");
    return callStatus === CallStatus.CALLING && callRole === CallRole.CALLEE;
  }

  private get statusName(): CallStatusName {
    return getCallStatusName(this.store.getData("call"));
  }

  /** What rings is left alone: it rings again after a reload. */
  private async handlePageUnload(): Promise<void> {
    if (!this.isRinging) await this.handleExceptionExit();
  }

  private showOutgoingCall({ userIDList, type, chatGroupID = "" }: CallsParams): void {
    const isGroup = chatGroupID !== "" || userIDList.length > 1;
    const isWaiting = isGroup || this.store.getData("call", "isMinimized");
    const users = userIDList.map(introduceUser);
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
    this.settings.tellStatus(CallStatusName.IDLE, dialingName(isGroup));
  }

  private async leaveCall(way: "reject" | "hangup"): Promise<void> {
    await this.presentCall.runOnce(way, async () => {
      if (this.store.getData("call", "callStatus") === CallStatus.IDLE) return;

      const isPresent = this.presentCall.join();
      try {
        await this.login.engine?.[way]();
      } catch (error) {
        console.debug(`${LOG_PREFIX}${way} failed, error: `, error);
      }
      // The engine's event has ended it by now, unless the engine had no call yet.
      if (isPresent()) this.endCall();
    });
  }

  private handleCallError(operation: string, error: unknown): void {
    if (isRepeatedCallError(error)) return;

    tellFailedCall(error, "call-error", this.login.engine);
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
    this.settings.tellStatus(dialingName(isGroup), this.statusName);
    if (!isGroup && callMediaType === CallMediaType.VIDEO) {
      this.switchScreen(remoteUserInfoList[0]?.domId ?? "");
    }
  }
}
