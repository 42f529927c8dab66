/*
 * Receives one remote user's sound, picture and screen over a peer connection used for nothing
 * else. A subscription waits for its turn in the base class and then reaches applyWanted, which
 * either opens a connection with a full offer or, if there is one, only tells the service what has
 * changed. The offer carries the wanted media along, the answer brings the SSRCs, and incoming
 * tracks are handed to the matching remote track. A rebuild after a loss waits in the same queue
 * as subscriptions.
 */
import { parse } from "sdp-transform";

import { ConnectionState, type RemoteStreamType } from "../../../base/enums.ts";
import { CoreRtcError } from "../../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../../base/errors/error-message.ts";
import {
  AnswerCode,
  AUX_STREAM_MSID,
  MAIN_STREAM_MSID,
  SignalCommand,
  type VideoCodec,
} from "../../../protocol/index.ts";
import { longestWaits } from "../../connection-rules.ts";
import { SignalResponseEvent } from "../../signal/commands.ts";
import type { SignalChannel } from "../../signal/signal-channel.ts";
import { Downlink, type DownlinkOptions } from "../downlink.ts";
import { listWanted, toWantedMedia, type SubscribeState } from "../received-tracks.ts";
import { rewriteReceivingOffer } from "../sdp.ts";
import { OwnConnection } from "./own-connection.ts";

/** Sound, picture and screen. */
const RECEIVED_KINDS = ["audio", "video", "video"] as const;

/** What is received of one remote user over a connection of its own. It always offers to take everything. */
export class DownlinkConnection extends Downlink {
  /**
   * Each value stays 0 until an answer names a source for it.
   */
  ssrc = { audio: 0, video: 0, auxiliary: 0 };
  protected readonly transport: OwnConnection;
  private receivedVideoCodec: VideoCodec | undefined;

  constructor(options: DownlinkOptions & { signalChannel: SignalChannel }) {
    super(options);
    const { room, signalChannel } = options;
    this.transport = new OwnConnection({
      link: this,
      room,
      signalChannel,
      log: this.log,
      isUplink: false,
      rebuild: (signal) => this.rebuild(signal),
    });
  }

  get videoCodec(): VideoCodec {
    // An applied answer decides over the stored value: one containing "H264" gives h264, any other
    // text vp8. Without an answer the codec set from outside counts, and h264 if none was set.
    const answer = this.getPeerConnection()?.remoteDescription?.sdp;
    if (answer) return answer.includes("H264") ? "h264" : "vp8";
    return this.receivedVideoCodec ?? "h264";
  }

  set videoCodec(codec: VideoCodec) {
    this.receivedVideoCodec = codec;
  }

  override subscribe(wanted: SubscribeState, streamType: RemoteStreamType): Promise<void> {
    // The outer failWhenClosed covers the whole promise that outlastLoss returns, not just the
    // turn queued by the base class.
    return this.failWhenClosed(this.transport.outlastLoss(super.subscribe(wanted, streamType)));
  }

  override close(reason: string): void {
    super.close(reason);
    this.transport.close();
    // Listeners go last, because super.close may still announce DISCONNECTED to them.
    this.removeAllListeners();
  }

  protected getReceivers(): RTCRtpReceiver[] {
    return this.getPeerConnection()?.getReceivers() ?? [];
  }

  protected async applyWanted(wanted: SubscribeState): Promise<void> {
    // An open connection has already offered all three kinds, so a change needs a request but no
    // new offer. Without a connection, wanting nothing does nothing.
    if (this.getPeerConnection()) await this.sendSubscription(wanted);
    else if (listWanted(wanted) !== "") await this.connect(wanted);
  }

  protected async release(): Promise<void> {
    this.transport.close();
  }

  /** In its turn: what is wanted or declined meanwhile must not be undone by what was wanted before. */
  private rebuild(signal: AbortSignal): Promise<void> {
    return this.takeTurn(async () => {
      // The attempt may have been aborted while it waited for its turn; then no connection is
      // opened.
      signal.throwIfAborted();
      // The state is read when the turn comes, so the new offer asks for what is subscribed at
      // that moment.
      await this.connect(this.subscribeState);
    });
  }

  private async connect(wanted: SubscribeState): Promise<void> {
    const connection = this.transport.open();
    // Set before the answer is applied, since applying it is what makes the browser report tracks.
    connection.ontrack = (event) => this.handleTrack(event);
    // The order fixes the sections of the SDP: 0 is sound, 1 the picture, 2 the screen. noteSsrcs
    // relies on it.
    for (const kind of RECEIVED_KINDS) connection.addTransceiver(kind, { direction: "recvonly" });
    try {
      const { sdp = "" } = await connection.createOffer();
      const { isH264DecodeSupported } = this.room.checkSystemResult.detail;
      await connection.setLocalDescription({
        type: "offer",
        sdp: rewriteReceivingOffer(sdp, isH264DecodeSupported),
      });
      await this.exchange(connection, wanted);
      // The turn lasts until media can flow, so the next subscription finds a working connection
      // or none.
      await this.transport.waitForPeerConnectionConnected();
    } catch (error) {
      this.transport.drop();
      this.emitConnectionStateChangedEvent(ConnectionState.DISCONNECTED);
      throw error;
    }
  }

  private async exchange(connection: RTCPeerConnection, wanted: SubscribeState): Promise<void> {
    this.log.info("createOffer success, sending offer");
    const { data: answer } = await this.requireSignalChannel().sendWaitForResponse({
      command: SignalCommand.SUBSCRIBE,
      data: {
        type: "offer",
        sdp: connection.localDescription!.sdp,
        srcUserId: this.userId,
        srcTinyId: this.tinyId,
        ...toWantedMedia(wanted),
      },
      responseCommand: SignalResponseEvent.SUBSCRIBE_RESULT,
      commandDesc: "exchange sdp",
      timeout: longestWaits.description,
    });
    // The connection can be closed or replaced while the answer is on its way. An answer fits only
    // the connection whose offer it belongs to.
    if (this.getPeerConnection() !== connection) {
      throw new CoreRtcError({
        code: CoreErrorCode.INVALID_OPERATION,
        message: composeErrorMessage({ key: "CONNECTION_CLOSED" }),
      });
    }
    // A refusal throws here, before its data could be applied as a description.
    checkSubscribeResult(answer);
    await connection.setRemoteDescription(answer.data);
    this.noteSsrcs(answer.data.sdp);
  }

  private noteSsrcs(sdp: string): void {
    // Takes, per section, the first source whose attribute value names the expected stream: the
    // auxiliary one in section 2, the main one elsewhere.
    const [audio, video, auxiliary] = parse(sdp).media.map(
      ({ ssrcs = [] }, index) =>
        ssrcs.find(({ value }) => value?.includes(index === 2 ? AUX_STREAM_MSID : MAIN_STREAM_MSID))
          ?.id,
    );
    // A section without a match keeps its former number. An answer of just "v=0" has no sections
    // and changes nothing.
    this.ssrc = {
      audio: Number(audio ?? this.ssrc.audio),
      video: Number(video ?? this.ssrc.video),
      auxiliary: Number(auxiliary ?? this.ssrc.auxiliary),
    };
  }

  private handleTrack({ streams: [stream], track }: RTCTrackEvent): void {
    const isMain = stream?.id === MAIN_STREAM_MSID;
    this.log.debug(`ontrack ${isMain ? "main" : "auxiliary"} ${track.kind}`);
    // Every stream that is not the main one counts as auxiliary, but sound goes to the one audio
    // track whichever stream it comes in.
    const video = isMain ? this.remoteVideoTrack : this.remoteAuxiliaryTrack;
    const remoteTrack = track.kind === "audio" ? this.remoteAudioTrack : video;
    void remoteTrack.setInputMediaStreamTrack(track);
  }
}

/**
 * Returns quietly on OK. Missing H264 support gets an error code and message of its own; any other
 * code is passed on as the service gave it.
 */
function checkSubscribeResult({ code, message }: { code: number; message?: string }): void {
  if (code === AnswerCode.OK) return;
  if (code === AnswerCode.NOT_SUPPORTED_H264) {
    throw new CoreRtcError({
      code: CoreErrorCode.NOT_SUPPORTED_H264,
      message: composeErrorMessage({ key: "NOT_SUPPORTED_H264DECODE" }),
    });
  }
  throw new CoreRtcError({
    code,
    message: composeErrorMessage({ key: "EXCHANGE_SDP_FAILED", data: { errMsg: message } }),
  });
}
