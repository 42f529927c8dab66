/*
 * Manages the camera track of a client through start, update and stop. A start prepares a new
 * track, captures from a camera or a given source, and stores the track and a copy of the options
 * once that has succeeded; publishing and playing follow. An update works on the stored track and
 * compares with the stored options to decide whether to begin capturing, switch the camera or end
 * the capture. A stop withdraws and closes the track and forgets the options.
 */
import { LocalVideoTrack } from "../track/camera-track.ts";
import { FacingMode } from "../base/enums.ts";
import { deepClone, deepMerge } from "../base/object-copies.ts";
import { videoProfileMap } from "../base/profiles.ts";
import type { VideoCaptureOptions } from "../track/capture.ts";
import { publishInBackground, withdraw } from "./background-publishing.ts";
import type { LocalVideoOptions } from "./call-options.ts";
import { tellDevice, tellPicture, tellPublishState } from "./local-track-events.ts";
import type { QVMR } from "./media-client.ts";
import { qosPreferenceToContentHint, resolveVideoProfile } from "./picture-options.ts";
import { updateVideoPlayOption } from "./play-options.ts";
import { toPublicStreamType } from "./public-events.ts";

type VideoOption = NonNullable<LocalVideoOptions["option"]>;

/** The camera of a client: there from its start to its stop, in a room or not. */
export class LocalVideo {
  /**
   * Set once the capture and a given mute have succeeded; update and stop do nothing without it.
   */
  track: LocalVideoTrack | undefined;
  /** What the start asked for, with all updates. */
  private config: LocalVideoOptions = {};

  constructor(private readonly client: QVMR) {}

  get isToBePublished(): boolean {
    return this.config.publish === true;
  }

  async start(options: LocalVideoOptions): Promise<void> {
    const { view = null, publish = true, capture = true, mute, option = {} } = options;
    const { client } = this;
    const { room } = client;
    if (this.track) {
      client._log.warn("local video is already started");
      return;
    }

    const track = new LocalVideoTrack(room.videoManager);
    if (option.avoidCropping !== undefined) track.avoidCropping = option.avoidCropping;
    setProfile(track, option);
    this.applyLook(track, option);
    // Connected before the capture, so that the first picture and early device events are not
    // missed.
    this.listen(track);
    try {
      // Without capturing, the track is still handed to its manager as an input.
      if (capture) await track.capture(getCaptureOptions(option));
      else await track.manager.changeInput(track);
      // Awaited before publishing, so a camera that starts muted is not published unmuted first.
      if (mute !== undefined) await track.setMute(mute);
    } catch (error) {
      // Nothing else holds the track yet, so it has to be closed here when capturing or muting
      // fails.
      track.close();
      throw error;
    }

    this.track = track;
    this.config = deepClone({ view, publish, capture, mute, option });
    if (publish) publishInBackground(room, track);
    // The track is stored by now, so if showing it fails the camera stays started and can still be
    // stopped.
    await updateVideoPlayOption(track, getPlayOptions(option), view);
  }

  async update(options: LocalVideoOptions): Promise<void> {
    const { track, config } = this;
    const { room } = this.client;
    if (!track) return;

    // Without a wish of its own, an update follows the last known one: changing only the rotation
    // of a published camera also asks for publishing again.
    const { view, mute, option = {}, publish = config.publish } = options;
    // Whoever hides is hidden before anything else is seen, and stays so if the rest fails.
    if (!publish) {
      // Written at once, because the merge at the end is skipped if a step in between fails.
      config.publish = false;
      withdraw(room, track);
    }
    if (mute) await track.setMute(mute);
    // Another camera is captured with the new profile at once.
    setProfile(track, option);
    // Reads the stored options to learn whether capturing is on, so it has to run before the
    // merge.
    const isSwitched = await this.updateCapture(track, options);
    // After a switch to another camera the profile is already in force. With the same camera it
    // has to be applied to the running capture.
    if (option.profile && !isSwitched) await track.applyProfile();
    this.applyLook(track, option);
    if (option.qosPreference) {
      track.setContentHint(qosPreferenceToContentHint(option.qosPreference));
    }

    if (publish) publishInBackground(room, track);
    if (mute === false) await track.setMute(false);
    // The stored view is still the old one here, since the new options are merged only afterwards.
    await updateVideoPlayOption(track, getPlayOptions(option), view, config.view);
    deepMerge(config, options);
  }

  async stop(): Promise<void> {
    const { track } = this;
    if (!track) return;

    // Withdrawn while the track is still open, and closed after that.
    withdraw(this.client.room, track);
    track.close();
    this.track = undefined;
    this.config = {};
  }

  /** Answers whether another camera took over, which brings the profile with it. */
  private async updateCapture(
    track: LocalVideoTrack,
    { capture, option = {} }: LocalVideoOptions,
  ): Promise<boolean> {
    const { capture: isCapturing, option: known = {} } = this.config;
    // Capturing is off after a start without it or an update that ended it. It begins only on
    // request, with the new options laid over the known ones: a camera ID from the start still
    // counts if the update names none.
    if (!isCapturing) {
      if (!capture) return false;
      const { cameraId, useFrontCamera, videoTrack, qosPreference } = { ...known, ...option };
      await track.capture({
        deviceId: cameraId,
        facingMode: useFrontCamera ? FacingMode.user : FacingMode.environment,
        customSource: videoTrack,
        contentHint: qosPreference && qosPreferenceToContentHint(qosPreference),
      });
      return false;
    }

    const { cameraId, useFrontCamera, videoTrack } = option;
    // The first wish that is given decides: ending the capture, then a camera ID, then the front
    // or back camera, then a track of the caller's own.
    if (capture === false) track.stopCapture();
    else if (cameraId) {
      // Asked before the switch, because afterwards the wanted camera would already be the current
      // one.
      const isOther = track.isNeedToSwitchDevice(cameraId);
      await track.switchDevice(cameraId);
      return isOther;
    } else if (useFrontCamera !== undefined) {
      await track.switchDevice(useFrontCamera ? FacingMode.user : FacingMode.environment);
      // Front or back counts as a switch without a comparison, so the profile is not applied a
      // second time.
      return true;
    } else if (videoTrack) await track.setInputMediaStreamTrack(videoTrack);
    return false;
  }

  private applyLook(track: LocalVideoTrack, { small, smallMode, rotation }: VideoOption): void {
    // The mode belongs to the whole room and is taken over only together with a wish for the small
    // picture.
    if (small !== undefined && smallMode) this.client.room.smallMode = smallMode;
    if (small === false) track.stopSmall();
    else if (small !== undefined) track.updateSmallConfig(resolveVideoProfile(small, true));
    // Compared with undefined, so that a rotation of 0 is passed on too.
    if (rotation !== undefined) track.setRotation(rotation);
  }

  /**
   * Called once for each new track. The listeners hang on the track, so a stop and a new start do
   * not double the events.
   */
  private listen(track: LocalVideoTrack): void {
    const { client } = this;
    tellDevice(client, track, "camera");
    tellPublishState(client, track);
    client._announcements.watch(track);
    tellPicture(client, track, "main");
    track.on("video-size-changed", (change) =>
      client.emit("video-size-changed", {
        ...change,
        streamType: toPublicStreamType(change.streamType),
      }),
    );
  }
}

/** A name that nobody knows changes nothing. */
function setProfile(track: LocalVideoTrack, { profile }: VideoOption): void {
  // A text is looked up among the known profiles, while an object is used as it is.
  const wanted = typeof profile === "string" ? videoProfileMap.get(profile) : profile;
  if (wanted) track.setProfile(wanted);
}

/**
 * A camera ID wins over the choice of front or back, and that over a track of the caller's own.
 * With none of them the custom source stays undefined.
 */
function getCaptureOptions(option: VideoOption): VideoCaptureOptions {
  const { cameraId, useFrontCamera, videoTrack, qosPreference, retryWhenExactFailed } = option;
  const common = {
    retryWhenExactFailed,
    contentHint: qosPreference && qosPreferenceToContentHint(qosPreference),
  };
  if (cameraId) return { ...common, deviceId: cameraId };
  if (useFrontCamera === undefined) return { ...common, customSource: videoTrack };
  return { ...common, facingMode: useFrontCamera ? FacingMode.user : FacingMode.environment };
}

function getPlayOptions({ fillMode, mirror }: VideoOption) {
  // Options that were not given stay undefined here and are passed on that way.
  return { objectFit: fillMode, mirror };
}
