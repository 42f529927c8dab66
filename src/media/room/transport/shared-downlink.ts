import type * as contracts from "../../base/contracts.ts";
import { ConnectionState, RemoteStreamType, UserRole } from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import { getMuteStateFromFlag, type RemoteMuteState } from "../../base/mute-state.ts";
import { AnswerCode, SignalCommand } from "../../protocol/index.ts";
import { SignalResponseEvent } from "../signal/commands.ts";
import { blackVideoDetector } from "./black-video.ts";
import { createConnectionAbort } from "./connection-wait.ts";
import { JitterBuffer, type PlaybackDelay } from "./jitter-buffer.ts";
import type { DownlinkSsrc } from "./media-sections.ts";
import {
  getSubscribeState,
  isMainSubscribed,
  isStreamUnpublished,
  listWanted,
  withoutTracks,
  type CreateReceivedTracks,
} from "./received-tracks.ts";
import { SinglePcConnectionBase } from "./shared-link.ts";
import { generateUniqueSsrc } from "./unique-ssrc.ts";

const RETRIES = 3;
const CHANGE_TIMEOUT_MS = 10_000;
const NO_SSRC: DownlinkSsrc = { audio: 0, video: 0, videoRtx: 0, auxiliary: 0, auxiliaryRtx: 0 };

interface SharedDownlinkOptions {
  userId: string;
  tinyId: string;
  room: contracts.Room;
  flag?: number;
  isRobot?: boolean;
  createTracks: CreateReceivedTracks;
}

/**
 * What is received of one remote user over the shared connection. This side chooses the SSRCs under
 * which the service sends the user's media, and keeps the same tracks through every lost connection.
 */
export class SinglePcDownlinkConnection
  extends SinglePcConnectionBase
  implements contracts.SharedDownlink
{
  readonly role: UserRole = UserRole.ANCHOR;
  readonly isRobot: boolean;
  readonly remoteAudioTrack: contracts.RemoteAudioTrack;
  readonly remoteVideoTrack: contracts.RemoteVideoTrack;
  readonly remoteAuxiliaryTrack: contracts.RemoteVideoTrack;
  ssrc: DownlinkSsrc = NO_SSRC;

  private readonly jitterBuffer: JitterBuffer;
  private blackVideoWatch: string | undefined;
  private publishedFlag: number;
  private receivedVideoCodec = "";
  private isClosed = false;
  /** Subscriptions change one after the other. */
  private lastChange: Promise<unknown> = Promise.resolve();

  constructor({ flag = 0, isRobot = false, createTracks, ...options }: SharedDownlinkOptions) {
    super({ ...options, isUplink: false });
    this.publishedFlag = flag;
    this.isRobot = isRobot;
    const tracks = createTracks(this);
    this.remoteAudioTrack = tracks.remoteAudioTrack;
    this.remoteVideoTrack = tracks.remoteVideoTrack;
    this.remoteAuxiliaryTrack = tracks.remoteAuxiliaryTrack;
    this.jitterBuffer = new JitterBuffer(this, this.log, () => this.getReceivers());
    this.installEvents();
  }

  get flag(): number {
    return this.publishedFlag;
  }

  set flag(flag: number) {
    if (flag === this.publishedFlag) return;

    this.publishedFlag = flag;
    for (const track of this.getTracks()) track.onFlagChanged();
  }

  get videoCodec(): string {
    return this.receivedVideoCodec || this.singlePC?.downlinkVideoCodec || "h264";
  }

  set videoCodec(codec: string) {
    this.receivedVideoCodec = codec;
  }

  get muteState(): RemoteMuteState {
    return getMuteStateFromFlag(this.publishedFlag, this.userId);
  }

  get subscribeState(): contracts.SubscribeState {
    return getSubscribeState(this);
  }

  get hasMainStream(): boolean {
    const { hasAudio, hasVideo, hasSmall } = this.muteState;
    return hasAudio || hasVideo || hasSmall;
  }

  get hasAuxStream(): boolean {
    return this.muteState.hasAuxiliary;
  }

  get isMainStreamSubscribed(): boolean {
    return isMainSubscribed(this.subscribeState) && this.hasMainStream;
  }

  get isAuxStreamSubscribed(): boolean {
    return this.subscribeState.auxiliary && this.hasAuxStream;
  }

  get audioReceiver(): RTCRtpReceiver | undefined {
    return this.getReceivers()[0];
  }

  installEvents(): void {
    const { singlePC } = this;
    singlePC?.on("track", this.handleTrack, this);
    singlePC?.on("spc-reconnected", this.onSinglePCReconnected, this);
    this.remoteVideoTrack.on("decode-failed", this.handleDecodeFailure, this);
  }

  /** While it runs, closing the downlink ends the wait. */
  subscribe(wanted: contracts.SubscribeState, streamType: RemoteStreamType): Promise<void> {
    this.log.info(`subscribe ${streamType} ${listWanted(wanted)}`);
    const subscribing = this.takeTurn(() => this.applyWanted(wanted, streamType));
    return new Promise((resolve, reject) => {
      const handleClose = (reason: string) => reject(createConnectionAbort(reason));
      this.once("closed", handleClose);
      subscribing.finally(() => this.off("closed", handleClose)).then(resolve, reject);
    });
  }

  unsubscribe({
    remoteTracks,
    streamType,
  }: {
    remoteTracks: contracts.RemoteTrack[];
    streamType: RemoteStreamType;
  }): Promise<void> {
    return this.takeTurn(async () => {
      const isAuxiliary = streamType === RemoteStreamType.Aux;
      if (!(isAuxiliary ? this.isAuxStreamSubscribed : this.isMainStreamSubscribed)) {
        this.log.info(`${streamType} stream already unsubscribed`);
        return;
      }

      const rest = withoutTracks(this.subscribeState, remoteTracks);
      this.log.info(`unsubscribe ${streamType} [${listWanted(rest)}] stay`);
      await this.sendSubscription(rest);
      if (!isAuxiliary) this.watchSmallVideo(false);
      if (listWanted(rest) === "") await this.removeDownlink();
    });
  }

  /** The connection is new, and so is everything that it receives. */
  async onSinglePCReconnected(): Promise<void> {
    if (!this.hasSSRC) return;

    this.log.warn("resubscribe", this.subscribeState);
    try {
      await this.takeTurn(() => this.startSubscription(this.subscribeState));
      for (const track of this.getTracks()) track.checkDecodeResult();
    } catch (error) {
      this.log.error("resubscribe failed", error);
    }
  }

  getMainStreamVideoTrackId(): string {
    return this.remoteVideoTrack.mediaTrack?.id ?? "";
  }

  getAuxStreamVideoTrackId(): string {
    return this.remoteAuxiliaryTrack.mediaTrack?.id ?? "";
  }

  setDelay({ audioDelay, videoDelay }: { audioDelay: number; videoDelay: number }): void {
    this.remoteAudioTrack.stat.end2EndDelay = audioDelay;
    this.remoteVideoTrack.stat.end2EndDelay = videoDelay;
  }

  setJitterBufferDelay(delay: PlaybackDelay): Promise<void> {
    return this.jitterBuffer.setDelay(delay);
  }

  override close(reason: string): void {
    this.isClosed = true;
    this.jitterBuffer.stop();
    this.watchSmallVideo(false);
    super.close(reason);
    this.emitConnectionStateChangedEvent(ConnectionState.DISCONNECTED);
    for (const track of this.getTracks()) track.close();
    this.singlePC?.off("track", this.handleTrack, this);
    this.singlePC?.off("spc-reconnected", this.onSinglePCReconnected, this);
    this.remoteVideoTrack.off("decode-failed", this.handleDecodeFailure, this);
    this.removeDownlink().catch((error: unknown) => this.log.warn("removeDownlink failed", error));
  }

  override emitConnectionStateChangedEvent(state: ConnectionState): boolean {
    const prevState = this.getCurrentState();
    const isChanged = super.emitConnectionStateChangedEvent(state);
    if (isChanged) {
      for (const track of [this.remoteVideoTrack, this.remoteAuxiliaryTrack]) {
        track.emit("connection-state-changed", { prevState, state });
      }
    }
    return isChanged;
  }

  private get hasSSRC(): boolean {
    const { audio, video, auxiliary } = this.ssrc;
    return audio !== 0 && video !== 0 && auxiliary !== 0;
  }

  private getTracks(): contracts.RemoteTrack[] {
    return [this.remoteAudioTrack, this.remoteVideoTrack, this.remoteAuxiliaryTrack];
  }

  private getReceivers(): RTCRtpReceiver[] {
    return this.singlePC?.sections.getReceiversByUserId(this.userId) ?? [];
  }

  private takeTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const turn = this.lastChange.then(change);
    this.lastChange = turn.catch(() => {});
    return turn;
  }

  private async applyWanted(
    wanted: contracts.SubscribeState,
    streamType: RemoteStreamType,
  ): Promise<void> {
    try {
      if (this.hasSSRC) {
        await this.sendSubscription(wanted);
      } else {
        await this.room.switchRoomSubedReq;
        await this.startSubscription(wanted, this.takeProposedSsrc());
        this.checkTrackEnded(wanted);
      }
      this.watchSmallVideo(wanted.smallVideo);
    } catch (error) {
      if (!this.room.isJoined || !isStreamUnpublished(this.muteState, streamType)) throw error;

      this.log.warn("subscribe failed", error, this.muteState);
      throw new CoreRtcError({
        code: CoreErrorCode.REMOTE_STREAM_NOT_EXIST,
        message: `remote user ${this.userId} unpublished stream`,
      });
    }
  }

  /** One that stays black gives way to the big picture. */
  private watchSmallVideo(isSmall: boolean): void {
    blackVideoDetector.stop(this.blackVideoWatch);
    this.blackVideoWatch = undefined;
    const { room, userId } = this;
    const track = this.remoteVideoTrack.mediaTrack;
    if (!isSmall || !track || this.isClosed) return;

    const onBlack = () => {
      this.log.warn("small video is black, auto change to big");
      this.watchSmallVideo(false);
      room.changeType(false, this.remoteVideoTrack.user);
    };
    this.blackVideoWatch = blackVideoDetector.start({
      track,
      room,
      userId,
      isUplink: false,
      onBlack,
    });
  }

  /** After a change of the room the service sends some users unasked, under SSRCs that the room proposed. */
  private takeProposedSsrc(): DownlinkSsrc | undefined {
    const { singlePC, room, userId } = this;
    const proposal = singlePC?.autoSubscribedUserMap.get(userId);
    if (!singlePC || !proposal) return undefined;

    singlePC.autoSubscribedUserMap.delete(userId);
    const group = singlePC.autoSubscribedSsrcGroups.get(room.roomId)?.[proposal.groupIndex];
    return (
      group && {
        audio: group.audioSsrc,
        video: group.bigVideoSsrc,
        videoRtx: group.bigVideoRtxSsrc,
        auxiliary: group.auxVideoSsrc,
        auxiliaryRtx: group.auxVideoRtxSsrc,
      }
    );
  }

  private async startSubscription(
    wanted: contracts.SubscribeState,
    proposedSsrc?: DownlinkSsrc,
  ): Promise<void> {
    const { singlePC, userId, tinyId } = this;
    if (!singlePC) return;

    const takeSsrc = () => {
      if (this.isClosed) return undefined;
      this.ssrc = proposedSsrc ?? drawSsrc();
      return this.ssrc;
    };
    await singlePC.sections.addDownlink({ userId, tinyId, takeSsrc });
    if (!proposedSsrc && !this.isClosed) await this.requestMedia(wanted);
    this.applyConfiguredDelay();
  }

  private async requestMedia(wanted: contracts.SubscribeState): Promise<void> {
    const { ssrc } = this;
    try {
      const { data: answer } = await this.requireSignalChannel().sendWaitForResponseWithRetry({
        command: SignalCommand.SUBSCRIBE_SHARED,
        data: {
          srcUserId: this.userId,
          srcTinyId: this.tinyId,
          ...toWantedMedia(wanted),
          customData: false,
          ssrc: {
            audioSsrc: ssrc.audio,
            bigVideoSsrc: ssrc.video,
            bigVideoRtxSsrc: ssrc.videoRtx,
            auxVideoSsrc: ssrc.auxiliary,
            auxVideoRtxSsrc: ssrc.auxiliaryRtx,
          },
        },
        responseCommand: SignalResponseEvent.SPC_SUBSCRIBE_RESULT,
        retries: RETRIES,
      });
      const { code, message } = answer;
      if (code !== AnswerCode.OK && code !== AnswerCode.ALREADY_SUBSCRIBED) {
        throw new CoreRtcError({ code, message });
      }
    } catch (error) {
      await this.removeDownlink();
      throw error;
    }
  }

  /** The sections stay as they are, also when nothing is wanted any more. */
  private async sendSubscription(wanted: contracts.SubscribeState): Promise<void> {
    const { tinyId: srcTinyId, userId: srcUserId } = this;
    const isAnyWanted = listWanted(wanted) !== "";
    const command = isAnyWanted ? SignalCommand.SUBSCRIBE_CHANGE : SignalCommand.UNSUBSCRIBE;
    const { data: answer } = await this.requireSignalChannel().sendWaitForResponseWithRetry({
      command,
      data: isAnyWanted ? { ...toWantedMedia(wanted), srcTinyId } : { srcTinyId, srcUserId },
      responseCommand: isAnyWanted
        ? SignalResponseEvent.SUBSCRIBE_CHANGE_RESULT
        : SignalResponseEvent.UNSUBSCRIBE_RESULT,
      timeout: CHANGE_TIMEOUT_MS,
      retries: RETRIES,
    });
    if (answer.code === AnswerCode.OK) return;

    const error = new CoreRtcError({
      code: answer.code,
      message: composeErrorMessage({
        key: "ERROR_MESSAGE",
        data: { type: command, message: answer.message },
      }),
    });
    this.log.error(error);
    throw error;
  }

  private async removeDownlink(): Promise<void> {
    this.ssrc = NO_SSRC;
    await this.singlePC?.sections.removeDownlink(this.userId);
  }

  private applyConfiguredDelay(): void {
    const { jitterDelay, jitterDelayAux } = this.room.scheduleResult.config ?? {};
    const { main, aux } = this.room.jitterBufferDelay ?? {};
    void this.setJitterBufferDelay({
      mainDelay: jitterDelay ?? main,
      auxDelay: jitterDelayAux ?? aux,
    });
  }

  /** Every downlink hears of every track; the stream's ID says whose it is. */
  private handleTrack({ streams: [stream], track, receiver }: RTCTrackEvent): void {
    const { singlePC } = this;
    if (!singlePC || !stream?.id.includes(this.tinyId)) return;

    const isAuxiliary = stream.id.includes("aux");
    this.log.debug(`ontrack ${isAuxiliary ? "auxiliary" : "main"} ${track.kind}`);
    const video = isAuxiliary ? this.remoteAuxiliaryTrack : this.remoteVideoTrack;
    const remoteTrack = track.kind === "audio" ? this.remoteAudioTrack : video;
    singlePC.receiverRemoteTrackMap.set(receiver, remoteTrack);
    void remoteTrack.setInputMediaStreamTrack(track);
  }

  private handleDecodeFailure(): void {
    const { singlePC } = this;
    if (singlePC?.downlinkVideoCodec === "h265") singlePC.requestRemoteFallbackToH264();
  }

  /** A track that has ended never comes back, but on a new connection. */
  private checkTrackEnded(wanted: contracts.SubscribeState): void {
    const { singlePC } = this;
    const isEnded = [
      wanted.audio && this.remoteAudioTrack,
      wanted.video && this.remoteVideoTrack,
      wanted.auxiliary && this.remoteAuxiliaryTrack,
    ].some((track) => track && track.mediaTrack?.readyState === "ended");
    if (!isEnded || !singlePC || singlePC.isReconnecting) return;

    this.log.warn("remote track ended start spc reconnect");
    void singlePC.startReconnection();
  }
}

function drawSsrc(): DownlinkSsrc {
  return {
    audio: generateUniqueSsrc(),
    video: generateUniqueSsrc(),
    videoRtx: generateUniqueSsrc(),
    auxiliary: generateUniqueSsrc(),
    auxiliaryRtx: generateUniqueSsrc(),
  };
}

function toWantedMedia({ audio, video, smallVideo, auxiliary }: contracts.SubscribeState) {
  return { audio, bigVideo: video, smallVideo, auxVideo: auxiliary };
}
