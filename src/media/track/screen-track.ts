/*
 * Captures a screen, or takes tracks that the caller already has, and makes the picture the input
 * of the track. The capture gets or builds a stream, installs its first video track, sets the
 * content hint and then returns the whole stream, so the caller can pick up the sound from it.
 * Failures leave as CoreRtcError.
 */
import { MediaType, VideoContentHint } from "../base/enums.ts";
import { CoreRtcError } from "../base/errors/core-rtc-error.ts";
import { CoreErrorCode } from "../base/errors/error-codes.ts";
import { defaultScreenProfile, type VideoProfile } from "../base/profiles.ts";
import { LocalVideoTrack } from "./camera-track.ts";
import type { FillMode } from "./graph/object-fit.ts";
import {
  getDisplayMediaStream,
  isThisPageCaptured,
  type ScreenCaptureOptions,
} from "./screen-capture.ts";
import type { VideoManager } from "./video-manager.ts";

/** A shared screen, window or page. It is captured once: whoever shares again makes a new track. */
export class LocalScreenTrack extends LocalVideoTrack {
  override isScreen = true;
  override objectFit: FillMode = "contain";
  /**
   * A copy, so that assigning a field here leaves the shared default as it is.
   */
  override profile: VideoProfile = { ...defaultScreenProfile };

  constructor(manager: VideoManager) {
    super(manager, MediaType.AUX_VIDEO);
    this.log.id = `s-${this.log.id}`;
  }

  /** Whether others see this very page; nothing where the browser doesn't tell. */
  get isShareCurrentTab(): boolean | undefined {
    return isThisPageCaptured(this.mediaTrack);
  }

  /** Brings the surface's sound too, when it is wanted and there is any. */
  override async capture(options: ScreenCaptureOptions = {}): Promise<MediaStream> {
    const { videoTrack, audioTrack, contentHint = VideoContentHint.DETAIL } = options;
    try {
      // One given track is enough to skip the browser's question. With only a sound track given,
      // the stream has no video and the input is set to null.
      const given = [videoTrack, audioTrack].filter((track) => track !== undefined);
      const stream = given.length > 0 ? new MediaStream(given) : await this.captureScreen(options);
      const [track = null] = stream.getVideoTracks();
      await this.setInputMediaStreamTrack(track);
      this.setContentHint(contentHint);
      return stream;
    } catch (error) {
      this.log.error("getDisplayMedia error observed ", error);
      // An error that already has a code passes unchanged; others are wrapped and keep their name
      // and message.
      if (error instanceof CoreRtcError) throw error;

      const { name, message } = error as Error;
      throw new CoreRtcError({ code: CoreErrorCode.INITIALIZE_FAILED, name, message });
    }
  }

  override async switchDevice(): Promise<void> {
    throw new Error("Method not implemented.");
  }

  private async captureScreen(options: ScreenCaptureOptions): Promise<MediaStream> {
    const { width, height, frameRate } = this.profile;
    // The profile's size and rate come last in the spread, so they win over fields of the same
    // names in the options.
    const stream = await this.keepUnlessStopped(
      getDisplayMediaStream({ ...options, width, height, frameRate }),
    );
    // Set only for a screen that was captured here; tracks given by the caller don't come this
    // way.
    [this.sourceTrack] = stream.getVideoTracks();
    return stream;
  }
}
