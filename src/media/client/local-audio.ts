/*
 * Manages the microphone track of a client through start, update and stop. A start builds the
 * track, connects its events, captures, and only then stores track and settings, so a failed start
 * leaves nothing behind. Updates change the stored track step by step and merge their options into
 * the settings at the end. A stop withdraws and closes the track and clears both, after which a
 * new start is possible.
 */
import { LocalAudioTrack } from "../track/microphone-track.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { deepClone, deepMerge } from "../base/object-copies.ts";
import { audioProfileMap, type AudioProfile } from "../base/profiles.ts";
import { publishInBackground, withdraw } from "./background-publishing.ts";
import type { LocalAudioOptions } from "./call-options.ts";
import { tellDevice, tellPublishState } from "./local-track-events.ts";
import type { QVMR } from "./media-client.ts";
import { updateLocalAudioPlayOption, type SoundOptions } from "./play-options.ts";

/** The microphone of a client: there from its start to its stop, in a room or not. */
export class LocalAudio {
  /**
   * Set once capturing has succeeded; update and stop do nothing without it.
   */
  track: LocalAudioTrack | undefined;
  /** What the start asked for, with all updates. */
  private config: LocalAudioOptions = {};

  constructor(private readonly client: QVMR) {}

  get isToBePublished(): boolean {
    return this.config.publish === true;
  }

  async start({ publish = true, mute, option = {} }: LocalAudioOptions): Promise<void> {
    const { client } = this;
    const { room } = client;
    if (this.track) {
      client._log.warn("local audio is already started");
      return;
    }

    const track = new LocalAudioTrack(room.audioManager);
    // Settings and listeners come before the capture, so that it starts with the wanted profile
    // and its events are not missed.
    configure(track, option);
    tellDevice(client, track, "microphone");
    tellPublishState(client, track);
    client._announcements.watch(track);
    track.on("player-state-changed", (change) =>
      client.emit("audio-play-state-changed", { ...change, userId: "" }),
    );
    if (client._speaker.deviceId) void track.setAudioOutput(client._speaker.deviceId);
    try {
      const { microphoneId: deviceId, audioTrack } = option;
      // A microphone ID wins over a track of the caller's own.
      await track.capture(deviceId ? { deviceId } : { customSource: audioTrack });
    } catch (error) {
      // The track is not stored yet, so a later stop could not reach it to close it.
      track.close();
      throw error;
    }

    if (mute !== undefined) void track.setMute(mute);
    this.track = track;
    // A copy, so that later updates are not merged into the caller's own object.
    this.config = deepClone({ publish, mute, option });
    if (publish) publishInBackground(room, track);
    // The user's own sound is muted unless an ear monitor volume says otherwise: 30 overrides the
    // default with unmuted at 30.
    await updateLocalAudioPlayOption(track, { muted: true, ...getEarMonitor(option) }, room);
    innerEmitter.emit(INNER_EVENT.LOCAL_AUDIO_STARTED, { userId: "", room });
  }

  async update(options: LocalAudioOptions): Promise<void> {
    // Held on to for the whole update. A stop during one of the waits replaces the settings, and
    // the merge at the end then goes into the old object, not the new one.
    const { track, config } = this;
    const { room } = this.client;
    if (!track) return;

    const { publish, mute, option = {} } = options;
    // Whoever falls silent is silent before anything else is heard, and stays so if the rest fails.
    if (publish === false) {
      // Written at once and not left to the merge at the end, which a failure in between would
      // skip.
      config.publish = false;
      withdraw(room, track);
    }
    if (mute) void track.setMute(mute);
    if (option.microphoneId) await track.switchDevice(option.microphoneId);
    else if (option.audioTrack) await track.setInputMediaStreamTrack(option.audioTrack);
    if (option.captureVolume !== undefined) track.setCaptureVolume(option.captureVolume);
    await track.update3A(getProcessing(option));
    const profile = findProfile(option);
    if (profile) await track.applyProfile(profile);

    if (publish) publishInBackground(room, track);
    // Unmuting comes last, after the new device and settings are in place.
    if (mute === false) void track.setMute(mute);
    await updateLocalAudioPlayOption(track, getEarMonitor(option), room);
    // Reached only if the steps before did not fail, so the settings don't record wishes that
    // failed.
    deepMerge(config, options);
  }

  async stop(): Promise<void> {
    const { track } = this;
    const { room } = this.client;
    if (!track) return;

    // The track is withdrawn and the stop announced before it is closed.
    withdraw(room, track);
    innerEmitter.emit(INNER_EVENT.LOCAL_AUDIO_STOPPED, { userId: "", room });
    track.close();
    this.track = undefined;
    this.config = {};
  }
}

type AudioOption = NonNullable<LocalAudioOptions["option"]>;

function configure(track: LocalAudioTrack, option: AudioOption): void {
  const { captureVolume } = option;
  if (captureVolume !== undefined) track.setCaptureVolume(captureVolume);
  // The processing wishes are spread last and so win over the same keys of the profile. A missing
  // profile spreads to nothing.
  track.setProfile({ ...findProfile(option), ...getProcessing(option) });
}

/** A name that nobody knows changes nothing. */
function findProfile({ profile }: AudioOption): Partial<AudioProfile> | undefined {
  return typeof profile === "string" ? audioProfileMap.get(profile) : profile;
}

/** Only what was given: an absent wish changes nothing. */
function getProcessing(option: AudioOption): Parameters<LocalAudioTrack["update3A"]>[0] {
  const { echoCancellation, noiseSuppression, autoGainControl } = option;
  // Filters on undefined and not on truth, so that switching echo cancellation off with false is
  // kept.
  const wishes = Object.entries({ echoCancellation, noiseSuppression, autoGainControl });
  return Object.fromEntries(wishes.filter(([, wish]) => wish !== undefined));
}

function getEarMonitor({ earMonitorVolume: volume }: AudioOption): SoundOptions {
  // No volume gives no change, 0 mutes, and 50 unmutes and sets the volume to 50.
  return volume === undefined ? {} : { muted: volume === 0, volume };
}
