/*
 * Keeps what a screen share needs between calls and hands it to the client as one set of options,
 * for a start as well as for an update. A start merges its params into that state, and an encoder
 * change merges into the profile, so a later update repeats everything else unchanged. Stopping
 * clears the view, the sound and the track, while the profile and qosPreference stay for the next
 * start.
 */
import type { QVMR, ScreenShareOptions, Views } from "#media";

import { ignoreAbort } from "./failures.ts";
import { changeProfile, type EncoderParams, type PictureProfile } from "./picture-settings.ts";

export interface ScreenParams extends EncoderParams {
  /** Whether others also hear what the computer plays. */
  readonly screenAudio?: boolean;
  readonly videoTrack?: MediaStreamTrack;
}

const PROFILE: PictureProfile = { width: 1920, height: 1080, frameRate: 5, bitrate: 1600 };

/** The screen that the user shows to the room. */
export class ScreenShare {
  /** Also while the browser still asks the user for a screen. */
  isRunning = false;
  qosPreference: "smooth" | "clear" | undefined;
  private profile = PROFILE;
  private view: Views | undefined;
  private hasSound = false;
  private videoTrack: MediaStreamTrack | undefined;

  constructor(private readonly client: QVMR) {}

  async start(view: Views | undefined, params: ScreenParams = {}): Promise<void> {
    this.view = view ?? this.view;
    // Unlike the view and the track, sound is not carried over: a start without screenAudio turns
    // it off.
    this.hasSound = params.screenAudio ?? false;
    this.videoTrack = params.videoTrack ?? this.videoTrack;
    this.profile = changeProfile(this.profile, params);
    // A failed start restores this instead of false, so a second start that fails doesn't mark a
    // running share as ended.
    const wasRunning = this.isRunning;
    this.isRunning = true;
    try {
      await this.client.startScreenShare(this.getOptions());
    } catch (error) {
      this.isRunning = wasRunning;
      throw error;
    }
  }

  async update(): Promise<void> {
    await ignoreAbort(this.client.updateScreenShare(this.getOptions()));
  }

  async setEncoder(params: EncoderParams): Promise<void> {
    this.profile = changeProfile(this.profile, params);
    await this.update();
  }

  async stop(): Promise<void> {
    await this.client.stopScreenShare();
    this.handleStopped();
  }

  /** The browser has a button of its own that ends it. */
  handleStopped(): void {
    this.isRunning = false;
    this.view = undefined;
    this.hasSound = false;
    this.videoTrack = undefined;
  }

  private getOptions(): ScreenShareOptions {
    const { view, profile, hasSound: systemAudio, videoTrack, qosPreference } = this;
    return { view, option: { profile, systemAudio, videoTrack, qosPreference } };
  }
}
