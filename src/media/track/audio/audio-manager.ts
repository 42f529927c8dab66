import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { Room } from "../../room/room.ts";
import { FramePipelines } from "../frame-pipelines.ts";
import { LocalAudioTrack } from "../microphone-track.ts";
import type { Track } from "../track.ts";
import { AudioMixDestination, type EffectPlace } from "./audio-chains.ts";
import { isAudioContextLongSuspended, requireAudioContext } from "./audio-context.ts";
import { PcmFrameWriter, startGetPCM, TappedSound, type PcmFrame } from "./pcm-tap.ts";
import { dumpSound, type SoundDump } from "./sound-dump.ts";

export type AudioReference = MediaStreamTrack | HTMLAudioElement | AudioNode;

/** `refId` is "em" for the ear monitor, "ra-" and the user for remote sound. `volume` is 0 to 100. */
export type AudioReferenceUpdate =
  | { type: "add"; audioReference: AudioReference; refId: string }
  | { type: "remove"; refId: string }
  | { type: "updateVolume"; refId: string; volume: number };

export interface AudioFrameConfig {
  enable: boolean;
  sampleRate?: number;
  channelCount?: number;
  port?: MessagePort;
}

/** Nodes of the plug-in that takes out of the own sound what comes from the speakers. */
interface AudioProcessor {
  localAudioWorkletNode?: AudioNode;
  screenAudioWorkletNode?: AudioNode;
  mixNode: AudioNode;
  silentNode: AudioNode;
}

interface UserAudioEvent {
  room: Room;
  userId: string;
}

const ALL_REMOTE_USERS = "*";

/**
 * Decides what a room's local sound tracks publish: what was captured, or a mix as soon as there is
 * more than one source or anything that works on the sound. Plug-in nodes and references stay here
 * while the tracks come and go.
 */
export class AudioManager extends FramePipelines {
  readonly mix = new AudioMixDestination(() => this.chooseOutputs());
  /** By user ID, the empty text for the local user. */
  readonly audioFrameEventConfigMap = new Map<string, AudioFrameConfig>();
  readonly getPCMAbortCtrlMap = new Map<string, AbortController>();
  /** Which tracks the echo canceller works on. */
  isLocalAudioNeedAudioProcess = false;
  isScreenAudioNeedAudioProcess = false;

  private readonly log: ScopedLogger;
  private microphoneTrack: LocalAudioTrack | undefined;
  private screenAudioTrack: LocalAudioTrack | undefined;
  /** The first node of each, and the last one when there are several. */
  private readonly microphoneEffects = new Map<EffectPlace, [AudioNode, AudioNode?]>();
  private audioProcessor: AudioProcessor | undefined;
  private readonly audioReferences = new Map<string, AudioReference>();
  private readonly tappedSounds = new Set<TappedSound>();
  private outputSwitch: Promise<void> | undefined;

  constructor(room: Room) {
    super(room);
    this.log = room.getLogger().createChild({ id: "am" });
    innerEmitter.on(INNER_EVENT.LOCAL_AUDIO_STARTED, this.handleLocalTrackStarted, this);
    innerEmitter.on(INNER_EVENT.LOCAL_AUDIO_STOPPED, this.handleLocalTrackStopped, this);
    innerEmitter.on(INNER_EVENT.REMOTE_AUDIO_STARTED, this.handleRemoteTrackStarted, this);
    innerEmitter.on(INNER_EVENT.REMOTE_AUDIO_STOPPED, this.handleRemoteTrackStopped, this);
    innerEmitter.on(INNER_EVENT.AUDIO_CONTEXT_LONG_SUSPENDED, this.handleLongSuspended, this);
  }

  get localAudioTrack(): LocalAudioTrack | undefined {
    return this.microphoneTrack;
  }

  get hasAudioTrack(): boolean {
    return this.microphoneTrack !== undefined;
  }

  get hasScreenAudioTrack(): boolean {
    return this.screenAudioTrack !== undefined;
  }

  async changeInput(track: Track): Promise<void> {
    track.on("input-media-track-changed", this.handleInputChanged, this);
    if (!(track instanceof LocalAudioTrack)) {
      if (track.isAudio) track.setOutputMediaStreamTrack(track.mediaTrack);
      return;
    }

    if (track.isScreen) {
      this.screenAudioTrack = track;
    } else {
      this.microphoneTrack = track;
      for (const [place, nodes] of this.microphoneEffects) track.setEffect(place, ...nodes);
    }
    this.startProcessing(track);
    track.on("stateChanged", this.chooseMixInputs, this);
    if (this.sentTracks.length === 0) track.pipeline.connect();
    else this.chooseMixInputs();
    await this.chooseOutputs();
  }

  removeInput(track: Track): void {
    track.off("stateChanged", this.chooseMixInputs, this);
    if (track === this.microphoneTrack) this.microphoneTrack = undefined;
    if (track === this.screenAudioTrack) this.screenAudioTrack = undefined;
  }

  addAudioProcessor(
    mixNode: AudioNode,
    silentNode: AudioNode,
    localAudioWorkletNode?: AudioNode,
    screenAudioWorkletNode?: AudioNode,
  ): void {
    this.audioProcessor = { mixNode, silentNode, localAudioWorkletNode, screenAudioWorkletNode };
    for (const track of this.tracks) this.startProcessing(track);
  }

  removeAudioProcessor(
    localAudioWorkletNode?: AudioNode,
    screenAudioWorkletNode?: AudioNode,
  ): void {
    this.audioProcessor = undefined;
    for (const track of this.tracks) {
      const node = track.isScreen ? screenAudioWorkletNode : localAudioWorkletNode;
      if (node && track.pipeline.getEffect("aec") === node) {
        track.setEffect("aec");
        track.pipeline.setReferences();
      }
      for (const id of this.audioReferences.keys()) track.unMixAudioReference(id);
    }
  }

  addDenoiser(node: AudioNode): void {
    this.setEffect("denoiser", node);
  }

  removeDenoiser(node: AudioNode): void {
    if (this.microphoneEffects.get("denoiser")?.[0] === node) this.setEffect("denoiser");
  }

  /** The sound enters the first node and leaves the second one. */
  addVoiceChanger(node: AudioNode, node2: AudioNode): void {
    this.setEffect("voiceChanger", node, node2);
  }

  removeVoiceChanger(): void {
    this.setEffect("voiceChanger");
  }

  /** Lets a node work on the microphone's sound, or none any more. */
  setEffect(place: EffectPlace, node?: AudioNode, exit?: AudioNode): void {
    if (node) this.microphoneEffects.set(place, [node, exit]);
    else this.microphoneEffects.delete(place);
    this.microphoneTrack?.setEffect(place, node, exit);
  }

  /** Names what the microphone and the shared screen must not send back. */
  updateAudioReference(update: AudioReferenceUpdate): void {
    const { refId } = update;
    if (update.type === "add") {
      if (this.audioReferences.has(refId) || !update.audioReference) return;

      this.audioReferences.set(refId, update.audioReference);
      for (const track of this.processedTracks)
        track.mixAudioReference(update.audioReference, refId);
    } else if (update.type === "remove") {
      this.audioReferences.delete(refId);
      for (const track of this.tracks) track.unMixAudioReference(refId);
    } else {
      for (const track of this.processedTracks) track.setAudioReferenceVolume(refId, update.volume);
    }
  }

  /** The mix falls silent with the last of those who speak into it: one who is muted doesn't silence the other. */
  muteMix(): void {
    const { mix, mixedTracks, microphoneTrack } = this;
    if (!mix.isMixing) return;

    mix.mixTrack.enabled = mixedTracks.some((track) => !track.muted);
    // It may go out for the shared screen's sound, too, which mutes nobody's voice and lets nobody be heard.
    const { mediaTrack: voice, muted = false } = microphoneTrack ?? {};
    if (voice) voice.enabled = !muted;
  }

  /** Several changes in one go make one switch of what is published. */
  chooseOutputs(): Promise<void> {
    this.outputSwitch ??= Promise.resolve().then(() => {
      this.outputSwitch = undefined;
      const { mix, mixedTracks } = this;
      const sharedOutput = mix.isMixing ? this.findSharedOutput() : undefined;
      for (const track of this.tracks) {
        const isMixed = sharedOutput && mixedTracks.includes(track);
        track.setOutputMediaStreamTrack(isMixed ? sharedOutput : track.mediaTrack);
      }
    });
    return this.outputSwitch;
  }

  /** Brings a user's sound in frames of 40 ms, if that is wanted of the user; the empty text is the own one. */
  getPCM(handleFrame: (frame: PcmFrame) => void, userId: string): AbortController | undefined {
    const { enable, sampleRate = 48_000, channelCount = 1, port } = this.findFrameConfig(userId);
    if (!enable) return undefined;

    const name = userId || "local";
    this.log.info(`getPCM ${name}`);
    const track = userId
      ? this.room.remotePublishedUserMap.get(userId)?.remoteAudioTrack.mediaTrack
      : this.microphoneTrack?.mediaTrack;
    if (!track) {
      this.log.info(`getPCM failed: ${name} has no audio track`);
      return undefined;
    }

    const controller = new AbortController();
    const writer = new PcmFrameWriter({ userId, sampleRate, channelCount }, handleFrame);
    const sound = new TappedSound(track);
    this.tappedSounds.add(sound);
    controller.signal.addEventListener("abort", () => {
      this.tappedSounds.delete(sound);
      sound.close();
    });
    const sink = new WritableStream({ write: (chunk) => writer.write(chunk) });
    startGetPCM([sound.node], sampleRate, channelCount, port)
      .then((stream) => stream.pipeTo(sink, { signal: controller.signal }))
      .catch((reason: unknown) => this.log.warn("stop getPCM reason:", reason));
    return controller;
  }

  /**
   * Records the microphone's sound where it comes in, behind the noise suppressor and as it is sent. Wait for it, or ask it
   * to `download` what is there so far.
   */
  dump(seconds: number): SoundDump | undefined {
    if (!this.microphoneTrack) return undefined;

    const { pipeline } = this.microphoneTrack;
    const places = {
      mic: pipeline.source.node,
      "mic-processed": pipeline.getEffect("denoiser"),
      mix:
        this.mix.isMixing && pipeline.stream
          ? requireAudioContext().createMediaStreamSource(pipeline.stream)
          : undefined,
    };
    return dumpSound(places, seconds, this.log);
  }

  handleLocalTrackStarted({ room, userId }: UserAudioEvent): void {
    if (room === this.room) this.startTap(userId);
  }

  destroy(): void {
    this.mix.close();
    this.audioReferences.clear();
    for (const userId of this.getPCMAbortCtrlMap.keys()) this.stopTap(userId, "destroy");
    this.audioFrameEventConfigMap.clear();
    innerEmitter.off(INNER_EVENT.LOCAL_AUDIO_STARTED, this.handleLocalTrackStarted, this);
    innerEmitter.off(INNER_EVENT.LOCAL_AUDIO_STOPPED, this.handleLocalTrackStopped, this);
    innerEmitter.off(INNER_EVENT.REMOTE_AUDIO_STARTED, this.handleRemoteTrackStarted, this);
    innerEmitter.off(INNER_EVENT.REMOTE_AUDIO_STOPPED, this.handleRemoteTrackStopped, this);
    innerEmitter.off(INNER_EVENT.AUDIO_CONTEXT_LONG_SUSPENDED, this.handleLongSuspended, this);
  }

  private get tracks(): LocalAudioTrack[] {
    return [this.microphoneTrack, this.screenAudioTrack].filter((track) => track !== undefined);
  }

  private get mixedTracks(): LocalAudioTrack[] {
    return this.tracks.filter((track) => this.mix.inputs.has(track.pipeline));
  }

  private get sentTracks(): LocalAudioTrack[] {
    return this.tracks.filter((track) => track.isPublishing || track.isPublished);
  }

  /** Sound from elsewhere may only reach a track that takes it out again. */
  private get processedTracks(): LocalAudioTrack[] {
    return this.tracks.filter((track) => track.pipeline.getEffect("aec"));
  }

  private startProcessing(track: LocalAudioTrack): void {
    const { localAudioWorkletNode, screenAudioWorkletNode, mixNode, silentNode } =
      this.audioProcessor ?? {};
    const isWanted = track.isScreen
      ? this.isScreenAudioNeedAudioProcess
      : this.isLocalAudioNeedAudioProcess;
    const worklet = track.isScreen ? screenAudioWorkletNode : localAudioWorkletNode;
    if (!isWanted || !worklet || !mixNode || !silentNode) return;

    // In one node for both, each reference would arrive twice.
    const mix = track.isScreen ? requireAudioContext().createGain() : mixNode;
    track.pipeline.setReferences({ mix, silence: silentNode });
    track.setEffect("aec", worklet);
    for (const [id, reference] of this.audioReferences) track.mixAudioReference(reference, id);
  }

  /**
   * Only what is to be heard feeds what the others hear. While nothing is, everything stays as it is:
   * callers may take a track themselves.
   */
  private chooseMixInputs(): void {
    const { sentTracks } = this;
    if (sentTracks.length === 0) return;

    for (const track of this.tracks) {
      if (sentTracks.includes(track)) track.pipeline.connect();
      else track.pipeline.disconnect();
    }
    void this.chooseOutputs();
  }

  /** What goes out for all who are mixed. A context that stands still mixes only silence: the bare voice takes its place. */
  private findSharedOutput(): MediaStreamTrack {
    const [first] = this.mixedTracks;
    const isBareWanted = isAudioContextLongSuspended() && first?.captureVolume > 0;
    return (isBareWanted && first.mediaTrack) || this.mix.mixTrack;
  }

  private findFrameConfig(userId: string): Partial<AudioFrameConfig> {
    const own = this.audioFrameEventConfigMap.get(userId);
    const shared = userId ? this.audioFrameEventConfigMap.get(ALL_REMOTE_USERS) : undefined;
    return own ?? shared ?? {};
  }

  private startTap(userId: string): void {
    if (this.getPCMAbortCtrlMap.has(userId)) return;

    const controller = this.getPCM((frame) => this.room.emit("audio-frame", frame), userId);
    if (controller) this.getPCMAbortCtrlMap.set(userId, controller);
  }

  private stopTap(userId: string, reason: string): void {
    this.getPCMAbortCtrlMap.get(userId)?.abort(reason);
    this.getPCMAbortCtrlMap.delete(userId);
  }

  /** A rebuilt connection or another microphone brings the same person's sound by a new track: whoever uses the old one gets it. */
  private handleInputChanged(
    track: MediaStreamTrack | null,
    previous: MediaStreamTrack | null,
  ): void {
    if (!track || !previous) return;

    for (const sound of this.tappedSounds) sound.replace(previous, track);
    for (const [id, reference] of this.audioReferences) {
      if (reference !== previous) continue;
      this.audioReferences.set(id, track);
      for (const processed of this.processedTracks) processed.mixAudioReference(track, id);
    }
  }

  private handleLongSuspended({ isSuspended }: { isSuspended: boolean }): void {
    const state = isSuspended ? "has been suspended for a while" : "has resumed";
    if (this.mix.isMixing) this.log.warn(`the audio context ${state}`);
    void this.chooseOutputs();
  }

  private handleLocalTrackStopped({ room, userId }: UserAudioEvent): void {
    if (room === this.room) this.stopTap(userId, "stopLocalAudio");
  }

  private handleRemoteTrackStarted({ room, userId }: UserAudioEvent): void {
    if (room === this.room) this.startTap(userId);
  }

  private handleRemoteTrackStopped({ room, userId }: UserAudioEvent): void {
    if (room === this.room) this.stopTap(userId, "stopRemoteAudio");
  }
}
