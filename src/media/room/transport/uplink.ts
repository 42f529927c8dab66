/*
 * Puts the local user's sound and pictures on the senders of a connection and keeps the service
 * informed of what is sent. Four remembered tracks decide which stream counts as published, which
 * senders are idle and which section a track belongs to; subclasses supply the publishing itself,
 * the bandwidth and the direction of sections. A change made here runs in one order: the sender's
 * track is swapped, then the direction of the section is set, then the service is told. Limits for
 * slow lines are kept by section, apart from any connection, and are put on whatever senders exist
 * when they are applied. A watch for a black small picture starts once that picture is published,
 * and ends at the latest when the link closes.
 */
import {
  ConnectionState,
  MediaType,
  SMALL_MODE,
  VideoContentHint,
  type SmallMode,
} from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { calculateScaleResolutionDownNumber } from "../../base/pictures.ts";
import { MediaKVKey } from "../../base/reports/counter-keys.ts";
import { countOutcome, kvStatManager } from "../../base/reports/counters.ts";
import {
  AnswerCode,
  SignalCommand,
  type MediaSettings,
  type PictureLimitPush,
  type VideoCodec,
} from "../../protocol/index.ts";
import type { LocalVideoTrack } from "../../track/camera-track.ts";
import type { LocalTrack } from "../../track/local-track.ts";
import type { LocalAudioTrack } from "../../track/microphone-track.ts";
import type { Track } from "../../track/track.ts";
import { mediaRequestRule } from "../connection-rules.ts";
import { SignalResponseEvent } from "../signal/commands.ts";
import { blackVideoDetector } from "./black-video.ts";
import { isAbort } from "./connection-wait.ts";
import { chooseLineScale } from "./line-scale.ts";
import { MediaLink, type LinkOptions } from "./link.ts";
import { describeSentMedia } from "./media-settings.ts";
import { checkPublishResultCode } from "./publish-answers.ts";
import { SendSection } from "./sdp.ts";
import {
  setDegradationPreference,
  setLineLimit,
  setScaleResolutionDownBy,
  type LineLimit,
} from "./sender-settings.ts";

export interface BandwidthOptions {
  /** In kbit/s. */
  bandwidth: number;
  type: "audio" | "video";
  videoType?: "big" | "small" | "auxiliary";
}

/**
 * `isAuxiliary` chooses the pair of fields that keepTracks fills. dropTracks and unpublish do
 * without it, because they find a track by identity.
 */
export interface PublishOptions {
  localAudioTrack?: LocalAudioTrack;
  localVideoTrack?: LocalVideoTrack;
  isAuxiliary?: boolean;
}

/** As reports count them. */
const SmallVideoFailure = { NOT_SENT: 10_001, BLACK: 10_002 } as const;

/**
 * Turns the kind named in a push into the index used by both getSenders and `lineLimits`. The
 * Record type makes compilation fail when the protocol gains a kind that has no section here.
 */
const PICTURE_SECTIONS: Readonly<Record<PictureLimitPush["kind"], number>> = {
  bigVideo: SendSection.BIG_VIDEO,
  smallVideo: SendSection.SMALL_VIDEO,
  auxVideo: SendSection.AUX_VIDEO,
};

/**
 * What the local user sends, over either kind of connection: four senders that carry a track or none,
 * and a service that is told about every change.
 */
export abstract class Uplink extends MediaLink {
  /**
   * These four fields say which tracks belong to the uplink, not what the senders carry at the
   * moment: removeTrack empties a sender and leaves the field set. keepTracks fills them and
   * dropTracks clears them.
   */
  localMainAudioTrack: LocalAudioTrack | undefined;
  localMainVideoTrack: LocalVideoTrack | undefined;
  localAuxAudioTrack: LocalAudioTrack | undefined;
  localAuxVideoTrack: LocalVideoTrack | undefined;
  /**
   * The handle from blackVideoDetector, needed to stop the watch; undefined while none runs.
   */
  private blackVideoWatch: string | undefined;
  /** By section. They hold for the next connection, too. */
  private readonly lineLimits = new Map<number, LineLimit>();

  protected constructor(options: LinkOptions) {
    super(options, true);
  }

  /** The own published bits as the service lists them. */
  abstract flag: number;
  abstract get videoCodec(): VideoCodec;
  abstract publish(options: PublishOptions): Promise<void>;
  abstract setBandwidth(options: BandwidthOptions): Promise<void>;
  /** Sends at the rates, and with the sides of the sound, that the profiles of the tracks say. */
  abstract applyProfiles(): Promise<void>;
  abstract getSSRC(): { audio: number; video: number; small: number; auxiliary: number };
  /** Firefox alone needs to know which sections are in use. */
  protected abstract setDirection(
    direction: "sendonly" | "inactive",
    sections: readonly number[],
  ): Promise<void>;

  /**
   * One of the two tracks is enough, so a microphone without a camera counts. Neither the senders
   * nor the service are asked.
   */
  get isMainStreamPublished(): boolean {
    return Boolean(this.localMainAudioTrack ?? this.localMainVideoTrack);
  }

  get isAuxStreamPublished(): boolean {
    return Boolean(this.localAuxAudioTrack ?? this.localAuxVideoTrack);
  }

  unpublish(tracks: Omit<PublishOptions, "isAuxiliary">): Promise<void> {
    return countOutcome(MediaKVKey.UNPUBLISH, () => this.withdrawTracks(tracks));
  }

  /**
   * A resolved promise doesn't prove that a small picture is sent: when none can be made,
   * publishSmall counts the failure and returns without throwing.
   */
  async enableSmall(isOn: boolean): Promise<void> {
    if (isOn) await this.publishSmall(this.room.videoManager.smallMode);
    else await this.unpublishSmall();
  }

  async addTrack(track: LocalTrack): Promise<void> {
    if (!track.mediaTrack) return;

    this.log.info(
      `is adding ${track.kind} track to current published local ${this.nameStream(track)} stream`,
    );
    // Worked out once, before the first wait, so that the sender and the direction set later
    // belong to the same section even if the remembered tracks change meanwhile.
    const index = this.findSender(track);
    const { smallTrack } = this.room.videoManager;
    await this.putTrack(index, track.outMediaTrack);
    // The small section is filled here only if the camera track asks for a small picture and the
    // video manager holds a separate track for it. Otherwise its sender stays as it was.
    if (index === SendSection.BIG_VIDEO && this.localMainVideoTrack?.small && smallTrack) {
      await this.putTrack(SendSection.SMALL_VIDEO, smallTrack);
    }
    if (!track.isAudio) await this.setDirection("sendonly", [index]);
    await this.doPublishChange();
  }

  async removeTrack(track: LocalTrack): Promise<void> {
    if (!track.mediaTrack) return;

    this.log.info(
      `is removing ${track.kind} track from current published local ${this.nameStream(track)} stream`,
    );
    const index = this.findSender(track);
    await this.putTrack(index, null);
    // The small picture shows the same camera, so it has to go together with the big one or
    // viewers would still receive it.
    if (index === SendSection.BIG_VIDEO && this.room.videoManager.hasSmall) {
      await this.putTrack(SendSection.SMALL_VIDEO, null);
    }
    if (!track.isAudio) await this.setDirection("inactive", [index]);
    await this.doPublishChange();
  }

  /** Answers whether a sender took what the track carries now. */
  async replaceTrack(track: LocalTrack): Promise<boolean> {
    const mediaTrack = track.outMediaTrack ?? track.mediaTrack;
    const senders = this.getSenders();
    const sender = senders[this.findSender(track)];
    if (!mediaTrack || !sender) return false;
    // A media track that already sits on a sender, even that of another section, is not put on a
    // second one. False therefore also means that nothing had to change.
    if (senders.some((each) => each.track === mediaTrack)) return false;

    this.log.info(
      `is replacing ${track.kind} track ${mediaTrack.id} ${mediaTrack.label} on ${this.nameStream(track)} stream`,
    );
    // The small picture may be made of the same track.
    const previous = sender.track;
    // If big and small both carry camera A, both are found and both get B; a small picture with a
    // track of its own is left alone. The check on `previous` matters when the sender is empty:
    // its track is null, and without the check every other empty sender would match and start
    // sending this track too.
    const followers = senders.filter(
      (each) => each === sender || (previous && each.track === previous),
    );
    await Promise.all(followers.map((each) => each.replaceTrack(mediaTrack)));
    return true;
  }

  /** The lines of those who watch carry only so much. */
  async limitPicture({ kind, kilobits }: PictureLimitPush): Promise<void> {
    const section = PICTURE_SECTIONS[kind];
    // The limit is stored before it is applied, so it survives when there is no sender yet.
    // describeLineLimit runs before the old entry is overwritten, because it reads the present
    // scale from it.
    this.lineLimits.set(section, this.describeLineLimit(section, kilobits));
    await this.applyLineLimits();
  }

  /** Says what is given up first on a slow line, and how much smaller than captured the picture is sent. */
  async tuneSender(track: LocalVideoTrack): Promise<void> {
    // findSender takes any picture it doesn't know for the camera's, so a track that isn't
    // remembered would otherwise change the settings of the big picture.
    if (track !== this.localMainVideoTrack && track !== this.localAuxVideoTrack) return;
    const section = this.findSender(track);
    const sender = this.getSenders()[section];
    if (!sender) return;

    const { contentHint, streamType, scaleResolutionDownBy } = track;
    await setDegradationPreference(sender, contentHint, streamType, this.log);
    await setScaleResolutionDownBy(sender, scaleResolutionDownBy, streamType, this.log);
    const limit = this.lineLimits.get(section)?.bitrate;
    if (typeof limit !== "number") return;
    // The same bitrate may now call for another scale, since the content hint and the profile feed
    // into it. With 500 kbit/s stored and the hint changed to DETAIL, the entry becomes bitrate
    // 500 with scale 1. An unlimited section has a fixed scale and is left out above.
    this.lineLimits.set(section, this.describeLineLimit(section, limit));
    await this.applyLineLimits();
  }

  /** Nobody waits for it, and nothing depends on it. */
  sendMediaSettings(): void {
    this.requireSignalChannel()
      .sendWaitForResponse({
        command: SignalCommand.UPDATE_CONSTRAINT_CONFIG,
        data: this.describeMedia(),
        responseCommand: SignalResponseEvent.UPDATE_CONSTRAINT_CONFIG_RES,
      })
      .then(({ data: { code, message } }) => {
        // A refusal comes as an ordinary answer with another code, not as a rejection, so it needs
        // its own check beside the catch below.
        if (code !== AnswerCode.OK) this.log.warn("media settings refused:", message);
      })
      .catch((error: unknown) => this.log.debug("media settings unanswered", error));
  }

  /** The service may be gone already. */
  async doUnpublish(enableLog = false): Promise<void> {
    try {
      await this.requireSignalChannel().sendWaitForResponseWithRetry({
        command: SignalCommand.UNPUBLISH,
        responseCommand: SignalResponseEvent.UNPUBLISH_RESULT,
        commandDesc: "unpublish",
        enableLog,
        ...mediaRequestRule,
        // Said again after something else was published, it would silence that.
        isOutdated: () => this.isAnythingPublished(),
      });
    } catch (error) {
      // A timeout or an aborted wait counts as done, which lets withdrawTracks go on and inform
      // the track's listeners. Any other error reaches the caller.
      const isTimeout =
        error instanceof CoreRtcError && error.code === CoreErrorCode.API_CALL_TIMEOUT;
      if (!isTimeout && !isAbort(error)) throw error;
    }
  }

  getVideoTrackId(kind: "video" | "auxiliary" = "video"): string {
    const isAuxiliary = kind === "auxiliary";
    const index = isAuxiliary ? SendSection.AUX_VIDEO : SendSection.BIG_VIDEO;
    const track = isAuxiliary ? this.localAuxVideoTrack : this.localMainVideoTrack;
    // The sender's track comes first, as it is what really goes out. The remembered track answers
    // while there is no connection or the sender is empty.
    return (this.getSenders()[index]?.track ?? track?.mediaTrack)?.id ?? "";
  }

  override close(reason: string): void {
    this.stopWatchingSmallVideo();
    super.close(reason);
    // Tracks can outlive the connection. If they kept their handlers, a later mute would still
    // call sendMutedFlag on this closed uplink.
    for (const track of [
      this.localMainAudioTrack,
      this.localMainVideoTrack,
      this.localAuxAudioTrack,
      this.localAuxVideoTrack,
    ]) {
      this.forgetTrack(track);
    }
    this.emitConnectionStateChangedEvent(ConnectionState.DISCONNECTED);
  }

  /** What the camera's picture may take in a second. The others may want less of it than the own line carries. */
  get mainPictureKilobits(): number {
    const parameters = this.getSenders()[SendSection.BIG_VIDEO]?.getParameters();
    // `maxBitrate` is in bit/s, so 1,500,000 gives 1500. Without a connection or a cap the result
    // is Infinity, which reads as no bound in comparisons.
    return (parameters?.encodings[0]?.maxBitrate ?? Infinity) / 1000;
  }

  /**
   * Positions in this list are read as SendSection values, so each sender must keep its place.
   * Without a connection the list is empty and every lookup gives undefined.
   */
  protected getSenders(): RTCRtpSender[] {
    return this.getPeerConnection()?.getSenders() ?? [];
  }

  /**
   * Null stops the sending without a new negotiation and keeps the sender for a later track. Where
   * there is no sender, this resolves without doing anything.
   */
  protected async putTrack(index: number, track: MediaStreamTrack | null): Promise<void> {
    await this.getSenders()[index]?.replaceTrack(track);
  }

  /**
   * A limit whose section has no sender is skipped but stays in the map for a later call. A
   * failure is logged and not thrown, so neither limitPicture nor tuneSender rejects over it; the
   * sections after it are not reached in that round.
   */
  protected async applyLineLimits(): Promise<void> {
    const senders = this.getSenders();
    try {
      for (const [index, limit] of this.lineLimits) {
        if (senders[index]) await setLineLimit(senders[index], limit);
      }
    } catch (error) {
      this.log.warn("the limit of the lines is not kept:", error);
    }
  }

  /**
   * The handler and the context must be the same pair that forgetTrack passes to `off`, or the
   * handlers would stay on the track.
   */
  protected watchTrack(track: LocalTrack | undefined): void {
    track?.on("mute", this.sendMutedFlag, this);
    track?.on("unmute", this.sendMutedFlag, this);
  }

  /**
   * A track left out of the options leaves its field alone: publishing a camera after the
   * microphone passes only `localVideoTrack`, and the microphone stays remembered.
   */
  protected keepTracks({ localAudioTrack, localVideoTrack, isAuxiliary }: PublishOptions): void {
    if (isAuxiliary) {
      this.localAuxAudioTrack = localAudioTrack ?? this.localAuxAudioTrack;
      this.localAuxVideoTrack = localVideoTrack ?? this.localAuxVideoTrack;
    } else {
      this.localMainAudioTrack = localAudioTrack ?? this.localMainAudioTrack;
      this.localMainVideoTrack = localVideoTrack ?? this.localMainVideoTrack;
    }
  }

  /** A track that is only about to be sent is none of them. */
  protected dropTracks({ localAudioTrack, localVideoTrack }: PublishOptions): void {
    // Comparing by identity lets an old track be dropped after another has taken its field,
    // without clearing the new one. An omitted track can only match a field that is already empty.
    if (localAudioTrack === this.localMainAudioTrack) this.localMainAudioTrack = undefined;
    if (localAudioTrack === this.localAuxAudioTrack) this.localAuxAudioTrack = undefined;
    if (localVideoTrack === this.localAuxVideoTrack) this.localAuxVideoTrack = undefined;
    if (localVideoTrack === this.localMainVideoTrack) {
      this.localMainVideoTrack = undefined;
      this.stopWatchingSmallVideo();
    }
    this.forgetTrack(localAudioTrack);
    this.forgetTrack(localVideoTrack);
  }

  /** Whoever mutes while something is on its way to the service is neither heard nor seen afterwards. */
  protected leaveOutWithdrawn(options: PublishOptions): PublishOptions {
    // The flags are read at the moment of the call, so this belongs after the wait during which a
    // track may have been withdrawn, not before it.
    const keep = <Sent extends LocalTrack>(track: Sent | undefined) =>
      track?.isPublishing || track?.isPublished ? track : undefined;
    return {
      ...options,
      localAudioTrack: keep(options.localAudioTrack),
      localVideoTrack: keep(options.localVideoTrack),
    };
  }

  protected async doPublishChange(enableLog = true): Promise<void> {
    const { data: answer } = await this.requireSignalChannel().sendWaitForResponseWithRetry({
      command: SignalCommand.PUBLISH_STATE_CHANGE,
      // Given as a function, so that the state can be read when the request goes out. A snapshot
      // taken earlier could tell the service about tracks that have changed since.
      data: () => ({ state: this.room.publishState, constraintConfig: this.describeMedia() }),
      responseCommand: SignalResponseEvent.PUBLISH_STATE_CHANGE_RESULT,
      ...mediaRequestRule,
      enableLog,
    });
    checkPublishResultCode(answer);
  }

  /**
   * All sound shares one sender, so one track describes it: the microphone if there is one,
   * otherwise the auxiliary sound.
   */
  protected describeMedia(): MediaSettings {
    return {
      videoCodec: this.videoCodec,
      ...describeSentMedia({
        audio: this.localMainAudioTrack ?? this.localAuxAudioTrack,
        video: this.localMainVideoTrack,
        auxVideo: this.localAuxVideoTrack,
      }),
    };
  }

  protected async publishSmall(
    mode: SmallMode,
    track: LocalVideoTrack | undefined = this.localMainVideoTrack,
  ): Promise<void> {
    const key =
      mode === SMALL_MODE.CANVAS
        ? MediaKVKey.SMALL_VIDEO_FROM_CANVAS
        : MediaKVKey.SMALL_VIDEO_FROM_SENDER;
    // Without a small picture the big one goes on as before: the failure is only counted, and
    // neither the direction nor the service is touched.
    if (!(await this.doPublishSmall(mode, track))) {
      kvStatManager.addFailedEvent({ key, error: SmallVideoFailure.NOT_SENT });
      return;
    }

    kvStatManager.addSuccessEvent({ key });
    await this.setDirection("sendonly", [SendSection.SMALL_VIDEO]);
    await this.doPublishChange();
    // Starts last, so a change that the service didn't answer leaves no watch behind. The key is
    // handed on so that a black picture counts against the same way of making it.
    this.watchSmallVideo(key);
  }

  private describeLineLimit(section: number, kilobits: number): LineLimit {
    // Zero stands for no limit, not for a line that carries nothing.
    if (kilobits === 0) return { bitrate: "unlimited", scale: 1 };

    // The small picture is small enough, and on a smaller screen nobody could read. Who wants it clear gives up frames.
    const track = section === SendSection.BIG_VIDEO ? this.localMainVideoTrack : undefined;
    const canShrink = track && track.contentHint !== VideoContentHint.DETAIL;
    const present = this.lineLimits.get(section)?.scale ?? 1;
    // The present scale goes into the choice of the next one, and is 1 before the first limit. A
    // limit of 200 for the small picture gives bitrate 200 with scale 1, because `track` is set
    // for the big section only.
    const scale = canShrink ? chooseLineScale(track.profile, kilobits, present) : 1;
    return { bitrate: kilobits, scale };
  }

  private async withdrawTracks(tracks: Omit<PublishOptions, "isAuxiliary">): Promise<void> {
    // First of all nothing more is sent, whatever state the connection is in.
    this.dropTracks(tracks);
    // Idle senders are derived from the remembered tracks, so dropTracks has to come first;
    // otherwise the withdrawn track's sender would still look busy and go on sending.
    const idleSenders = this.findIdleSenders();
    // Waits for all and ignores failures, so that one sender that can't be emptied doesn't keep
    // the service from being told.
    await Promise.allSettled(idleSenders.map((index) => this.putTrack(index, null)));

    if (this.isAnythingPublished()) {
      // Another track may have taken a place meanwhile.
      await this.setDirection("inactive", this.findIdleSenders());
      await this.doPublishChange(false);
    } else {
      await this.doUnpublish();
    }
    if (tracks.localAudioTrack) this.tellMuted();
    // For this track the sending is over, even if the connection stays up for others; hence the
    // event goes to the track alone.
    tracks.localVideoTrack?.emit("connection-state-changed", {
      prevState: this.getCurrentState(),
      state: ConnectionState.DISCONNECTED,
    });
  }

  /** Or about to be. */
  private isAnythingPublished(): boolean {
    return Object.values(this.room.publishState).includes(true);
  }

  /**
   * With only a microphone remembered, this gives the big, small and auxiliary picture sections.
   * The audio section is idle only when neither stream has sound, and the small picture has no
   * field of its own but follows the camera.
   */
  private findIdleSenders(): number[] {
    const { AUDIO, BIG_VIDEO, SMALL_VIDEO, AUX_VIDEO } = SendSection;
    return [
      ...(this.localMainAudioTrack || this.localAuxAudioTrack ? [] : [AUDIO]),
      ...(this.localMainVideoTrack ? [] : [BIG_VIDEO, SMALL_VIDEO]),
      ...(this.localAuxVideoTrack ? [] : [AUX_VIDEO]),
    ];
  }

  /** Either a track of its own, or the big one once more, made smaller by the sender. */
  private async doPublishSmall(
    mode: SmallMode,
    track: LocalVideoTrack | undefined,
  ): Promise<boolean> {
    this.log.info(`publish small ${mode}`);
    const { smallTrack } = this.room.videoManager;
    // This track is already small, so the sender needs no scale.
    if (mode === SMALL_MODE.CANVAS && smallTrack) {
      await this.putTrack(SendSection.SMALL_VIDEO, smallTrack);
      return true;
    }
    const sender = this.getSenders()[SendSection.SMALL_VIDEO];
    if (mode === SMALL_MODE.API && sender && track?.outMediaTrack && track.small) {
      // The sender divides both sides by the scale: 4 would turn 1280 by 720 into 320 by 180.
      const scale = calculateScaleResolutionDownNumber(track.profile, track.small);
      await this.putTrack(SendSection.SMALL_VIDEO, track.outMediaTrack);
      await setScaleResolutionDownBy(sender, scale, "small", this.log);
      return true;
    }
    this.log.warn(
      `small track can not be enabled, smallMode: ${mode}, smallTrack: ${Boolean(smallTrack)}, bigVideoTrack: ${Boolean(track?.outMediaTrack)}`,
    );
    return false;
  }

  private async unpublishSmall(): Promise<void> {
    this.log.info("unpublish small");
    // Ends before the sender is emptied, so that the watch doesn't look at a picture taken away on
    // purpose.
    this.stopWatchingSmallVideo();
    await this.putTrack(SendSection.SMALL_VIDEO, null);
    await this.setDirection("inactive", [SendSection.SMALL_VIDEO]);
    await this.doPublishChange();
  }

  private watchSmallVideo(key: number): void {
    // There is one handle only, so an earlier watch must end before its handle is overwritten, or
    // nothing could stop it any more.
    this.stopWatchingSmallVideo();
    // Looked up anew at each call, because replaceTrack may have put another track on the sender
    // since the watch began.
    const getTrack = () => this.getSenders()[SendSection.SMALL_VIDEO]?.track;
    // Without a camera track the picture counts as muted, since black is then to be expected.
    const isMuted = () => this.localMainVideoTrack?.isOff ?? true;
    const onBlack = () => {
      this.log.warn("small video is black");
      kvStatManager.addFailedEvent({ key, error: SmallVideoFailure.BLACK });
      // Ends the watch with the first finding, so one watch counts at most one black picture.
      this.stopWatchingSmallVideo();
    };
    const { room, userId } = this;
    const watch = { getTrack, isMuted, room, userId, isUplink: true, onBlack };
    this.blackVideoWatch = blackVideoDetector.start(watch);
  }

  private stopWatchingSmallVideo(): void {
    blackVideoDetector.stop(this.blackVideoWatch);
    this.blackVideoWatch = undefined;
  }

  /** This changes with what is sent: for the sake of shared sound, a muted microphone counts as heard. */
  protected tellMuted(): void {
    const { localMainAudioTrack, localMainVideoTrack } = this;
    // One muted track is enough: sendMutedFlag sends the state of the whole room, and uses the
    // track only to leave out the auxiliary stream. If nothing is muted, nothing is sent.
    const muted = [localMainAudioTrack, localMainVideoTrack].find((track) => track?.muted);
    if (muted) this.sendMutedFlag(muted);
  }

  private sendMutedFlag(track: Track): void {
    if (track === this.localAuxAudioTrack || track === this.localAuxVideoTrack) return;

    this.log.info("send muted state:", this.room.muteState);
    this.requireSignalChannel()
      .sendWaitForResponseWithRetry({
        command: SignalCommand.MUTE_UPLINK,
        // Read through a function, like the publish state, so that quick muting and unmuting
        // needn't send an outdated value.
        data: () => this.room.muteState,
        responseCommand: SignalResponseEvent.MUTE_RESULT,
        ...mediaRequestRule,
      })
      .catch((error: unknown) => this.log.warn("muted state unanswered", error));
  }

  private forgetTrack(track: LocalTrack | undefined): void {
    track?.off("mute", this.sendMutedFlag, this);
    track?.off("unmute", this.sendMutedFlag, this);
    if (track && "retryEncodeFailed" in track) track.retryEncodeFailed = undefined;
  }

  private findSender(track: LocalTrack): number {
    // Sound is decided before the stream is looked at, because the microphone and auxiliary sound
    // go out through the same sender.
    if (track.isAudio) return SendSection.AUDIO;
    return this.isAuxiliary(track) ? SendSection.AUX_VIDEO : SendSection.BIG_VIDEO;
  }

  /**
   * The media type recognises an auxiliary picture before keepTracks has stored it. The
   * comparisons catch sound, or an ordinary camera track, that was published as auxiliary.
   */
  private isAuxiliary(track: LocalTrack): boolean {
    return (
      track.mediaType === MediaType.AUX_VIDEO ||
      track === this.localAuxAudioTrack ||
      track === this.localAuxVideoTrack
    );
  }

  private nameStream(track: LocalTrack): string {
    return this.isAuxiliary(track) ? "auxiliary" : "main";
  }
}
