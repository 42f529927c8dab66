/*
 * Sends the local user's audio, big, small and auxiliary video through fixed sections of the
 * room's shared connection. `publish` waits for the connection, announces the SSRCs to the
 * service, drops what was withdrawn meanwhile, and only then places the tracks and applies
 * bitrates and encoder choices. The tracks kept on the way are what a reconnection publishes again
 * and what frame encoding looks up. Whenever the service reports a changed list of received media
 * through `flag`, missing kinds are looked for and, if still missing after a delay, announced
 * again.
 */
import { MULTI_VIDEO_DATA_TYPE } from "../../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { environment } from "../../base/platform/environment.ts";
import { getDeviceModel, getPlatformName } from "../../base/platform/system.ts";
import type { VideoProfile } from "../../base/profiles.ts";
import { defaultBigVideoProfile } from "../../base/profiles.ts";
import { MediaKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import { TaskTimer } from "../../base/task-timer.ts";
import {
  MEDIA_KINDS,
  PUBLISH_BITS,
  SignalCommand,
  type MediaKind,
  type MediaSettings,
  type VideoCodec,
} from "../../protocol/index.ts";
import type { LocalVideoTrack } from "../../track/camera-track.ts";
import type { LocalTrack } from "../../track/local-track.ts";
import { mediaRequestRule } from "../connection-rules.ts";
import type { SharedLink } from "../shared-links.ts";
import { SignalResponseEvent } from "../signal/commands.ts";
import type { EncodedFrame } from "./encoded-frames.ts";
import type { LinkOptions } from "./link.ts";
import { checkPublishResultCode, createH264Error } from "./publish-answers.ts";
import { SendSection } from "./sdp.ts";
import type { SinglePeerConnection } from "./shared-connection.ts";
import { Uplink, type BandwidthOptions, type PublishOptions } from "./uplink.ts";

const PUBLISH_CHECK_DELAY_MS = 10_000;

/** From this size on, encoding in hardware is worth its faults. */
const HARDWARE_PICTURE_SIZE = 1280 * 720;
/** Android's Chrome 115 sends nothing for pictures up to this size. */
const BROKEN_PICTURE_SIZE = 640 * 360;

/** As reports count what gets lost on the way. */
const KIND_NUMBERS: Readonly<Record<MediaKind, number>> = {
  audio: 1,
  bigVideo: 2,
  smallVideo: 3,
  auxVideo: 4,
};

/**
 * VP8 has no entry, so the chain h265, h264, vp8 ends there.
 */
const NEXT_CODEC: ReadonlyMap<VideoCodec, VideoCodec> = new Map([
  ["h265", "h264"],
  ["h264", "vp8"],
]);

/** What the local user sends over the shared connection: the service learns which SSRC carries what. */
export class SinglePcUplinkConnection extends Uplink implements SharedLink {
  /**
   * One bit for each kind of media that the service lists as received; compared with the room's
   * own `publishState` to find what got lost.
   */
  private publishedFlag = 0;
  private checkTimer: number | undefined;

  constructor(options: LinkOptions) {
    super(options);
    this.installEvents();
  }

  get singlePC(): SinglePeerConnection | null {
    return this.room.singlePC;
  }

  get flag(): number {
    return this.publishedFlag;
  }

  /**
   * An unchanged flag is ignored, so a check begins only when the service's list really differs
   * from the last one.
   */
  set flag(flag: number) {
    if (flag === this.publishedFlag) return;

    this.publishedFlag = flag;
    this.checkPublishState();
  }

  get videoCodec(): VideoCodec {
    return this.singlePC?.videoCodec ?? "h264";
  }

  installEvents(): void {
    this.singlePC?.on("spc-reconnected", this.onSinglePCReconnected, this);
  }

  async publish(options: PublishOptions): Promise<void> {
    const { singlePC } = this;
    if (!singlePC) {
      // The connections that take over from the shared one send what is kept here.
      this.keepTracks(options);
      return;
    }

    // The constructor could attach nothing if the room had no shared connection at that time, so
    // it is done here as well.
    this.installEvents();
    this.watchTrack(options.localAudioTrack);
    this.watchTrack(options.localVideoTrack);
    // The SSRCs are read from the connection's sections for the announcement, so the connection
    // has to be up first.
    await singlePC.waitForPeerConnectionConnected();
    if (options.localVideoTrack) await this.prepareVideo(options.localVideoTrack, singlePC);
    await this.announceSsrcs(singlePC);

    // The waits above leave time for a track to be switched off. Only what is still wanted is
    // placed; if nothing is left, publishing ends here without an error.
    const wanted = this.leaveOutWithdrawn(options);
    const { localAudioTrack, localVideoTrack, isAuxiliary = false } = wanted;
    if (!localAudioTrack && !localVideoTrack) return;

    if (localVideoTrack) {
      // Lets the track report an encoder that yields nothing, which then leads to the next codec.
      localVideoTrack.retryEncodeFailed = (track) => this.onVideoEncodeFailed(track);
    }
    // Has to come before placing and tuning: `applyProfiles` and `encodeFrame` find their tracks
    // through what is kept here.
    this.keepTracks(wanted);
    await this.placeTracks(wanted);
    if (localVideoTrack && !isAuxiliary) {
      innerEmitter.emit(INNER_EVENT.SEND_FIRST_VIDEO_FRAME, { room: this.room });
    }

    if (localVideoTrack) await this.tuneSender(localVideoTrack);
    await this.applyProfiles();
    await this.applyLineLimits();
    this.sendMediaSettings();
    // Not awaited: the track is already being sent, and a refused encoder setting is only logged.
    if (localVideoTrack) this.chooseEncoder(localVideoTrack, isAuxiliary, singlePC);
  }

  /**
   * Passes one limit to the matching section. Video that is neither big nor small counts as
   * auxiliary.
   */
  async setBandwidth({ bandwidth, type, videoType }: BandwidthOptions): Promise<void> {
    const sections = this.singlePC?.sections;
    if (type === "audio") await sections?.setBandwidth({ audio: bandwidth });
    else if (videoType === "big") await sections?.setBandwidth({ bigVideo: bandwidth });
    else if (videoType === "small") await sections?.setBandwidth({ smallVideo: bandwidth });
    else await sections?.setBandwidth({ auxVideo: bandwidth });
  }

  async applyProfiles(): Promise<void> {
    const sections = this.singlePC?.sections;
    // Main and auxiliary audio share one section, so a single profile can apply; the main track's
    // goes first.
    const audio = this.localMainAudioTrack ?? this.localAuxAudioTrack;
    await sections?.setBandwidth({
      audio: audio?.profile.bitrate,
      bigVideo: this.localMainVideoTrack?.profile.bitrate,
      smallVideo: this.localMainVideoTrack?.small?.bitrate,
      auxVideo: this.localAuxVideoTrack?.profile.bitrate,
    });
    // Stereo needs exactly two channels. Without an audio track the setting stays as it was.
    if (audio) await sections?.setStereo(audio.profile.channelCount === 2);
  }

  getSSRC() {
    const ssrcs = this.singlePC?.sections.uplinkSSRC;
    // A zero stands for an SSRC that isn't there, also for all of them while there is no
    // connection.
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

  /** The new connection has new SSRCs. */
  async onSinglePCReconnected(): Promise<void> {
    // All four tracks are read before the first wait, so that publishing the main stream can't
    // change what the auxiliary one is given.
    const { localMainAudioTrack, localMainVideoTrack, localAuxAudioTrack, localAuxVideoTrack } =
      this;
    try {
      // Main and auxiliary go one after the other within one `try`: if the main stream fails, the
      // auxiliary one isn't attempted and the error is logged.
      if (this.isMainStreamPublished) {
        this.log.warn("republish main stream");
        await this.publish({
          localAudioTrack: localMainAudioTrack,
          localVideoTrack: localMainVideoTrack,
        });
      }
      if (this.isAuxStreamPublished) {
        this.log.warn("republish aux stream");
        await this.publish({
          localAudioTrack: localAuxAudioTrack,
          localVideoTrack: localAuxVideoTrack,
          isAuxiliary: true,
        });
      }
    } catch (error) {
      this.log.error("republish failed", error);
    }
  }

  override close(reason: string): void {
    // Takes every track off its sender without waiting. A sender that has already been closed may
    // refuse, which matters only to the debug log.
    for (const index of this.getSenders().keys()) {
      this.putTrack(index, null).catch((error: unknown) =>
        this.log.debug("sender is closed", error),
      );
    }
    this.singlePC?.off("spc-reconnected", this.onSinglePCReconnected, this);
    // A check still waiting would otherwise announce the SSRCs of a closed uplink.
    if (this.checkTimer !== undefined) TaskTimer.clearTask(this.checkTimer);
    super.close(reason);
  }

  protected get transport(): SinglePeerConnection | null {
    return this.singlePC;
  }

  /**
   * The index is both the place in the list of senders and the section number, so the two orders
   * must agree.
   */
  protected override async putTrack(index: number, track: MediaStreamTrack | null): Promise<void> {
    await super.putTrack(index, track);
    const sender = this.getSenders()[index];
    // Frame handling is set up again with each new track. Taking a track off needs none of it.
    if (sender && track) {
      this.singlePC?.encodedFrames.setChange(sender, (frame) => this.encodeFrame(index, frame));
      this.singlePC?.frameWorker?.setPurpose(sender, {
        isReceiver: false,
        isAudio: index === SendSection.AUDIO,
        isMain: index !== SendSection.AUX_VIDEO,
        isSmall: index === SendSection.SMALL_VIDEO,
      });
    }
  }

  protected async setDirection(
    direction: "sendonly" | "inactive",
    sections: readonly number[],
  ): Promise<void> {
    await this.singlePC?.sections.setTransceiverDirection(direction, sections);
  }

  protected override describeMedia(): MediaSettings {
    // Adds the codec that this side expects to receive, which the general description of the media
    // doesn't take from the shared connection.
    const videoDecCodec = this.singlePC?.downlinkVideoCodec ?? "h264";
    return { ...super.describeMedia(), videoDecCodec };
  }

  /** What plug-ins add to a picture travels in no VP8. */
  private encodeFrame(index: number, frame: EncodedFrame): EncodedFrame {
    const isAudio = index === SendSection.AUDIO;
    // The link's own tracks go first and the room's stand in for them. The small picture comes
    // from the main video track, so only the auxiliary section needs another one.
    const video =
      index === SendSection.AUX_VIDEO
        ? (this.localAuxVideoTrack ?? this.room.localAuxVideoTrack)
        : (this.localMainVideoTrack ?? this.room.localMainVideoTrack);
    const track = isAudio ? (this.localMainAudioTrack ?? this.room.localMainAudioTrack) : video;
    // Audio may be changed under any video codec. The codec is read for each frame, so after a
    // switch to VP8 the following video frames pass through untouched.
    const isChanged = track?.enableEncodeFrame && (isAudio || this.videoCodec !== "vp8");
    return isChanged ? track.encodeFrame(frame, index === SendSection.SMALL_VIDEO) : frame;
  }

  private async prepareVideo(
    track: LocalVideoTrack,
    singlePC: SinglePeerConnection,
  ): Promise<void> {
    const { isH264EncodeSupported, isVP8EncodeSupported, videoCodec } = singlePC;
    // Without either encoder no video can be sent, so publishing fails before anything is
    // announced.
    if (!isH264EncodeSupported && !isVP8EncodeSupported) throw createH264Error();
    // The check above has shown that at least one encoder exists, so without H.264 it must be VP8.
    if (videoCodec === "h264" && !isH264EncodeSupported) {
      this.log.warn("h264 encoder not supported");
      await singlePC.sections.switchVideoEncoder("vp8");
    }

    const { IS_ANDROID, CHROME_MAJOR_VERSION } = environment;
    const isBrokenBrowser = IS_ANDROID && CHROME_MAJOR_VERSION === 115;
    // The area counts, and the limit itself is included: 640 x 360 gives 230,400 and is raised, as
    // is 480 x 360 with 172,800, while 640 x 480 with 307,200 stays.
    if (isBrokenBrowser && getSize(track.profile) <= BROKEN_PICTURE_SIZE) {
      this.log.warn("fallback video to defaultBigVideoProfile:", defaultBigVideoProfile);
      track.setProfile(defaultBigVideoProfile);
      // Awaited so that the larger profile is in place before the track goes to its sender.
      await track.applyProfile();
    }
  }

  /** Tells which SSRC carries what. A connection that takes over meanwhile has others. */
  private async announceSsrcs(singlePC: SinglePeerConnection): Promise<void> {
    const { room } = this;
    // Remembered to tell after the answer whether the announced SSRCs still belong to the
    // connection in use.
    const connection = singlePC.getPeerConnection();
    const { data: answer } = await this.requireSignalChannel().sendWaitForResponseWithRetry({
      command: SignalCommand.PUBLISH_SHARED,
      // A function, so that SSRCs and states are read when the request is put together and not
      // when it is handed over.
      data: () => ({
        ...singlePC.sections.uplinkSSRC,
        state: room.publishState,
        muteState: room.muteState,
      }),
      responseCommand: SignalResponseEvent.SPC_PUBLISH_RESULT,
      ...mediaRequestRule,
    });
    checkPublishResultCode(answer);
    if (singlePC.getPeerConnection() === connection) return;

    await singlePC.waitForPeerConnectionConnected();
    // Repeats until the connection is the same before and after the answer; otherwise the service
    // would keep SSRCs that nothing is sent under.
    await this.announceSsrcs(singlePC);
  }

  private async placeTracks({
    localAudioTrack,
    localVideoTrack,
    isAuxiliary,
  }: PublishOptions): Promise<void> {
    this.log.info("publish by transceiver");
    const videoSender = isAuxiliary ? SendSection.AUX_VIDEO : SendSection.BIG_VIDEO;
    // Maps section numbers to tracks, so that the same keys can afterwards name the sections to
    // switch to sending.
    const places = new Map<number, MediaStreamTrack | null>();
    if (localAudioTrack) places.set(SendSection.AUDIO, localAudioTrack.outMediaTrack);
    if (localVideoTrack) places.set(videoSender, localVideoTrack.outMediaTrack);

    const placing = [...places].map(([index, track]) => this.putTrack(index, track));
    // The small picture is made from the same video track and is placed along with the others when
    // the track has a small profile.
    if (localVideoTrack?.small) {
      placing.push(this.publishSmall(this.room.videoManager.smallMode, localVideoTrack));
    }
    // The direction changes only after every track is in place. If one can't be placed, the error
    // goes to the caller and the sections named here aren't switched.
    await Promise.all(placing);
    await this.setDirection("sendonly", [...places.keys()]);
  }

  private chooseEncoder(
    track: LocalVideoTrack,
    isAuxiliary: boolean,
    { sections }: SinglePeerConnection,
  ): void {
    const { preferHW, scheduleResult } = this.room;
    const { MULTI_DATA_AUX_IMG, MULTI_DATA_BIG_IMG } = MULTI_VIDEO_DATA_TYPE;
    const streamType = isAuxiliary ? MULTI_DATA_AUX_IMG : MULTI_DATA_BIG_IMG;
    const handleFailure = (error: unknown) => this.log.warn("the encoder stays as it is:", error);
    const isPreferred = preferHW || scheduleResult.config?.preferHW;
    // Either the room or the scheduled configuration can ask for hardware. The area decides, not
    // the orientation: 720 x 1280 reaches the limit of 921,600 just as 1280 x 720 does, while 960
    // x 540 with 518,400 doesn't.
    if (isPreferred && getSize(track.profile) >= HARDWARE_PICTURE_SIZE) {
      sections.useHWEncoder(true, streamType).catch(handleFailure);
    }
    // A `profileLevelId` in the page's query string is passed on for this stream, whatever the
    // picture size or hardware preference.
    const profileLevelId = new URLSearchParams(location.search).get("profileLevelId");
    if (profileLevelId) sections.setProfileLevelId(profileLevelId, streamType).catch(handleFailure);
  }

  /** The service lists what reaches it: what it doesn't list after a while is announced once more. */
  private checkPublishState(): void {
    // One timer at a time: further flag changes during the wait don't prolong it. If nothing is
    // missing, none is started.
    if (this.checkTimer !== undefined || this.findMissingKinds().length === 0) return;

    const repair = () => {
      // Cleared before anything else, so that a later flag change can start another check even if
      // this one finds nothing.
      this.checkTimer = undefined;
      // Looked up again, because the list may have caught up. If big video was missing at first
      // and its bit arrived within the ten seconds, nothing is counted or sent.
      const missingKinds = this.findMissingKinds();
      if (missingKinds.length === 0) return;

      kvStatManager.addCount({ key: MediaKVKey.PUBLISH_LOST });
      for (const kind of missingKinds) {
        const value = KIND_NUMBERS[kind];
        kvStatManager.addEnum({ key: MediaKVKey.PUBLISH_LOST_KIND, value, useUV: false });
        this.log.warn(
          `${kind} publish failed during call ${getPlatformName()} ${getDeviceModel()}`,
        );
      }
      if (!this.singlePC) return;
      // One announcement covers all the missing kinds, since it carries every SSRC. It isn't
      // repeated by itself: only another change of `flag` starts the next check.
      this.announceSsrcs(this.singlePC).catch((error: unknown) =>
        this.log.warn("what is missing was not announced again", error),
      );
    };
    this.checkTimer = TaskTimer.run("timeout", repair, { delay: PUBLISH_CHECK_DELAY_MS, count: 1 });
  }

  /**
   * A kind is missing if the room says it is published, the service's flag lacks its bit, and its
   * track is active. A track that delivers nothing is left out, as its absence from the list is no
   * loss on the way. Small video is judged by the main video track that it is made from.
   */
  private findMissingKinds(): MediaKind[] {
    const { publishState } = this.room;
    const tracks = {
      audio: this.localMainAudioTrack,
      bigVideo: this.localMainVideoTrack,
      smallVideo: this.localMainVideoTrack,
      auxVideo: this.localAuxVideoTrack,
    };
    return MEDIA_KINDS.filter(
      (kind) =>
        publishState[kind] &&
        (this.publishedFlag & PUBLISH_BITS[kind]) === 0 &&
        tracks[kind]?.isMediaTrackActive,
    );
  }

  /** An encoder that sends nothing gives way to the next codec. */
  private async onVideoEncodeFailed(track: LocalTrack): Promise<void> {
    const { singlePC, videoCodec } = this;
    // An inactive track gives the encoder nothing to do, so its silence says nothing about the
    // codec.
    if (!singlePC || !track.isMediaTrackActive) return;

    const next = NEXT_CODEC.get(videoCodec);
    this.log.warn(`${videoCodec} encoder not working${next ? "" : ", no fallback available"}`);
    const isSupported =
      next === "h264" ? singlePC.isH264EncodeSupported : singlePC.isVP8EncodeSupported;
    // Goes one step along the chain, and only to a codec with a supported encoder. After VP8
    // `next` is undefined and the codec stays.
    if (next && isSupported) await singlePC.sections.switchVideoEncoder(next);
  }
}

/**
 * Picture area in pixels, so that portrait and landscape compare alike with the limits above.
 */
function getSize({ width, height }: VideoProfile): number {
  return width * height;
}
