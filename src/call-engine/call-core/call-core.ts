import { readText, RecentKeys } from "#common";
import type { QVMRCloud } from "#media-cloud";
import { type CallContent, isInvitation } from "#messaging";

import { CallEngineErrorCode } from "../errors/error-codes.ts";
import { buildErrorMessage } from "../errors/error-texts.ts";
import { JSKov } from "../services/chat-bridge.ts";
import { JSQVMR } from "../services/media-bridge.ts";
import { Call, type CallAnswer, type CallHost, isForSeveral } from "./call.ts";
import { CallFailure, toFailure } from "./call-failure.ts";
import { DEFAULT_TIMEOUT_SECONDS, longestWaits } from "./call-rules.ts";
import type { CallDetails, InvitationOptions } from "./call-signals.ts";
import { BridgedChat, type CallUser, type ChatPort, type Signal } from "./chat-port.ts";
import { type CallCoreEdge, decode } from "./edge.ts";
import type { CallEventContents, CoreEventName } from "./events.ts";
import { LeftCalls } from "./left-calls.ts";
import { BridgedMedia, type MediaPort } from "./media-port.ts";
import type {
  CallOperation,
  CallOperations,
  InvitingOptions,
  PlacingOptions,
  RoomChoice,
} from "./operations.ts";
import { type CallMediaType, CameraChoice, QEPCallType } from "./values.ts";
import { after, pause } from "./waiting.ts";

const {
  ERROR_INIT_FAIL,
  ERROR_PARAM_INVALID,
  ERROR_REQUEST_REFUSED,
  ERROR_SCENE_NOT_SUPPORTED,
  FAILURE_SWITCH_TO_AUDIO,
  FAILURE_SWITCH_TO_VIDEO,
  UNKNOWN,
} = CallEngineErrorCode;

const REMEMBERED_INVITATIONS = 50;
/** Who calls more often is no caller, and each call may bring an answer that nobody has pressed. */
const MOST_CALLS_OF_ONE = 10;
const CALLS_COUNT_FOR_MS = 10_000;
const HIGHEST_ROOM_NUMBER = 4_294_967_294;

type Observer = (event: string, payload: string) => void;
type Performers = {
  readonly [Name in CallOperation]: (...args: CallOperations[Name]) => unknown;
};

/**
 * Decides who is in a call. The engine asks for operations by name, and hears events. There is no WebAssembly in it:
 * it has the name by which callers know a core.
 */
export class QEPCallEngineWASM implements CallCoreEdge<QVMRCloud> {
  private call: Call | undefined;
  private user: CallUser | undefined;
  private observer: Observer | undefined;
  /** Invitations that have just come, with their inviters. */
  private readonly arriving = new Map<string, string>();
  private readonly heard = new RecentKeys(REMEMBERED_INVITATIONS);
  /** How often each one has called of late. */
  private readonly callCounts = new Map<string, number>();
  private readonly leftCalls = new LeftCalls();
  /** Whose camera and microphone it is, when one is opened late. */
  private readonly openedFor = new Map<"camera" | "microphone", Call>();
  /** Settles once the others have heard of the last hang-up. */
  private goodbye: Promise<void> = Promise.resolve();
  private isDeleted = false;

  private readonly performers: Performers = {
    login: (sdkAppId, userID, userSig) => this.logIn({ sdkAppId, userID, userSig }),
    logout: () => this.logOut(),
    setSelfInfo: (nickName, avatar) => this.chat.setSelfInfo(nickName, avatar),

    call: (userID, type, options) => this.place("", [userID], type, options),
    groupCall: (...args) => this.place(...args),
    calls: (...args) => this.place(...args),
    inviteUser: (userIDs, options) => this.inviteMore(userIDs, options),
    accept: () => this.findRingingCall().accept(),
    reject: (reason) => (this.call?.state === "ringing" ? this.call.leave(reason) : undefined),
    hangup: () => this.hangUp(),
    ringAgain: () => this.ringAgain(),
    join: (callID) => this.join(parseRoom(callID), "", QEPCallType.AUDIO_CALL),
    joinInGroupCall: (room, groupID, type) => this.join(room, groupID, checkMediaType(type)),
    switchCallMediaType: (type) => this.switchMediaType(checkMediaType(type)),

    openCamera: (camera, viewID) => {
      const isFront = camera === CameraChoice.ANY ? undefined : camera === CameraChoice.FRONT;
      return this.open("camera", () => this.media.openCamera(viewID, isFront));
    },
    closeCamera: () => this.media.closeCamera(),
    switchCamera: (camera) => this.media.switchCamera(camera === CameraChoice.FRONT),
    openMicrophone: () => this.open("microphone", () => this.media.openMicrophone()),
    closeMicrophone: () => this.media.closeMicrophone(),
    startRemoteView: (userID, viewID) => this.media.startRemoteView(userID, viewID),
    stopRemoteView: (userID) => this.media.stopRemoteView(userID),
    setVideoEncoderParams: (quality, fillMode) => this.setEncoder(quality, fillMode),
    setVideoRenderParams: (userID, fillMode, rotation) =>
      this.setRenderParams(userID, fillMode, rotation),

    callExperimentalAPI: (text) => this.media.callExperimentalAPI(text),
    // Several devices always work.
    enableMultiDeviceAbility: () => undefined,
    setLogLevel: (level) => this.media.setLogLevel(level),
  };

  /** A page has one engine: there is only the shared media cloud. */
  constructor(
    _isSharedInstance: boolean,
    private readonly chat: ChatPort = new BridgedChat(new JSKov()),
    private readonly media: MediaPort = new BridgedMedia(JSQVMR.createQVMR(true)),
  ) {
    this.listenToChat();
    this.listenToMedia();
    // Captured, it comes before the page stores for the next one which calls were left.
    globalThis.addEventListener?.("pagehide", this.handlePageHide, true);
  }

  callAPI(
    operation: CallOperation,
    args: string,
    onSuccess: (result: string) => void,
    onError: (code: number, message: string) => void,
  ): void {
    this.perform(operation, args).then(
      (result) => onSuccess(JSON.stringify(result ?? {})),
      (error: unknown) => {
        const { code, message } = toFailure(error, UNKNOWN);
        const params = { fnName: operation, value: this.call?.state ?? "idle" };
        onError(code, message || buildErrorMessage({ code, params }));
      },
    );
  }

  startRemoteView(
    args: string,
    onPlaying: (result: string) => void,
    _onLoading: (result: string) => void,
    onError: (code: number, message: string) => void,
  ): void {
    this.callAPI("startRemoteView", args, onPlaying, onError);
  }

  getQVMRCloud(): QVMRCloud {
    return this.media.getCloud();
  }

  setObserver(observer: Observer): void {
    this.observer = observer;
  }

  delete(): void {
    this.call?.leave();
    this.isDeleted = true;
    this.observer = undefined;
    globalThis.removeEventListener?.("pagehide", this.handlePageHide, true);
    this.chat.close();
    this.media.close();
  }

  private async perform(operation: CallOperation, text: string): Promise<unknown> {
    if (this.isDeleted) throw new CallFailure(ERROR_INIT_FAIL);

    const args = decode(text);
    const perform = this.performers[operation] as (...args: unknown[]) => unknown;
    return perform(...(Array.isArray(args) ? args : []));
  }

  private async logIn(user: CallUser): Promise<void> {
    const userBefore = this.user;
    if (userBefore && userBefore.userID !== user.userID) this.call?.finish("loggedOut");
    // Invitations that have waited for the log-in come in the middle of it.
    this.user = user;
    try {
      await this.chat.login(user);
      await this.media.setUser(user);
    } catch (error) {
      this.user = userBefore;
      throw error;
    }
  }

  private async logOut(): Promise<void> {
    this.call?.finish("loggedOut");
    this.user = undefined;
    await Promise.race([this.goodbye, pause(longestWaits.goodbye)]);
    await this.chat.logout();
  }

  /** Done at once, whatever the others still have to be told. */
  private hangUp(): void {
    const { call } = this;
    if (!call) return;

    call.leave();
    this.goodbye = call.goodbye;
  }

  private async place(
    groupID: string,
    userIDs: readonly string[],
    type: CallMediaType,
    options: PlacingOptions,
  ): Promise<CallAnswer> {
    const { userID: ownID } = this.findUser();
    const callees = readPeople(userIDs, ownID);
    const mediaType = checkMediaType(type);
    const { call } = this;
    if (!groupID && call?.isRungBy(callees)) return call.acceptAsCaller(mediaType);
    if (call) {
      this.ringAgain();
      throw new CallFailure(ERROR_REQUEST_REFUSED);
    }

    const room = findRoom(options.room_id);
    const details = { ...room, mediaType, starter: ownID, groupID };
    const isGroup = groupID !== "" || callees.length > 1;
    this.call = new Call(this.host, details, "inviting", "caller", isGroup);
    return this.call.place(callees, readOptions(options));
  }

  /** The call screens have taken the ringing call for the one that doesn't begin. */
  private ringAgain(): void {
    const { call } = this;
    after(0, () => call?.tellRinging());
  }

  private async inviteMore(userIDs: readonly string[], options: InvitingOptions): Promise<void> {
    const call = this.findCall();
    if (call.state === "ringing") throw new CallFailure(ERROR_REQUEST_REFUSED);
    if (!call.isGroup) throw new CallFailure(ERROR_SCENE_NOT_SUPPORTED);

    const newcomers = readPeople(userIDs, this.findUser().userID);
    await call.inviteMore(newcomers, readOptions(options));
  }

  /** Nobody has invited this user: the room alone leads to the others. */
  private async join(room: RoomChoice, groupID: string, mediaType: CallMediaType): Promise<void> {
    const { userID } = this.findUser();
    if (!room?.int_room_id && !room?.str_room_id) throw new CallFailure(ERROR_PARAM_INVALID);
    if (this.call) throw new CallFailure(ERROR_REQUEST_REFUSED);

    const details = { ...findRoom(room), mediaType, starter: userID, groupID };
    this.call = new Call(this.host, details, "joining", "callee", true);
    await this.call.enterRoom();
  }

  private async switchMediaType(mediaType: CallMediaType): Promise<void> {
    try {
      await this.findCall().switchTo(mediaType);
    } catch (error) {
      if ((error as CallFailure).code === ERROR_REQUEST_REFUSED) throw error;

      const isVoice = mediaType === QEPCallType.AUDIO_CALL;
      const { message } = error as Error;
      throw new CallFailure(isVoice ? FAILURE_SWITCH_TO_AUDIO : FAILURE_SWITCH_TO_VIDEO, message);
    }
  }

  /** What opens only after the call has ended is closed again, unless it is the next call's already. */
  private async open(device: "camera" | "microphone", start: () => Promise<void>): Promise<void> {
    const call = this.findCall();
    this.openedFor.set(device, call);
    const opening = start();
    try {
      await call.whileRunning(opening);
    } catch (error) {
      if (call.isOver) void this.closeLate(device, call, opening);
      throw error;
    }
  }

  private async closeLate(
    device: "camera" | "microphone",
    call: Call,
    opening: Promise<void>,
  ): Promise<void> {
    try {
      await opening;
      // To leave once more frees the devices; in the next call only what is wrongly open may close.
      if (!this.call) void this.media.leave();
      else if (this.openedFor.get(device) === call) await this.close(device);
    } catch (error) {
      this.media.log(`The ${device} of call ${call.callId} hasn't opened: ${String(error)}`);
    }
  }

  private close(device: "camera" | "microphone"): Promise<void> {
    return device === "camera" ? this.media.closeCamera() : this.media.closeMicrophone();
  }

  private async setEncoder(
    ...[quality, fillMode]: CallOperations["setVideoEncoderParams"]
  ): Promise<void> {
    if (quality !== null) await this.media.setQuality(quality);
    if (fillMode !== null) await this.media.setLocalRenderParams({ fillMode });
  }

  private async setRenderParams(
    ...[userID, fillMode, rotation]: CallOperations["setVideoRenderParams"]
  ): Promise<void> {
    const params = { ...(fillMode !== null && { fillMode }), rotation };
    if (userID === this.user?.userID) await this.media.setLocalRenderParams(params);
    else await this.media.setRemoteRenderParams(userID, params);
  }

  private findUser(): CallUser {
    if (!this.user) throw new CallFailure(ERROR_INIT_FAIL);
    return this.user;
  }

  private findCall(): Call {
    if (!this.call) throw new CallFailure(ERROR_REQUEST_REFUSED);
    return this.call;
  }

  private findRingingCall(): Call {
    const call = this.findCall();
    if (call.state !== "ringing") throw new CallFailure(ERROR_REQUEST_REFUSED);
    return call;
  }

  /** What calls may use of the core. */
  private get host(): CallHost {
    const { chat, media, leftCalls } = this;
    return {
      chat,
      media,
      leftCalls,
      userID: this.findUser().userID,
      tell: this.tell.bind(this),
      tellMessage: this.tellMessage.bind(this),
      log: (message) => media.log(message),
      handleEnd: () => {
        this.call = undefined;
        return media.leave();
      },
    };
  }

  private tell<Name extends CoreEventName>(event: Name, contents: CallEventContents[Name]): void {
    this.observer?.(event, JSON.stringify(contents));
  }

  private tellMessage(message: object): void {
    this.tell("CALL_MESSAGE", message);
    this.tell("MESSAGE_SENT_BY_ME", { data: message });
  }

  private listenToChat(): void {
    const { chat } = this;
    chat.on("signal", (signal) => this.handleSignal(signal));
    chat.on("written", (message) => this.tellMessage(message));
    chat.on("groupLost", (groupID) => this.call?.handleGroupLost(groupID));
    chat.on("kickedOffline", () => {
      this.tell("KICKED_OUT", { reason: "kickedOffline" });
      this.call?.finish("kickedOut");
    });
    chat.on("signatureExpired", () => {
      // The next log-in brings a new one.
      if (this.call?.state !== "connected") this.call?.finish("loggedOut");
    });
  }

  private listenToMedia(): void {
    const { media } = this;
    media.on("entered", (userID) => this.call?.handleEntered(userID));
    media.on("left", (userID) => this.call?.handleLeft(userID));
    media.on("audioAvailable", (userID, isOn) => this.call?.handleAudio(userID, isOn));
    media.on("videoAvailable", (userID, isOn) => this.call?.handleVideo(userID, isOn));
    media.on("removed", () => this.call?.finish("removed"));
    media.on("connectionLost", () => this.call?.handleConnectionLost());
    media.on("connectionRecovered", () => this.call?.handleConnectionRecovered());
    media.on("roomFailed", () => void this.call?.handleRoomFailure());
    media.on("volumes", (volumes) => {
      const volumeMap = this.withOwnID(volumes).map(([userId, audioVolume]) => ({
        userId,
        audioVolume,
      }));
      if (this.call) this.tell("USER_VOICE_VOLUME", { volumeMap });
    });
    media.on("qualities", (qualities) => {
      const networkQualityList = this.withOwnID(qualities).map(([userId, quality]) => ({
        userId,
        quality,
      }));
      if (this.call) this.tell("ON_USER_NETWORK_QUALITY_CHANGED", { networkQualityList });
    });
  }

  /** The media client tells of this user without an ID, or not at all. */
  private withOwnID(numbers: ReadonlyMap<string, number>): [string, number][] {
    const others = [...numbers].filter(([userID]) => userID !== "");
    return [[this.user?.userID ?? "", numbers.get("") ?? 0], ...others];
  }

  private handleSignal(signal: Signal): void {
    const { action, inviteID, inviter, inviteeList, content } = signal;
    const ownID = this.user?.userID ?? "";
    const isForMe = inviteeList.includes(ownID);
    const isCall = action === "invite" && content && isInvitation(content);
    if (isCall && inviter === ownID) {
      if (content.callId === this.leftCalls.find(inviteeList[0])) void this.takeBack(signal);
      return;
    }
    if (isCall && isForMe) return this.handleInvitation(signal);

    const isSettled = action === "cancel" || isForMe;
    // Others in a group can name it, too.
    if (isSettled && this.arriving.get(inviteID) === inviter) this.arriving.delete(inviteID);
    // What else is said of a call follows the invitation to it, which waits for its turn.
    if (this.arriving.size > 0) return after(0, () => this.handleSignal(signal));
    if (this.call?.concerns(signal)) this.call.handleSignal(signal);
  }

  /** Waits a turn, so that a cancel that comes along with it wins. */
  private handleInvitation(signal: Signal): void {
    const { inviteID, inviter } = signal;
    if (!this.heard.add(inviteID) || !this.countCall(inviter)) return;

    this.arriving.set(inviteID, inviter);
    const crossed = this.call?.isCrossedBy(signal) ? this.call : undefined;
    after(0, () => {
      if (this.arriving.delete(inviteID) && this.user) this.receive(signal, crossed);
    });
  }

  /** Answers whether it still counts. */
  private countCall(inviter: string): boolean {
    const { callCounts } = this;
    const count = callCounts.get(inviter) ?? 0;
    if (count === MOST_CALLS_OF_ONE) return false;

    callCounts.set(inviter, count + 1);
    after(CALLS_COUNT_FOR_MS, () => {
      const rest = callCounts.get(inviter)! - 1;
      if (rest > 0) callCounts.set(inviter, rest);
      else callCounts.delete(inviter);
    });
    return true;
  }

  /** The call that it has crossed may be answered by now. */
  private receive(signal: Signal, crossed?: Call): void {
    const { call } = this;
    if (!call) return this.ring(signal);
    if (call === crossed) return call.handleCrossing(signal);
    if (signal.content!.callId === call.callId) return call.handleFurtherInvitation(signal);
    if (!call.isRepeatedBy(signal)) return void this.rejectAsBusy(signal);
    if (call.isCrossedBy(signal)) return call.handleCrossing(signal);

    call.giveWay();
    this.ring(signal);
  }

  private ring(signal: Signal): void {
    const { groupID, content } = signal;
    const { callId, roomId, strRoomId, mediaType, starter } = content!;
    const details = { callId, roomId, strRoomId, mediaType, starter, groupID };
    this.call = new Call(this.host, details, "ringing", "callee", isForSeveral(signal));
    this.call.ring(signal);
  }

  private rejectAsBusy(signal: Signal): Promise<void> {
    return this.answer("reject", signal, { isBusy: true });
  }

  /** The page before this one has called somebody, and couldn't say any more that it has gone. */
  private takeBack(signal: Signal): Promise<void> {
    return this.answer("cancel", signal);
  }

  /** Without a call. */
  private async answer(
    action: "reject" | "cancel",
    { inviteID, content }: Signal,
    more: Pick<CallContent, "isBusy"> = {},
  ): Promise<void> {
    const { callId, roomId, strRoomId, mediaType, starter, command } = content!;
    const answer = { callId, roomId, strRoomId, mediaType, starter, command, ...more };
    try {
      this.tellMessage(await this.chat.answer(action, inviteID, answer));
    } catch (error) {
      this.media.log(`No ${action} for the invitation ${inviteID}: ${String(error)}`);
    }
  }

  /** A call that rings is left alone: it rings again after a reload. */
  private readonly handlePageHide = ({ persisted }: PageTransitionEvent): void => {
    if (!persisted && this.call?.state !== "ringing") this.call?.leave();
  };
}

type RoomOfCall = Pick<CallDetails, "callId" | "roomId" | "strRoomId">;

/** A call's ID is that of its room. Digits alone are a number. */
function parseRoom(callID: string): RoomChoice {
  const isNumber = /^\d+$/.test(callID);
  return { int_room_id: isNumber ? Number(callID) : 0, str_room_id: callID };
}

/**
 * The number, else the text, else a new one. Whoever guesses a room can enter it and listen: a new one is no short
 * number.
 */
function findRoom(room?: RoomChoice): RoomOfCall {
  const { int_room_id: roomId, str_room_id: text } = room ?? { int_room_id: 0, str_room_id: "" };
  if (Number.isInteger(roomId) && roomId >= 1 && roomId <= HIGHEST_ROOM_NUMBER) {
    return { callId: String(roomId), roomId, strRoomId: "" };
  }

  const strRoomId = text || crypto.randomUUID();
  return { callId: strRoomId, roomId: 0, strRoomId };
}

/** Calls that begin through the registry of the chat have been checked by no compiler. */
function checkMediaType(type: CallMediaType): CallMediaType {
  if (type === QEPCallType.AUDIO_CALL || type === QEPCallType.VIDEO_CALL) return type;
  throw new CallFailure(ERROR_PARAM_INVALID);
}

/** Each once, and without this user. */
function readPeople(userIDs: readonly string[], ownID: string): string[] {
  const texts = new Set(userIDs.map((userID) => readText(userID).trim()));
  const people = [...texts].filter((userID) => userID !== "" && userID !== ownID);
  if (people.length === 0) throw new CallFailure(ERROR_PARAM_INVALID);
  return people;
}

function readOptions(options: InvitingOptions): InvitationOptions {
  return {
    timeout: options.timeout || DEFAULT_TIMEOUT_SECONDS,
    offlinePushInfo: options.offline_push_info ?? {},
    userData: options.user_data ?? "",
  };
}
