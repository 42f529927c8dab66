/*
 * Captures the screen, with its sound if the browser gives any, then publishes it and plays it in
 * the client's own view. `start` keeps the new tracks to itself until the capture has succeeded
 * and then stores them, and `update`, `publish` and `stop` work on what is stored. On the way to
 * publishing, an echo canceller plug-in is started if the shared sound may contain remote voices.
 * `stop` undoes all this and empties the state, after which a new share can start.
 */
import { LocalScreenAudioTrack } from "../track/screen-audio-track.ts";
import { LocalScreenTrack } from "../track/screen-track.ts";
import { MediaType } from "../base/enums.ts";
import { deepClone, deepMerge } from "../base/object-copies.ts";
import { screenProfileMap } from "../base/profiles.ts";
import { publishInBackground, withdraw } from "./background-publishing.ts";
import type { ScreenShareOptions } from "./call-options.ts";
import { tellPicture, tellPublishState } from "./local-track-events.ts";
import type { QVMR } from "./media-client.ts";
import { qosPreferenceToContentHint } from "./picture-options.ts";
import { updateVideoPlayOption } from "./play-options.ts";

type ScreenOption = NonNullable<ScreenShareOptions["option"]>;

/** The plug-in that takes remote voices out of what is sent. */
const ECHO_CANCELLER = "AudioProcessor";

/** The screen that a client shares, with what it plays when the browser gives that out. */
export class ScreenShare {
  /**
   * Set from a successful capture until `stop`; `start` and `update` tell by it whether a share is
   * running.
   */
  track: LocalScreenTrack | undefined;
  /**
   * Stays undefined when the capture brought no sound, even if sound was asked for.
   */
  audioTrack: LocalScreenAudioTrack | undefined;
  /** What the start asked for, with all updates. */
  private config: ScreenShareOptions = {};
  /** Answers whether this share has started the echo canceller, and not somebody else. */
  private echoCancellerStart: Promise<boolean> | undefined;

  constructor(private readonly client: QVMR) {}

  get isToBePublished(): boolean {
    // The wish, not the present state: it is true for a share that was started outside of a room,
    // and false once the share has stopped.
    return this.config.publish === true;
  }

  async start(options: ScreenShareOptions): Promise<void> {
    const { view = null, publish = true, muteSystemAudio, streamType, option = {} } = options;
    const { client } = this;
    const { room } = client;
    if (this.track) {
      client._log.warn("screen share is already started");
      return;
    }

    const track = new LocalScreenTrack(room.videoManager);
    if (streamType === "main") track.mediaType = MediaType.BIG_VIDEO;
    const { profile } = option;
    // A profile is a name or an object. A name that the map doesn't know gives undefined, and the
    // track then keeps the profile it has.
    const wanted = typeof profile === "string" ? screenProfileMap.get(profile) : profile;
    if (wanted) track.setProfile(wanted);
    this.listen(track);
    let audioTrack: LocalScreenAudioTrack | undefined;
    try {
      const stream = await track.capture(getCaptureOptions(option));
      const [sound] = stream.getAudioTracks();
      if (sound) audioTrack = await this.takeSound(sound, option, muteSystemAudio);
    } catch (error) {
      // Nothing is stored yet, so `stop` couldn't reach this track; it has to be closed here.
      track.close();
      throw error;
    }

    // Browsers fire `ended` when sharing ends from outside, as with their own stop button, and not
    // when a script calls `stop()` on the track.
    track.mediaTrack?.addEventListener("ended", () => {
      client._stopScreenShare().catch(() => undefined);
      client.emit("screen-share-stopped");
    });
    // `publish` reads the tracks from these fields, so they have to be set before it runs.
    this.track = track;
    this.audioTrack = audioTrack;
    this.config = deepClone({ view, publish, muteSystemAudio, streamType, option });
    // Not awaited: `start` resolves once the preview is set up, whatever becomes of the
    // publishing.
    if (publish) this.publish();
    await updateVideoPlayOption(track, { objectFit: option.fillMode }, view);
  }

  async update(options: ScreenShareOptions): Promise<void> {
    const { track, audioTrack, config } = this;
    if (!track) return;

    const { view, publish, muteSystemAudio, option = {} } = options;
    if (option.qosPreference) {
      track.setContentHint(qosPreferenceToContentHint(option.qosPreference));
    }
    // An update without `publish` leaves things as they are. With false the share is withdrawn,
    // but the capture and the preview go on.
    if (publish === true) this.publish();
    else if (publish === false) withdraw(this.client.room, track, audioTrack);
    if (muteSystemAudio !== undefined && audioTrack?.mediaTrack) {
      // A disabled media track yields silence but stays alive, so the sound can return without a
      // new capture.
      audioTrack.mediaTrack.enabled = !muteSystemAudio;
    }
    await updateVideoPlayOption(track, { objectFit: option.fillMode }, view, config.view);
    // Comes last, because the call above still needs the former view.
    deepMerge(config, options);
  }

  async stop(): Promise<void> {
    const { track, audioTrack, client } = this;
    if (!track) return;

    withdraw(client.room, track, audioTrack);
    track.close();
    // Not awaited, since the plug-in may still be starting and the share should end without
    // waiting for that.
    void this.stopEchoCanceller();
    audioTrack?.close();
    this.track = undefined;
    this.audioTrack = undefined;
    this.config = {};
  }

  publish(): void {
    const { track, audioTrack, client } = this;
    // Outside of a room nothing is sent, and the echo canceller isn't started either.
    if (!client.room.isJoined) return;

    // Publishing again reuses the first promise, so the plug-in is started once per share. A
    // failed start is kept as well and not tried again until `stop` clears it.
    if (this.isEchoToBeFeared()) this.echoCancellerStart ??= this.startEchoCanceller();
    publishInBackground(client.room, track, audioTrack);
  }

  private async takeSound(
    sound: MediaStreamTrack,
    { systemAudio, audioTrack }: ScreenOption,
    isMuted: boolean | undefined,
  ): Promise<LocalScreenAudioTrack> {
    const track = new LocalScreenAudioTrack(this.client.room.audioManager);
    // Only for sound captured along with the screen, not when the caller supplied an audio track.
    if (systemAudio && !audioTrack) track.sourceTrack = sound;
    await track.setInputMediaStreamTrack(sound);
    if (isMuted !== undefined) sound.enabled = !isMuted;
    // `Speaker.apply` reaches only the tracks that exist when it runs, so a later one has to take
    // over the chosen device here.
    const { deviceId } = this.client._speaker;
    if (deviceId) void track.setAudioOutput(deviceId);
    return track;
  }

  /** Whoever shares what this page plays would send everybody's voice back to them. */
  private isEchoToBeFeared(): boolean {
    const { track, audioTrack } = this;
    // Only an explicit false counts: if there is no sound, or the browser doesn't report the
    // setting, no plug-in is started.
    if (!track || audioTrack?.trackSettings?.echoCancellation !== false) return false;

    // A whole monitor or this very tab can carry the page's own sound. A window doesn't count
    // here, nor does another tab: "browser" with `isShareCurrentTab` false gives false.
    const { displaySurface } = track.trackSettings ?? {};
    return (
      displaySurface === "monitor" ||
      (displaySurface === "browser" && track.isShareCurrentTab === true)
    );
  }

  private async startEchoCanceller(): Promise<boolean> {
    const { client } = this;
    client._log.warn(
      "echoCancellation of screen audio track is disable. Try starting audioProcessor plugin",
    );
    try {
      await client.startPlugin(ECHO_CANCELLER, {
        isScreenAudioNeedAudioProcess: true,
        isLocalAudioNeedAudioProcess: false,
      });
      return true;
    } catch (error) {
      client._log.warn("start audioProcessor plugin failed: ", error);
      // Sharing goes on without the plug-in, and false tells `stopEchoCanceller` not to stop one
      // that this share didn't start.
      return false;
    }
  }

  private async stopEchoCanceller(): Promise<void> {
    // Taken out of the field before the await, so that a new share can meanwhile note a start of
    // its own.
    const start = this.echoCancellerStart;
    this.echoCancellerStart = undefined;
    if (await start) await this.client.stopPlugin(ECHO_CANCELLER).catch(() => undefined);
  }

  private listen(track: LocalScreenTrack): void {
    const { client } = this;
    tellPublishState(client, track);
    client._announcements.watch(track);
    tellPicture(client, track, "sub");
  }
}

function getCaptureOptions(option: ScreenOption): Parameters<LocalScreenTrack["capture"]>[0] {
  const { videoTrack, audioTrack, captureElement, preferDisplaySurface, qosPreference } = option;
  const { echoCancellation, noiseSuppression, autoGainControl } = option;
  // Spread below only if `systemAudio` is set; otherwise these keys are absent altogether,
  // whatever the caller gave for them.
  const soundWishes = { systemAudio: true, echoCancellation, noiseSuppression, autoGainControl };
  return {
    ...(option.systemAudio && soundWishes),
    videoTrack,
    audioTrack,
    captureElement,
    preferDisplaySurface,
    contentHint: qosPreference && qosPreferenceToContentHint(qosPreference),
  };
}
