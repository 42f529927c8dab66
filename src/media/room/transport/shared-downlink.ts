/*
 * Subscribes to one remote user's audio, main video (big or small) and auxiliary video over the
 * room's shared connection. `applyWanted` either updates a running subscription or starts one: the
 * user's sections are added, the SSRCs are settled, and the service is asked for the media unless
 * it proposed the SSRCs itself. Arriving tracks are matched to the user by stream ID and handed to
 * the remote track objects, which outlast the connection. `ssrc` tells a running subscription from
 * none, so it has to be set while the sections are added and reset by `release`.
 */
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { MediaKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import { AnswerCode, SignalCommand, type VideoCodec } from "../../protocol/index.ts";
import { mediaRequestRule } from "../connection-rules.ts";
import type { SharedLink } from "../shared-links.ts";
import { SignalResponseEvent } from "../signal/commands.ts";
import { blackVideoDetector } from "./black-video.ts";
import { Downlink, type DownlinkOptions } from "./downlink.ts";
import type { DownlinkSsrc } from "./media-sections.ts";
import { toWantedMedia, type SubscribeState } from "./received-tracks.ts";
import type { SinglePeerConnection } from "./shared-connection.ts";
import { generateUniqueSsrc } from "./unique-ssrc.ts";

/**
 * One object shared by every downlink without a subscription. `ssrc` is therefore replaced as a
 * whole and not written into field by field, which would change it for all of them.
 */
const NO_SSRC: DownlinkSsrc = { audio: 0, video: 0, videoRtx: 0, auxiliary: 0, auxiliaryRtx: 0 };

/**
 * What is received of one remote user over the shared connection. This side chooses the SSRCs under
 * which the service sends the user's media, and keeps the same tracks through every lost connection.
 */
export class SinglePcDownlinkConnection extends Downlink implements SharedLink {
  ssrc: DownlinkSsrc = NO_SSRC;
  private receivedVideoCodec: VideoCodec | undefined;
  private blackVideoWatch: string | undefined;

  constructor(options: DownlinkOptions) {
    super(options);
    this.installEvents();
  }

  get singlePC(): SinglePeerConnection | null {
    return this.room.singlePC;
  }

  get videoCodec(): VideoCodec {
    // A codec set explicitly wins over the connection's, and nothing here clears it again, not
    // even a reconnection. Without either the answer is "h264".
    return this.receivedVideoCodec ?? this.singlePC?.downlinkVideoCodec ?? "h264";
  }

  set videoCodec(codec: VideoCodec) {
    this.receivedVideoCodec = codec;
  }

  /**
   * Attaches the listeners that `close` takes off again, so event, handler and context must stay
   * the same in both places.
   */
  installEvents(): void {
    const { singlePC } = this;
    singlePC?.on("track", this.handleTrack, this);
    singlePC?.on("spc-reconnected", this.onSinglePCReconnected, this);
    this.remoteVideoTrack.on("decode-failed", this.handleDecodeFailure, this);
  }

  /** The connection is new, and so is everything that it receives. */
  async onSinglePCReconnected(): Promise<void> {
    // Without SSRCs nothing was subscribed on the old connection, so there is nothing to bring
    // back.
    if (!this.hasSSRC) return;

    this.log.warn("resubscribe", this.subscribeState);
    try {
      // No proposal is passed on, so `startSubscription` draws fresh SSRCs and sends a request,
      // with the wishes that hold when the turn comes.
      await this.takeTurn(() => this.startSubscription(this.subscribeState));
      for (const track of this.getTracks()) track.checkDecodeResult();
    } catch (error) {
      this.log.error("resubscribe failed", error);
    }
  }

  /**
   * Ends this user's part only; nothing here closes the shared connection. The sections are
   * released without waiting, so a failure there is logged and doesn't reach the caller.
   */
  override close(reason: string): void {
    this.watchSmallVideo(false);
    super.close(reason);
    this.singlePC?.off("track", this.handleTrack, this);
    this.singlePC?.off("spc-reconnected", this.onSinglePCReconnected, this);
    this.remoteVideoTrack.off("decode-failed", this.handleDecodeFailure, this);
    this.release().catch((error: unknown) => this.log.warn("sections not released", error));
  }

  protected get transport(): SinglePeerConnection | null {
    return this.singlePC;
  }

  protected getReceivers(): RTCRtpReceiver[] {
    return this.singlePC?.sections.getReceiversByUserId(this.userId) ?? [];
  }

  protected async applyWanted(wanted: SubscribeState): Promise<void> {
    // With SSRCs in place the service only has to hear of the changed wishes. Otherwise the
    // sections must be added first.
    if (this.hasSSRC) {
      await this.sendSubscription(wanted);
    } else {
      // Proposals are looked up only once this pending request has settled; looking earlier could
      // miss one and subscribe a second time under other SSRCs.
      await this.room.switchRoomSubedReq;
      await this.startSubscription(wanted, this.takeProposedSsrc());
      this.checkTrackEnded(wanted);
    }
    this.watchSmallVideo(wanted.smallVideo);
  }

  protected async release(): Promise<void> {
    this.watchSmallVideo(false);
    // From here on `hasSSRC` is false, so the next `applyWanted` starts a subscription from the
    // beginning instead of updating one.
    this.ssrc = NO_SSRC;
    await this.singlePC?.sections.removeDownlink(this.userId);
  }

  private get hasSSRC(): boolean {
    const { audio, video, auxiliary } = this.ssrc;
    // Retransmission SSRCs don't count. A single zero among these three is enough to be treated as
    // not subscribed.
    return audio !== 0 && video !== 0 && auxiliary !== 0;
  }

  /** After a change of the room the service sends some users unasked, under SSRCs that the room proposed. */
  private takeProposedSsrc(): DownlinkSsrc | undefined {
    const { singlePC, room, userId } = this;
    const proposal = singlePC?.autoSubscribedUserMap.get(userId);
    if (!singlePC || !proposal) return undefined;

    // A proposal is good for one use. It is removed even if its group turns out to be missing, in
    // which case the caller draws its own SSRCs and sends a request.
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

  /**
   * Adds the user's sections and then asks for the media. With a proposal the request is left out,
   * since the service is already sending under those SSRCs.
   */
  private async startSubscription(
    wanted: SubscribeState,
    proposedSsrc?: DownlinkSsrc,
  ): Promise<void> {
    const { singlePC, userId, tinyId } = this;
    // Runs when the sections ask for the SSRCs, not before. A link closed while waiting therefore
    // gets none, and `ssrc` stays as `release` left it.
    const takeSsrc = () => {
      if (this.isClosed) return undefined;
      this.ssrc = proposedSsrc ?? drawSsrc();
      return this.ssrc;
    };
    await singlePC?.sections.addDownlink({ userId, tinyId, takeSsrc });
    // The link may have been closed while the sections were being added; no media must be
    // requested for it then.
    if (this.isClosed) return;

    if (!proposedSsrc) await this.requestMedia(wanted);
    this.applyConfiguredDelay();
  }

  private async requestMedia(wanted: SubscribeState): Promise<void> {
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
        ...mediaRequestRule,
      });
      const { code, message } = answer;
      // Being subscribed already is as good as success, because the wanted state has been reached.
      if (code !== AnswerCode.OK && code !== AnswerCode.ALREADY_SUBSCRIBED) {
        throw new CoreRtcError({ code, message });
      }
    } catch (error) {
      // Takes back the sections and SSRCs before passing the error on. Otherwise `hasSSRC` would
      // stay true and the next attempt would try to update a subscription that was never granted.
      await this.release();
      throw error;
    }
  }

  private applyConfiguredDelay(): void {
    const { jitterDelay, jitterDelayAux } = this.room.scheduleResult.config ?? {};
    const { main, aux } = this.room.jitterBufferDelay ?? {};
    // The scheduled configuration goes before the room's own setting, separately for main and
    // auxiliary. Only null or undefined gives way: a `jitterDelay` of 0 with a `main` of 200
    // results in 0.
    const delay = { mainDelay: jitterDelay ?? main, auxDelay: jitterDelayAux ?? aux };
    void this.setJitterBufferDelay(delay);
  }

  /** Every downlink hears of every track; the stream's ID says whose it is. */
  private handleTrack({ streams: [stream], track, receiver }: RTCTrackEvent): void {
    const { singlePC } = this;
    if (!singlePC || !stream?.id.includes(this.tinyId)) return;

    const isAuxiliary = stream.id.includes("aux");
    this.log.debug(`ontrack ${isAuxiliary ? "auxiliary" : "main"} ${track.kind}`);
    // The stream ID decides between main and auxiliary for video only. Audio goes to the one audio
    // track, whatever the stream.
    const video = isAuxiliary ? this.remoteAuxiliaryTrack : this.remoteVideoTrack;
    const remoteTrack = track.kind === "audio" ? this.remoteAudioTrack : video;
    singlePC.encodedFrames.setChange(receiver, (frame) =>
      remoteTrack.isAudio || singlePC.videoCodec !== "vp8" ? remoteTrack.decodeFrame(frame) : frame,
    );
    singlePC.frameWorker?.setPurpose(receiver, {
      isReceiver: true,
      isAudio: remoteTrack.isAudio,
      userId: this.userId,
      streamType: isAuxiliary ? "auxiliary" : "main",
    });
    void remoteTrack.setInputMediaStreamTrack(track);
  }

  private handleDecodeFailure(): void {
    const { singlePC } = this;
    // H.264 is requested only when H.265 is being received; for the other codecs a decode failure
    // changes nothing here.
    if (singlePC?.downlinkVideoCodec === "h265") singlePC.requestRemoteFallbackToH264();
  }

  /** A track that has ended never comes back, but on a new connection. */
  private checkTrackEnded(wanted: SubscribeState): void {
    const { singlePC } = this;
    // Only wanted kinds count. One that has no media track yet isn't taken for ended, since its
    // state is undefined.
    const isEnded = [
      wanted.audio && this.remoteAudioTrack,
      wanted.video && this.remoteVideoTrack,
      wanted.auxiliary && this.remoteAuxiliaryTrack,
    ].some((track) => track && track.mediaTrack?.readyState === "ended");
    // A reconnection that is already running brings new tracks anyway, so no second one is
    // started. Starting one concerns every user on the shared connection, not just this one.
    if (!isEnded || !singlePC || singlePC.isReconnecting) return;

    this.log.warn("remote track ended start spc reconnect");
    void singlePC.startReconnection();
  }

  /** One that stays black gives way to the big picture. */
  private watchSmallVideo(isSmall: boolean): void {
    // The previous watch is stopped first, so that a downlink has one at most. Passing false
    // therefore just stops it.
    blackVideoDetector.stop(this.blackVideoWatch);
    this.blackVideoWatch = undefined;
    if (!isSmall || this.isClosed) return;

    const { room, userId } = this;
    const key = MediaKVKey.SMALL_VIDEO_RECEIVED;
    kvStatManager.addSuccessEvent({ key });
    // The watch ends before the room is asked for the big picture, so the same black picture isn't
    // reported twice.
    const onBlack = () => {
      this.log.warn("small video is black, auto change to big");
      kvStatManager.addFailedEvent({ key });
      this.watchSmallVideo(false);
      room.changeType(false, this);
    };
    // Track and mute state are looked up through functions, because both can change while the
    // watch is running.
    const getTrack = () => this.remoteVideoTrack.mediaTrack;
    const isMuted = () => !this.muteState.videoAvailable;
    const watch = { getTrack, isMuted, room, userId, isUplink: false, onBlack };
    this.blackVideoWatch = blackVideoDetector.start(watch);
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
