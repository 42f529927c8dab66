/*
 * Holds what is common to receiving one remote user: the three remote tracks, the published flags
 * and the subscription requests. Subscribing and unsubscribing take turns, so each works on the
 * state the one before has left. Subclasses decide in applyWanted how a wish reaches the service
 * and in release what happens once nothing is wanted. What counts as subscribed is derived from
 * the tracks on every read and is not stored here.
 */
import { ConnectionState, RemoteStreamType, UserRole } from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { composeErrorMessage } from "../../base/errors/error-message.ts";
import { MediaKVKey } from "../../base/reports/counter-keys.ts";
import { countOutcome } from "../../base/reports/counters.ts";
import { getMuteStateFromFlag, type RemoteMuteState } from "../../base/mute-state.ts";
import { AnswerCode, SignalCommand, type VideoCodec } from "../../protocol/index.ts";
import type { RemoteAudioTrack } from "../../track/remote-audio-track.ts";
import type { RemoteTrack } from "../../track/remote-track.ts";
import type { RemoteVideoTrack } from "../../track/remote-video-track.ts";
import { longestWaits, mediaRequestRule } from "../connection-rules.ts";
import { SignalResponseEvent } from "../signal/commands.ts";
import { JitterBuffer, type PlaybackDelay } from "./jitter-buffer.ts";
import { MediaLink, type LinkOptions } from "./link.ts";
import {
  getSubscribeState,
  isMainSubscribed,
  isStreamUnpublished,
  listWanted,
  toWantedMedia,
  withoutTracks,
  type CreateReceivedTracks,
  type SubscribeState,
} from "./received-tracks.ts";

export interface DownlinkOptions extends LinkOptions {
  flag?: number;
  isRobot?: boolean;
  createTracks: CreateReceivedTracks;
}

/** What is received of one remote user, over either kind of connection. */
export abstract class Downlink extends MediaLink {
  readonly role: UserRole = UserRole.ANCHOR;
  readonly isRobot: boolean;
  readonly remoteAudioTrack: RemoteAudioTrack;
  readonly remoteVideoTrack: RemoteVideoTrack;
  readonly remoteAuxiliaryTrack: RemoteVideoTrack;

  private readonly jitterBuffer: JitterBuffer;
  private publishedFlag: number;

  protected constructor({ flag = 0, isRobot = false, createTracks, ...options }: DownlinkOptions) {
    super(options, false);
    this.publishedFlag = flag;
    this.isRobot = isRobot;
    // The factory gets this link half built: the track fields are still unset, and so is whatever
    // a subclass creates after super returns.
    const tracks = createTracks(this);
    this.remoteAudioTrack = tracks.remoteAudioTrack;
    this.remoteVideoTrack = tracks.remoteVideoTrack;
    this.remoteAuxiliaryTrack = tracks.remoteAuxiliaryTrack;
    // Receivers are fetched through a function because a subclass has no transport yet at this
    // point.
    this.jitterBuffer = new JitterBuffer(this, this.log, () => this.getReceivers());
  }

  abstract videoCodec: VideoCodec;
  abstract get ssrc(): { audio: number; video: number; auxiliary: number };
  protected abstract getReceivers(): RTCRtpReceiver[];
  /**
   * Called within a turn, so it never overlaps another subscription of this user.
   */
  protected abstract applyWanted(wanted: SubscribeState): Promise<void>;
  /** Nothing is wanted any more, and the service knows. */
  protected abstract release(): Promise<void>;

  /** The user's `MutedFlag` bits; a new value tells the three tracks. */
  get flag(): number {
    return this.publishedFlag;
  }

  set flag(flag: number) {
    if (flag === this.publishedFlag) return;

    // Stored before the tracks are told, so that they find the new value when they look.
    this.publishedFlag = flag;
    for (const track of this.getTracks()) track.onFlagChanged();
  }

  get muteState(): RemoteMuteState {
    return getMuteStateFromFlag(this.publishedFlag, this.userId);
  }

  get subscribeState(): SubscribeState {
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
    // Needs both sides: a main track subscribed here and a main stream published there. After the
    // remote user unpublishes, this is false even if the subscription stands.
    return isMainSubscribed(this.subscribeState) && this.hasMainStream;
  }

  get isAuxStreamSubscribed(): boolean {
    return this.subscribeState.auxiliary && this.hasAuxStream;
  }

  /** Sound comes first. */
  get audioReceiver(): RTCRtpReceiver | undefined {
    return this.getReceivers()[0];
  }

  subscribe(wanted: SubscribeState, streamType: RemoteStreamType): Promise<void> {
    this.log.info(`subscribe ${streamType} ${listWanted(wanted)}`);
    return this.failWhenClosed(
      this.takeTurn(async () => {
        try {
          await this.applyWanted(wanted);
        } catch (error) {
          // The failure is explained inside the turn, by the mute state at the time it happened.
          throw this.explainFailure(error, streamType);
        }
      }),
    );
  }

  unsubscribe({
    remoteTracks,
    streamType,
  }: {
    remoteTracks: RemoteTrack[];
    streamType: RemoteStreamType;
  }): Promise<void> {
    return this.takeTurn(async () => {
      const isAuxiliary = streamType === RemoteStreamType.Aux;
      // Checked when the turn comes, so a second call for the same stream ends here without a
      // request and without being counted.
      if (!(isAuxiliary ? this.isAuxStreamSubscribed : this.isMainStreamSubscribed)) {
        this.log.info(`${streamType} stream already unsubscribed`);
        return;
      }

      // The rest spans both streams. With sound, picture and screen subscribed, giving up sound
      // and picture leaves the screen, so the service gets a change and the connection stays.
      const rest = withoutTracks(this.subscribeState, remoteTracks);
      this.log.info(`unsubscribe ${streamType}, still subscribed: [${listWanted(rest)}]`);
      await countOutcome(MediaKVKey.UNSUBSCRIBE, async () => {
        // The service is told first. If that fails, release is not reached and the connection is
        // kept.
        await this.sendSubscription(rest);
        if (listWanted(rest) === "") await this.release();
      });
    });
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
    this.jitterBuffer.stop();
    super.close(reason);
    this.emitConnectionStateChangedEvent(ConnectionState.DISCONNECTED);
    // Tracks close after the state change is announced, so the video tracks can still pass it on.
    for (const track of this.getTracks()) track.close();
  }

  override emitConnectionStateChangedEvent(state: ConnectionState): boolean {
    // Read before the call to super, which replaces the current state.
    const prevState = this.getCurrentState();
    // If the base class reports no change, the tracks hear nothing either.
    if (!super.emitConnectionStateChangedEvent(state)) return false;

    for (const track of [this.remoteVideoTrack, this.remoteAuxiliaryTrack]) {
      track.emit("connection-state-changed", { prevState, state });
    }
    return true;
  }

  protected getTracks(): RemoteTrack[] {
    return [this.remoteAudioTrack, this.remoteVideoTrack, this.remoteAuxiliaryTrack];
  }

  protected async sendSubscription(wanted: SubscribeState): Promise<void> {
    const { tinyId: srcTinyId, userId: srcUserId } = this;
    const isAnyWanted = listWanted(wanted) !== "";
    // Wanting sound alone sends SUBSCRIBE_CHANGE with the media flags; wanting nothing sends
    // UNSUBSCRIBE with the two ids. The expected response has to follow the same choice.
    const command = isAnyWanted ? SignalCommand.SUBSCRIBE_CHANGE : SignalCommand.UNSUBSCRIBE;
    const { data: answer } = await this.requireSignalChannel().sendWaitForResponseWithRetry({
      command,
      data: isAnyWanted ? { ...toWantedMedia(wanted), srcTinyId } : { srcTinyId, srcUserId },
      responseCommand: isAnyWanted
        ? SignalResponseEvent.SUBSCRIBE_CHANGE_RESULT
        : SignalResponseEvent.UNSUBSCRIBE_RESULT,
      timeout: longestWaits.subscription,
      ...mediaRequestRule,
    });
    const { code, message } = answer;
    if (code === AnswerCode.OK) return;

    const data = { type: command, message };
    // Keeps the code of the service, so callers can tell refusals apart.
    const error = new CoreRtcError({
      code,
      message: composeErrorMessage({ key: "ERROR_MESSAGE", data }),
    });
    this.log.error(error);
    throw error;
  }

  private explainFailure(error: unknown, streamType: RemoteStreamType): unknown {
    const { muteState } = this;
    // Returns the original error if the room is no longer joined or the stream is still published.
    // Otherwise the missing stream is taken as the reason, and the original error goes to the log
    // only.
    if (!this.room.isJoined || !isStreamUnpublished(muteState, streamType)) return error;

    this.log.warn("subscribe failed", error, muteState);
    return new CoreRtcError({
      code: CoreErrorCode.REMOTE_STREAM_NOT_EXIST,
      message: `remote user ${this.userId} unpublished stream`,
    });
  }
}
