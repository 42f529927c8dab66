/*
 * Keeps a WebSocket to the service open for a room and turns its frames into events. connect()
 * retries until a socket opens; the greeting then fills the signal info, and a successful join
 * adds the relays and the tinyId that later frames carry. A loss, a new network or a silent socket
 * lead to replaceSocket(), which drops the old socket and starts reconnect(): connect, ask for the
 * place in the room, then emit ONLINE or let the room join anew. close() aborts the current
 * controller, which ends running attempts and pauses.
 */
import { Emitter, parseRecord } from "#common";

import { ConnectionState } from "../../base/enums.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import type { ConnectionStateChange } from "../../base/internal-events.ts";
import { setServerTimeOffset } from "../../base/network-clock.ts";
import { listenForNewNetwork } from "../../base/platform/network-type.ts";
import { ConnectionKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { extraSignalParams } from "../../base/settings.ts";
import { getStringByteLength, stringify } from "../../base/text-forms.ts";
import { waitFor } from "../../base/waiting.ts";
import {
  AnswerCode,
  CloseCode,
  SIGNAL_PATH,
  SignalCommand,
  SignalCommandCode,
  type BackupRelay,
  type IncomingSignalFrame,
  type JoinAnswer,
  type OutgoingSignalFrame,
  type ReconnectRequest,
  type SetupPush,
} from "../../protocol/index.ts";
import { longestWaits, signalSocketRule } from "../connection-rules.ts";
import type { Room } from "../room.ts";
import { setIsNeedToSchedule } from "../schedule.ts";
import {
  getSignalEvent,
  quietSignalCodes,
  SignalChannelEvent,
  SignalResponseEvent,
  type SignalChannelEvents,
  type SignalInfo,
  type SignalResponse,
} from "./commands.ts";
import { createSetupError, openFirstSocket } from "./first-socket.ts";
import {
  createAbortError,
  SignalRequests,
  type RepeatedSignalRequest,
  type SignalRequest,
} from "./requests.ts";

const MAX_IDLE_SECONDS = 3600;
/** What answers hold and logs must not. */
const SECRETS = ["password", "credential", "reportToken"];

type SignalRoom = Pick<
  Room,
  | "enableSPC"
  | "proxy_ws"
  | "scheduleResult"
  | "joinParams"
  | "roomId"
  | "useStringRoomId"
  | "isJoining"
  | "isJoined"
  | "isLeft"
  | "isDestroyed"
  | "getLogger"
  | "schedule"
  | "getSignalChannelUrl"
  | "syncUserList"
  | "checkConnectionsToReconnect"
  | "reJoin"
>;

export interface SignalChannelOptions {
  room: SignalRoom;
  sdkAppId: number;
  userId: string;
  userSig: string;
  /** Scheme and host of the service and of its stand-in. */
  url: string;
  backupUrl: string;
  /** The host that a proxy for everything is to reach. */
  signalDomainWhenUnifiedProxy?: string;
}

/**
 * Channels spread this shallowly and so begin with the same bakRelayIps array: replace that array,
 * never push into it.
 */
const NO_SIGNAL_INFO: Readonly<SignalInfo> = {
  clientIp: "",
  signalIp: "",
  relayIp: "",
  relayInnerIp: "",
  relayPort: 0,
  bakRelayIps: [],
};

/** A room's line to the service: what comes in is told as events, and whenever a socket is lost there is a new one. */
export class SignalChannel extends Emitter<SignalChannelEvents> {
  /** Those of the page that stay open between two calls. */
  private static readonly keptAliveChannels = new Set<SignalChannel>();

  readonly sdkAppId: number;
  readonly userId: string;
  keepAlive = false;
  /** Of the signal link in milliseconds; the network-quality monitor writes it. */
  rtt = 0;
  bytesSent = 0;
  bytesReceived = 0;

  private readonly room: SignalRoom;
  private readonly userSig: string;
  private url: string;
  private backupUrl: string;
  private readonly signalDomain: string | undefined;
  private readonly log: ScopedLogger;
  private readonly requests: SignalRequests;

  private socket: WebSocket | undefined;
  private state: ConnectionStateChange["state"] = ConnectionState.DISCONNECTED;
  private signalInfo = { ...NO_SIGNAL_INFO };
  /**
   * Not reset by close() or by a new socket, so a seq stands for one frame in the channel's whole
   * life and a late answer can't match a newer request.
   */
  private lastSeq = 0;
  /**
   * With -Infinity, "now minus this time" is infinite, so what hasn't happened yet never counts as
   * recent. The same holds for the three times below.
   */
  private lastMessageTime = -Infinity;
  private openTime = -Infinity;
  private newNetworkTime = -Infinity;
  private newWayTime = -Infinity;
  private connectStartTime = 0;
  /** Ends whatever tries to connect. */
  private connecting = new AbortController();
  /**
   * Also keeps a second reconnection from starting beside the first. After a refusal it stays true
   * until close() clears it.
   */
  private isReconnecting = false;
  private isFirstConnectionCounted = false;
  private isDestroyed = false;
  private idleTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Set only while pause() is waiting.
   */
  private endPause: (() => void) | undefined;
  private readonly stopListening: () => void;

  constructor(options: SignalChannelOptions) {
    super();
    this.room = options.room;
    this.sdkAppId = options.sdkAppId;
    this.userId = options.userId;
    this.userSig = options.userSig;
    this.url = options.url;
    this.backupUrl = options.backupUrl;
    this.signalDomain = options.signalDomainWhenUnifiedProxy;
    this.log = this.room
      .getLogger()
      .createChild({ id: "ws", userId: this.userId, sdkAppId: this.sdkAppId });
    // Functions rather than values, because the socket and the flags change during the life of the
    // requests that ask for them.
    const line = {
      getSocket: () => this.socket,
      isReconnecting: () => this.isReconnecting,
      isNeeded: () => this.room.isJoined && !this.isDestroyed,
    };
    this.requests = new SignalRequests(this, line, this.log);
    this.decideKeepAlive();
    this.stopListening = listenForNewNetwork(() => this.handleNewNetwork());
  }

  get isConnected(): boolean {
    return this.state === ConnectionState.CONNECTED;
  }

  get isConnecting(): boolean {
    return this.state === ConnectionState.CONNECTING;
  }

  /** Connected, and something was heard in the last 12 s. */
  get isOnline(): boolean {
    return this.isConnected && Date.now() - this.lastMessageTime < signalSocketRule.longestSilence;
  }

  /** A new socket has just taken the place of a lost one: what else hangs on the old way is lost, too. */
  get hasNewWay(): boolean {
    return this.isConnected && Date.now() - this.newWayTime < signalSocketRule.newWay;
  }

  getCurrentState(): ConnectionStateChange["state"] {
    return this.state;
  }

  getSignalInfo(): SignalInfo {
    // This is the live object: a later greeting or join writes into it, while close() puts a new
    // one in its place and leaves an old reference behind.
    return this.signalInfo;
  }

  /** The next relay to try, once. */
  getBackupRelayIpPair(): BackupRelay | undefined {
    const relay = this.signalInfo.bakRelayIps.shift();
    // A relay without a port, or with port 0, takes the port of the main relay: with 8000 there, a
    // relayPort of 0 becomes 8000. Once the list is empty the answer is undefined.
    return relay && { ...relay, relayPort: relay.relayPort || this.signalInfo.relayPort };
  }

  clearBakRelayIps(): void {
    this.signalInfo.bakRelayIps = [];
  }

  /** Tries until a socket is open; only closing the channel ends that. */
  async connect(timeout = longestWaits.socket): Promise<void> {
    if (this.isConnected) return;

    // Taken before the first wait, because close() puts a fresh controller in place; read later,
    // the signal would be one that was never aborted.
    const { signal } = this.connecting;
    this.log.info(
      `connect to [${this.url}, ${this.backupUrl}]${this.isRacing ? " race" : ""} timeout: ${timeout} keepAlive: ${Number(this.keepAlive)}`,
    );
    this.setState(ConnectionState.CONNECTING);
    this.connectStartTime = performance.now();
    // An attempt that close() has ended comes through here like a failed one: pause() returns at
    // once on the aborted signal, and the check after it throws.
    for (let retries = 1; !(await this.tryToConnect(timeout, signal)); retries++) {
      await this.pause(signal);
      if (signal.aborted || this.isDestroyed || this.room.isDestroyed) {
        throw createAbortError("connect");
      }
      this.log.warn(`retrying to connect ${retries}`);
      // Not awaited, so the next attempts may still go to the old addresses. If attemptsPerAddress
      // were 3, this would run after retries 3, 6, 9 and so on.
      if (retries % signalSocketRule.attemptsPerAddress === 0) void this.renewAddresses();
    }
  }

  /** Answers the frame's `seq`, or nothing when the frame couldn't go out. */
  send(command: SignalCommand, data: object = {}): number | undefined {
    // Nothing is queued: a frame that can't go out now is dropped, and sending it again is up to
    // SignalRequests.
    if (!this.socket || !this.isConnected || this.room.isLeft) return undefined;

    const frame: OutgoingSignalFrame = {
      cmd: command,
      data,
      userId: this.userId,
      tinyId: this.signalInfo.tinyId,
      seq: ++this.lastSeq,
    };
    const text = JSON.stringify(frame);
    this.socket.send(text);
    this.bytesSent += getStringByteLength(text);
    return frame.seq;
  }

  sendWaitForResponse<Event extends SignalResponseEvent>(
    request: SignalRequest<Event>,
  ): Promise<SignalResponse<Event>> {
    return this.requests.ask(request);
  }

  sendWaitForResponseWithRetry<Event extends SignalResponseEvent>(
    request: RepeatedSignalRequest<Event>,
  ): Promise<SignalResponse<Event>> {
    return this.requests.askRepeatedly(request);
  }

  /** For a socket that is open and yet silent. One that has just been opened gets its time. */
  async startReconnection(): Promise<void> {
    // With a limit of 12 s, a socket opened 5 s ago stays, and one opened 12 s ago is replaced.
    if (Date.now() - this.openTime >= signalSocketRule.longestSilence) await this.replaceSocket();
  }

  /** Keeps an open line for the next call; without one it closes after a while. */
  stopKeepAliveIn(seconds = MAX_IDLE_SECONDS): void {
    if (!this.keepAlive) return;

    this.log.info(`stopKeepAlive in ${seconds}s`);
    clearTimeout(this.idleTimer);
    // Either side may end the wait, the timer or a join, and each has to remove the other: a timer
    // left behind would close a line that is in use again.
    const stopWaiting = () => {
      clearTimeout(this.idleTimer);
      this.off(SignalResponseEvent.JOIN_ROOM_RESULT, handleJoin);
    };
    const handleJoin = ({ data }: SignalResponse<"join-room-result">) => {
      // A refused join doesn't count as use; the timer runs on.
      if (data.code !== AnswerCode.OK) return;

      this.log.info("stopKeepAlive clear timeout");
      stopWaiting();
    };
    this.on(SignalResponseEvent.JOIN_ROOM_RESULT, handleJoin);
    this.idleTimer = setTimeout(() => {
      this.keepAlive = false;
      this.log.info(`close due to not used ${seconds}s`);
      this.close();
      stopWaiting();
    }, seconds * 1000);
  }

  /** For good, unless the code says otherwise. */
  close(code: number = CloseCode.NORMAL): void {
    this.log.info("closed");
    clearTimeout(this.idleTimer);
    SignalChannel.keptAliveChannels.delete(this);
    // The abort ends the attempts and pauses of now. The fresh controller lets the same channel
    // connect again later, since an aborted signal can't be used twice.
    this.connecting.abort();
    this.connecting = new AbortController();
    this.isReconnecting = false;
    this.signalInfo = { ...NO_SIGNAL_INFO };
    this.bytesSent = 0;
    this.bytesReceived = 0;
    this.dropSocket(code);
    this.setState(ConnectionState.DISCONNECTED);
    // Emitted even when the channel was disconnected already and setState() stayed quiet: open
    // requests and those waiting for the line end on this event.
    this.emit(SignalChannelEvent.CLOSED);
  }

  destroy(): void {
    this.stopListening();
    this.close();
    // close() alone leaves the channel usable. With this flag, connect() throws after a failed
    // attempt instead of retrying, and failed requests are not repeated.
    this.isDestroyed = true;
  }

  /**
   * Besides the log line this decides three things that belong together: whether both hosts are
   * tried, whether SIGNAL_PATH is added to them, and whether the query says race=1.
   */
  private get isRacing(): boolean {
    return this.room.enableSPC && !this.room.proxy_ws;
  }

  private decideKeepAlive(): void {
    const { scheduleResult, joinParams, enableSPC } = this.room;
    // The schedule's number goes first; if it is 0 or missing, the join parameter counts. With a
    // capacity of 1 the first channel is kept, and a second finds size 1 and isn't, until close()
    // frees the place.
    const capacity = scheduleResult.config?.keepAliveClient || Number(joinParams?.keepAlive ?? 0);
    if (!enableSPC || SignalChannel.keptAliveChannels.size >= capacity) return;

    this.keepAlive = true;
    SignalChannel.keptAliveChannels.add(this);
  }

  private async tryToConnect(timeout: number, signal: AbortSignal): Promise<boolean> {
    const hosts = this.isRacing ? [this.url, this.backupUrl] : [this.url];
    // Two equal hosts become one address, so the same one isn't tried twice at once.
    const addresses = [...new Set(hosts)].map((host) => this.getAddress(host));
    try {
      await openFirstSocket({
        addresses,
        timeout,
        signal,
        take: (socket) => this.takeSocket(socket),
      });
      this.countFirstConnection();
      return true;
    } catch {
      // An attempt that was ended by close() is no failure: it is neither counted nor told.
      if (!signal.aborted) this.handleFailedAttempt();
      return false;
    }
  }

  private handleFailedAttempt(): void {
    const error = createSetupError("websocket onerror");
    this.log.error("no signal address could be reached");
    this.countFirstConnection({ error });
    // Ends the join's wait after a single failed attempt, although connect() itself goes on until
    // the channel is closed.
    if (this.room.isJoining) this.emit(SignalChannelEvent.SETUP_FAILED, error);
  }

  private countFirstConnection({ error }: { error?: Error } = {}): void {
    // Only the first outcome counts. If attempt 1 fails and attempt 2 succeeds, a failure is what
    // gets recorded.
    if (this.isFirstConnectionCounted) return;

    this.isFirstConnectionCounted = true;
    const key = ConnectionKVKey.SIGNAL_FIRST_CONNECTION;
    if (error) kvStatManager.addFailedEvent({ key, error });
    else kvStatManager.addSuccessEvent({ key });
  }

  /** Holds the signature: it never gets into a log. */
  private getAddress(host: string): string {
    const { isRacing, signalDomain } = this;
    // An undefined value leaves its parameter out, while 0 stays: a channel that isn't kept sends
    // keepAlive=0, and one without a signalDomain doesn't mention it. Only values are encoded, so
    // names have to be fit for a URL as they are.
    const query = [
      ["sdkAppId", this.sdkAppId],
      ["userId", this.userId],
      ["userSig", this.userSig],
      ["keepAlive", Number(this.keepAlive)],
      ["signalDomain", signalDomain],
      ...Object.entries(extraSignalParams),
      ["race", isRacing ? 1 : undefined],
    ]
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `${name}=${encodeURIComponent(value!)}`)
      .join("&");
    return `${host}${isRacing ? SIGNAL_PATH : ""}?${query}`;
  }

  private takeSocket(socket: WebSocket): void {
    this.socket = socket;
    this.openTime = Date.now();
    socket.onmessage = ({ data }) => this.handleMessage(data);
    socket.onerror = () => this.handleLoss("websocket onerror");
    socket.onclose = ({ code, reason, wasClean }) => {
      this.log.warn(`is closed code:${code} ${reason}`);
      // A clean, normal close is the service ending the line on purpose, so no new socket is
      // sought. Any other close counts as a loss.
      if (wasClean && code === CloseCode.NORMAL) this.handleGoodbye();
      else this.handleLoss("websocket onclose");
    };
    this.setState(ConnectionState.CONNECTED);
  }

  private handleGoodbye(): void {
    this.failJoin("websocket onclose");
    this.dropSocket(CloseCode.NORMAL);
    this.setState(ConnectionState.DISCONNECTED);
  }

  /**
   * An error is usually followed by a close event. The first of them drops the socket and its
   * handlers, so one loss isn't handled twice. If a listener closes the channel on the failed
   * join, replaceSocket() finds no socket and does nothing.
   */
  private handleLoss(message: string): void {
    this.failJoin(message);
    void this.replaceSocket();
  }

  /** The socket hangs on the old network, and it may take long until anybody says so. */
  private handleNewNetwork(): void {
    // Noted before the pause ends, so that the pauses that follow already use the length for a
    // settling network.
    this.newNetworkTime = Date.now();
    this.endPause?.();
    // A joining room has no place to take again yet, so the join fails instead. Without a socket
    // the other branch does nothing; a connect() that is already running goes on with its next
    // attempt.
    if (this.room.isJoining) this.failJoin("there is another network");
    else void this.replaceSocket();
  }

  private async replaceSocket(): Promise<void> {
    if (!this.socket) return;

    this.dropSocket(CloseCode.SILENT);
    // Comes after the socket is dropped and before reconnect(). If a reconnection is already
    // running, this event tells its askForPlace() that the new socket is gone, and the call below
    // returns at once.
    this.setState(ConnectionState.DISCONNECTED);
    await this.reconnect();
  }

  private failJoin(message: string): void {
    if (!this.room.isJoining) return;
    this.emit(SignalChannelEvent.SETUP_FAILED, createSetupError(message));
  }

  private dropSocket(code: number): void {
    const { socket } = this;
    if (!socket) return;

    this.socket = undefined;
    // Detached before closing: otherwise the old socket's own close event would look like a loss
    // and cost the channel its next socket.
    socket.onmessage = socket.onclose = null;
    socket.onerror = () => {};
    socket.close(code);
  }

  /** A new network ends the pause: somebody may be waiting in a call. */
  private pause(signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      // Ends the pause for all three causes: the timer, an abort or a new network. It also takes
      // its listener off the signal, which lives through many pauses.
      const end = () => {
        clearTimeout(timer);
        signal.removeEventListener("abort", end);
        this.endPause = undefined;
        resolve();
      };
      const { newNetwork, pause } = signalSocketRule;
      const isSettling = Date.now() - this.newNetworkTime < newNetwork.settling;
      const timer = setTimeout(end, isSettling ? newNetwork.pause : pause);
      signal.addEventListener("abort", end);
      this.endPause = end;
      // A signal that is already aborted fires no further event, so without this check the pause
      // would run its full time. It stands last because end() needs the timer.
      if (signal.aborted) end();
    });
  }

  private async renewAddresses(): Promise<void> {
    const { room } = this;
    if (!room.joinParams) return;

    setIsNeedToSchedule(true);
    try {
      // Failures are caught because connect() doesn't wait for this call. New addresses count from
      // the next attempt on, since each attempt reads them afresh.
      await room.schedule(room.joinParams, room.joinParams.frameWorkType ?? 0);
    } catch {
      return; // The addresses that are known stay in use.
    }
    const { mainUrl, backupUrl } = room.getSignalChannelUrl();
    this.url = mainUrl;
    this.backupUrl = backupUrl;
  }

  /** Takes the member's place in the room again; when the service has given it away, the room joins anew. */
  private async reconnect(): Promise<void> {
    if (this.isReconnecting) return;
    // A kept channel without a joined room has no place to take back. It closes, which also frees
    // its place among the kept ones.
    if (!this.room.isJoined && this.keepAlive) {
      this.close();
      return;
    }

    this.isReconnecting = true;
    const { signal } = this.connecting;
    this.log.warn("reconnect");
    const isBack = await this.resume(signal);
    // close() has already reset the flag, and a newer reconnection may own it by now, so nothing
    // may be touched here.
    if (signal.aborted) return;

    if (isBack) {
      // Flag and time are set before ONLINE goes out, so listeners already find the line back and
      // hasNewWay true.
      this.isReconnecting = false;
      this.newWayTime = Date.now();
      this.emit(SignalChannelEvent.ONLINE);
      void this.room.syncUserList();
      this.room.checkConnectionsToReconnect();
    } else {
      void this.room.reJoin();
    }
  }

  private async resume(signal: AbortSignal): Promise<boolean> {
    try {
      await this.connect();
      let answer = await this.askForPlace();
      // No answer means that the new socket was lost, and only that leads to another round. A
      // timeout of the request rejects and ends below as false, just like a refusal.
      while (!answer) {
        await this.pause(signal);
        if (signal.aborted) return false;
        await this.connect();
        answer = await this.askForPlace();
      }
      const { code, message } = answer.data;
      const isBack = code === AnswerCode.OK;
      this.log.warn(isBack ? "reconnect success" : `reconnect failed, ${code} ${message}`);
      const key = ConnectionKVKey.SIGNAL_RECONNECTION;
      // Each connect() that has to open a socket sets the start time again, so after several
      // rounds this covers only the last one.
      const cost = performance.now() - this.connectStartTime;
      if (isBack) kvStatManager.addSuccessEvent({ key, cost });
      else kvStatManager.addFailedEvent({ key, error: code });
      return isBack;
    } catch (error) {
      this.log.error("reconnect failed", error);
      return false;
    }
  }

  /** Answers nothing when the new socket is lost, too, before the service has spoken. */
  private askForPlace(): Promise<SignalResponse<"channel-reconnect-result"> | undefined> {
    const { roomId, useStringRoomId } = this.room;
    // Dropping a socket leaves the signal info alone, only close() clears it, so the relays from
    // the join are still known here.
    const { relayInnerIp, relayIp: relayOuterIp, relayPort } = this.signalInfo;
    const data: ReconnectRequest = {
      roomId,
      useStringRoomId,
      relayInnerIp,
      relayOuterIp,
      relayPort,
    };
    const answer = this.sendWaitForResponse({
      command: SignalCommand.RECONNECT,
      data,
      responseCommand: SignalResponseEvent.CHANNEL_RECONNECT_RESULT,
    });
    const loss = waitFor(this, SignalChannelEvent.DISCONNECTED);
    // When the loss wins, the request may still reject later; race() has already handled that
    // rejection.
    return Promise.race([answer, loss]);
  }

  private handleMessage(text: unknown): void {
    if (!this.isConnected || typeof text !== "string") return;

    // Any text counts as a sign of life, even one that turns out below to be no record.
    this.lastMessageTime = Date.now();
    this.bytesReceived += getStringByteLength(text);

    const frame = parseRecord(text);
    if (frame) this.handleFrame(frame as unknown as IncomingSignalFrame);
    else this.log.warn("ignored a frame that is no record");
  }

  private handleFrame(frame: IncomingSignalFrame): void {
    const event = getSignalEvent(frame.cmd);
    // Quiet codes are only kept out of the logs; their events go out like the others.
    if (!quietSignalCodes.has(frame.cmd)) {
      this.log.debug(`received ${frame.cmd} msg: ${stringify(frame, { keysToExclude: SECRETS })}`);
      this.log.info(`Received event: [ ${event} ]`);
    }

    // The greeting isn't passed on under its own event: handleSetup() turns it into SETUP_SUCCESS
    // or SETUP_FAILED.
    if (frame.cmd === SignalCommandCode.CHANNEL_SETUP_RESULT) {
      this.handleSetup(frame as IncomingSignalFrame<SetupPush>);
      return;
    }
    // The signal info is filled before the event goes out, so whoever waits for the join finds the
    // relays and the tinyId in place. A refused join skips this but is still emitted.
    if (frame.cmd === SignalCommandCode.JOIN_ROOM_RESULT && frame.code === AnswerCode.OK) {
      this.handleJoin(frame as IncomingSignalFrame<JoinAnswer>);
    }
    this.emit(event as SignalResponseEvent, { data: frame } as never);
  }

  private handleSetup({ code, message, data }: IncomingSignalFrame<SetupPush>): void {
    if (code !== AnswerCode.OK) {
      const text = composeErrorMessage({
        key: "SIGNAL_CHANNEL_SETUP_FAILED",
        data: { errorCode: code, errorMsg: message },
      });
      const error = createSetupError(text, code);
      this.log.error(`${code}, ${message}`);
      kvStatManager.addFailedEvent({ key: ConnectionKVKey.SIGNAL_SETUP, error });
      // Has to come before close(), whose DISCONNECTED would otherwise end waitForSetup() with a
      // mere lost connection instead of the service's reason.
      this.emit(SignalChannelEvent.SETUP_FAILED, error);
      this.close();
      return;
    }

    this.signalInfo.clientIp = data.clientIp;
    this.signalInfo.signalIp = data.signalInnerIp;
    // The offset is what must be added to the local clock: a server time of 10500 at a local 10000
    // gives 500. A missing or zero time leaves the old offset.
    if (data.svrTime) setServerTimeOffset(data.svrTime - Date.now(), this.log);
    const cost = performance.now() - this.connectStartTime;
    this.log.info(`ChannelSetup Success ${Math.round(cost)}`);
    kvStatManager.addSuccessEvent({ key: ConnectionKVKey.SIGNAL_SETUP, cost });
    this.emit(SignalChannelEvent.SETUP_SUCCESS, { signalInfo: this.signalInfo });
  }

  private handleJoin({ tinyId, data }: IncomingSignalFrame<JoinAnswer>): void {
    const { relayOuterIp, relayInnerIp, relayPort, bakRelayIps, endReportExtend, reportToken } =
      data;
    // The backup relays are copied because getBackupRelayIpPair() takes entries out of the list,
    // and the frame with the original goes on to the listeners.
    Object.assign(this.signalInfo, {
      tinyId,
      relayIp: relayOuterIp,
      relayInnerIp,
      relayPort,
      bakRelayIps: [...bakRelayIps],
      endReportExtend,
      reportToken,
    });
    const { signalIp, clientIp, relayIp } = this.signalInfo;
    this.log.info(`signalIp:${signalIp} clientIp:${clientIp} relayIp: ${relayIp}`);
  }

  private setState(state: ConnectionStateChange["state"]): void {
    const prevState = this.state;
    // Setting the same state again tells nobody, so callers needn't check first.
    if (state === prevState) return;

    this.log.info(`${prevState} -> ${state}`);
    // Stored before anything is emitted, so listeners that ask isConnected get the new state. The
    // general event goes first, then the one for the particular state.
    this.state = state;
    this.emit(SignalChannelEvent.STATE_CHANGED, { prevState, state });
    if (state === ConnectionState.CONNECTED) this.emit(SignalChannelEvent.CONNECTED);
    if (state === ConnectionState.DISCONNECTED) this.emit(SignalChannelEvent.DISCONNECTED);
  }
}
