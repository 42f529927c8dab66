import { RecentKeys } from "#common";
import type { AnswerStatus } from "../../protocol/index.ts";
import type { FailedRequest } from "../../records.ts";
import { ChatCore } from "../client-hub.ts";
import { TYPES } from "../constants/public-types.ts";
import type { ProtocolData, SendOptions } from "../packets/packet.ts";
import { ChatError } from "../errors/chat-error.ts";
import { ERROR_CODE } from "../errors/error-codes.ts";
import { DeviceEvent, EVENT, InnerEvent } from "../events/event-names.ts";
import { getMiniApp } from "../mini-app/mini-app.ts";
import { ConnectionAddress } from "../packets/connection-address.ts";
import { areBinaryFramesSupported, encodeFrame, isTooLong } from "../packets/frame-codec.ts";
import { generateProtocolData, getRequestId } from "../packets/packet-builder.ts";
import { getSteadyTime } from "../timing/steady-clock.ts";
import { IS_WORKER_AVAILABLE } from "../utils/platform.ts";
import { safeStringify } from "../utils/safe-json.ts";
import { ConnectionDiagnosis } from "./diagnosis.ts";
import { PendingRequests, type PendingRequest } from "./pending-requests.ts";
import { Reconnection } from "./reconnection.ts";
import { SocketAdapter, type SocketEvents } from "./sockets/socket-adapter.ts";

const TASK_ID = "channel";
const TASK_INTERVAL_MS = 1_000;
const SILENCE_BEFORE_HEARTBEAT_MS = 10_000;
const HEARTBEAT_TIMEOUT_MS = 3_000;
const PAUSE_AFTER_USELESS_CONNECTION_MS = 5_000;
/** Slow lines need several seconds. Platforms wait up to two minutes for an address that does not answer at all. */
const CONNECTION_TIMEOUT_MS = 10_000;

/** The service holds no more unconfirmed pushes for one client than this. */
const REMEMBERED_PUSHES = 1_000;

/** A service closes a connection with this code when a frame is longer than it takes. */
const CLOSE_FRAME_TOO_LONG = 1009;

const HEARTBEAT_COMMAND = "heartbeat.alive";

const { NET_STATE_CONNECTED: CONNECTED, NET_STATE_DISCONNECTED: DISCONNECTED } = TYPES;

type ConnectState = typeof CONNECTED | typeof DISCONNECTED;

/** Configuration and report commands have names of their own for the error of an answer. */
type AnswerError = Partial<AnswerStatus> & {
  readonly int32_error_code?: number;
  readonly str_error_message?: string;
};

interface PushBody {
  readonly NeedAck?: number;
  readonly SessionData?: string;
}

/**
 * The only connection to the messaging service. It matches answers to requests, hands on everything
 * else as a push, and heals by itself: a lost, silent or useless socket is replaced, waiting requests
 * are sent again, and `InnerEvent.RECONNECTED` asks for a new login, without which the service says nothing.
 */
export class ChatChannel {
  private _socketAdapter: SocketAdapter | undefined;
  /** Empty before the start and after the end. */
  private _url = "";
  private _isBinarySupported = true;
  private readonly _pendingRequests = new PendingRequests();
  /** The state that the application was told last. */
  private _currentConnectState: ConnectState = CONNECTED;
  /** From the loss of a socket until the next one opens, whoever opens it. */
  private _isReconnecting = false;
  /** Since the present socket was made. */
  private hasNetworkChanged = false;
  private readonly silenceBeforeHeartbeatMs =
    getMiniApp()?.silenceBeforeHeartbeatMs ?? SILENCE_BEFORE_HEARTBEAT_MS;
  private _nextHeartbeatAt = 0;
  private _lastTickAt = getSteadyTime();
  private _isHeartbeatInProgress = false;
  /** A push comes again when the connection was lost before its acknowledgement arrived. */
  private acknowledgedPushes = new RecentKeys(REMEMBERED_PUSHES);
  private _connectionStartTime = 0;
  private _connectionEstablishedTime = 0;
  private readonly _beforeSendInterceptors: ((command: string) => void)[] = [];

  private readonly address = new ConnectionAddress();
  private readonly reconnection = new Reconnection(
    () => this.reconnect(),
    () => this.getTimeLeftToConnect(),
  );
  private readonly diagnosis = new ConnectionDiagnosis();

  init(): void {
    const { taskScheduler, notificationCenter } = ChatCore;
    taskScheduler.addTask({
      id: TASK_ID,
      intervalMs: TASK_INTERVAL_MS,
      callback: this.handleTick,
      context: this,
    });
    notificationCenter.subscribeInnerEvent(
      DeviceEvent.NETWORK_STATUS_CHANGE,
      this.handleNetworkChange,
      this,
    );
    notificationCenter.subscribeInnerEvent(
      DeviceEvent.ACTIVITY_STATUS_CHANGE,
      this.handleActivityChange,
      this,
    );

    this._isBinarySupported = areBinaryFramesSupported();
    this._url = this.address.getFirst(this._isBinarySupported);
    this.reconnection.start(CONNECTION_TIMEOUT_MS);
    this.openSocket();
  }

  /** For good: the next client has a channel of its own. */
  dispose(): void {
    console.debug("ChatChannel.dispose");
    this.disconnect();
    this._socketAdapter = undefined;
    this._url = "";
    this.acknowledgedPushes = new RecentKeys(REMEMBERED_PUSHES);
    this._pendingRequests.rejectWhere(() => true, failure("NETWORK_ERROR"));
  }

  connect(): void {
    const adapter = new SocketAdapter(this._url);
    this._socketAdapter = adapter;
    this.hasNetworkChanged = false;
    this._connectionEstablishedTime = 0;
    this._connectionStartTime = getSteadyTime();
    adapter.on("connect", this.handleConnect, this);
    adapter.on("message", this.handleMessage, this);
    adapter.on("close", this.handleClose, this);
    adapter.on("error", this.handleError, this);
    adapter.on("sendFail", this.handleSendFail, this);
    this.log("connect", `worker:${IS_WORKER_AVAILABLE} url:${this._url}`);
  }

  disconnect(): void {
    this.log("disconnect");
    this._socketAdapter?.disconnect();
  }

  /** Replaces the connection at once, by one to the next address. */
  reconnect(): void {
    this.log("reconnect", `state:${this._currentConnectState}`);
    this._url = this.address.getNext(this._isBinarySupported);
    // Also a connection that still works is lost from here on: what it would have brought is to be fetched.
    this.handleLoss("replaced");
    this.disconnect();
    this.openSocket();
  }

  /** Replaces a connection that is open but of no use, such as one on which the login failed, after a pause. */
  reconnectLater(): void {
    if (this._socketAdapter?.isConnected()) {
      this.reconnection.start(PAUSE_AFTER_USELESS_CONNECTION_MS);
    }
  }

  getSocketAdapter(): SocketAdapter | undefined {
    return this._socketAdapter;
  }

  isPrivateNetWork(): boolean {
    const { proxyServer, fileDownloadProxy } = ChatCore.store.get("instance") ?? {};
    return Boolean(proxyServer) && !fileDownloadProxy;
  }

  /** The check gets the last word of each command and refuses a send by throwing. */
  registerBeforeSendInterceptor(check: (command: string) => void, context?: unknown): void {
    this._beforeSendInterceptors.push(check.bind(context));
  }

  /** Resolves with the answer's body; rejects with a `FailedRequest`. Throws when a check refuses the request, or it is too long. */
  sendPacket(
    packet: ProtocolData,
    options: SendOptions & { readonly requestId: string },
  ): Promise<unknown>;
  /** Without a request ID nobody waits, and there is no promise. */
  sendPacket(packet: ProtocolData, options?: SendOptions): Promise<unknown> | undefined;
  sendPacket(packet: ProtocolData, options: SendOptions = {}): Promise<unknown> | undefined {
    if (!packet) {
      ChatCore.ssoLog.warn("sendPacket", "ChatChannel.sendPacket the packet is empty");
      return undefined;
    }
    if (!this._url) {
      const message = "The client has been destroyed";
      throw new ChatError({ code: ERROR_CODE.NETWORK_ERROR, message });
    }

    // Checks know a command by its last word.
    const { servcmd } = packet.head;
    const command = servcmd.includes(".") ? servcmd.slice(servcmd.lastIndexOf(".") + 1) : "";
    for (const check of this._beforeSendInterceptors) check(command);

    const text = JSON.stringify(packet);
    if (isTooLong(text)) {
      const message = "The request is longer than the service takes";
      throw new ChatError({ code: ERROR_CODE.MESSAGE_TOO_LONG, message });
    }

    const answer = options.requestId
      ? this._pendingRequests.add(options.requestId, packet.head, text, options)
      : undefined;
    this.sendText(text);
    return answer;
  }

  /** Ends every waiting request of a user who is logged out, and forgets the news that they were told. */
  rejectPendingRequests(): void {
    this.acknowledgedPushes = new RecentKeys(REMEMBERED_PUSHES);
    this._pendingRequests.rejectWhere(belongsToUser, failure("LOGGED_OUT"));
  }

  private sendText(text: string): void {
    this._socketAdapter?.send(encodeFrame(text, this._isBinarySupported));
  }

  /** A socket that cannot even be made is treated like one that is lost at once. */
  private openSocket(): void {
    try {
      this.connect();
    } catch (error) {
      this._socketAdapter = undefined;
      ChatCore.ssoLog.warn(`ChatChannel could not connect. error: ${safeStringify(error)}`);
      this.handleLoss("connect failed");
    }
  }

  private handleMessage(text: SocketEvents["message"]): void {
    // Exact to a second, and nothing is reckoned for each of many messages.
    this._nextHeartbeatAt = this._lastTickAt + this.silenceBeforeHeartbeatMs;

    const packet = parsePacket(text);
    if (!packet?.head) return;

    const request = this._pendingRequests.take(packet.head);
    if (request) this._handleRequestResponse(request, packet.body);
    else this._handlePushMessage(packet);
  }

  private _handleRequestResponse(request: PendingRequest, body: unknown): void {
    const { ErrorCode, ErrorInfo, int32_error_code, str_error_message } = (body ??
      {}) as AnswerError;
    const errorCode = Number(ErrorCode || int32_error_code || 0);
    if (errorCode === 0 || !request.shouldRejectOnError) {
      request.resolve(body);
      return;
    }

    const errorInfo = ErrorInfo || str_error_message || "";
    // Never to be logged: the head holds the user's signature or session key.
    const { requestHead } = request;
    ChatCore.notificationCenter.emitInnerEvent(InnerEvent.ERROR, {
      errorCode,
      errorInfo,
      requestHead,
    });
    request.reject({ errorCode, errorInfo });
  }

  private _handlePushMessage(packet: ProtocolData): void {
    const { NeedAck, SessionData } = (packet.body ?? {}) as PushBody;
    if (NeedAck === 1) {
      void this.sendPacket(
        generateProtocolData({
          servcmd: "openim.ws_msg_push_ack",
          data: { SessionData: SessionData ?? "" },
        }),
      );
      if (SessionData && !this.acknowledgedPushes.add(SessionData)) return;
    }
    ChatCore.notificationCenter.emitPush(packet);
  }

  private handleTick(): void {
    const now = getSteadyTime();
    this._lastTickAt = now;
    const lateCount = this._pendingRequests.rejectWhere(
      ({ timestamp, timeout }) => now - timestamp >= timeout,
      failure("NETWORK_TIMEOUT"),
    );
    if (lateCount > 0 && !this.isPrivateNetWork()) this.diagnosis.start(this._url);
    void this.sendHeartbeatIfDue();
  }

  private async sendHeartbeatIfDue(): Promise<void> {
    const isDue = getSteadyTime() >= this._nextHeartbeatAt && !this._isHeartbeatInProgress;
    if (!isDue || !this._socketAdapter?.isConnected()) return;

    this._isHeartbeatInProgress = true;
    try {
      const packet = generateProtocolData({ servcmd: HEARTBEAT_COMMAND, data: {} });
      const requestId = getRequestId(packet.head);
      const timeout = Math.max(HEARTBEAT_TIMEOUT_MS, this._pendingRequests.getLongestWait());
      await this.sendPacket(packet, { requestId, timeout });
    } catch (error) {
      if (!this._url) return;

      const isOnline = ChatCore.store.get("netWorkMonitor")?.isNetworkOnline;
      this.log("sendHeartbeatError", `isNetworkOnline:${isOnline} error:${safeStringify(error)}`);
      this._pendingRequests.handleSilence();
      this.handleLoss("heartbeat failed");
    } finally {
      this._isHeartbeatInProgress = false;
    }
  }

  private handleConnect(event: SocketEvents["connect"]): void {
    this._connectionEstablishedTime = getSteadyTime();
    const costTime = this._connectionEstablishedTime - this._connectionStartTime;
    this.log("onConnect", `cost:${costTime} event:${safeStringify(event)}`);

    const waiting = this._pendingRequests.restart(failure("NETWORK_ERROR"));
    if (this._isReconnecting) {
      this.log("reconnectSuccess");
      this._isReconnecting = false;
      // The new login goes first: what was kept for the user is older than what waits here.
      ChatCore.notificationCenter.emitInnerEvent(InnerEvent.RECONNECTED);
    }
    for (const text of waiting) this.sendText(text);
    void this.sendHeartbeatIfDue();
    this.reconnection.stop();
    this.announceState(CONNECTED, "connected");
  }

  private handleClose(event: SocketEvents["close"]): void {
    const { code, reason } = readCloseReport(event);
    const duration =
      this._connectionEstablishedTime && getSteadyTime() - this._connectionEstablishedTime;
    this.log("onClose", `duration:${duration} code:${code} reason:${reason}`);
    // Sent again, it would end every further connection, too.
    if (code === CLOSE_FRAME_TOO_LONG) {
      this._pendingRequests.rejectLongest(failure("MESSAGE_TOO_LONG"));
    }
    this.handleLoss("closed");
  }

  private handleError(error: SocketEvents["error"]): void {
    this.log("onError", `error:${safeStringify(error)}`);
    this.handleLoss("error");
  }

  private handleSendFail(error: SocketEvents["sendFail"]): void {
    this.log("onSendFail", `error:${safeStringify(error)}`);
    this.handleLoss("send failed");
  }

  private handleLoss(reason: string): void {
    this._isReconnecting = true;
    if (!this.announceState(DISCONNECTED, reason)) return;

    this._pendingRequests.renew();
    ChatCore.notificationCenter.emitInnerEvent(InnerEvent.SOCKET_DISCONNECTED);
    this.reconnection.start();
  }

  /** An attempt that began on another network is not worth waiting for. */
  private getTimeLeftToConnect(): number {
    const connectingTime = this._socketAdapter?.getConnectingTime();
    if (connectingTime === undefined || this.hasNetworkChanged) return 0;
    return CONNECTION_TIMEOUT_MS - connectingTime;
  }

  /** The application is told nothing before the connection is replaced: this is a guess. */
  private handleNetworkChange(report: { isNetworkOnline: boolean; networkType: string }): void {
    this.log("networkStatusChange", safeStringify(report));
    this.hasNetworkChanged = true;
    const isOnline = report.isNetworkOnline && report.networkType !== "none";
    if (isOnline !== (this._currentConnectState === CONNECTED)) this.reconnection.start();
  }

  private handleActivityChange({ isActive }: { isActive: boolean }): void {
    ChatCore.ssoLog.debug("activityStatusChange", `ChatChannel isActive:${isActive}`);
    if (this._socketAdapter?.isSocketClosed()) this.handleLoss("closed while inactive");
    // Whoever comes back must not wait for the end of a pause that was meant for the background.
    if (isActive && this._currentConnectState === DISCONNECTED) this.reconnection.start();
  }

  /** Answers whether the state is new to the application. */
  private announceState(state: ConnectState, reason: string): boolean {
    const previous = this._currentConnectState;
    if (state === previous) return false;

    this.log("handleConnectStateChange", `from:${previous} to:${state} reason:${reason}`);
    this._currentConnectState = state;
    const name = EVENT.NET_STATE_CHANGE;
    ChatCore.notificationCenter.emitOuterEvent(name, { name, data: { state } });
    return true;
  }

  private log(method: string, details = ""): void {
    const socketID = this._socketAdapter?.getId();
    ChatCore.ssoLog.info(method, `ChatChannel.${method} socketID:${socketID} ${details}`);
  }
}

/** A text that cannot be read may hold keys or chat texts, and so may the parser's message: neither is logged. */
function parsePacket(text: string): ProtocolData | undefined {
  try {
    return JSON.parse(text);
  } catch (error) {
    ChatCore.ssoLog.info(
      "jsonParseError",
      `ChatChannel.jsonParseError length:${text.length} error:${(error as Error).name}`,
    );
    return undefined;
  }
}

/** Reports are sent under nobody's name, and the heartbeat belongs to the connection. */
function belongsToUser({ requestHead }: PendingRequest): boolean {
  return (
    Boolean(requestHead.a2 || requestHead.usersig) && requestHead.servcmd !== HEARTBEAT_COMMAND
  );
}

function failure(
  name: "LOGGED_OUT" | "MESSAGE_TOO_LONG" | "NETWORK_ERROR" | "NETWORK_TIMEOUT",
): FailedRequest {
  return { errorCode: ERROR_CODE[name], errorInfo: name };
}

/** The page's socket reports the closing itself; the worker's report comes as a message around it. */
function readCloseReport(event: unknown): { code?: number; reason?: string } {
  const report = event as { code?: number; reason?: string; data?: { code?: number } };
  return report.data ?? report;
}
