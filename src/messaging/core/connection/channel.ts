import type { AnswerStatus } from "../../protocol/index.ts";
import type { FailedRequest } from "../../records.ts";
import { ChatCore } from "../client-hub.ts";
import { TYPES } from "../constants/public-types.ts";
import type * as services from "../core-services.ts";
import type { ProtocolData, SendOptions } from "../core-services.ts";
import { ERROR_CODE } from "../errors/error-codes.ts";
import { DeviceEvent, EVENT, InnerEvent } from "../events/event-names.ts";
import { ConnectionAddress } from "../packets/connection-address.ts";
import {
  areBinaryFramesSupported,
  decodeFrame,
  encodeFrame,
  type Frame,
} from "../packets/frame-codec.ts";
import { generateProtocolData, getRequestId } from "../packets/packet-builder.ts";
import { IN_UNI_NATIVE_APP, IS_WORKER_AVAILABLE } from "../utils/platform.ts";
import { safeStringify } from "../utils/safe-json.ts";
import { ConnectionDiagnosis } from "./diagnosis.ts";
import { PendingRequests, type PendingRequest } from "./pending-requests.ts";
import { Reconnection } from "./reconnection.ts";
import { SocketAdapter, type SocketEvents } from "./sockets/socket-adapter.ts";

const TASK_ID = "channel";
const TASK_INTERVAL_MS = 1_000;
const SILENCE_BEFORE_HEARTBEAT_MS = IN_UNI_NATIVE_APP ? 5_000 : 10_000;
const HEARTBEAT_TIMEOUT_MS = 3_000;
const PAUSE_AFTER_USELESS_CONNECTION_MS = 5_000;
/** Platforms wait up to two minutes for an address that does not answer at all. */
const FIRST_CONNECTION_TIMEOUT_MS = 10_000;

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
export class ChatChannel implements services.ChatChannel {
  private _socketAdapter: SocketAdapter | undefined;
  private _url = "";
  private _isBinarySupported = true;
  private readonly _pendingRequests = new PendingRequests();
  /** The state that the application was told last. */
  private _currentConnectState: ConnectState = CONNECTED;
  /** From the loss of a socket until the next one opens, whoever opens it. */
  private _isReconnecting = false;
  private _nextHeartbeatAt = 0;
  private _isHeartbeatInProgress = false;
  private _connectionStartTime = 0;
  private _connectionEstablishedTime = 0;
  private _connectionId = -1;
  private _beforeSendInterceptors: ((command: string) => void)[] = [];

  private readonly address = new ConnectionAddress();
  private readonly reconnection = new Reconnection(() => this.reconnect());
  private readonly diagnosis = new ConnectionDiagnosis();

  init(): void {
    ChatCore.taskScheduler.addTask({
      id: TASK_ID,
      intervalMs: TASK_INTERVAL_MS,
      callback: this.handleTick,
      context: this,
    });
    this._isBinarySupported = areBinaryFramesSupported();
    this._url = this.address.getFirst(this._isBinarySupported);

    const { notificationCenter } = ChatCore;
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
    this.reconnection.start(FIRST_CONNECTION_TIMEOUT_MS);
    this.openSocket();
  }

  dispose(): void {
    console.debug("ChatChannel.dispose");
    ChatCore.taskScheduler.removeTask(TASK_ID);
    this.reconnection.stop();

    const { notificationCenter } = ChatCore;
    notificationCenter.unSubscribeInnerEvent(
      DeviceEvent.NETWORK_STATUS_CHANGE,
      this.handleNetworkChange,
      this,
    );
    notificationCenter.unSubscribeInnerEvent(
      DeviceEvent.ACTIVITY_STATUS_CHANGE,
      this.handleActivityChange,
      this,
    );

    this.disconnect();
    this._socketAdapter = undefined;
    this._isReconnecting = false;
    this._isHeartbeatInProgress = false;
    this._pendingRequests.rejectWhere(() => true, failure("NETWORK_ERROR"));
    this._nextHeartbeatAt = 0;
    this.diagnosis.reset();
    this._url = "";
    this._currentConnectState = CONNECTED;
    // The plug-ins that registered them are installed, and register them, anew with the next client.
    this._beforeSendInterceptors = [];
  }

  connect(): void {
    const adapter = new SocketAdapter(this._url);
    this._socketAdapter = adapter;
    this._connectionEstablishedTime = 0;
    this._connectionStartTime = Date.now();
    this._connectionId = adapter.getId();
    adapter.on("connect", this.handleConnect, this);
    adapter.on("message", this.handleMessage, this);
    adapter.on("close", this.handleClose, this);
    adapter.on("error", this.handleError, this);
    adapter.on("sendFail", this.handleSendFail, this);
    this.log("connect", `worker:${IS_WORKER_AVAILABLE} id:${this._connectionId} url:${this._url}`);
  }

  disconnect(): void {
    const adapter = this._socketAdapter;
    if (!adapter) return;

    this.log("disconnect", `id:${adapter.getId()}`);
    adapter.off("connect", this.handleConnect, this);
    adapter.off("message", this.handleMessage, this);
    adapter.off("close", this.handleClose, this);
    adapter.off("error", this.handleError, this);
    adapter.off("sendFail", this.handleSendFail, this);
    adapter.disconnect();
  }

  reconnect(): void {
    this.log(
      "reconnect",
      `isReconnecting:${this._isReconnecting} state:${this._currentConnectState}`,
    );
    const isDisposed = !this._url;
    if (isDisposed) return;

    this._url = this.address.getNext(this._isBinarySupported);
    this._isReconnecting = true;
    this.disconnect();
    this.openSocket();
  }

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

  registerBeforeSendInterceptor(check: (command: string) => void, context?: unknown): void {
    this._beforeSendInterceptors.push(check.bind(context));
  }

  sendPacket(
    packet: ProtocolData,
    options: SendOptions & { readonly requestId: string },
  ): Promise<unknown>;
  sendPacket(packet: ProtocolData, options?: SendOptions): Promise<unknown> | undefined;
  sendPacket(packet: ProtocolData, options: SendOptions = {}): Promise<unknown> | undefined {
    if (!packet) {
      ChatCore.ssoLog.warn("sendPacket", "ChatChannel.sendPacket the packet is empty");
      return undefined;
    }

    this.runBeforeSendChecks(packet.head.servcmd);
    const text = JSON.stringify(packet);
    const answer = options.requestId
      ? this._pendingRequests.add(options.requestId, packet.head, text, options)
      : undefined;
    this.sendText(text);
    return answer;
  }

  rejectPendingRequests(): void {
    this._pendingRequests.rejectWhere(belongsToUser, failure("LOGGED_OUT"));
  }

  private runBeforeSendChecks(servcmd: string): void {
    if (this._beforeSendInterceptors.length === 0) return;

    const dot = servcmd.lastIndexOf(".");
    const command = dot === -1 ? "" : servcmd.slice(dot + 1);
    for (const check of this._beforeSendInterceptors) check(command);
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

  private handleMessage({ data }: SocketEvents["message"]): void {
    this._nextHeartbeatAt = Date.now() + SILENCE_BEFORE_HEARTBEAT_MS;

    const packet = parseFrame(data);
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
    }
    ChatCore.notificationCenter.emitInnerEvent(packet.head.servcmd, packet);
  }

  private handleTick(): void {
    this.rejectLateRequests();
    void this.sendHeartbeatIfDue();
  }

  private rejectLateRequests(): void {
    const now = Date.now();
    const lateCount = this._pendingRequests.rejectWhere(
      ({ timestamp, timeout }) => now - timestamp >= timeout,
      failure("NETWORK_TIMEOUT"),
    );
    if (lateCount > 0 && !this.isPrivateNetWork()) this.diagnosis.start(this._url);
  }

  private async sendHeartbeatIfDue(): Promise<void> {
    const isDue = Date.now() >= this._nextHeartbeatAt && !this._isHeartbeatInProgress;
    if (!isDue || !this._socketAdapter?.isConnected()) return;

    this._isHeartbeatInProgress = true;
    try {
      const packet = generateProtocolData({ servcmd: HEARTBEAT_COMMAND, data: {} });
      const requestId = getRequestId(packet.head);
      await this.sendPacket(packet, { requestId, timeout: HEARTBEAT_TIMEOUT_MS });
    } catch (error) {
      this.handleFailedHeartbeat(error);
    } finally {
      this._isHeartbeatInProgress = false;
    }
  }

  private handleFailedHeartbeat(error: unknown): void {
    if (!this._socketAdapter) return;

    const isOnline = ChatCore.store.get("netWorkMonitor")?.isNetworkOnline;
    this.log("sendHeartbeatError", `isNetworkOnline:${isOnline} error:${safeStringify(error)}`);
    this.handleLoss("heartbeat failed");
  }

  private handleConnect({ socketId, event }: SocketEvents["connect"]): void {
    this._connectionId = socketId;
    this._connectionEstablishedTime = Date.now();
    const costTime = this._connectionEstablishedTime - this._connectionStartTime;
    this.log("onConnect", `cost:${costTime} id:${socketId} event:${safeStringify(event)}`);

    this._checkPendingRequestsAndResend();
    void this.sendHeartbeatIfDue();
    if (this._isReconnecting) {
      this.log("reconnectSuccess", `id:${socketId}`);
      this._isReconnecting = false;
      ChatCore.notificationCenter.emitInnerEvent(InnerEvent.RECONNECTED);
    }
    this.reconnection.stop();
    this._handleConnectStateChange(CONNECTED, { shouldAnnounce: true, reason: "connected" });
  }

  private _checkPendingRequestsAndResend(): void {
    if (ChatCore.ssoLog.isDebugOn()) {
      ChatCore.ssoLog.debug(
        "_checkPendingRequestsAndResend",
        `ChatChannel._checkPendingRequestsAndResend isReconnecting:${this._isReconnecting} count:${this._pendingRequests.size}`,
      );
    }
    for (const text of this._pendingRequests.restart(failure("NETWORK_ERROR"))) this.sendText(text);
  }

  private handleClose({ socketId, event }: SocketEvents["close"]): void {
    const { code, reason } = readCloseReport(event);
    const duration =
      this._connectionEstablishedTime && Date.now() - this._connectionEstablishedTime;
    this.log(
      "onClose",
      `id:${socketId} current:${this._connectionId} duration:${duration} code:${code} reason:${reason}`,
    );
    if (socketId === this._connectionId) this.handleLoss("closed");
  }

  private handleError({ socketId, error }: SocketEvents["error"]): void {
    this.logFailure("onError", socketId, error);
    if (socketId === this._connectionId) this.handleLoss("error");
  }

  private handleSendFail({ socketId, error }: SocketEvents["sendFail"]): void {
    this.logFailure("onSendFail", socketId, error);
    if (socketId === this._connectionId) this.handleLoss("send failed");
  }

  private handleLoss(reason: string): void {
    this._isReconnecting = true;
    this._handleConnectStateChange(DISCONNECTED, {
      shouldAnnounce: true,
      shouldReconnect: true,
      reason,
    });
  }

  private handleNetworkChange(report: { isNetworkOnline: boolean; networkType: string }): void {
    this.log("networkStatusChange", safeStringify(report));
    const isOnline = report.isNetworkOnline && report.networkType !== "none";
    this._handleConnectStateChange(isOnline ? CONNECTED : DISCONNECTED, {
      shouldReconnect: true,
      reason: "network changed",
    });
  }

  private handleActivityChange({ isActive }: { isActive: boolean }): void {
    if (ChatCore.ssoLog.isDebugOn()) {
      ChatCore.ssoLog.debug("activityStatusChange", `ChatChannel isActive:${isActive}`);
    }
    if (this._socketAdapter?.isSocketClosed()) this.handleLoss("closed while inactive");
    // Whoever comes back must not wait for the end of a pause that was meant for the background.
    if (isActive && this._currentConnectState === DISCONNECTED) this.reconnection.start();
  }

  private _handleConnectStateChange(
    state: ConnectState,
    {
      shouldAnnounce = false,
      shouldReconnect = false,
      reason,
    }: { shouldAnnounce?: boolean; shouldReconnect?: boolean; reason: string },
  ): void {
    const previous = this._currentConnectState;
    if (state === previous) return;

    this.log(
      "handleConnectStateChange",
      `from:${previous} to:${state} announce:${shouldAnnounce} reconnect:${shouldReconnect} reason:${reason}`,
    );
    if (shouldAnnounce) {
      this._currentConnectState = state;
      ChatCore.notificationCenter.emitOuterEvent(EVENT.NET_STATE_CHANGE, {
        name: EVENT.NET_STATE_CHANGE,
        data: { state },
      });
      if (state === DISCONNECTED) {
        ChatCore.notificationCenter.emitInnerEvent(InnerEvent.SOCKET_DISCONNECTED);
      }
    }
    if (shouldReconnect) this.reconnection.start();
  }

  private logFailure(method: string, socketId: number, error: unknown): void {
    this.log(
      method,
      `id:${socketId} current:${this._connectionId} isReconnecting:${this._isReconnecting} error:${safeStringify(error)}`,
    );
  }

  private log(method: string, details: string): void {
    ChatCore.ssoLog.info(method, `ChatChannel.${method} ${details}`);
  }
}

/** A frame that cannot be read may hold keys or chat texts, and so may the parser's message: neither is logged. */
function parseFrame(frame: Frame): ProtocolData | undefined {
  try {
    return JSON.parse(decodeFrame(frame));
  } catch (error) {
    const length = typeof frame === "string" ? frame.length : frame.byteLength;
    ChatCore.ssoLog.info(
      "jsonParseError",
      `ChatChannel.jsonParseError length:${length} error:${(error as Error).name}`,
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

function failure(name: "LOGGED_OUT" | "NETWORK_ERROR" | "NETWORK_TIMEOUT"): FailedRequest {
  return { errorCode: ERROR_CODE[name], errorInfo: name };
}

/** The page's socket reports the closing itself; the worker's report comes as a message around it. */
function readCloseReport(event: unknown): { code?: number; reason?: string } {
  const report = event as { code?: number; reason?: string; data?: { code?: number } };
  return report.data ?? report;
}
