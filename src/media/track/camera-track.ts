/*
 * Captures a camera, hands its picture to the video manager and tells the room what changes for
 * the sender. A wish flows from setProfile, which records it, to capture or applyProfile, which
 * ask the device for it. What the device really gives is read back through settings and decides
 * the scale, the bitrate update and the notice about large pictures. Small stream, mute image,
 * rotation and the processing of encoded frames go through the manager, so close has to undo there
 * what this camera had set. Work for the room is skipped while the track has none.
 */
import {
  FacingMode,
  LocalTrackEvent,
  MediaType,
  SMALL_MODE,
  VideoContentHint,
} from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { calculateScaleResolutionDownNumber } from "../base/pictures.ts";
import { environment } from "../base/platform/environment.ts";
import { defaultBigVideoProfile, type VideoProfile } from "../base/profiles.ts";
import type { View } from "../base/views.ts";
import type { EncodedFrame } from "../room/transport/encoded-frames.ts";
import {
  enlargeToHd,
  fallbackProfile,
  findUncroppedScale,
  stepDownAfterEnd,
} from "./camera-profile.ts";
import type { DeviceCaptureOptions, VideoCaptureOptions } from "./capture.ts";
import { getCameras } from "./devices.ts";
import { LocalTrack } from "./local-track.ts";
import type { PlayOptions } from "./players/media-player.ts";
import { VideoPlayer } from "./players/video-player.ts";
import type { VideoManager } from "./video-manager.ts";

type PictureSettings = Omit<VideoProfile, "bitrate">;

/** From this height on the service wants to know. */
const LARGE_PICTURE_HEIGHT = 1440;
/**
 * The type doubles as the key: deleteWatermark gets it again to remove this picture. Width, height
 * and address are added when it is set.
 */
const MUTE_IMAGE = { type: "mute", zIndex: 999, fillVideo: true, x: 0, y: 0 };

/** The camera. The video manager makes of its picture what is shown and published. */
export class LocalVideoTrack extends LocalTrack {
  declare readonly player: VideoPlayer;
  declare readonly manager: VideoManager;

  profile: VideoProfile = { ...defaultBigVideoProfile };
  override stat: Record<string, number> = {
    bytesSent: 0,
    packetsSent: 0,
    framesEncoded: 0,
    framesSent: 0,
    frameWidth: 0,
    frameHeight: 0,
    fpsCapture: 0,
    framesCaptured: 0,
  };
  /** Captures small wide pictures whole, at a larger size than is sent. */
  avoidCropping = false;
  /** Set while a small stream is wanted. */
  small: VideoProfile | undefined;

  /**
   * Found by setProfile. While undefined, the scale is worked out from the captured size and the
   * profile.
   */
  private uncroppedScale: number | undefined;
  /**
   * Raised by setProfile when the bitrate differs and lowered by applyProfile once there is a
   * room, so a change made before that isn't lost.
   */
  private isNeedToSetBandwidth = false;
  /** The address of the picture that is shown in place of the camera's. */
  private muteImage: string | undefined;

  constructor(manager: VideoManager, mediaType: number = MediaType.BIG_VIDEO) {
    super({ mediaType, manager, PlayerClass: VideoPlayer });
    // CaptureRecovery emits this before it captures again, so capture then reads the profile
    // chosen here.
    this.on(LocalTrackEvent.TRACK_ENDED, () => {
      this.profile = stepDownAfterEnd(this.profile, this.log);
    });
    this.on("input-media-track-changed", () => this.tellLargePicture());
    this.on("publish", () => this.tellLargePicture());
  }

  get facingMode(): string | undefined {
    return this.mediaTrack?.getSettings().facingMode;
  }

  get contentHint(): string {
    return this.mediaTrack?.contentHint ?? "";
  }

  override get hasSmall(): boolean {
    const { hasSmall, smallMode } = this.manager;
    return hasSmall || (smallMode === SMALL_MODE.API && this.small !== undefined);
  }

  /** What is captured, as far as the platform tells. */
  get settings(): PictureSettings {
    const settings = (this.sourceTrack ?? this.mediaTrack)?.getSettings() ?? {};
    const { profile } = this;
    // A value that the browser leaves out is taken from the profile, so callers get numbers even
    // before the first capture.
    return {
      width: settings.width ?? profile.width,
      height: settings.height ?? profile.height,
      frameRate: settings.frameRate ?? profile.frameRate,
    };
  }

  get scaleResolutionDownBy(): number {
    // The fixed scale goes first: with it the profile holds the enlarged size, and a comparison
    // with the captured size would not show how far to shrink.
    return this.uncroppedScale ?? calculateScaleResolutionDownNumber(this.settings, this.profile);
  }

  override get enableEncodeFrame(): boolean {
    return this.manager.encodePipeline.some(Boolean);
  }

  async capture(options: VideoCaptureOptions = {}, keepsOldSource = false): Promise<MediaStream> {
    const {
      deviceId,
      customSource,
      useExactDeviceId = true,
      retryWhenExactFailed = true,
    } = options;
    // Read before captureSource, while the old media track still tells its side. A given device ID
    // isn't hindered by it, as buildVideoConstraints prefers the ID.
    const facingMode = options.facingMode ?? (this.facingMode as FacingMode | undefined);
    // A camera that is captured anew goes on as before.
    const contentHint = options.contentHint ?? (this.contentHint || VideoContentHint.MOTION);
    const { width, height, frameRate } = this.profile;
    const stream = await this.captureSource(
      {
        video: true,
        facingMode,
        cameraId: deviceId,
        width,
        height,
        frameRate,
        useExactDeviceId,
        retryWhenExactFailed,
        customSource,
      },
      keepsOldSource,
    );
    this.setContentHint(contentHint);
    return stream;
  }

  /** A running capture takes it on with `applyProfile`. */
  override setProfile(profile: Partial<VideoProfile>): void {
    const wanted = fallbackProfile({ ...this.profile, ...profile }, this.log);
    if (wanted.bitrate !== this.profile.bitrate) this.isNeedToSetBandwidth = true;
    if (profile.width || profile.height) {
      // Changing only the frame rate or bitrate keeps the earlier scale, because `wanted` then
      // carries the enlarged size and not the one once asked for.
      this.uncroppedScale = this.avoidCropping ? findUncroppedScale(wanted) : undefined;
    }
    if (this.uncroppedScale) this.log.warn(`capture 720p, scale: ${this.uncroppedScale}`);
    super.setProfile(this.uncroppedScale ? enlargeToHd(wanted) : wanted);
  }

  async applyProfile(): Promise<void> {
    const track = this.sourceTrack ?? this.mediaTrack;
    if (!track) return;

    const { width, height, frameRate } = this.profile;
    // Taken before the constraints change, since settings reads the live track; applyBitrate needs
    // the old size to compare.
    const previous = this.settings;
    const isResized = previous.width !== width || previous.height !== height;
    // From 1280x720 at 15 to 1280x720 at 10 the device is asked again, but isResized stays false
    // and a new bitrate is later sent without comparing sizes.
    if (isResized || previous.frameRate !== frameRate) {
      if (environment.IOS_MAJOR_VERSION === 16 && this.deviceId) {
        await this.recapture(this.deviceId);
      } else {
        await track.applyConstraints({ width, height, frameRate });
        await this.manager.changeInput(this);
      }
      this.tuneSender();
      this.tellLargePicture();
    }
    if (this.isNeedToSetBandwidth && this.room) {
      this.isNeedToSetBandwidth = false;
      await this.applyBitrate(isResized ? previous : undefined);
    }
  }

  updateSmallConfig(profile: VideoProfile): void {
    this.log.info(`update small stream config: ${JSON.stringify(profile)}`);
    // Must be read before the assignment below. A first config switches the small stream on in the
    // room; a later one only updates the manager.
    const isNew = this.small === undefined;
    this.small = fallbackProfile(profile, this.log, true);
    void this.updateSmall(isNew ? true : undefined);
  }

  stopSmall(): void {
    if (!this.small) return;

    this.small = undefined;
    void this.updateSmall(false);
  }

  /** An address shows that picture in place of the camera's, and the track goes on sending. */
  override async setMute(muted: boolean | string): Promise<void> {
    if (typeof muted === "string") {
      if (muted === this.muteImage) return;

      // It takes the place of the one before: the camera is never seen in between.
      const { width, height } = this.settings;
      // If this fails, muteImage keeps its old value, so the same address can be tried again
      // instead of being taken for already shown.
      await this.manager.setWatermark({ ...MUTE_IMAGE, width, height, imageUrl: muted });
      this.muteImage = muted;
      await super.setMute(false);
      return;
    }

    // In this order nobody sees the camera before it is off.
    await super.setMute(muted);
    if (!this.muteImage) return;
    this.muteImage = undefined;
    await this.manager.deleteWatermark(MUTE_IMAGE.type);
  }

  /** Takes a device ID or the side that a camera faces. Fails when it can't be captured; the one before is then taken up again. */
  async switchDevice(wanted: string): Promise<void> {
    if (!this.isNeedToSwitchDevice(wanted) && !this.isUseCustomSource) return;

    const isSide = wanted === FacingMode.user || wanted === FacingMode.environment;
    const camera = isSide ? { facingMode: wanted } : { deviceId: wanted };
    // Many phones can't open a second camera while the first is held, so the old one is let go
    // first.
    this.sourceTrack?.stop();
    try {
      // Without the retry flag, relax keeps the device exact through its attempts. Otherwise some
      // other camera could open and be announced as a successful switch.
      await this.capture({ ...camera, useExactDeviceId: true, retryWhenExactFailed: false });
      innerEmitter.emit(INNER_EVENT.SWITCH_DEVICE_SUCCESS, { track: this });
      this.log.info("switch camera success");
    } catch (error) {
      this.log.error("switch camera failed ", error);
      // Not awaited: the caller learns of the failure at once while the old camera comes back.
      if (this.deviceId) void this.recapture(this.deviceId);
      throw error;
    }
  }

  isNeedToSwitchDevice(wanted: string): boolean {
    return this.mediaTrack !== null && wanted !== this.deviceId && wanted !== this.facingMode;
  }

  /** Tells the encoder whether motion or detail matters more. */
  setContentHint(hint: string): void {
    const { mediaTrack, outMediaTrack } = this;
    if (!mediaTrack || !("contentHint" in mediaTrack)) return;

    if (mediaTrack.contentHint !== hint) {
      this.log.info(`setContentHint ${hint}`);
      mediaTrack.contentHint = hint;
    }
    if (outMediaTrack && outMediaTrack.contentHint !== hint) outMediaTrack.contentHint = hint;
    this.tuneSender();
  }

  setRotation(degrees: number): void {
    if (this.isScreen || degrees === this.rotation) return;

    this.rotation = degrees;
    this.manager.rotation = degrees;
  }

  /** People know themselves from the mirror. */
  override async play(view?: View | View[] | null, options?: PlayOptions): Promise<void> {
    // Undefined means that nobody has chosen yet; an explicit false is kept.
    if (this.mirror === undefined && !this.isScreen) this.setMirror("view");
    await super.play(view, options);
  }

  override encodeFrame(frame: EncodedFrame, isSmall = false): EncodedFrame {
    const mediaType = isSmall ? MediaType.SMALL_VIDEO : this.mediaType;
    // Runs from the last slot to the first, each processor getting the result of the one before.
    // An empty slot or a missing result passes the frame on: [a, undefined, b] gives a(b(frame)).
    return this.manager.encodePipeline.reduceRight<EncodedFrame>(
      (encoded, processor) => processor?.({ frame: encoded, mediaType }) ?? encoded,
      frame,
    );
  }

  /** What was asked of the manager for this camera is not for the next one. */
  override close(): void {
    super.close();
    if (this.mirror) this.setMirror(false);
    if (this.rotation) this.setRotation(0);
    if (this.muteImage) void this.manager.deleteWatermark(MUTE_IMAGE.type);
    this.muteImage = undefined;
  }

  protected override async openDevice(options: DeviceCaptureOptions): Promise<MediaStream> {
    if (options.facingMode !== FacingMode.environment || options.cameraId)
      return super.openDevice(options);

    // May be undefined; the side in the options then goes on choosing the camera.
    const cameraId = await this.findBestBackCamera();
    return super.openDevice({ ...options, cameraId });
  }

  private tuneSender(): void {
    this.room
      ?.tuneSender(this)
      .catch((error: unknown) => this.log.warn("the sender stays as it is:", error));
  }

  private async applyBitrate(sizeBefore: PictureSettings | undefined): Promise<void> {
    const { width, height } = this.settings;
    // The device may not have followed the constraints. From 1280x720 (921,600 pixels) to 640x360
    // (230,400) the bitrate is sent; if the count is still 921,600, it isn't.
    if (sizeBefore && width * height === sizeBefore.width * sizeBefore.height) {
      this.log.warn("set bandwidth failed: resolution is not changed");
      return;
    }
    await this.room?.setBandWidth({
      bandwidth: this.profile.bitrate,
      type: "video",
      videoType: "big",
    });
  }

  /** `isOn` is missing when only the size changes. */
  private async updateSmall(isOn?: boolean): Promise<void> {
    try {
      // The manager goes first, so that the room doesn't switch on a stream that isn't set up yet.
      // Callers don't await this method, hence errors end in the log.
      await this.manager.update();
      if (isOn !== undefined) await this.room?.enableSmall(isOn);
      this.log.info("update small stream config success");
    } catch (error) {
      this.log.warn("update small stream config failed", error);
    }
  }

  private tellLargePicture(): void {
    if (!this.isPublished || this.settings.height < LARGE_PICTURE_HEIGHT) return;

    this.room
      ?.sendAbilityStatus({ "2k4k": 1 })
      .catch((error: unknown) => this.log.debug("large picture not told", error));
  }

  /** Phones have several cameras at the back, and browsers choose any of them. */
  private async findBestBackCamera(): Promise<string | undefined> {
    if (!environment.IS_ANDROID) return undefined;

    try {
      const cameras = (await getCameras(true)).map(({ deviceId, getCapabilities }) => {
        const { facingMode = [], width, height } = getCapabilities?.() ?? {};
        const isAtBack = facingMode.includes(FacingMode.environment);
        // Unknown limits count as 0. A camera of 4000x3000 gives 12,000,000 and goes before one of
        // 1920x1080 with 2,073,600; without capabilities a camera isn't even taken for a back one.
        return { deviceId, isAtBack, size: (width?.max ?? 0) * (height?.max ?? 0) };
      });
      const [best] = cameras
        .filter(({ isAtBack }) => isAtBack)
        .toSorted((one, other) => other.size - one.size);
      if (best) this.log.info("use max resolution back camera", best);
      return best?.deviceId;
    } catch (error) {
      this.log.warn("get max res camera failed", error);
      return undefined;
    }
  }
}
