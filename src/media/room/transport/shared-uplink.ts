import type * as contracts from "../../base/contracts.ts";
import { defaultBigVideoProfile } from "../../base/constants.ts";
import { ConnectionState, MediaType, SMALL_MODE, type SmallMode } from "../../base/enums.ts";
import { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../../base/errors/error-codes.ts";
import { calculateScaleResolutionDownNumber } from "../../base/pictures.ts";
import { environment } from "../../base/platform/environment.ts";
import { getDeviceModel, getPlatformName } from "../../base/platform/system.ts";
import type { VideoProfile } from "../../base/profiles.ts";
import { TaskTimer } from "../../base/task-timer.ts";
import { MutedFlag, SignalCommand, type PublishState } from "../../protocol/index.ts";
import { SignalResponseEvent } from "../signal/commands.ts";
import { blackVideoDetector } from "./black-video.ts";
import { isAbort } from "./connection-wait.ts";
import { describeSentMedia } from "./media-settings.ts";
import { checkPublishResultCode, createH264Error } from "./publish-answers.ts";
import { SendSection } from "./sdp.ts";
import { setDegradationPreference, setScaleResolutionDownBy } from "./sender-settings.ts";
import { SinglePcConnectionBase } from "./shared-link.ts";

const RETRIES = 3;
const PUBLISH_CHECK_DELAY_MS = 10_000;

/** From this size on, encoding in hardware is worth its faults. */
const HARDWARE_PICTURE_SIZE = 1280 * 720;
/** Android's Chrome 115 sends nothing for pictures up to this size. */
const BROKEN_PICTURE_SIZE = 640 * 360;

/** The numbers that name a picture's encoder. */
const StreamTypeNumber = { BIG: 2, AUXILIARY: 7 } as const;

const STAT_BITS: Readonly<Record<keyof PublishState, number>> = {
  audio: MutedFlag.AUDIO,
  bigVideo: MutedFlag.VIDEO,
  smallVideo: MutedFlag.SMALL,
  auxVideo: MutedFlag.AUX,
};

const NEXT_CODEC: ReadonlyMap<string, string> = new Map([
  ["h265", "h264"],
  ["h264", "vp8"],
]);

/** What the local user sends over the shared connection: four senders that carry a track or none. */
export class SinglePcUplinkConnection
  extends SinglePcConnectionBase
  implements contracts.SharedUplink
{
  localMainAudioTrack: contracts.LocalAudioTrack | undefined;
  localMainVideoTrack: contracts.LocalVideoTrack | undefined;
  localAuxAudioTrack: contracts.LocalAudioTrack | undefined;
  localAuxVideoTrack: contracts.LocalVideoTrack | undefined;

  private publishedFlag = 0;
  private checkTimer: number | undefined;
  private blackVideoWatch: string | undefined;

  constructor(options: { userId: string; tinyId: string; room: contracts.Room }) {
    super({ ...options, isUplink: true });
    this.installEvents();
  }

  get flag(): number {
    return this.publishedFlag;
  }

  set flag(flag: number) {
    if (flag === this.publishedFlag) return;

    this.publishedFlag = flag;
    this.checkPublishState();
  }

  get videoCodec(): string {
    return this.singlePC?.videoCodec ?? "h264";
  }

  get isMainStreamPublished(): boolean {
    return Boolean(this.localMainAudioTrack ?? this.localMainVideoTrack);
  }

  get isAuxStreamPublished(): boolean {
    return Boolean(this.localAuxAudioTrack ?? this.localAuxVideoTrack);
  }

  installEvents(): void {
    this.singlePC?.on("spc-reconnected", this.onSinglePCReconnected, this);
  }

  async publish({
    localAudioTrack,
    localVideoTrack,
    isAuxiliary = false,
  }: contracts.PublishOptions): Promise<void> {
    const { singlePC } = this;
    if (!singlePC) return;

    this.installEvents();
    for (const track of [localAudioTrack, localVideoTrack]) {
      track?.on("mute", this.sendMutedFlag, this);
      track?.on("unmute", this.sendMutedFlag, this);
    }
    if (localVideoTrack) {
      localVideoTrack.retryEncodeFailed = (track) => this.onVideoEncodeFailed(track);
    }
    await singlePC.waitForPeerConnectionConnected();
    if (localVideoTrack) await this.prepareVideo(localVideoTrack, singlePC);
    await this.announceSsrcs(singlePC);
    await this.placeTracks({ localAudioTrack, localVideoTrack, isAuxiliary });

    if (localVideoTrack) {
      if (isAuxiliary) this.localAuxVideoTrack = localVideoTrack;
      else this.localMainVideoTrack = localVideoTrack;
    }
    if (localAudioTrack) {
      if (isAuxiliary) this.localAuxAudioTrack = localAudioTrack;
      else this.localMainAudioTrack = localAudioTrack;
    }
    if (localVideoTrack) await this.tuneSender(localVideoTrack, isAuxiliary);
    await this.limitBitrates(singlePC);
    this.sendMediaSettings();
    if (localVideoTrack) this.chooseEncoder(localVideoTrack, isAuxiliary, singlePC);
  }

  async unpublish({
    localAudioTrack,
    localVideoTrack,
  }: Omit<contracts.PublishOptions, "isAuxiliary">): Promise<void> {
    await this.singlePC?.waitForPeerConnectionConnected();
    const freedSenders: number[] = [];
    if (localAudioTrack) {
      if (localAudioTrack === this.localAuxAudioTrack) this.localAuxAudioTrack = undefined;
      else this.localMainAudioTrack = undefined;
      if (!this.localMainAudioTrack && !this.localAuxAudioTrack) {
        freedSenders.push(SendSection.AUDIO);
      }
    }
    if (localVideoTrack) {
      if (localVideoTrack === this.localAuxVideoTrack) {
        this.localAuxVideoTrack = undefined;
        freedSenders.push(SendSection.AUX_VIDEO);
      } else {
        this.localMainVideoTrack = undefined;
        freedSenders.push(SendSection.BIG_VIDEO, SendSection.SMALL_VIDEO);
      }
    }
    await Promise.all(freedSenders.map((index) => this.putTrack(index, null)));

    if (this.isMainStreamPublished || this.isAuxStreamPublished) {
      await this.singlePC?.sections.setTransceiverDirection("inactive", freedSenders);
      await this.doPublishChange(false);
    } else {
      await this.doUnpublish();
    }
    for (const track of [localAudioTrack, localVideoTrack]) this.forgetTrack(track);
    localVideoTrack?.emit("connection-state-changed", {
      prevState: this.getCurrentState(),
      state: ConnectionState.DISCONNECTED,
    });
  }

  async enableSmall(isOn: boolean): Promise<void> {
    if (isOn) await this.publishSmall(this.room.videoManager.smallMode);
    else await this.unpublishSmall();
  }

  async addTrack(track: contracts.LocalTrack): Promise<void> {
    if (!track.mediaTrack) return;

    this.log.info(
      `is adding ${track.kind} track to current published local ${this.nameStream(track)} stream`,
    );
    const index = this.findSender(track);
    await this.putTrack(index, track.outMediaTrack);
    if (index === SendSection.BIG_VIDEO && this.localMainVideoTrack?.small) {
      const { smallTrack } = this.room.videoManager;
      if (smallTrack) await this.putTrack(SendSection.SMALL_VIDEO, smallTrack);
    }
    if (!track.isAudio) await this.singlePC?.sections.setTransceiverDirection("sendonly", [index]);
    await this.doPublishChange();
  }

  async removeTrack(track: contracts.LocalTrack): Promise<void> {
    if (!track.mediaTrack) return;

    this.log.info(
      `is removing ${track.kind} track from current published local ${this.nameStream(track)} stream`,
    );
    const index = this.findSender(track);
    await this.putTrack(index, null);
    if (index === SendSection.BIG_VIDEO && this.room.videoManager.hasSmall) {
      await this.putTrack(SendSection.SMALL_VIDEO, null);
    }
    if (!track.isAudio) await this.singlePC?.sections.setTransceiverDirection("inactive", [index]);
    await this.doPublishChange();
  }

  /** Answers whether a sender took what the track carries now. */
  async replaceTrack(track: contracts.LocalTrack): Promise<boolean> {
    const mediaTrack = track.outMediaTrack ?? track.mediaTrack;
    const senders = this.getPeerConnection()?.getSenders() ?? [];
    const sender = senders[this.findSender(track)];
    if (!mediaTrack || !sender) return false;
    if (senders.some((each) => each.track === mediaTrack)) return false;

    this.log.info(
      `is replacing ${track.kind} track ${mediaTrack.id} ${mediaTrack.label} on ${this.nameStream(track)} stream`,
    );
    await sender.replaceTrack(mediaTrack);
    return true;
  }

  async setBandwidth({ bandwidth, type, videoType }: contracts.BandwidthOptions): Promise<void> {
    const kind =
      type === "audio"
        ? "audio"
        : ({ big: "bigVideo", small: "smallVideo", auxiliary: "auxVideo" } as const)[
            videoType ?? "auxiliary"
          ];
    await this.singlePC?.sections.setBandwidth({ [kind]: bandwidth });
  }

  /** Nobody waits for it, and nothing depends on it. */
  sendMediaSettings(): void {
    void this.room.signalChannel
      ?.sendWaitForResponse({
        command: SignalCommand.UPDATE_CONSTRAINT_CONFIG,
        data: this.describeMedia(),
        responseCommand: SignalResponseEvent.UPDATE_CONSTRAINT_CONFIG_RES,
      })
      .then(({ data: { code, message } }) => {
        if (code !== 0) this.log.warn("update media settings failed:", message);
      })
      .catch(() => {});
  }

  async doUnpublish(enableLog = false): Promise<void> {
    try {
      await this.room.signalChannel?.sendWaitForResponse({
        command: SignalCommand.UNPUBLISH,
        responseCommand: SignalResponseEvent.UNPUBLISH_RESULT,
        commandDesc: "unpublish",
        enableLog,
      });
    } catch (error) {
      const isTimeout =
        error instanceof CoreRtcError && error.code === CoreErrorCode.API_CALL_TIMEOUT;
      if (!isTimeout && !isAbort(error)) throw error;
    }
  }

  getSSRC() {
    const ssrcs = this.singlePC?.sections.uplinkSSRC;
    return {
      audio: ssrcs?.audioSsrc ?? 0,
      video: ssrcs?.bigVideoSsrc ?? 0,
      videoRtx: ssrcs?.bigVideoRtxSsrc ?? 0,
      small: ssrcs?.smallVideoSsrc ?? 0,
      smallRtx: ssrcs?.smallVideoRtxSsrc ?? 0,
      auxiliary: ssrcs?.auxVideoSsrc ?? 0,
      auxiliaryRtx: ssrcs?.auxVideoRtxSsrc ?? 0,
    };
  }

  getVideoTrackId(kind: "video" | "auxiliary" = "video"): string {
    const isAuxiliary = kind === "auxiliary";
    const index = isAuxiliary ? SendSection.AUX_VIDEO : SendSection.BIG_VIDEO;
    const track = isAuxiliary ? this.localAuxVideoTrack : this.localMainVideoTrack;
    const sent = this.getPeerConnection()?.getSenders()[index]?.track;
    return (sent ?? track?.mediaTrack)?.id ?? "";
  }

  /** The new connection has new SSRCs. */
  async onSinglePCReconnected(): Promise<void> {
    try {
      if (this.isMainStreamPublished) {
        this.log.warn("republish main stream");
        await this.publish({
          localAudioTrack: this.localMainAudioTrack,
          localVideoTrack: this.localMainVideoTrack,
        });
      }
      if (this.isAuxStreamPublished) {
        this.log.warn("republish aux stream");
        await this.publish({
          localAudioTrack: this.localAuxAudioTrack,
          localVideoTrack: this.localAuxVideoTrack,
          isAuxiliary: true,
        });
      }
    } catch (error) {
      this.log.error("republish failed", error);
    }
  }

  override close(reason: string): void {
    for (const sender of this.getPeerConnection()?.getSenders() ?? []) {
      void sender.replaceTrack(null).catch(() => {});
    }
    this.stopWatchingSmallVideo();
    super.close(reason);
    this.singlePC?.off("spc-reconnected", this.onSinglePCReconnected, this);
    if (this.checkTimer) TaskTimer.clearTask(this.checkTimer);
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

  private async prepareVideo(
    track: contracts.LocalVideoTrack,
    singlePC: contracts.SharedConnection,
  ): Promise<void> {
    const { isH264EncodeSupported, isVP8EncodeSupported, videoCodec } = singlePC;
    if (!isH264EncodeSupported && !isVP8EncodeSupported) throw createH264Error();
    if (videoCodec === "h264" && !isH264EncodeSupported) {
      this.log.warn("h264 encoder not supported");
      await singlePC.sections.switchVideoEncoder("vp8");
    }

    const { IS_ANDROID, CHROME_MAJOR_VERSION } = environment;
    const isBrokenBrowser = IS_ANDROID && CHROME_MAJOR_VERSION === 115;
    if (isBrokenBrowser && getSize(track.profile) <= BROKEN_PICTURE_SIZE) {
      this.log.warn("fallback video to defaultBigVideoProfile:", defaultBigVideoProfile);
      track.setProfile(defaultBigVideoProfile);
      await track.applyProfile();
    }
  }

  private async announceSsrcs(singlePC: contracts.SharedConnection): Promise<void> {
    const { publishState, muteState } = this.room;
    const { data: answer } = await this.requireSignalChannel().sendWaitForResponseWithRetry({
      command: SignalCommand.PUBLISH_SHARED,
      data: { ...singlePC.sections.uplinkSSRC, state: publishState, muteState },
      responseCommand: SignalResponseEvent.SPC_PUBLISH_RESULT,
      retries: RETRIES,
    });
    checkPublishResultCode(answer);
  }

  private async placeTracks({
    localAudioTrack,
    localVideoTrack,
    isAuxiliary,
  }: contracts.PublishOptions): Promise<void> {
    this.log.info("publish by transceiver");
    const videoSender = isAuxiliary ? SendSection.AUX_VIDEO : SendSection.BIG_VIDEO;
    const places = new Map<number, MediaStreamTrack | null>();
    if (localAudioTrack) places.set(SendSection.AUDIO, localAudioTrack.outMediaTrack);
    if (localVideoTrack) places.set(videoSender, localVideoTrack.outMediaTrack);

    const placing = [...places].map(([index, track]) => this.putTrack(index, track));
    const small = localVideoTrack?.small
      ? this.publishSmall(this.room.videoManager.smallMode, localVideoTrack)
      : undefined;
    await Promise.all([...placing, small]);
    await this.singlePC?.sections.setTransceiverDirection("sendonly", [...places.keys()]);
  }

  private async tuneSender(track: contracts.LocalVideoTrack, isAuxiliary: boolean): Promise<void> {
    const index = isAuxiliary ? SendSection.AUX_VIDEO : SendSection.BIG_VIDEO;
    const sender = this.getPeerConnection()?.getSenders()[index];
    if (!sender) return;

    const { contentHint, streamType, scaleResolutionDownBy } = track;
    await setDegradationPreference(sender, contentHint, streamType, this.log);
    await setScaleResolutionDownBy(sender, scaleResolutionDownBy, streamType, this.log);
  }

  private async limitBitrates({ sections }: contracts.SharedConnection): Promise<void> {
    const audio = this.localMainAudioTrack ?? this.localAuxAudioTrack;
    await sections.setBandwidth({
      audio: audio?.profile.bitrate,
      bigVideo: this.localMainVideoTrack?.profile.bitrate,
      smallVideo: this.localMainVideoTrack?.small?.bitrate,
      auxVideo: this.localAuxVideoTrack?.profile.bitrate,
    });
  }

  private chooseEncoder(
    track: contracts.LocalVideoTrack,
    isAuxiliary: boolean,
    { sections }: contracts.SharedConnection,
  ): void {
    const { preferHW, scheduleResult } = this.room;
    const streamType = isAuxiliary ? StreamTypeNumber.AUXILIARY : StreamTypeNumber.BIG;
    const isPreferred = preferHW || scheduleResult.config?.preferHW;
    if (isPreferred && getSize(track.profile) >= HARDWARE_PICTURE_SIZE) {
      void sections.useHWEncoder(true, streamType).catch(() => {});
    }
    const profileLevelId = new URLSearchParams(location.search).get("profileLevelId");
    if (profileLevelId) void sections.setProfileLevelId(profileLevelId, streamType).catch(() => {});
  }

  private async publishSmall(
    mode: SmallMode,
    track: contracts.LocalVideoTrack | undefined = this.localMainVideoTrack,
  ): Promise<void> {
    if (!(await this.doPublishSmall(mode, track))) return;

    await this.singlePC?.sections.setTransceiverDirection("sendonly", [SendSection.SMALL_VIDEO]);
    await this.doPublishChange();
    this.watchSmallVideo();
  }

  /** Either a track of its own, or the big one once more, made smaller by the sender. */
  private async doPublishSmall(
    mode: SmallMode,
    track: contracts.LocalVideoTrack | undefined,
  ): Promise<boolean> {
    this.log.info(`publish small ${mode}`);
    const { smallTrack } = this.room.videoManager;
    if (mode === SMALL_MODE.CANVAS && smallTrack) {
      await this.putTrack(SendSection.SMALL_VIDEO, smallTrack);
      return true;
    }
    const sender = this.getPeerConnection()?.getSenders()[SendSection.SMALL_VIDEO];
    if (mode === SMALL_MODE.API && sender && track?.outMediaTrack && track.small) {
      const scale = calculateScaleResolutionDownNumber(track.profile, track.small);
      await sender.replaceTrack(track.outMediaTrack);
      await setScaleResolutionDownBy(sender, scale, "small", this.log);
      return true;
    }
    this.log.warn(
      `small track can not be enabled, smallMode: ${mode}, smallTrack: ${Boolean(smallTrack)}, bigVideoTrack: ${Boolean(track?.outMediaTrack)}`,
    );
    return false;
  }

  private async unpublishSmall(): Promise<void> {
    if (!this.singlePC) return;

    this.log.info("unpublish small");
    this.stopWatchingSmallVideo();
    await this.putTrack(SendSection.SMALL_VIDEO, null);
    await this.singlePC.sections.setTransceiverDirection("inactive", [SendSection.SMALL_VIDEO]);
    await this.doPublishChange();
  }

  private watchSmallVideo(): void {
    const track = this.getPeerConnection()?.getSenders()[SendSection.SMALL_VIDEO]?.track;
    if (!track) return;

    const onBlack = () => {
      this.log.warn("small video is black");
      this.stopWatchingSmallVideo();
    };
    const { room, userId } = this;
    this.blackVideoWatch = blackVideoDetector.start({
      track,
      room,
      userId,
      isUplink: true,
      onBlack,
    });
  }

  private stopWatchingSmallVideo(): void {
    blackVideoDetector.stop(this.blackVideoWatch);
    this.blackVideoWatch = undefined;
  }

  private async putTrack(index: number, track: MediaStreamTrack | null): Promise<void> {
    await this.getPeerConnection()?.getSenders()[index].replaceTrack(track);
  }

  private async doPublishChange(enableLog = true): Promise<void> {
    const { data: answer } = await this.requireSignalChannel().sendWaitForResponseWithRetry({
      command: SignalCommand.PUBLISH_STATE_CHANGE,
      data: { state: this.room.publishState, constraintConfig: this.describeMedia() },
      responseCommand: SignalResponseEvent.PUBLISH_STATE_CHANGE_RESULT,
      retries: RETRIES,
      enableLog,
    });
    checkPublishResultCode(answer);
  }

  private describeMedia() {
    return {
      videoCodec: this.videoCodec,
      videoDecCodec: this.singlePC?.downlinkVideoCodec ?? "h264",
      ...describeSentMedia({
        audio: this.localMainAudioTrack ?? this.localAuxAudioTrack,
        video: this.localMainVideoTrack,
        auxVideo: this.localAuxVideoTrack,
      }),
    };
  }

  private sendMutedFlag(track: contracts.Track): void {
    if (track === this.localAuxAudioTrack || track === this.localAuxVideoTrack) return;

    const { muteState, signalChannel } = this.room;
    this.log.info("send muted state:", muteState);
    void signalChannel
      ?.sendWaitForResponseWithRetry({
        command: SignalCommand.MUTE_UPLINK,
        data: muteState,
        responseCommand: SignalResponseEvent.MUTE_RESULT,
        retries: RETRIES,
      })
      .catch(() => {});
  }

  private forgetTrack(track: contracts.LocalTrack | undefined): void {
    track?.off("mute", this.sendMutedFlag, this);
    track?.off("unmute", this.sendMutedFlag, this);
    if (track && "retryEncodeFailed" in track) track.retryEncodeFailed = undefined;
  }

  private findSender(track: contracts.LocalTrack): number {
    if (track.isAudio) return SendSection.AUDIO;
    return this.isAuxiliary(track) ? SendSection.AUX_VIDEO : SendSection.BIG_VIDEO;
  }

  private isAuxiliary(track: contracts.LocalTrack): boolean {
    return (
      track.mediaType === MediaType.AUX_VIDEO ||
      track === this.localAuxAudioTrack ||
      track === this.localAuxVideoTrack
    );
  }

  private nameStream(track: contracts.LocalTrack): string {
    return this.isAuxiliary(track) ? "auxiliary" : "main";
  }

  /** The service lists what reaches it: what it doesn't list after a while gets lost on the way. */
  private checkPublishState(): void {
    if (this.checkTimer !== undefined || this.findMissingKinds().length === 0) return;

    const report = () => {
      this.checkTimer = undefined;
      for (const kind of this.findMissingKinds()) {
        this.log.warn(
          `${kind} publish failed during call ${getPlatformName()} ${getDeviceModel()}`,
        );
      }
    };
    this.checkTimer = TaskTimer.run("timeout", report, { delay: PUBLISH_CHECK_DELAY_MS, count: 1 });
  }

  private findMissingKinds(): (keyof PublishState)[] {
    const { publishState } = this.room;
    const tracks = {
      audio: this.localMainAudioTrack,
      bigVideo: this.localMainVideoTrack,
      smallVideo: this.localMainVideoTrack,
      auxVideo: this.localAuxVideoTrack,
    };
    return (Object.keys(tracks) as (keyof PublishState)[]).filter(
      (kind) =>
        publishState[kind] &&
        (this.publishedFlag & STAT_BITS[kind]) === 0 &&
        tracks[kind]?.isMediaTrackActive,
    );
  }

  /** An encoder that sends nothing gives way to the next codec. */
  private async onVideoEncodeFailed(track: contracts.LocalVideoTrack): Promise<void> {
    const { singlePC, videoCodec } = this;
    if (!singlePC || !track.isMediaTrackActive) return;

    const next = NEXT_CODEC.get(videoCodec);
    this.log.warn(`${videoCodec} encoder not working${next ? "" : ", no fallback available"}`);
    const isSupported =
      next === "h264" ? singlePC.isH264EncodeSupported : singlePC.isVP8EncodeSupported;
    if (next && isSupported) await singlePC.sections.switchVideoEncoder(next);
  }
}

function getSize({ width, height }: VideoProfile): number {
  return width * height;
}
