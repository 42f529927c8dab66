/*
 * Sends the local user's sound, big and small picture and screen over one peer connection with
 * four fixed sections. The first publish offers all four, and later ones put their tracks into the
 * existing senders and tell the service about the change. Publishing and rebuilding take turns,
 * while changes to an already applied answer go through a second chain, lastNegotiation. Tracks
 * are read from the fields of the base class, so they have to be kept there before a connection is
 * made.
 */
import { parse, write, type SessionDescription } from "sdp-transform";

import { ConnectionState } from "../../../base/enums.ts";
import {
  INNER_EVENT,
  innerEmitter,
  type ConnectionStateChange,
} from "../../../base/internal-events.ts";
import { environment } from "../../../base/platform/environment.ts";
import { SignalCommand, type VideoCodec } from "../../../protocol/index.ts";
import { longestWaits } from "../../connection-rules.ts";
import { SignalResponseEvent } from "../../signal/commands.ts";
import type { SignalChannel } from "../../signal/signal-channel.ts";
import type { LinkOptions } from "../link.ts";
import { checkPublishResultCode } from "../publish-answers.ts";
import { chooseStereo, SendSection } from "../sdp.ts";
import { setSenderMaxBitrate } from "../sender-settings.ts";
import { Uplink, type BandwidthOptions, type PublishOptions } from "../uplink.ts";
import { isLoss, OwnConnection } from "./own-connection.ts";

/**
 * Used when the audio profile has no bitrate or a bitrate of 0.
 */
const DEFAULT_AUDIO_KBPS = 40;
/** With it, receivers would have to turn the picture. */
const VIDEO_ORIENTATION = "urn:3gpp:video-orientation";

/** What the local user sends over a connection of its own. It is offered once; later tracks take their places in it. */
export class UplinkConnection extends Uplink {
  flag = 0;
  protected readonly transport: OwnConnection;
  /**
   * Read from the local offer, one number per section; 0 means that none is known.
   */
  private ssrc = { audio: 0, video: 0, small: 0, auxiliary: 0 };
  /**
   * The end of the chain of renegotiations. It never rejects, so one failure does not block those
   * that follow.
   */
  private lastNegotiation: Promise<unknown> = Promise.resolve();

  constructor(options: LinkOptions & { signalChannel: SignalChannel }) {
    super(options);
    const { room, signalChannel } = options;
    this.transport = new OwnConnection({
      link: this,
      room,
      signalChannel,
      log: this.log,
      isUplink: true,
      rebuild: (signal) => this.rebuild(signal),
    });
    this.on("connection-state-changed", (change) => this.handleStateChange(change));
  }

  get videoCodec(): VideoCodec {
    // Without an answer the text is empty and the result is vp8.
    const { sdp = "" } = this.getPeerConnection()?.remoteDescription ?? {};
    return sdp.includes("H264") ? "h264" : "vp8";
  }

  publish(options: PublishOptions): Promise<void> {
    const publishing = this.takeTurn(async () => {
      // Checked when the turn comes, since tracks may have been withdrawn during the wait. If
      // neither sound nor picture is left, publishing ends without an error.
      const wanted = this.leaveOutWithdrawn(options);
      if (!wanted.localAudioTrack && !wanted.localVideoTrack) return;

      this.watchTrack(wanted.localAudioTrack);
      this.watchTrack(wanted.localVideoTrack);
      // Must come before connect and addStream: both take what they send from the kept tracks, not
      // from the options.
      this.keepTracks(wanted);
      try {
        if (!this.getPeerConnection()) await this.connect();
        else await this.addStream(wanted);
      } catch (error) {
        // After a loss the tracks stay, so that a rebuilt connection offers them again. After any
        // other failure they are given up.
        if (!isLoss(error)) this.dropTracks(wanted);
        throw error;
      }
    });
    return this.failWhenClosed(this.transport.outlastLoss(publishing));
  }

  async setBandwidth({ bandwidth, type, videoType }: BandwidthOptions): Promise<void> {
    // A missing videoType means the big picture; for sound it is not looked at.
    const picture = {
      big: SendSection.BIG_VIDEO,
      small: SendSection.SMALL_VIDEO,
      auxiliary: SendSection.AUX_VIDEO,
    }[videoType ?? "big"];
    const sender = this.getSenders()[type === "audio" ? SendSection.AUDIO : picture];
    if (sender) await setSenderMaxBitrate(sender, bandwidth);
  }

  async applyProfiles(): Promise<void> {
    await this.limitBitrates();
    for (const track of [this.localMainVideoTrack, this.localAuxVideoTrack]) {
      if (track) await this.tuneSender(track);
    }
    const audio = this.localMainAudioTrack ?? this.localAuxAudioTrack;
    if (!audio) return;

    // Two channels ask for stereo, any other count for mono. A failure is only logged, so it does
    // not make a publish fail whose tracks are already being sent.
    const isStereo = audio.profile.channelCount === 2;
    await this.renegotiate(({ media }) => chooseStereo(media[SendSection.AUDIO], isStereo)).catch(
      (error: unknown) => this.log.error("the sides of the sound stay as they are:", error),
    );
  }

  getSSRC() {
    return this.ssrc;
  }

  override close(reason: string): void {
    super.close(reason);
    this.transport.close();
  }

  protected async setDirection(
    direction: "sendonly" | "inactive",
    sections: readonly number[],
  ): Promise<void> {
    // Other browsers keep their directions, and the call ends here without negotiating.
    if (!environment.IS_FIREFOX) return;

    await this.renegotiate(({ media }, transceivers) => {
      for (const index of sections) {
        transceivers[index].direction = direction;
        // The answer describes the other side: what is sendonly here is recvonly there.
        media[index].direction = direction === "inactive" ? "inactive" : "recvonly";
      }
      return true;
    });
  }

  /** Applies the service's answer once more if the change is one. Each waits for the one before, and goes on from there. */
  private renegotiate(
    change: (answer: SessionDescription, transceivers: RTCRtpTransceiver[]) => boolean,
  ): Promise<void> {
    const negotiation = this.lastNegotiation.then(async () => {
      // Looked up only when its turn comes, as the connection may have changed since the call.
      // Without an applied answer there is nothing to alter.
      const connection = this.getPeerConnection();
      if (!connection?.remoteDescription) return;

      const answer = parse(connection.remoteDescription.sdp);
      if (!change(answer, connection.getTransceivers())) return;
      // An answer can only be applied to a pending offer, so a fresh local offer precedes the
      // altered old answer. The service is not asked.
      await connection.setLocalDescription(await connection.createOffer());
      await connection.setRemoteDescription({ type: "answer", sdp: write(answer) });
    });
    // The chain swallows the error, while the caller still gets it from the returned promise.
    this.lastNegotiation = negotiation.catch(() => {});
    return negotiation;
  }

  /** In its turn: what is published meanwhile finds a connection that the service knows. */
  private rebuild(signal: AbortSignal): Promise<void> {
    return this.takeTurn(async () => {
      // An attempt aborted while it was queued must neither unpublish nor connect.
      signal.throwIfAborted();
      await this.doUnpublish();
      await this.connect();
    });
  }

  /** Offers all four sections, whatever is there to send. */
  private async connect(): Promise<void> {
    const connection = this.transport.open();
    // Browsers never finish what is being negotiated when a connection is closed.
    this.lastNegotiation = Promise.resolve();
    const tracks = this.getSentTracks();
    // A single stream groups whatever tracks there are; empty sections add nothing to it.
    const streams = [new MediaStream(tracks.filter((track) => track !== undefined))];
    for (const [index, track] of tracks.entries()) {
      // A missing track is replaced by its kind, so each section keeps its index. With only a
      // microphone the four are the audio track, then video three times. A later publish can then
      // fill a section without a new offer to the service.
      const kind = index === SendSection.AUDIO ? "audio" : "video";
      connection.addTransceiver(track ?? kind, { direction: "sendonly", streams });
    }

    // The service has forgotten it when the room was joined anew.
    this.tellMuted();
    try {
      await connection.setLocalDescription(await connection.createOffer());
      // Parsed from the local description, so the SSRCs noted are those the browser really uses.
      const offer = parse(connection.localDescription!.sdp);
      this.noteSsrcs(offer);
      await this.exchange(connection, offer);
      await this.limitBitrates();
      await this.transport.waitForPeerConnectionConnected();
      // Comes after the exchange because choosing stereo edits the applied answer. The bitrates,
      // already limited once above, are set again here.
      await this.applyProfiles();
    } catch (error) {
      this.transport.drop();
      this.emitConnectionStateChangedEvent(ConnectionState.DISCONNECTED);
      throw error;
    }
  }

  private async exchange(connection: RTCPeerConnection, offer: SessionDescription): Promise<void> {
    for (const section of offer.media) {
      // Only the copy that is sent loses the extension; the local description is already set. The
      // service cannot accept what it was not offered.
      section.ext = section.ext?.filter(({ uri }) => uri !== VIDEO_ORIENTATION);
    }
    const pictures = [this.localMainVideoTrack, this.localAuxVideoTrack];
    this.log.info("createOffer success, sending offer to remote server");
    const { data: answer } = await this.requireSignalChannel().sendWaitForResponse({
      command: SignalCommand.PUBLISH,
      data: {
        type: "offer",
        sdp: write(offer),
        screen: pictures.some((track) => track?.isScreen),
        state: this.room.publishState,
        constraintConfig: this.describeMedia(),
      },
      responseCommand: SignalResponseEvent.PUBLISH_RESULT,
      timeout: longestWaits.description,
      enableLog: false,
    });
    // Throws on a refusal, so that only an accepted answer is applied.
    checkPublishResultCode(answer);
    await connection.setRemoteDescription(answer.data);
  }

  private async addStream({
    localAudioTrack,
    localVideoTrack,
    isAuxiliary,
  }: PublishOptions): Promise<void> {
    this.tellMuted();
    const sections: number[] = [];
    if (localAudioTrack) sections.push(SendSection.AUDIO);
    if (localVideoTrack && isAuxiliary) sections.push(SendSection.AUX_VIDEO);
    if (localVideoTrack && !isAuxiliary) {
      // A main picture always touches both sections. If no small picture is sent, its section gets
      // null below, which clears what was there before.
      sections.push(SendSection.BIG_VIDEO, SendSection.SMALL_VIDEO);
    }
    const tracks = this.getSentTracks();
    await Promise.all(sections.map((index) => this.putTrack(index, tracks[index] ?? null)));
    await this.setDirection("sendonly", sections);
    await this.applyProfiles();
    // The service hears of the change only once the tracks are in their places.
    await this.doPublishChange();
  }

  /** By section. */
  private getSentTracks(): (MediaStreamTrack | undefined)[] {
    // There is one section for sound, and the main audio track goes before the auxiliary one.
    const audio = this.localMainAudioTrack ?? this.localAuxAudioTrack;
    const { localMainVideoTrack: video, localAuxVideoTrack: auxVideo } = this;
    const small = video?.small && this.room.videoManager.smallTrack;
    // The order has to match SendSection, as callers index the result with it. Null becomes
    // undefined because connect filters out undefined alone.
    return [audio?.outMediaTrack, video?.outMediaTrack, small, auxVideo?.outMediaTrack].map(
      (track) => track ?? undefined,
    );
  }

  private async limitBitrates(): Promise<void> {
    const audio = this.localMainAudioTrack ?? this.localAuxAudioTrack;
    // In the same order as the sections, so that an index here also finds its sender. Absent or
    // zero limits are skipped.
    const limits = [
      audio && (audio.profile.bitrate || DEFAULT_AUDIO_KBPS),
      this.localMainVideoTrack?.profile.bitrate,
      this.localMainVideoTrack?.small?.bitrate,
      this.localAuxVideoTrack?.profile.bitrate,
    ];
    const senders = this.getSenders();
    try {
      for (const [index, limit] of limits.entries()) {
        if (limit) await setSenderMaxBitrate(senders[index], limit);
      }
    } catch (error) {
      // The first failure ends the loop and leaves the remaining senders as they were, but it does
      // not fail the caller, and the line limits are still applied.
      this.log.error("failed to set bandwidth by setting maxBitrate:", error);
    }
    await this.applyLineLimits();
  }

  private noteSsrcs({ media }: SessionDescription): void {
    // Takes the first source of each section. Ids 11, 22, none and 44 give audio 11, video 22,
    // small 0 and auxiliary 44.
    const [audio, video, small, auxiliary] = media.map(({ ssrcs = [] }) =>
      Number(ssrcs[0]?.id ?? 0),
    );
    this.ssrc = { audio, video, small, auxiliary };
  }

  private handleStateChange(change: ConnectionStateChange): void {
    // The local video tracks have listeners of their own, so the change is passed on to both.
    for (const track of [this.localMainVideoTrack, this.localAuxVideoTrack]) {
      track?.emit("connection-state-changed", change);
    }
    if (change.state === ConnectionState.CONNECTED && this.localMainVideoTrack) {
      innerEmitter.emit(INNER_EVENT.SEND_FIRST_VIDEO_FRAME, { room: this.room });
    }
  }
}
