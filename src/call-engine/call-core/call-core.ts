import { isRecord, readNumber, readText, RecentKeys } from "#common";
import type { QVMRCloud } from "#media-cloud";

import { CallEngineErrorCode } from "../errors/error-codes.ts";
import { buildErrorMessage } from "../errors/error-texts.ts";
import { JSKov } from "../services/chat-bridge.ts";
import { JSQVMR } from "../services/media-bridge.ts";
import { Call, type CallAnswer, type CallHost } from "./call.ts";
import { CallFailure, toFailure } from "./call-failure.ts";
import { isInvitation } from "./call-content.ts";
import type { CallDetails, InvitationOptions } from "./call-signals.ts";
import { BridgedChat, type CallUser, type ChatPort, type Signal } from "./chat-port.ts";
import { type CallCoreEdge, decode } from "./edge.ts";
import type { CallEventContents, CoreEventName } from "./events.ts";
import { BridgedMedia, type MediaPort } from "./media-port.ts";
import { type CallMediaType, DEFAULT_TIMEOUT_SECONDS, QEPCallType } from "./values.ts";
import { after } from "./waiting.ts";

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
const HIGHEST_ROOM_NUMBER = 4_294_967_294;

type Observer = (event: string, payload: string) => void;

/** Decides who is in a call. The engine asks for operations by name, and hears events. */
export class QEPCallEngineWASM implements CallCoreEdge<QVMRCloud> {
  private call: Call | undefined;
  private user: CallUser | undefined;
  private observer: Observer | undefined;
  /** Invitations that have just come. */
  private readonly arriving = new Set<string>();
  private readonly heard = new RecentKeys(REMEMBERED_INVITATIONS);
  /** Whose camera and microphone it is, when one is opened late. */
  private readonly openedFor = new Map<"camera" | "microphone", Call>();
  private isDeleted = false;

  /** A page has one engine: there is only the shared media cloud. */
  constructor(
    _isSharedInstance: boolean,
    private readonly chat: ChatPort = new BridgedChat(new JSKov()),
    private readonly media: MediaPort = new BridgedMedia(JSQVMR.createQVMR(true)),
  ) {
    this.listenToChat();
    this.listenToMedia();
    globalThis.addEventListener?.("pagehide", this.handlePageHide);
  }

  callAPI(
    operation: string,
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
    globalThis.removeEventListener?.("pagehide", this.handlePageHide);
    this.chat.close();
    this.media.close();
  }

  private async perform(operation: string, text: string): Promise<unknown> {
    if (this.isDeleted) throw new CallFailure(ERROR_INIT_FAIL);

    const decoded = decode(text);
    const args: readonly unknown[] = Array.isArray(decoded) ? decoded : [];
    const [first, second, third, fourth] = args;
    const { media } = this;
    switch (operation) {
      case "login":
        return this.logIn({
          sdkAppId: Number(first),
          userID: readText(second),
          userSig: readText(third),
        });
      case "logout":
        return this.logOut();
      case "setSelfInfo":
        return this.chat.setSelfInfo(first, second);

      case "call":
        return this.place("", [first], second, third);
      case "groupCall":
      case "calls":
        return this.place(readText(first), second, third, fourth);
      case "inviteUser":
        return this.inviteMore(first, second);
      case "accept":
        return this.findRingingCall().accept();
      case "reject":
        return this.call?.state === "ringing" ? this.call.leave() : undefined;
      case "hangup":
        return this.call?.leave();
      case "join":
        return this.join(readRoom(first), "", QEPCallType.AUDIO_CALL);
      case "joinInGroupCall":
        return this.join(readRoom(first), readText(second), readMediaType(third));
      case "switchCallMediaType":
        return this.switchMediaType(readMediaType(first));

      case "openCamera": {
        const isFront = first === -1 ? undefined : first === 1;
        return this.open("camera", () => media.openCamera(readText(second), isFront));
      }
      case "openMicrophone":
        return this.open("microphone", () => media.openMicrophone());
      case "closeCamera":
        return media.closeCamera();
      case "closeMicrophone":
        return media.closeMicrophone();
      case "switchCamera":
        return media.switchCamera(first === 1);
      case "startRemoteView":
        return media.startRemoteView(readText(first), readText(second));
      case "stopRemoteView":
        return media.stopRemoteView(readText(first));
      case "setVideoEncoderParams":
        return this.setEncoder(first, second);
      case "setVideoRenderParams":
        return this.setRenderParams(readText(first), second, third);

      case "callExperimentalAPI":
        return media.callExperimentalAPI(Array.isArray(decoded) ? readText(first) : text);
      case "enableMultiDeviceAbility":
        // Several devices always work.
        return undefined;
      case "setLogLevel":
        return media.setLogLevel(Number(first));
      default:
        throw new CallFailure(ERROR_PARAM_INVALID);
    }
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
    await this.chat.logout();
  }

  private async place(
    groupID: string,
    userIDs: unknown,
    type: unknown,
    options: unknown,
  ): Promise<CallAnswer> {
    const { userID: ownID } = this.findUser();
    const callees = readPeople(userIDs, ownID);
    const mediaType = readMediaType(type);
    const { call } = this;
    if (!groupID && call?.isRungBy(callees)) return call.acceptAsCaller(mediaType);
    if (call) {
      // The call screens have taken the ringing call for the one that doesn't begin.
      after(0, () => call.tellRinging());
      throw new CallFailure(ERROR_REQUEST_REFUSED);
    }

    const room = readRoom(isRecord(options) ? options.room_id : undefined);
    const details = { ...room, mediaType, starter: ownID, groupID };
    const isGroup = groupID !== "" || callees.length > 1;
    this.call = new Call(this.host, details, "inviting", "caller", isGroup);
    return this.call.place(callees, readOptions(options));
  }

  private async inviteMore(userIDs: unknown, options: unknown): Promise<void> {
    const call = this.findCall();
    if (call.state === "ringing") throw new CallFailure(ERROR_REQUEST_REFUSED);
    if (!call.isGroup) throw new CallFailure(ERROR_SCENE_NOT_SUPPORTED);

    const newcomers = readPeople(userIDs, this.findUser().userID);
    await call.inviteMore(newcomers, readOptions(options));
  }

  /** Nobody has invited this user: the room alone leads to the others. */
  private async join(room: RoomOfCall, groupID: string, mediaType: CallMediaType): Promise<void> {
    const { userID } = this.findUser();
    if (this.call) throw new CallFailure(ERROR_REQUEST_REFUSED);

    const details = { ...room, mediaType, starter: userID, groupID };
    this.call = new Call(this.host, details, "joining", "callee", groupID !== "");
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
      if (!this.call) this.media.leave();
      else if (this.openedFor.get(device) === call) await this.close(device);
    } catch (error) {
      this.media.log(`The ${device} of call ${call.callId} hasn't opened: ${String(error)}`);
    }
  }

  private close(device: "camera" | "microphone"): Promise<void> {
    return device === "camera" ? this.media.closeCamera() : this.media.closeMicrophone();
  }

  private async setEncoder(quality: unknown, fillMode: unknown): Promise<void> {
    if (typeof quality === "number") await this.media.setQuality(quality);
    if (typeof fillMode === "number") await this.media.setLocalRenderParams({ fillMode });
  }

  private async setRenderParams(userID: string, fillMode: unknown, rotation: unknown) {
    const params = { ...(typeof fillMode === "number" && { fillMode }), rotation };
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
    const { chat, media } = this;
    return {
      chat,
      media,
      userID: this.findUser().userID,
      tell: this.tell.bind(this),
      tellMessage: this.tellMessage.bind(this),
      log: (message) => media.log(message),
      handleEnd: () => {
        this.call = undefined;
        media.leave();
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
    if (action === "invite" && content && isInvitation(content) && isForMe) {
      if (inviter !== ownID) this.handleInvitation(signal);
      return;
    }

    if (action === "cancel" || isForMe) this.arriving.delete(inviteID);
    if (this.call?.concerns(signal)) this.call.handleSignal(signal);
  }

  /** Waits a turn, so that a cancel that comes along with it wins. */
  private handleInvitation(signal: Signal): void {
    const { inviteID } = signal;
    if (!this.heard.add(inviteID)) return;

    this.arriving.add(inviteID);
    after(0, () => {
      if (this.arriving.delete(inviteID) && this.user) this.receive(signal);
    });
  }

  private receive(signal: Signal): void {
    const { call } = this;
    if (!call) this.ring(signal);
    else if (signal.content!.callId === call.callId) call.handleFurtherInvitation(signal);
    else if (call.isCrossedBy(signal)) call.handleCrossing(signal);
    else void this.rejectAsBusy(signal);
  }

  private ring(signal: Signal): void {
    const { groupID, inviteeList, content } = signal;
    const { callId, roomId, strRoomId, mediaType, starter, members = [] } = content!;
    const isGroup = groupID !== "" || inviteeList.length + members.length > 1;
    const details = { callId, roomId, strRoomId, mediaType, starter, groupID };
    this.call = new Call(this.host, details, "ringing", "callee", isGroup);
    this.call.ring(signal);
  }

  private async rejectAsBusy({ inviteID, content }: Signal): Promise<void> {
    const { callId, roomId, strRoomId, mediaType, starter, command } = content!;
    const answer = { callId, roomId, strRoomId, mediaType, starter, command, isBusy: true };
    try {
      this.tellMessage(await this.chat.answer("reject", inviteID, answer));
    } catch (error) {
      this.media.log(`Invitation ${inviteID} wasn't rejected: ${String(error)}`);
    }
  }

  /** A call that rings is left alone: it rings again after a reload. */
  private readonly handlePageHide = ({ persisted }: PageTransitionEvent): void => {
    if (!persisted && this.call?.state !== "ringing") this.call?.leave();
  };
}

type RoomOfCall = Pick<CallDetails, "callId" | "roomId" | "strRoomId">;

/**
 * The number, else the text, else a new one. Whoever guesses a room can enter it and listen: a new one is no short
 * number. Digits alone, as in a call's ID, are a number.
 */
function readRoom(room: unknown): RoomOfCall {
  const ids = isRecord(room) ? room : { str_room_id: readText(room) };
  const text = readText(ids.str_room_id);
  const isNumber = !isRecord(room) && /^\d+$/.test(text);
  const roomId = isNumber ? Number(text) : (readNumber(ids.int_room_id) ?? 0);
  if (Number.isInteger(roomId) && roomId >= 1 && roomId <= HIGHEST_ROOM_NUMBER) {
    return { callId: String(roomId), roomId, strRoomId: "" };
  }

  const strRoomId = text || crypto.randomUUID();
  return { callId: strRoomId, roomId: 0, strRoomId };
}

function readMediaType(type: unknown): CallMediaType {
  if (type === QEPCallType.AUDIO_CALL || type === QEPCallType.VIDEO_CALL) return type;
  throw new CallFailure(ERROR_PARAM_INVALID);
}

/** Each once, and without this user. */
function readPeople(userIDs: unknown, ownID: string): string[] {
  const texts = Array.isArray(userIDs) ? userIDs.map((userID) => readText(userID).trim()) : [];
  const people = [...new Set(texts)].filter((userID) => userID !== "" && userID !== ownID);
  if (people.length === 0) throw new CallFailure(ERROR_PARAM_INVALID);
  return people;
}

function readOptions(options: unknown): InvitationOptions {
  const { timeout, offline_push_info, user_data } = isRecord(options) ? options : {};
  return {
    timeout: readNumber(timeout) || DEFAULT_TIMEOUT_SECONDS,
    offlinePushInfo: offline_push_info ?? {},
    userData: readText(user_data),
  };
}
