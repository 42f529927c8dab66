/*
 * Translates the events of the call engine into changes of the shared call store and into calls on
 * the call service. A table ties each event name to its handler; the handlers are wrapped for
 * logging once, and the same functions are attached to an engine and detached again. An incoming
 * call fills the store first with bare user IDs and later with profiles, and the events that
 * follow connect, change or end it. Since events can overlap while profiles are being fetched,
 * handlers look at the store's current state before they act.
 */
import {
  type EngineEvents,
  QEPCallEvent,
  type QVMRCloudErrorCode,
  type ReceivedCall,
} from "#call-engine";
import { QEPCore, KitConstants } from "#chat-engine";
import { retry } from "es-toolkit";

import {
  CallMediaType,
  CallRole,
  CallStatus,
  CallStatusName,
  errorTexts,
  LOG_PREFIX,
} from "../constants.ts";
import type { TextKey } from "../languages/text-lookup.ts";
import type { CallTip, NetworkQuality } from "../store/call-state.ts";
import { CallStore } from "../store/call-store.ts";
import { findPoorNetworks } from "../store/poor-networks.ts";
import type { CallEngine, EngineEventHandlerOf, EngineEventName } from "./call-engine.ts";
import type { CallService } from "./call-service.ts";
import {
  changeLocalUser,
  changeRemoteUser,
  fetchLocalUserInfo,
  getRemoteUserProfile,
  introduceUser,
  removeRemoteUsers,
  showProfiles,
  writeRemoteUsers,
} from "./participants.ts";
import { CallViewConfig } from "./view-config.ts";

const CONNECTED_TIP_MS = 2000;
/** They stay until the network is good again. */
const OWN_NETWORK_TIP: CallTip = {
  text: "The network is poor during your current call",
  duration: 0,
};
const OTHER_NETWORK_TIP: CallTip = {
  text: "The other user network is poor during the current call",
  duration: 0,
};
/** Stays until there is room for pictures. */
const SOUND_ALONE_TIP: CallTip = { text: "sound alone", duration: 0 };
const PICTURES_AGAIN_TIP: CallTip = { text: "pictures again", duration: 5000 };
/** The view of somebody who has just come may not be drawn yet. */
const VIEW_RETRIES = 5;
/**
 * Together with the number of tries this gives a view roughly a second to appear.
 */
const VIEW_RETRY_PAUSE_MS = 200;
/** The background can't be hidden any more. The enumeration itself would load the media cloud with this file. */
const BACKGROUND_LOST = -1006 satisfies QVMRCloudErrorCode.VirtualBackgroundError;
const DECLINED = { single: "other side reject call", group: "reject call" } as const;
const INSECURE_PAGE = {
  single: "environment-detection-failed",
  group: "environment-detection-failed",
} as const;
/** Why a call is over that nobody in it has ended. */
const END_TEXTS: Partial<Record<EngineEvents["CALLING_END"]["reason"], TextKey>> = {
  connectionLost: "call-without-network",
  overheard: "call-overheard",
  groupLost: "call-of-lost-group",
};
/** They come all the time, or hold what people have written. */
const UNLOGGED_EVENTS: readonly string[] = [
  QEPCallEvent.USER_VOICE_VOLUME,
  QEPCallEvent.ON_USER_NETWORK_QUALITY_CHANGED,
  QEPCallEvent.CALL_MESSAGE,
  QEPCallEvent.MESSAGE_SENT_BY_ME,
];

type Listener = EngineEventHandlerOf<EngineEventName>;
/**
 * Ties each handler's argument to its own event name, so a handler under the wrong name fails to
 * compile. Object.entries loses that tie, hence the cast to Listener further down.
 */
type Handlers = { readonly [Name in EngineEventName]?: EngineEventHandlerOf<Name> };

/** Turns what the call engine tells into what the call screens show. */
export class EngineEventHandler {
  private readonly store = CallStore.getInstance();
  /** An invitation that came while the user was placing a call. Its end doesn't concern that call. */
  private ignoredCallID: string | undefined;

  /**
   * The arrows reach for callService when an event comes and not while the fields are being set
   * up, so they don't depend on the order of initialization.
   */
  private readonly handlers: Handlers = {
    ERROR: (error) => this.handleError(error),
    ON_CALL_RECEIVED: (call) => this.handleCallReceived(call),
    ON_CALL_BEGIN: () => this.handleCallBegin(),
    ON_CALL_NOT_CONNECTED: (end) => this.handleCallNotConnected(end),
    CALLING_END: (end) => this.handleCallEnd(end),
    USER_ENTER: ({ userID }) => this.handleUserEnter(userID),
    USER_LEAVE: ({ userID }) => this.handleUserLeave(userID),
    REJECT: ({ userID, isPageInsecure }) =>
      this.handleRefusal([userID], isPageInsecure ? INSECURE_PAGE : DECLINED),
    LINE_BUSY: ({ userID }) =>
      this.handleRefusal([userID], { single: "other side line busy", group: "in busy" }),
    NO_RESP: ({ userIDList }) =>
      this.handleRefusal(userIDList, { single: "call timeout", group: "timeout" }),
    ON_USER_INVITING: ({ userID }) => this.handleUserInviting(userID),
    SDK_READY: () => this.showLocalProfile(),
    KICKED_OUT: (contents) => this.handleKickedOut(contents),
    MESSAGE_SENT_BY_ME: ({ data }) => this.callService.settings.handleMessageSent(data),
    CALL_MESSAGE: showInOpenChat,
    ON_USER_NETWORK_QUALITY_CHANGED: (report) => this.handleNetworkQuality(report),
    CALL_TYPE_CHANGED: ({ newCallType }) => this.handleTypeChanged(newCallType),
    USER_VOICE_VOLUME: ({ volumeMap }) => this.handleVolumes(volumeMap),
    // Replaces the lists of every kind at once, whereas updateDeviceList merges a single kind into
    // what is known.
    DEVICED_UPDATED: (devices) => this.store.update("call", "deviceList", devices),
    USER_VIDEO_AVAILABLE: (user) => this.handleVideoAvailable(user),
    USER_AUDIO_AVAILABLE: ({ userID, isAudioAvailable }) =>
      changeRemoteUser(userID, { isAudioAvailable }),
  };
  /**
   * Wrapped once and kept, because off() must get the very function that on() got. Wrapping again
   * on removal would leave the old listeners attached. The field has to stay below handlers, which
   * it reads while the instance is being built.
   */
  private readonly listeners = Object.entries(this.handlers).map(
    ([name, handler]) => [name as EngineEventName, withLog(name, handler as Listener)] as const,
  );

  /** From then on the others see the room, and the user must not believe that it is hidden. */
  private readonly handleMediaError = (code: number): void => {
    if (code !== BACKGROUND_LOST) return;

    this.store.update("call", "enableVirtualBackground", false);
    this.store.update("call", "toastInfo", { content: "method-call-failed", type: "error" });
  };

  /** Pictures of the others end and begin by themselves; the own camera begins only when the user says so. */
  private readonly handleSoundAlone = async (isSoundAlone: boolean): Promise<void> => {
    const { callMediaType, localUserInfo } = this.store.getData("call");
    // Stored for audio calls too; standingTip looks at the media type itself when it decides
    // whether to show the tip.
    this.store.update("call", "isSoundAlone", isSoundAlone);
    if (callMediaType !== CallMediaType.VIDEO) return;

    this.store.update("call", "callTips", isSoundAlone ? SOUND_ALONE_TIP : PICTURES_AGAIN_TIP);
    if (isSoundAlone && localUserInfo.isVideoAvailable) await this.callService.media.closeCamera();
  };

  constructor(private readonly callService: CallService) {}

  /**
   * Whatever is attached here must also be detached in removeListenQepCallEngineEvent, with the
   * same engine.
   */
  addListenQepCallEngineEvent(engine: CallEngine): void {
    for (const [name, listener] of this.listeners) engine.on(name, listener);
    engine
      .getQVMRCloudInstance()
      .on("onError", this.handleMediaError)
      .on("onSoundAloneChanged", this.handleSoundAlone);
  }

  removeListenQepCallEngineEvent(engine: CallEngine): void {
    for (const [name, listener] of this.listeners) engine.off(name, listener);
    engine
      .getQVMRCloudInstance()
      .off("onError", this.handleMediaError)
      .off("onSoundAloneChanged", this.handleSoundAlone);
  }

  private handleError({ code, message }: EngineEvents["ERROR"]): void {
    // Codes with a known text are shown to the user, others go to the console. The host's
    // afterCalling runs in both cases, and the call isn't ended here.
    const content = errorTexts.get(code);
    if (content) this.store.update("call", "toastInfo", { content, type: "error" });
    else console.warn(`${LOG_PREFIX}The call has failed with the code ${code}: ${message}`);
    this.callService.settings.executeExternalAfterCalling();
  }

  private async handleCallReceived(call: ReceivedCall): Promise<void> {
    if (this.store.getData("call", "callStatus") !== CallStatus.IDLE) {
      // Kept for handleCallEnd, which compares it when that invitation ends.
      this.ignoredCallID = call.callId;
      return;
    }

    const isPresent = this.callService.beginCall();
    const { callerId, calleeIdList, chatGroupID } = call;
    const localUserID = this.store.getData("call", "localUserInfo").userId;
    // The caller has to come first, because the first profile fetched below is taken for the
    // caller's. With the caller "u1", the callees "me" and "u2" and the local user "me", this
    // gives ["u1", "u2"].
    const userIDs = [callerId, ...calleeIdList.filter((userID) => userID !== localUserID)];
    const callMediaType = call.callMediaType || call.inviteData.callType;
    this.callService.setRoomId(call.roomID, call.strRoomID);
    // More than one callee makes a group call in any case; with a single callee the chat group
    // decides.
    this.store.updateStore({
      callRole: CallRole.CALLEE,
      isGroup: chatGroupID !== "" || calleeIdList.length > 1,
      callStatus: CallStatus.CALLING,
      callMediaType,
      callTips:
        callMediaType === CallMediaType.AUDIO
          ? "callee calling audio message"
          : "callee calling video message",
      callerUserInfo: introduceUser(callerId),
      groupID: chatGroupID,
    });
    // Entries made from the IDs alone let the screen show the participants at once. The host is
    // told next, without waiting for profiles.
    writeRemoteUsers(userIDs.map(introduceUser));
    this.callService.settings.executeExternalBeforeCalling();
    this.callService.settings.tellStatus(CallStatusName.IDLE, CallStatusName.BE_INVITED);

    const profiles = await showProfiles(userIDs, this.callService.getKov(), isPresent);
    // Without profiles the caller stays as introduced above.
    if (!profiles) return;

    const [{ nick, avatar, displayUserInfo }] = profiles;
    this.store.update("call", "callerUserInfo", {
      userId: callerId,
      nick,
      avatar,
      displayUserInfo: displayUserInfo || callerId,
    });
  }

  private async handleCallBegin(): Promise<void> {
    // Does nothing when the caller has already been connected by somebody entering.
    this.connectCaller();
    const answeredTip = { text: "answered", duration: CONNECTED_TIP_MS } as const;
    // A standing tip wins over "answered", which would otherwise hide that the call is without
    // pictures. When nothing stands, the empty tip is falsy and the answered one is shown for two
    // seconds.
    this.store.update("call", "callTips", this.standingTip || answeredTip);
    await this.callService.media.openMicrophoneUnlessClosed();
  }

  private handleCallNotConnected(end: EngineEvents["ON_CALL_NOT_CONNECTED"]): void {
    const { callRole, toastInfo } = this.store.getData("call");
    // Alone is whoever has waited in vain for somebody who has accepted.
    const hasFailed = ["refused", "roomFailed", "alone"].includes(end.reason);
    // Who can't answer a call hears of it from the answer.
    if (hasFailed && callRole === CallRole.CALLER && !toastInfo.content) {
      // An earlier toast, such as that of a refusal, says more and is kept. The three reasons
      // above have no entry in END_TEXTS, so handleCallEnd doesn't replace this text.
      this.store.update("call", "toastInfo", { content: "call-error", type: "error" });
    }
    this.handleCallEnd(end);
  }

  private handleCallEnd({ callId, reason }: EngineEvents["ON_CALL_NOT_CONNECTED"]): void {
    const { callRole, isClickable } = this.store.getData("call");
    const isPlacingCall = callRole === CallRole.CALLER && !isClickable;
    // Going on would end the call the user is just placing, on account of an invitation that was
    // never taken up.
    if (isPlacingCall && callId === this.ignoredCallID) return;

    // Reasons without an entry end the call without a toast.
    const content = END_TEXTS[reason];
    if (content) this.store.update("call", "toastInfo", { content, type: "error" });
    this.callService.endCall();
  }

  private async handleUserEnter(userID: string): Promise<void> {
    this.connectCaller();
    // Not awaited yet: addRemoteUser writes the entry before its first pause, so the next line
    // already finds the user to mark. Waiting here would hold the mark back until the profile has
    // come.
    const added = this.addRemoteUser(userID);
    changeRemoteUser(userID, { isEnter: true });
    CallViewConfig.getInstance().updateViewBackgroundUserId("remote");
    await added;
  }

  private handleUserLeave(userID: string): void {
    if (this.store.getData("call", "isGroup")) {
      // The name must be looked up before the user is removed, or nameOf would find nothing and
      // fall back to the ID.
      const options = { userList: this.nameOf(userID) };
      this.store.update("call", "toastInfo", { content: { key: "end call", options } });
    }
    removeRemoteUsers([userID]);
  }

  private async handleUserInviting(userID: string): Promise<void> {
    const isMyself = userID === this.store.getData("call", "localUserInfo").userId;
    // An empty ID and the local user are passed over, so the list of remote users holds others
    // alone.
    if (userID && !isMyself) await this.addRemoteUser(userID);
  }

  private handleRefusal(
    userIDs: readonly string[],
    texts: { readonly single: TextKey; readonly group: TextKey },
  ): void {
    const { isGroup } = this.store.getData("call");
    // Names are gathered before the removal below. In a group, two users who don't answer give one
    // toast with both names joined by a comma; a call between two gets the single text and an
    // empty list.
    const userList = isGroup ? userIDs.map((userID) => this.nameOf(userID)).join(",") : "";
    const content = { key: isGroup ? texts.group : texts.single, options: { userList } };
    this.store.update("call", "toastInfo", { content });
    // When nobody is left, the engine ends the call.
    removeRemoteUsers(userIDs);
  }

  private async showLocalProfile(): Promise<void> {
    const { userId } = this.store.getData("call", "localUserInfo");
    const { nick, avatar, displayUserInfo } = await fetchLocalUserInfo(
      userId,
      this.callService.getKov(),
    );
    // Somebody else may have logged in while the profile was being fetched. It then belongs to the
    // earlier user and is dropped.
    if (this.store.getData("call", "localUserInfo").userId !== userId) return;

    changeLocalUser({ nick, avatar, displayUserInfo });
  }

  private handleKickedOut(contents: object): void {
    // The host hears of it first, while the store still holds the call.
    this.callService.settings.handleKickedOut(contents);
    this.store.update("call", "callTips", "kick out");
    this.callService.endCall();
  }

  private handleNetworkQuality({
    networkQualityList,
  }: EngineEvents["ON_USER_NETWORK_QUALITY_CHANGED"]): void {
    this.store.update("call", "NetWorkStatus", networkQualityList);

    const { callTips } = this.store.getData("call");
    // Compares the objects themselves, so the two network tips must go into the store as these
    // constants and not as copies.
    const isShown = callTips === OWN_NETWORK_TIP || callTips === OTHER_NETWORK_TIP;
    const tip = this.findNetworkTip(networkQualityList);
    // A network tip is written when it differs from the one shown, which spares a write with each
    // report. When the network is good, the tip changes only if a network tip is on show:
    // "answered" stays, while OWN_NETWORK_TIP gives way to the standing tip.
    if (tip ? tip !== callTips : isShown)
      this.store.update("call", "callTips", tip ?? this.standingTip);
  }

  /** In groups each picture tells it. */
  private findNetworkTip(qualities: readonly NetworkQuality[]): CallTip | undefined {
    const { isGroup, localUserInfo } = this.store.getData("call");
    if (isGroup) return undefined;

    const poor = findPoorNetworks(qualities, localUserInfo.userId);
    // The user's own poor network takes precedence, so when both sides are poor the tip speaks of
    // the own one.
    if (poor.includes(localUserInfo.userId)) return OWN_NETWORK_TIP;
    return poor.length > 0 ? OTHER_NETWORK_TIP : undefined;
  }

  /** What holds for as long as nothing else is to be said. */
  private get standingTip(): CallTip {
    const { isSoundAlone, callMediaType } = this.store.getData("call");
    return isSoundAlone && callMediaType === CallMediaType.VIDEO ? SOUND_ALONE_TIP : "";
  }

  private handleTypeChanged(callMediaType: CallMediaType): void {
    this.store.update("call", "callMediaType", callMediaType);
    // The engine has stopped the camera.
    if (callMediaType === CallMediaType.AUDIO) changeLocalUser({ isVideoAvailable: false });
  }

  private handleVolumes(volumeMap: EngineEvents["USER_VOICE_VOLUME"]["volumeMap"]): void {
    const volumes = new Map(volumeMap.map(({ userId, audioVolume }) => [userId, audioVolume]));
    const { localUserInfo, remoteUserInfoList } = this.store.getData("call");
    // A report without the local user is dropped whole, the volumes of the others included. In a
    // report that counts, a remote user who is missing gets the volume undefined.
    if (!volumes.has(localUserInfo.userId)) return;

    // Those who ignore volumes aren't told of them.
    this.store.updateStore({
      localUserInfo: { ...localUserInfo, volume: volumes.get(localUserInfo.userId) },
      remoteUserInfoList: remoteUserInfoList.map((user) => ({
        ...user,
        volume: volumes.get(user.userId),
      })),
    });
  }

  private async handleVideoAvailable({
    userID,
    isVideoAvailable,
  }: EngineEvents["USER_VIDEO_AVAILABLE"]): Promise<void> {
    // Has to be set before the view is started, because isVideoOf reads it to decide whether
    // another try is worthwhile.
    changeRemoteUser(userID, { isVideoAvailable });
    if (!isVideoAvailable) return;

    try {
      await retry(() => this.startRemoteView(userID), {
        retries: VIEW_RETRIES,
        delay: VIEW_RETRY_PAUSE_MS,
        // Asked after a failed try. It ends the tries once the user has left or has turned the
        // camera off.
        shouldRetry: () => this.isVideoOf(userID),
      });
    } catch (error) {
      console.warn(`${LOG_PREFIX}_startRemoteView failed, error: `, error);
    }
  }

  private async startRemoteView(userID: string): Promise<void> {
    // Users may be called like any other element of the page.
    const views = [...document.getElementsByClassName("player-container")];
    if (!views.some(({ id }) => id === userID)) {
      // The throw is what makes retry in handleVideoAvailable wait and look for the view again.
      throw new Error(`There is no view for the user ${userID}.`);
    }

    // The view is found by its element ID, which is the user's ID. Without an engine the call is
    // skipped and the try counts as done.
    await this.callService.getQEPCallEngineInstance()?.startRemoteView({
      userID,
      videoViewDomID: userID,
      options: { objectFit: this.store.getData("call", "displayMode") },
    });
  }

  private isVideoOf(userID: string): boolean {
    const users = this.store.getData("call", "remoteUserInfoList");
    return users.some((user) => user.userId === userID && user.isVideoAvailable);
  }

  /** The first one who comes makes a call out of the ringing. */
  private connectCaller(): void {
    // Both the beginning of the call and the first user entering lead here, in either order.
    // Whichever comes first sets CONNECTED, so the other stops at this check and the timer is
    // started once. A callee is left alone.
    const { callStatus, callRole } = this.store.getData("call");
    if (callStatus !== CallStatus.CALLING || callRole !== CallRole.CALLER) return;

    this.store.update("call", "callStatus", CallStatus.CONNECTED);
    this.callService.startTimer();
  }

  private async addRemoteUser(userID: string): Promise<void> {
    const users = this.store.getData("call", "remoteUserInfoList");
    // Inviting and entering can both announce the same user; the second one changes nothing here.
    if (users.some(({ userId }) => userId === userID)) return;

    // Written before the profile is fetched, so that a second event for this user in the meantime
    // finds the entry and adds no duplicate.
    writeRemoteUsers([...users, introduceUser(userID)]);
    const [{ nick, avatar, remark, displayUserInfo }] = await getRemoteUserProfile(
      [userID],
      this.callService.getKov(),
    );
    // Changes the one entry by its ID. Writing the earlier list back would undo whatever has
    // happened to the others during the wait.
    changeRemoteUser(userID, { nick, avatar, remark, displayUserInfo });
  }

  private nameOf(userID: string): string {
    const users = this.store.getData("call", "remoteUserInfoList");
    // An empty display name falls back to the ID just as a missing user does.
    return users.find(({ userId }) => userId === userID)?.displayUserInfo || userID;
  }
}

/** The chat screen takes the message when it belongs to the open conversation. */
function showInOpenChat(message: object): void {
  const { NAME, METHOD } = KitConstants.QEPChat.SERVICE;
  QEPCore.getInstance().callService({
    serviceName: NAME,
    method: METHOD.UPDATE_MESSAGE_LIST,
    params: { message },
  });
}

function withLog(name: string, handler: Listener): Listener {
  if (UNLOGGED_EVENTS.includes(name)) return handler;

  return (contents) => {
    console.log(`${LOG_PREFIX}${name} event data: ${JSON.stringify(contents)}`);
    // The handler's result is passed on, so the promise of an asynchronous handler still reaches
    // whoever calls the listener.
    return handler(contents);
  };
}
