/*
 * Holds the common part of tracks that are sent: capturing, publishing and recovering a lost
 * device. A captured or given track goes in through `setInputMediaStreamTrack`; the first output
 * moves the state to "ready", from where `publish` can lead to "publish". `stopCapture` and
 * `noteSource` leave that state alone and tell of a missing source by "mute" and "unmute".
 * `stopCount` links stopping to captures still under way, and `hasLostSource` decides together
 * with `muted` what `isOff` answers.
 */
import { LocalTrackEvent, MediaType } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { getMuteStateFromFlag } from "../base/mute-state.ts";
import type { AudioProfile, VideoProfile } from "../base/profiles.ts";
import { MediaKVKey } from "../base/reports/counter-keys.ts";
import { countOutcome } from "../base/reports/counters.ts";
import { INIT, type TransitionError } from "../base/state-machine.ts";
import { performanceNow } from "../base/waiting.ts";
import type { Room } from "../room/room.ts";
import type { EncodedFrame } from "../room/transport/encoded-frames.ts";
import { CaptureRecovery, RecaptureMode } from "./capture-recovery.ts";
import { captureDevices, type DeviceCaptureOptions, type VideoCaptureOptions } from "./capture.ts";
import { DeviceLoss } from "./device-loss.ts";
import { getDevices, isDefaultMicrophoneUnchanged, MICROPHONE_DEFAULT } from "./devices.ts";
import { PublishCheck } from "./publish-check.ts";
import type { LocalPublishStateChange } from "./track-events.ts";
import { Track, type TrackOptions } from "./track.ts";

type Profile = AudioProfile | VideoProfile;

/**
 * What this side sends: captured from a device, or given by the caller. It is "ready" with its first
 * output and "publish" while the room sends it; capturing anew doesn't touch that.
 */
export abstract class LocalTrack extends Track {
  /** Sender statistics, replaced at every heartbeat. */
  stat: Record<string, number> = { bytesSent: 0, packetsSent: 0 };
  deviceId: string | undefined;
  groupId = "";
  label = "";
  /** What was captured last. It goes on while the input is a track that the caller gave. */
  sourceTrack: MediaStreamTrack | undefined;
  enableAutoSwitchWhenRecapturing = true;
  recaptureMode: RecaptureMode = RecaptureMode.AUTO_SWITCH_NEW_DEVICE;
  /** The uplink's way out of an encoder that sends nothing; there while a camera is published. */
  retryEncodeFailed?: (track: LocalTrack) => Promise<void>;
  /** Settles once the room sends the present output in place of the one before. */
  replacement: Promise<void> | undefined;
  abstract profile: Profile;

  private readonly recovery = new CaptureRecovery(this);
  private readonly deviceLoss = new DeviceLoss(this);
  private readonly publishCheck = new PublishCheck(this);
  /**
   * Raised by each `stopCapture`. A capture compares it before and after opening the device, see
   * `keepUnlessStopped`.
   */
  private stopCount = 0;
  /**
   * False at the start, so a track that never had a source doesn't count as off.
   */
  private hasLostSource = false;

  constructor(options: Omit<TrackOptions, "isRemote">) {
    super({ ...options, isRemote: false });
  }

  /** With `keepsOldSource` the new capture begins before the old one ends. */
  abstract capture(options?: VideoCaptureOptions, keepsOldSource?: boolean): Promise<MediaStream>;

  abstract switchDevice(deviceId: string): Promise<void>;

  get isPublishing(): boolean {
    return this.state === "publishing";
  }

  get isPublished(): boolean {
    return this.state === "publish";
  }

  /** Whether the caller gave what is sent. */
  get isUseCustomSource(): boolean {
    // Two different tracks mean that the caller's was put in while the captured one goes on. Both
    // have to be there to be compared; without a captured one the answer is false.
    const { sourceTrack, mediaTrack } = this;
    return Boolean(sourceTrack && mediaTrack && sourceTrack !== mediaTrack);
  }

  get hasSmall(): boolean {
    return false;
  }

  /** Whether there is nothing to hear or to see. A camera that is gone would leave its last picture to the others. */
  get isOff(): boolean {
    // An unmuted camera without a source is off; a microphone without one isn't, unless it is
    // muted.
    return this.muted || (this.hasLostSource && !this.isAudio);
  }

  /** Whether the service lists the track. */
  get hasFlag(): boolean {
    if (!this.room) return false;

    // The flag covers the user's tracks together, so the media type picks the part that belongs to
    // this one. What is neither main nor auxiliary video is taken as sound.
    const state = getMuteStateFromFlag(this.room.localPublishFlag, this.room.userId);
    if (this.mediaType === MediaType.BIG_VIDEO) return state.hasVideo;
    return this.mediaType === MediaType.AUX_VIDEO ? state.hasAuxiliary : state.hasAudio;
  }

  get enableEncodeFrame(): boolean {
    return false;
  }

  encodeFrame(_frame: EncodedFrame, _isSmall?: boolean): EncodedFrame {
    throw new Error("Method not implemented.");
  }

  setProfile(profile: Partial<Profile>): void {
    this.log.info("setProfile", profile);
    // Written into the existing object: whoever holds a reference to `profile` sees the new
    // values, and whoever needs the old ones has to copy them first.
    Object.assign(this.profile, profile);
  }

  /** Never fails: a failure is told by an event and answered. The room calls it. */
  async publish(room: Room, uplinkPublish: Promise<void>): Promise<unknown> {
    // `fail` turns a failure into an event. When the state isn't "ready" the steps below don't
    // run, but `fail` is still called.
    return this.changeState(
      {
        action: "publish",
        from: ["ready"],
        to: "publish",
        ignoreError: true,
        success: () => this.handlePublished(room),
        fail: (error) => this.handlePublishFailure(room, error),
      },
      async () => {
        // Room and list are set before the first wait, so that an output which changes during
        // publishing already reaches `replaceTrack`.
        this.room = room;
        room.localTracks.add(this);
        this.tellPublishState({ state: "starting", prevState: "stopped" });
        this.userId = room.userId;
        this.log.bindParent(room.getLogger());
        await countOutcome(MediaKVKey.PUBLISH, async () => {
          await uplinkPublish;
          await this.publishCheck.run(room);
        });
      },
    );
  }

  unpublish(): void {
    // Read before the change of state, which would make `isPublished` false.
    const prevState = this.isPublished ? "started" : "starting";
    this.changeStateNow({ action: "unpublish", from: [], to: "ready" }, () => {
      this.room?.localTracks.delete(this);
      this.log.info("unpublish");
      innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_UNPUBLISHED, { track: this });
    });
    this.tellPublishState({ state: "stopped", prevState, reason: "api-call" });
    // Ends a check that is still waiting. Its publishing then fails and tells of the stop a second
    // time, with the same reason.
    this.publishCheck.cancel();
  }

  override async setInputMediaStreamTrack(track: MediaStreamTrack | null): Promise<void> {
    await super.setInputMediaStreamTrack(track);
    if (track?.readyState === "live") this.noteSource(true);
  }

  override setOutputMediaStreamTrack(track: MediaStreamTrack | null): void {
    super.setOutputMediaStreamTrack(track);
    this.setStateToReady();
    if (!this.isPublishing && !this.isPublished) return;

    // The failure is caught and logged here, so waiting for `replacement` doesn't throw.
    this.replacement = this.room
      ?.replaceTrack(this)
      .catch((error: unknown) => this.log.error("replaceTrack failed", error));
  }

  /** Whether anything feeds the track, or will in a moment. */
  noteSource(isThere: boolean): void {
    // Taken before the change, because the event is due only when the answer of `isOff` turns. A
    // muted camera that loses its source was off already and tells nothing.
    const wasOff = this.isOff;
    this.hasLostSource = !isThere;
    const isSent = this.isPublishing || this.isPublished;
    if (isSent && this.isOff !== wasOff) this.emit(this.isOff ? "mute" : "unmute", this);
  }

  isNeedToRecapture(isMuteNotice?: boolean): boolean {
    return this.recovery.isNeedToRecapture(isMuteNotice);
  }

  /** Takes a device ID or the side that a camera faces. Tells of a failure by an event. */
  async recapture(wanted?: string, keepsOldSource?: boolean): Promise<void> {
    await this.recovery.recapture(wanted, keepsOldSource);
  }

  getRecoverCaptureDeviceId(): Promise<string | undefined> {
    return this.recovery.getRecoverCaptureDeviceId();
  }

  stopCapture(): void {
    // Raised before anything else, so a device that is still opening gets turned off when it
    // arrives.
    this.stopCount++;
    this.recovery.stop();
    this.deviceLoss.stop();
    this.sourceTrack?.stop();
    this.sourceTrack = undefined;
    if (this.mediaTrack) this.uninstallTrackEvent(this.mediaTrack);
    this.manager?.removeInput(this);
    // A camera that is being sent emits "mute" here, unless it was off already, and stays
    // published.
    this.noteSource(false);
  }

  override close(): void {
    super.close();
    this.stopCapture();
  }

  protected async captureSource(
    options: DeviceCaptureOptions & { customSource?: MediaStreamTrack },
    keepsOldSource = false,
  ): Promise<MediaStream> {
    // Kept here because `handleDeviceCaptured` puts the new track into `sourceTrack`, and the
    // `finally` below still needs the old one.
    const oldSource = this.sourceTrack;
    const startTime = performanceNow();
    innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_CAPTURE_START, { track: this });
    try {
      const { customSource, ...deviceOptions } = options;
      // A caller's track leaves the captured one running, and with `keepsOldSource` the old one
      // ends after the new one has opened. Otherwise it is stopped first, before the device is
      // asked for again.
      if (!customSource && !keepsOldSource) oldSource?.stop();
      const stream = customSource
        ? new MediaStream([customSource])
        : await this.keepUnlessStopped(this.openDevice(deviceOptions));
      const [mediaTrack] = stream.getTracks();
      // A track that the caller gives once more after a pause was let go meanwhile.
      if (this.hasLostSource && mediaTrack === this.mediaTrack) {
        await this.setInputMediaStreamTrack(null);
      }
      await this.setInputMediaStreamTrack(mediaTrack);
      // A given track isn't noted as `sourceTrack`, so `stopCapture` doesn't stop what belongs to
      // the caller.
      if (!customSource) await this.handleDeviceCaptured(mediaTrack);
      const cost = performanceNow() - startTime;
      innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_CAPTURE_SUCCESS, { track: this, cost });
      return stream;
    } catch (error) {
      innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_CAPTURE_FAILED, { track: this, error });
      this.log.error("getUserMedia error observed ", error);
      throw error;
    } finally {
      if (keepsOldSource) oldSource?.stop();
    }
  }

  protected override onTrackMuted(): void {
    super.onTrackMuted();
    this.recovery.handleMuted();
  }

  protected override onTrackUnmuted(): void {
    super.onTrackUnmuted();
    this.recovery.handleUnmuted();
  }

  protected override onTrackEnded(): void {
    super.onTrackEnded();
    this.recovery.handleEnded();
  }

  protected openDevice(options: DeviceCaptureOptions): Promise<MediaStream> {
    return captureDevices(options);
  }

  /** A device that opens after the track was closed must not stay on. */
  protected async keepUnlessStopped(capture: Promise<MediaStream>): Promise<MediaStream> {
    // A count tells more than a yes or no: with 2 at the start, a stop makes it 3. A new capture
    // begun after that holds 3 and is kept, while the old one, still holding 2, is dropped.
    const { stopCount } = this;
    const stream = await capture;
    if (stopCount === this.stopCount) return stream;

    for (const track of stream.getTracks()) track.stop();
    throw new CoreRtcError({ code: CoreErrorCode.API_CALL_ABORTED, message: "capture aborted" });
  }

  private setStateToReady(): void {
    // Matters for the first output alone: later ones meet another state, and `ignoreError` keeps
    // that quiet.
    const transition = { action: "ready", from: [INIT], to: "ready", ignoreError: true } as const;
    this.changeStateNow(transition, () => {});
  }

  private async handleDeviceCaptured(track: MediaStreamTrack): Promise<void> {
    // Another capture may have ended meanwhile.
    if (this.sourceTrack !== track) this.sourceTrack?.stop();
    this.sourceTrack = track;
    this.deviceLoss.watch();
    await this.updateDeviceIdInUse();
  }

  private async updateDeviceIdInUse(): Promise<void> {
    const { sourceTrack } = this;
    const { deviceId, groupId } = sourceTrack?.getSettings?.() ?? {};
    if (!sourceTrack || !deviceId || (await this.isDeviceUnchanged(deviceId))) return;

    this.deviceId = deviceId;
    this.label = sourceTrack.label;
    if (groupId) this.groupId = groupId;
    const devices = await getDevices();
    // The ID alone can be ambiguous, as with "default", so the group is compared too when the
    // browser gives one.
    const device = devices.find(
      (entry) => entry.deviceId === deviceId && (!groupId || entry.groupId === groupId),
    );
    if (device) this.emit(LocalTrackEvent.DEVICE_CHANGED, device);
  }

  private async isDeviceUnchanged(deviceId: string): Promise<boolean> {
    if (deviceId !== this.deviceId) return false;
    // The ID "default" stays the same while the system puts another microphone behind it, so group
    // and label have to decide there.
    if (!this.isAudio || deviceId !== MICROPHONE_DEFAULT) return true;
    return isDefaultMicrophoneUnchanged(this.groupId, this.label);
  }

  private handlePublished(room: Room): void {
    innerEmitter.emit(INNER_EVENT.LOCAL_TRACK_PUBLISHED, { track: this, room });
    this.tellPublishState({ state: "started", prevState: "starting" });
    this.log.info("published");
  }

  private handlePublishFailure(room: Room, failure: TransitionError): void {
    // Withdrawn and published anew meanwhile, it is another publishing's.
    if (this.isPublishing || this.isPublished) return;

    room.localTracks.delete(this);
    // The state machine's error may carry the real one as its cause, whose code and message
    // `getFailureReason` can read.
    const error = failure.cause instanceof CoreRtcError ? failure.cause : failure;
    const reason = getFailureReason(error);
    this.tellPublishState({ state: "stopped", prevState: "starting", reason, error });
    // A stop that was asked for is no fault, so it is logged as info.
    this.log[reason === "api-call" ? "info" : "error"]("publish failed", error);
  }

  private tellPublishState(change: Omit<LocalPublishStateChange, "mediaType">): void {
    this.emit(LocalTrackEvent.PUBLISH_STATE_CHANGED, { mediaType: this.strMediaType, ...change });
  }
}

function getFailureReason(error: Error): LocalPublishStateChange["reason"] {
  if (!(error instanceof CoreRtcError)) return "error";
  // The message is looked at before the code, so "publish timeout" gives "timeout" whatever its
  // code is.
  if (error.message.includes("timeout")) return "timeout";
  return error.code === CoreErrorCode.API_CALL_ABORTED ? "api-call" : "error";
}
