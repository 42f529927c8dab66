import { LatestCall } from "#common";

import { type AnswerBody, LogOutReason } from "../../protocol/index.ts";
import type { ChatResponse } from "../../records.ts";
import { registerApi, registerExperimentalAPI } from "../api/api-registry.ts";
import { answerWithLog } from "../api/logged-answer.ts";
import { ChatCore } from "../client-hub.ts";
import { TYPES } from "../constants/public-types.ts";
import { ChatError } from "../errors/chat-error.ts";
import { ERROR_CODE } from "../errors/error-codes.ts";
import { getErrorMessage } from "../errors/error-text-lookup.ts";
import { toChatError } from "../errors/operation-failure.ts";
import { EVENT, InnerEvent } from "../events/event-names.ts";
import { generateProtocolData, getRequestId } from "../packets/packet-builder.ts";
import { buildAndSendPacket } from "../shared/service-requests.ts";
import { getSteadyTime } from "../timing/steady-clock.ts";
import { WorkflowManager } from "../workflows/workflow-manager.ts";
import { WORKFLOW_NAME } from "../workflows/workflow-table.ts";
import { startPresence, stopPresence } from "./presence.ts";

const LOGIN_TIMEOUT_MS = 90_000;
/** So long a second login is refused; after that the first counts as lost. */
const LOGIN_WINDOW_MS = 15_000;

type LoginCommandAnswer = AnswerBody<"im_open_status.wslogin">;

export interface LoginOptions {
  readonly userID: string;
  readonly userSig: string;
}

/** What the service says about a new login, or that there is one already. */
export interface LoginResult {
  readonly helloInterval?: number;
  readonly instanceID?: number;
  readonly tinyID?: string;
  readonly timeStamp?: number;
  readonly customStatus?: string;
  readonly a2Key?: string;
  readonly authKey?: string;
  readonly errorCode: number;
  readonly errorInfo?: string;
  readonly actionStatus?: string;
  readonly repeatLogin?: true;
}

/** Logs the user in and out, and in again on every new connection. */
export class LoginAction {
  /** Only the answer to the latest login counts. */
  private readonly logins = new LatestCall();
  /** When the login under way began. */
  private loginStart?: number;
  private ending?: Promise<ChatResponse<object>>;
  private customLoginInfo = "";
  private readyTimer?: ReturnType<typeof setTimeout>;

  init(): void {
    ChatCore.store.set("login", { isReady: false });
    registerApi({ apiName: "login", context: this });
    registerApi({ apiName: "logout", context: this, methodName: "logoutByUser" });
    registerApi({ apiName: "getLoginUser", context: this });
    registerApi({ apiName: "isReady", context: this });
    registerApi({
      apiName: "getServerTime",
      context: ChatCore.timeManager,
      methodName: "getServerTimeMs",
    });
    registerExperimentalAPI("setCustomLoginInfo", this);
    ChatCore.notificationCenter.subscribeInnerEvent(
      InnerEvent.RECONNECTED,
      this.handleReconnected,
      this,
    );
  }

  async login({ userID, userSig }: LoginOptions): Promise<ChatResponse<LoginResult>> {
    // A session that is just ending would take the new one with it.
    await Promise.allSettled([this.ending]);
    const { isLoggedIn, userId } = ChatCore.store.get("login") ?? {};
    if (isLoggedIn) return answerRepeatedLogin(userId);

    const now = getSteadyTime();
    if (this.loginStart !== undefined && now - this.loginStart <= LOGIN_WINDOW_MS) {
      throw new ChatError({ functionName: "login", code: ERROR_CODE.REPEAT_LOGIN });
    }

    this.loginStart = now;
    const isLatest = this.logins.begin();
    ChatCore.store.set("login", { userId: userID, userSig });
    try {
      const answer = checkAnswer(await this.requestLogin());
      if (!isLatest()) {
        const message = "A later login has taken the place of this one";
        throw new ChatError({ code: ERROR_CODE.REPEAT_LOGIN, message });
      }
      this.startSession(answer);
      return describeLogin(answer);
    } catch (error) {
      throw toChatError("login", error);
    } finally {
      if (isLatest()) this.loginStart = undefined;
    }
  }

  /** What the application calls: whatever it passes is no reason. */
  logoutByUser(): Promise<ChatResponse<object>> {
    return this.logout();
  }

  /** Ends the session at the service and here. Whoever asks while it is ending waits for the same end. */
  logout(reason: number = LogOutReason.USER): Promise<ChatResponse<object>> {
    this.ending ??= this.endSession(reason);
    return this.ending;
  }

  /** The part of a logout that needs no service. */
  handleLogoutCompleted(): void {
    this.ending = undefined;
    const { notificationCenter, channel, store } = ChatCore;
    store.set("login", { isReady: false });
    notificationCenter.emitOuterEvent(EVENT.SDK_NOT_READY, { name: EVENT.SDK_NOT_READY });
    this.reset();
    WorkflowManager.getInstance().reset();
    channel.rejectPendingRequests();
    notificationCenter.emitInnerEvent(InnerEvent.LOGOUT);
  }

  getLoginUser(): string {
    const { isLoggedIn, userId = "" } = ChatCore.store.get("login") ?? {};
    return isLoggedIn ? userId : "";
  }

  isReady(): boolean {
    return ChatCore.store.get("login")?.isReady ?? false;
  }

  /** A text that goes with every login until the next logout. */
  setCustomLoginInfo(text = ""): void {
    this.customLoginInfo = text;
  }

  /** True from the request for a logout until everything about the user is forgotten. */
  isEnding(): boolean {
    return this.ending !== undefined;
  }

  private startSession(answer: LoginCommandAnswer): void {
    const { message, notificationCenter, store, user } = ChatCore;
    takeServerTime(answer);
    store.set("login", {
      a2Key: answer.A2Key,
      tinyID: answer.TinyId,
      statusInstanceId: answer.InstId,
      authKey: answer.RichMsgAuthKey,
      isLoggedIn: true,
    });
    const { userId = "" } = store.get("login") ?? {};
    message.messageFactory.handleLogin({ userId, tinyID: answer.TinyId });
    user.userStatus.setCustomStatus(answer.CustomStatus);
    void WorkflowManager.getInstance().executeWorkflow(WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN);
    startPresence(answer.HelloInterval);

    store.set("login", { isReady: true });
    // Whoever waits for the login hears of it before everybody else.
    this.readyTimer = setTimeout(
      () => notificationCenter.emitOuterEvent(EVENT.SDK_READY, { name: EVENT.SDK_READY }),
      1,
    );
  }

  private async endSession(reason: number): Promise<ChatResponse<object>> {
    const { ssoLog } = ChatCore;
    ssoLog.debug("logout", `logout reason:${reason}`);
    try {
      await requestLogout(reason);
      ssoLog.info("logout", "logout success");
      void ssoLog.uploadSSOLogData();
      return { code: 0, data: {} };
    } catch (error) {
      throw toChatError("logout", error);
    } finally {
      // Unless the client has been destroyed while it waited for the answer.
      if (this.ending) this.handleLogoutCompleted();
    }
  }

  /** The service says nothing on a new connection until the user has logged in there. */
  private async handleReconnected(): Promise<void> {
    if (!ChatCore.store.get("login")?.isLoggedIn || this.ending) return;

    try {
      const answer = await this.requestLogin({ canResend: false });
      if (!answer) throw new ChatError({ message: "The answer is empty" });

      // Meanwhile somebody may have set the device's clock.
      takeServerTime(answer);
      const { InstId: instanceID, CustomStatus: customStatus } = answer;
      ChatCore.store.set("login", { statusInstanceId: instanceID });
      void WorkflowManager.getInstance().executeWorkflow(
        WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
        { customStatus, statusType: TYPES.USER_STATUS_ONLINE },
      );
      const socketID = ChatCore.channel.getSocketAdapter()?.getId();
      ChatCore.ssoLog.info("reLogin", `reLogin socketID:${socketID} instanceID:${instanceID}`);
    } catch (error) {
      this.handleFailedReLogin(toChatError("reLogin", error));
    }
  }

  private handleFailedReLogin(error: ChatError): void {
    ChatCore.ssoLog.warn("reLogin", error.message);
    // A connection that was lost in the meantime brings a login of its own.
    const isConnectionLost = error.code === ERROR_CODE.NETWORK_ERROR;
    const isSessionOver = !ChatCore.store.get("login")?.isLoggedIn || this.ending;
    if (!isConnectionLost && !isSessionOver) ChatCore.channel.reconnectLater();
  }

  private requestLogin(
    options: { canResend?: boolean } = {},
  ): Promise<LoginCommandAnswer | undefined> {
    const packet = generateProtocolData({
      servcmd: "im_open_status.wslogin",
      data: {
        State: "Online",
        is_web_uniapp: 0,
        InstType: 0,
        CustomInfo: this.customLoginInfo,
      },
    });
    return ChatCore.channel.sendPacket(packet, {
      requestId: getRequestId(packet.head),
      timeout: LOGIN_TIMEOUT_MS,
      ...options,
    }) as Promise<LoginCommandAnswer | undefined>;
  }

  private reset(): void {
    stopPresence();
    clearTimeout(this.readyTimer);
    this.logins.cancel();
    this.loginStart = undefined;
    this.customLoginInfo = "";
    ChatCore.store.clear("login");
    ChatCore.store.set("login", { isReady: false });
    ChatCore.store.set("instance", { applicationID: 0 });
  }
}

/** Also a request that is refused before it is sent fails only after the caller has gone on. */
async function requestLogout(reason: number): Promise<void> {
  const data = { wslogout_type: reason, isWebUniapp: 0 };
  await buildAndSendPacket({ servcmd: "im_open_status.wslogout", data });
}

function answerRepeatedLogin(userID?: string): ChatResponse<LoginResult> {
  const errorInfo = getErrorMessage({ code: "RepeatLogin", replacement1: userID });
  return { code: 0, data: { actionStatus: "OK", errorCode: 0, errorInfo, repeatLogin: true } };
}

function checkAnswer(answer: LoginCommandAnswer | undefined): LoginCommandAnswer {
  if (!answer) throw new ChatError({ message: "The answer is empty" });
  if (!answer.TinyId) throw new ChatError({ code: ERROR_CODE.NO_TINYID });
  if (!answer.A2Key) throw new ChatError({ code: ERROR_CODE.NO_A2KEY });
  return answer;
}

/** The answer's time is that of now: the request may have waited long for a connection. */
function takeServerTime({ TimeStamp }: LoginCommandAnswer): void {
  ChatCore.timeManager.calculateTimeOffsetWithServer(getSteadyTime(), Number(TimeStamp) * 1000);
}

function describeLogin(answer: LoginCommandAnswer): ChatResponse<LoginResult> {
  const { appId = "", href = "" } = ChatCore.store.get("instance") ?? {};
  const socketID = ChatCore.channel.getSocketAdapter()?.getId();
  const data = {
    helloInterval: answer.HelloInterval,
    instanceID: answer.InstId,
    tinyID: answer.TinyId,
    timeStamp: answer.TimeStamp,
    customStatus: answer.CustomStatus,
    a2Key: answer.A2Key,
    authKey: answer.RichMsgAuthKey,
    errorCode: answer.ErrorCode,
    errorInfo: answer.ErrorInfo,
    actionStatus: answer.ActionStatus,
  };
  const message = `socketID:${socketID} instanceID:${data.instanceID} customStatus:${data.customStatus}`;
  return answerWithLog(data, message, `href:${href} appId:${appId}`);
}
