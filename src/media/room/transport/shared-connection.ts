/*
 * Owns the peer connection that a room's media share and sees it through set-up, loss and
 * rebuilding. initialize() makes the connection and an offer, connect() turns the service's
 * ability into an answer and waits for the transport, and browser events then drive the state.
 * Those who wait share one wait object, which a state of CONNECTED fulfils and a loss or reset
 * breaks. After a loss, attempts run through rebuild(), which repeats the same steps on a fresh
 * connection. initialize() must come before connect(), and after close() no reconnection starts.
 */
import { Emitter } from "#common";

import {
  ConnectionState,
  HealthDetectorEvent,
  MULTI_VIDEO_DATA_TYPE,
  VideoCodec,
} from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import {
  INNER_EVENT,
  innerEmitter,
  type ConnectionStateChange,
} from "../../base/internal-events.ts";
import {
  IS_INSERTABLE_STREAM_SUPPORTED,
  IS_SCRIPT_TRANSFORM_SUPPORTED,
} from "../../base/platform/features.ts";
import { ConnectionKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { waitFor } from "../../base/waiting.ts";
import {
  AnswerCode,
  SignalCommand,
  type ClientAbility,
  type DownlinkSsrcs,
  type FallbackCodecPush,
  type ServerAbility,
} from "../../protocol/index.ts";
import { sharedConnectionRule } from "../connection-rules.ts";
import type { Room } from "../room.ts";
import { SignalResponseEvent } from "../signal/commands.ts";
import type { SignalChannel } from "../signal/signal-channel.ts";
import { buildClientAbility } from "./ability.ts";
import { ConnectionHistory } from "./connection-history.ts";
import { ConnectionTimes } from "./connection-times.ts";
import { ConnectionWait, createConnectionTimeout, isAbort } from "./connection-wait.ts";
import type { FrameWorkerNotice } from "./encoded-frames.worker.ts";
import { EncodedFrames, type DumpedFrame, type SeiMessage } from "./encoded-frames.ts";
import { FrameWorker } from "./frame-worker.ts";
import { MediaSections } from "./media-sections.ts";
import { Reconnection } from "./reconnection.ts";
import { RelaySwitch } from "./relay-switch.ts";
import { buildAnswerSdp, findCodec } from "./sdp.ts";
import { logSelectedCandidate } from "./selected-candidates.ts";
import { setPriority } from "./sender-settings.ts";

export interface SharedConnectionEvents {
  track: [event: RTCTrackEvent];
  "connection-state-changed": [change: ConnectionStateChange];
  "firewall-restriction": [];
  "spc-reconnected": [];
  /**
   * Comes only when a reconnection has failed for good, not for a single failed attempt.
   */
  error: [];
  "sei-message": [message: SeiMessage];
  dump: [frame: DumpedFrame];
}

interface EncodedStreamsConfiguration extends RTCConfiguration {
  encodedInsertableStreams?: boolean;
}

/**
 * The order is that of SendSection: sound, big, small and auxiliary video. The offer numbers its
 * sections by it, and the written answer relies on the same places.
 */
const SENT_KINDS = ["audio", "video", "video", "video"] as const;

/**
 * Belongs to the module, so what it gathers isn't lost when one connection ends.
 */
const history = new ConnectionHistory();
let lastLogNumber = 0;

/**
 * The one connection that carries all media of a room. It is negotiated without the service's
 * descriptions: both sides say what they can, and both descriptions are written here. When it is lost
 * it builds itself anew, and those who ride on it publish and subscribe again.
 */
export class SinglePeerConnection extends Emitter<SharedConnectionEvents> {
  readonly log: ScopedLogger;
  /** Who sends and who is received in which part of the connection. */
  readonly sections = new MediaSections(this);
  readonly autoSubscribedSsrcGroups = new Map<string, DownlinkSsrcs[]>();
  readonly autoSubscribedUserMap = new Map<string, { groupIndex: number }>();
  readonly encodedFrames: EncodedFrames;
  /** Takes the place of `encodedFrames` in browsers that give frames to workers only. */
  readonly frameWorker: FrameWorker | undefined;
  enableInsertableStreams: boolean;

  /**
   * Within this class only setState() writes it, so that waits and listeners hear of each change.
   */
  currentState: ConnectionState = ConnectionState.DISCONNECTED;
  isClosed = false;
  /**
   * reset() leaves both abilities in place, so the codec getters go on answering from the last
   * agreement while a connection is rebuilt.
   */
  clientAbility: ClientAbility | undefined;
  serverAbility: ServerAbility | undefined;

  private readonly room: Room;
  private readonly signalChannel: SignalChannel;
  /**
   * Joined by those who wait for CONNECTED. setState() fulfils it; reset() and a loss during a
   * reconnection make it fail.
   */
  private readonly connected: ConnectionWait;
  private readonly reconnection: Reconnection;
  private readonly relaySwitch: RelaySwitch;
  private readonly times = new ConnectionTimes();
  private peerConnection: RTCPeerConnection | undefined;
  /**
   * Made by initialize() but not applied there: setIceServers() or negotiate() does that,
   * whichever comes first.
   */
  private originOffer: RTCSessionDescriptionInit | undefined;
  /**
   * Never cleared, so a rebuilt connection doesn't ask for H.265 again.
   */
  private hasH265DecodeFailed = false;
  /** Before the service has a place for this client, it knows of nothing that could be built anew. */
  private hasPlace = false;

  constructor({ room, signalChannel }: { room: Room; signalChannel: SignalChannel }) {
    super();
    this.room = room;
    this.signalChannel = signalChannel;
    const { userId, sdkAppId } = room;
    this.log = room.getLogger().createChild({ id: `spc${++lastLogNumber}`, userId, sdkAppId });
    this.encodedFrames = new EncodedFrames(this.log);
    this.enableInsertableStreams = room.enableCodecPipeline && IS_INSERTABLE_STREAM_SUPPORTED;
    // Needs room, log and encoded-stream support settled first; the transceivers added later ask
    // for this worker.
    this.frameWorker = this.createFrameWorker();
    this.connected = new ConnectionWait(room, () => this.handleTimeout());
    this.reconnection = new Reconnection({
      log: this.log,
      signalChannel,
      attempt: (signal) => this.rebuild(signal),
      rule: sharedConnectionRule,
      isPassing,
    });
    this.relaySwitch = new RelaySwitch(this, room, signalChannel);
    // close() must take this off with the same three arguments, or the room's detector would keep
    // calling a closed connection.
    room.healthDetector?.on(HealthDetectorEvent.BAD_HEALTH, this.handleBadHealth, this);
  }

  get scriptTransformWorker(): Worker | undefined {
    return this.frameWorker?.worker;
  }

  get videoCodec(): VideoCodec {
    const { useH265, useVp8 } = this.serverAbility ?? {};
    // Without a server ability this comes out as H.264. The codec that the sections really send
    // goes before what was agreed.
    const agreedCodec = useH265 ? VideoCodec.H265 : useVp8 ? VideoCodec.VP8 : VideoCodec.H264;
    return this.sections.sentVideoCodec ?? agreedCodec;
  }

  get downlinkVideoCodec(): VideoCodec {
    const { useH265, video } = this.serverAbility ?? {};
    // Before the service has answered, the list is empty and nothing can be received by this test,
    // so the getter falls through to VP8.
    const canReceive = (codec: VideoCodec) => findCodec(video?.decoders ?? [], codec) !== undefined;
    if (useH265 && canReceive(VideoCodec.H265) && !this.hasH265DecodeFailed) return VideoCodec.H265;
    return canReceive(VideoCodec.H264) ? VideoCodec.H264 : VideoCodec.VP8;
  }

  get isH264EncodeSupported(): boolean {
    const { isH264EncodeSupported } = this.room.checkSystemResult.detail;
    return isH264EncodeSupported && this.isAccepted(VideoCodec.H264);
  }

  get isVP8EncodeSupported(): boolean {
    const { isVp8EncodeSupported } = this.room.checkSystemResult.detail;
    return isVp8EncodeSupported && this.isAccepted(VideoCodec.VP8);
  }

  get isH265EncodeSupported(): boolean {
    const { isH265EncodeSupported } = this.room.checkSystemResult.detail;
    return isH265EncodeSupported && this.isAccepted(VideoCodec.H265);
  }

  get isReconnecting(): boolean {
    return this.reconnection.isRunning;
  }

  get reconnectionCount(): number {
    return this.reconnection.count;
  }

  get isUsingRelay(): boolean {
    return this.room.getIceTransportPolicy() === "relay";
  }

  getPeerConnection(): RTCPeerConnection | undefined {
    return this.peerConnection;
  }

  addTransceiver(kind: "audio" | "video", direction: "sendonly" | "recvonly"): void {
    const transceiver = this.peerConnection?.addTransceiver(kind, { direction });
    if (!transceiver) return;

    // Encoded frames are tapped at the end that handles them: the sender for what goes out, the
    // receiver for what comes in.
    const endpoint = direction === "sendonly" ? transceiver.sender : transceiver.receiver;
    this.frameWorker?.open(endpoint);
    if (this.givesFrames()) this.encodedFrames.open(endpoint);
  }

  /** Answers what this client can, for the service to choose from. */
  async initialize(iceServers: RTCIceServer[]): Promise<ClientAbility> {
    try {
      const connection = new RTCPeerConnection(this.getConfiguration(iceServers));
      // Must be set before the transceivers are added, since addTransceiver() works on this field
      // and does nothing without it.
      this.peerConnection = connection;
      connection.oniceconnectionstatechange = () => this.handleIceState(connection);
      connection.onconnectionstatechange = () => this.handleConnectionState(connection);
      connection.ontrack = (event) => this.emit("track", event);
      for (const kind of SENT_KINDS) this.addTransceiver(kind, "sendonly");

      // Creating an offer starts no search for candidates; that begins when it becomes the local
      // description. The join can thus bring better ICE servers first.
      const offer = await connection.createOffer();
      const { remove264FromSDP } = this.room.scheduleResult.config ?? {};
      this.clientAbility = await buildClientAbility(offer.sdp ?? "", remove264FromSDP);
      this.originOffer = offer;
      kvStatManager.addSuccessEvent({ key: ConnectionKVKey.MEDIA_INITIALIZATION });
      return this.clientAbility;
    } catch (error) {
      kvStatManager.addFailedEvent({ key: ConnectionKVKey.MEDIA_INITIALIZATION, error });
      this.log.error("initialize failed", error);
      throw error;
    }
  }

  /** Lets the browser look for ways to the service while the join still goes on. */
  async setIceServers(iceServers: RTCIceServer[]): Promise<void> {
    const { peerConnection, originOffer } = this;
    if (!peerConnection || iceServers.length === 0) return;

    // Their passwords belong in no log.
    const addresses = iceServers.flatMap(({ urls }) => urls);
    this.log.info("setIceServers", ...addresses);
    try {
      // Has to happen before the offer is applied, because gathering starts then and would miss
      // the new servers.
      peerConnection.setConfiguration(this.getConfiguration(iceServers));
      if (!peerConnection.localDescription && originOffer) {
        await this.applyOffer(peerConnection, originOffer);
      }
    } catch (error) {
      // Not passed on: if the offer wasn't applied here, negotiate() still does it later.
      this.log.warn("setIceServers error", error);
    }
  }

  async connect(serverAbility: ServerAbility, isReconnect = false): Promise<void> {
    if (this.currentState === ConnectionState.CONNECTED) return;

    // Set before negotiating, so that even a first attempt that fails may be rebuilt:
    // startReconnection() refuses without it.
    this.hasPlace = true;
    // Kept for comparison after the waits. If a rebuild has replaced the connection by then, the
    // reset below must not close the new one.
    const { peerConnection } = this;
    const startTime = performance.now();
    const key = isReconnect ? undefined : ConnectionKVKey.MEDIA_CONNECTION;
    try {
      // The wait follows the answer, as the transport can't finish without it. Priorities come
      // last and can't undo the success, since their failures are only logged.
      await this.negotiate(serverAbility);
      await this.waitForPeerConnectionConnected();
      kvStatManager.addSuccessEvent({ key, cost: performance.now() - startTime });
      await this.applyPriority();
    } catch (error) {
      if (!isAbort(error)) kvStatManager.addFailedEvent({ key, error });
      if (!isAbort(error)) this.log.error("connect failed:", error);
      // A reconnection that began meanwhile has a connection of its own.
      if (this.peerConnection === peerConnection) this.reset();
      // Only a first connect starts the recovery itself. During a reconnection the error goes back
      // through rebuild() to the attempt that is running, and a second one isn't begun.
      if (!isAbort(error) && !isReconnect) this.recover();
      throw error;
    }
  }

  async waitForPeerConnectionConnected(): Promise<void> {
    // Asks the state first, as a wait joined after the connection came up would have nothing left
    // to announce it.
    if (this.currentState !== ConnectionState.CONNECTED) await this.connected.join();
  }

  /** Builds the connection anew until it works, or until the service refuses. One that only begins goes on with that. */
  async startReconnection(): Promise<void> {
    if (this.isReconnecting || this.isClosed || !this.hasPlace) return;

    this.log.warn("start reconnect");
    this.setState(ConnectionState.RECONNECTING);
    // Failed attempts don't reject here: the outcome is a word. Anything but "connected" and
    // "failed" is left alone, as stopReconnection() sets the state itself.
    const outcome = await this.reconnection.run();
    if (outcome === "connected") {
      this.log.warn("reconnect() success");
      kvStatManager.addSuccessEvent({ key: ConnectionKVKey.MEDIA_RECONNECTION });
      innerEmitter.emit(INNER_EVENT.SPC_RECONNECTED, { room: this.room });
      this.emit("spc-reconnected");
    } else if (outcome === "failed") {
      this.setState(ConnectionState.DISCONNECTED);
      this.emit("error");
    }
  }

  stopReconnection(): void {
    if (!this.isReconnecting) return;

    this.log.info("stop reconnect");
    this.reconnection.stop();
    // An attempt may have reached CONNECTED already while it still finishes; that state isn't
    // overwritten.
    if (this.currentState === ConnectionState.RECONNECTING) {
      this.setState(ConnectionState.DISCONNECTED);
    }
  }

  /** However long it takes: a connection that doesn't come about is built anew, like one that is lost. */
  async waitUntilUsable(): Promise<void> {
    // Both are asked, because the state turns CONNECTED before the attempt has ended: connect()
    // still applies priorities then.
    while (this.isReconnecting || this.currentState !== ConnectionState.CONNECTED) {
      if (this.isReconnecting) {
        await this.waitForReconnected();
        continue;
      }
      try {
        await this.waitForPeerConnectionConnected();
      } catch (error) {
        // Other failures, such as a time-out, only lead round the loop again, where the
        // reconnection begun meanwhile is awaited. Closing and aborts end the wait.
        if (this.isClosed || isAbort(error)) throw error;
      }
    }
  }

  async switchRelay(isRelay: boolean): Promise<void> {
    await this.relaySwitch.switchTo(isRelay);
  }

  detectTCPAndUDP(rtt: { uplinkRTT: number; downlinkRTT: number }): void {
    this.relaySwitch.handleRtt(rtt);
  }

  /** This browser can't decode H.265, though it said so. */
  requestRemoteFallbackToH264(): void {
    this.log.warn("H265 decode failed, remote need to fallback h264");
    // Takes effect at once, whatever the service answers: downlinkVideoCodec no longer names H.265
    // from here on.
    this.hasH265DecodeFailed = true;
    this.signalChannel
      .sendWaitForResponse({
        command: SignalCommand.UPDATE_CONSTRAINT_CONFIG,
        data: { videoDecCodec: VideoCodec.H264 },
        responseCommand: SignalResponseEvent.UPDATE_CONSTRAINT_CONFIG_RES,
      })
      .then(({ data: { code, message } }) => {
        if (code !== AnswerCode.OK) this.log.warn("the service keeps H.265:", message);
      })
      .catch((error: unknown) => this.log.warn("the service keeps H.265:", error));
  }

  /** The room turns to another codec, perhaps while this connection is still made for the one that held before. */
  async switchVideoEncoder({ codec }: FallbackCodecPush): Promise<void> {
    try {
      await this.waitForPeerConnectionConnected();
    } catch {
      // The service tells the next connection what holds.
      return;
    }
    // An encoder that fails gives way to one for this codec.
    this.serverAbility!.useVp8 = codec === VideoCodec.VP8;
    // The ability changed above exists by now, since negotiate() stores it before the answer is
    // applied and CONNECTED can only follow.
    await this.sections.switchVideoEncoder(codec);
  }

  close(): void {
    this.log.info("close pc");
    // Comes first, because the steps below break waits and change the state: waiters then see that
    // it is closed, and recover() starts nothing.
    this.isClosed = true;
    this.room.healthDetector?.off(HealthDetectorEvent.BAD_HEALTH, this.handleBadHealth, this);
    this.stopReconnection();
    this.reset();
    this.sections.clear();
    this.frameWorker?.close();
    this.setState(ConnectionState.DISCONNECTED);
    // Last, so that listeners still hear of the final DISCONNECTED.
    this.removeAllListeners();
  }

  private async waitForReconnected(): Promise<void> {
    // Succeeds with the next finished reconnection. A state change breaks the wait only once the
    // connection is closed; otherwise its handler yields false.
    await waitFor(this, "spc-reconnected", {
      failOn: {
        error: createConnectionTimeout,
        "connection-state-changed": () => this.isClosed && createConnectionTimeout(),
      },
    });
  }

  /** Only where the browser gives frames to nobody else. */
  private createFrameWorker(): FrameWorker | undefined {
    const { room, log } = this;
    // Where insertable streams exist, encodedFrames does the work on the page's side, so the two
    // ways never run together.
    const isWanted = room.enableCodecPipeline && !IS_INSERTABLE_STREAM_SUPPORTED;
    if (!isWanted || !IS_SCRIPT_TRANSFORM_SUPPORTED) return undefined;

    return new FrameWorker({ room, log, onNotice: (notice) => this.handleFrameNotice(notice) });
  }

  private handleFrameNotice(notice: FrameWorkerNotice): void {
    if (notice.type === "sei") this.emit("sei-message", notice);
    if (notice.type === "dump") this.emit("dump", notice);
  }

  private isAccepted(codec: VideoCodec): boolean {
    // Until the service has said what it takes, only the browser's own check counts.
    return !this.serverAbility || findCodec(this.serverAbility.video.codecs, codec) !== undefined;
  }

  /** A connection decides at its beginning whether it gives out frames. */
  private givesFrames(): boolean {
    const current: EncodedStreamsConfiguration | undefined =
      this.peerConnection?.getConfiguration();
    // The running connection's own setting wins, so changing enableInsertableStreams shows only in
    // the next one.
    return current?.encodedInsertableStreams ?? this.enableInsertableStreams;
  }

  private getConfiguration(iceServers: RTCIceServer[]): EncodedStreamsConfiguration {
    // Used both to create and to reconfigure. Browsers refuse a changed bundle or rtcp-mux policy
    // in setConfiguration(), so both calls must give the same values. The relay policy is read
    // from the room each time.
    return {
      encodedInsertableStreams: this.givesFrames(),
      iceServers,
      iceTransportPolicy: this.room.getIceTransportPolicy(),
      bundlePolicy: "max-bundle",
      rtcpMuxPolicy: "require",
    };
  }

  private async negotiate(serverAbility: ServerAbility): Promise<void> {
    const { peerConnection, originOffer, clientAbility } = this;
    if (!peerConnection || !originOffer || !clientAbility) throw createConnectionTimeout();

    // Skipped if setIceServers() has applied the offer already.
    if (!peerConnection.localDescription) await this.applyOffer(peerConnection, originOffer);
    this.serverAbility = serverAbility;
    // Read back from the browser, so that the answer fits the text that was really applied and not
    // the first offer.
    const offerSDP = peerConnection.localDescription!.sdp;
    const answer = buildAnswerSdp({ serverAbility, clientAbility, offerSDP });
    await this.sections.setAnswer(peerConnection, answer);
  }

  /** The transport comes into being with the offer. */
  private async applyOffer(
    connection: RTCPeerConnection,
    offer: RTCSessionDescriptionInit,
  ): Promise<void> {
    await this.sections.setOffer(connection, offer);
    // A sender has no transport before the local description is set. The first one stands for all,
    // because everything is bundled.
    const transport = connection.getSenders()[0]?.transport;
    transport?.addEventListener("statechange", () => {
      this.log.debug("dtls state:", transport.state);
      if (transport.state === "connecting") this.times.begin("dtls");
      if (transport.state === "connected") this.times.end("dtls");
    });
  }

  private async applyPriority(): Promise<void> {
    // The service's setting goes first, then the join parameters, then the page's address. Only
    // null or undefined passes to the next: an empty string from the service ends the search and
    // sets nothing.
    const priority =
      this.room.scheduleResult.config?.priority ??
      this.room.joinParams?.priority ??
      new URLSearchParams(location.search).get("priority");
    if (!priority) return;

    for (const sender of this.peerConnection?.getSenders() ?? []) {
      await setPriority(sender, priority as RTCPriorityType).catch((error: unknown) =>
        this.log.warn("setPriority error", error),
      );
    }
  }

  private handleIceState({ iceConnectionState }: RTCPeerConnection): void {
    const key = ConnectionKVKey.ICE;
    this.log.debug("ice state:", iceConnectionState);
    if (iceConnectionState === "checking") this.times.begin("ice");
    if (iceConnectionState === "connected" && this.times.end("ice")) {
      this.signalChannel.clearBakRelayIps();
      kvStatManager.addSuccessEvent({ key, cost: this.times.stat.ice });
    }
    // Only counted here; the rebuilding starts from the connection state, which covers DTLS as
    // well.
    if (iceConnectionState === "failed") kvStatManager.addFailedEvent({ key });
  }

  private handleConnectionState(connection: RTCPeerConnection): void {
    const { connectionState, iceConnectionState } = connection;
    const dtlsState = connection.getSenders()[0]?.transport?.state;
    this.log.info(
      `connectionState: ${connectionState}, ICE: ${iceConnectionState}, DTLS: ${dtlsState}`,
    );
    if (connectionState === "connecting") {
      this.times.begin("peerConnection");
      // During a reconnection setState() swallows this, so listeners see RECONNECTING until the
      // connection is up.
      this.setState(ConnectionState.CONNECTING);
    }
    if (connectionState === "connected") {
      this.times.end("peerConnection");
      // Some browsers tell of the finished handshake only afterwards.
      this.times.end("dtls");
      const { room, times } = this;
      innerEmitter.emit(INNER_EVENT.SINGLE_CONNECTION_STAT, { room, stat: times.stat });
      void logSelectedCandidate(connection, this.log);
      this.setState(ConnectionState.CONNECTED);
    }
    // A "disconnected" connection can recover by itself, so it is rebuilt at once only if the
    // signal channel has a new way. "failed" doesn't heal and is always handled.
    if (connectionState === "disconnected" && this.signalChannel.hasNewWay) {
      void this.startReconnection();
    }
    if (connectionState === "failed" || connectionState === "closed") this.handleLoss();
  }

  private handleLoss(): void {
    if (this.isReconnecting) {
      // The attempt is over: the next one needn't wait for its time-out.
      this.connected.fail(createConnectionTimeout());
      return;
    }
    this.setState(ConnectionState.DISCONNECTED);
    // Whoever is cut off behind a relay may get through directly.
    if (this.room.forceRelay) void this.relaySwitch.switchTo(false);
    else this.recover();
  }

  private handleBadHealth({ isAux }: { isAux: boolean }): void {
    const { MULTI_DATA_AUX_IMG, MULTI_DATA_BIG_IMG } = MULTI_VIDEO_DATA_TYPE;
    // Only the stream whose health is bad leaves the hardware encoder: the auxiliary picture or
    // the big one.
    this.sections
      .useHWEncoder(false, isAux ? MULTI_DATA_AUX_IMG : MULTI_DATA_BIG_IMG)
      .catch((error: unknown) => this.log.warn("the encoder stays in hardware:", error));
  }

  private recover(): void {
    if (this.isClosed || this.isReconnecting) return;

    // Stands even if no reconnection follows, as when the service has no place for this client
    // yet.
    this.setState(ConnectionState.DISCONNECTED);
    void this.startReconnection();
  }

  private setState(state: ConnectionState): void {
    const prevState = this.currentState;
    // Going from RECONNECTING to CONNECTING is neither stored nor told; the same state twice isn't
    // either.
    const isHidden =
      prevState === ConnectionState.RECONNECTING && state === ConnectionState.CONNECTING;
    if (state === prevState || isHidden) return;

    const isConnected = state === ConnectionState.CONNECTED;
    // Called before the field changes, so the history can still read the old state from this
    // connection.
    history.handleState(this, isConnected);
    this.currentState = state;
    // After the state is stored, so that whoever wakes up finds CONNECTED there.
    if (isConnected) this.connected.succeed();
    this.emit("connection-state-changed", { prevState, state });
  }

  private handleTimeout(): void {
    // The history decides, from whether signalling still works, if a time-out is worth reporting;
    // the wait itself fails elsewhere.
    if (!history.handleTimeout(this.signalChannel.isConnected)) return;

    this.log.warn("firewall restriction");
    this.emit("firewall-restriction");
  }

  private async rebuild(signal: AbortSignal): Promise<void> {
    const { room, signalChannel } = this;
    // The old connection goes first, so initialize() starts from empty fields and earlier waiters
    // are let go.
    this.reset();
    // One pair serves both sides: its ICE server goes into the browser's configuration and its
    // fields into the request. Without a pair the list is empty and the spread adds nothing.
    const relay = signalChannel.getBackupRelayIpPair();
    const ability = await this.initialize(
      room.getIceServers(relay?.iceServer ? [relay.iceServer] : []),
    );
    // Asked after each wait, since the reconnection may have been stopped meanwhile. Going on
    // would set up a connection that nobody wants.
    if (signal.aborted) return;

    const { data: frame } = await signalChannel.sendWaitForResponse({
      command: SignalCommand.REBUILD_CONNECTION,
      data: { ability, ...relay },
      responseCommand: SignalResponseEvent.REBUILD_PEER_CONNECTION_RES,
      enableLog: false,
    });
    if (signal.aborted) return;
    if (frame.code !== AnswerCode.OK) {
      // Keeps the service's code, from which isPassing() tells a forgotten member from other
      // refusals.
      throw new CoreRtcError({ code: frame.code, message: frame.message });
    }

    // The flag leaves repeated attempts to the reconnection, so connect() doesn't call recover().
    await this.connect(frame.data.ability, true);
  }

  /** What the two sides agreed on goes with the connection; who is received stays known. */
  private reset(): void {
    this.encodedFrames.close();
    this.peerConnection?.close();
    // Cleared after closing: connect() compares this field to learn whether its connection is
    // still the current one.
    this.peerConnection = undefined;
    this.originOffer = undefined;
    this.sections.reset();
    // Last, so that those who wake up find the old connection already gone.
    this.connected.fail(createConnectionTimeout());
  }
}

/** Lost answers, and a service that has forgotten the member: then the room joins anew, with a new connection. */
function isPassing(error: unknown): boolean {
  // Errors of other kinds, such as a browser's DOMException, never count as passing.
  if (!(error instanceof CoreRtcError)) return false;
  return error.code === CoreErrorCode.API_CALL_TIMEOUT || error.code === AnswerCode.NOT_IN_ROOM;
}
