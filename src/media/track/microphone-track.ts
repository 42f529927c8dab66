/*
 * Builds the microphone's sound chain and ties it to capturing, plug-ins and statistics. An input
 * track becomes the source of the pipeline; what leaves by its gain also goes to the ear monitor
 * and to a volume meter, while another meter sits directly behind the source. Wishes for the
 * platform's own processing live in `profile`, so the next capture takes them along; on a running
 * device, outside Firefox and Safari, changing them means capturing anew. `close` takes the chain
 * apart before the base class stops the capture.
 */
import { AudioCodecPipelineType, MediaType } from "../base/enums.ts";
import { INNER_EVENT, innerEmitter } from "../base/internal-events.ts";
import { networkNow } from "../base/network-clock.ts";
import { environment } from "../base/platform/environment.ts";
import { audioProfileMap, type AudioProfile } from "../base/profiles.ts";
import { AudioKVKey } from "../base/reports/counter-keys.ts";
import { kvStatManager } from "../base/reports/counters.ts";
import type { EncodedFrame } from "../room/transport/encoded-frames.ts";
import { type EffectPlace, LocalAudioPipeline } from "./audio/audio-chains.ts";
import { requireAudioContext } from "./audio/audio-context.ts";
import type { AudioManager } from "./audio/audio-manager.ts";
import { AudioPipeNode } from "./audio/audio-slot.ts";
import { createAudioNode, type AudioSource } from "./audio/audio-source.ts";
import { VolumeMeter } from "./audio/volume-meter.ts";
import type { AudioProcessing, CaptureOptions } from "./capture.ts";
import { isDefaultMicrophoneUnchanged, MICROPHONE_DEFAULT } from "./devices.ts";
import { LocalTrack } from "./local-track.ts";
import { LocalAudioPlayer } from "./players/local-audio-player.ts";

const PROCESSING = ["echoCancellation", "noiseSuppression", "autoGainControl"] as const;
/** Older ones give the denoiser sound at the capture's rate, which it can't take. */
const FIRST_CHROME_WITH_RESAMPLING = 93;
const DENOISER_SAMPLE_RATE = 48_000;

/** As reports count what sound goes through. */
const ChainUse = { INPUT: 0, DENOISER: 1, CAPTURE_VOLUME: 2 } as const;

/** The microphone, with what plug-ins and the chosen volume make of it. */
export class LocalAudioTrack extends LocalTrack {
  declare readonly player: LocalAudioPlayer;
  declare readonly manager: AudioManager;

  /**
   * The quality comes from the "standard" entry, spread into a new object so that `setProfile`
   * doesn't write into the shared map.
   */
  profile: AudioProfile & AudioProcessing = {
    ...audioProfileMap.get("standard")!,
    echoCancellation: true,
    noiseSuppression: true,
    autoGainControl: true,
  };
  override stat: Record<string, number> = {
    bytesSent: 0,
    packetsSent: 0,
    audioLevel: 0,
    totalAudioEnergy: 0,
  };
  /** 0 to 1, from the sender's statistics; the room writes it. */
  volume = 0;
  readonly pipeline: LocalAudioPipeline;
  /** When the sound behind the plug-ins fell silent; 0 while it isn't. */
  after3aSilenceStartTime = 0;

  private readonly earMonitorGain = new AudioPipeNode("earMonitorGain");
  private readonly earMonitorOutput = new AudioPipeNode("earMonitorOutput");
  private readonly mixedReferences = new Map<string, [AudioPipeNode, AudioPipeNode]>();

  constructor(manager: AudioManager) {
    super({ mediaType: MediaType.AUDIO, manager, PlayerClass: LocalAudioPlayer });
    this.pipeline = new LocalAudioPipeline(manager.mix);
    const { source, gain } = this.pipeline;
    const { volumeMeter, volumeMeterAfter3A } = this.player.pipeline;
    source.pipeTo(volumeMeter);
    // The ear monitor is piped before its nodes exist; both slots stay without one until
    // `setAudioVolume` is called for the first time.
    gain.pipeTo(this.earMonitorGain).pipeTo(this.earMonitorOutput);
    gain.pipeTo(volumeMeterAfter3A);
  }

  /** 1 leaves the captured sound as it is. */
  get captureVolume(): number {
    return this.pipeline.volume;
  }

  /** 0 to 100. */
  get dbVolume(): number {
    if (VolumeMeter.isRunning) return this.player.pipeline.volumeMeter.getVolumeDb();
    // Without a running meter the sender's figure has to do: 1 gives 100, 0.01 gives 80, and 0,
    // whose logarithm is minus infinity, is held at 0.
    return Math.trunc(Math.max(10 * Math.log10(this.volume) + 100, 0));
  }

  override get enableEncodeFrame(): boolean {
    return this.manager.encodePipeline.some(Boolean);
  }

  get enableEncryptFrame(): boolean {
    return Boolean(this.manager.encodePipeline[AudioCodecPipelineType.ENCRYPT_AND_DECRYPT]);
  }

  async capture(options: CaptureOptions = {}, keepsOldSource = false): Promise<MediaStream> {
    const { deviceId, customSource, useExactDeviceId = true, retryWhenExactFailed } = options;
    const { bitrate: _bitrate, ...wishes } = this.profile;
    return this.captureSource(
      {
        ...wishes,
        audio: true,
        microphoneId: deviceId,
        useExactDeviceId,
        retryWhenExactFailed,
        customSource,
      },
      keepsOldSource,
    );
  }

  /** Fails when the device can't be captured; the one before is then taken up again. */
  async switchDevice(deviceId: string): Promise<void> {
    if (!this.mediaTrack || (await this.isInUse(deviceId))) return;

    this.log.info(`switchDevice audio to: ${deviceId}`);
    this.sourceTrack?.stop();
    try {
      await this.capture({ deviceId, useExactDeviceId: true, retryWhenExactFailed: false });
      innerEmitter.emit(INNER_EVENT.SWITCH_DEVICE_SUCCESS, { track: this });
      this.log.info("switch microphone success");
    } catch (error) {
      this.log.error("switch microphone failed ", error);
      // `deviceId` still names the device before, because it is updated after a successful
      // capture. The attempt isn't waited for, so the caller gets the error at once.
      if (this.deviceId) void this.recapture(this.deviceId);
      throw error;
    }
  }

  override async setInputMediaStreamTrack(track: MediaStreamTrack | null): Promise<void> {
    if (track) {
      const { channelCount, sampleRate } = track.getSettings();
      this.log.info("local audio track input ", JSON.stringify({ sampleRate, channelCount }));
      // A track that doesn't tell its channel count is taken as mono here, but reported as 0
      // below.
      this.pipeline.source.channelCount = channelCount ?? 1;
      this.pipeline.replaceSource(track);
      const { CHANNEL_COUNT, SAMPLE_RATE } = AudioKVKey;
      kvStatManager.addEnum({ key: CHANNEL_COUNT, value: channelCount ?? 0, useUV: false });
      kvStatManager.addEnum({ key: SAMPLE_RATE, value: sampleRate ?? 0, useUV: false });
      countChainUse(ChainUse.INPUT);
    }
    await super.setInputMediaStreamTrack(track);
    this.updatePlayingState(track !== null);
  }

  override setOutputMediaStreamTrack(track: MediaStreamTrack | null): void {
    super.setOutputMediaStreamTrack(track);
    this.manager.muteMix();
  }

  override setMute(muted: boolean): void {
    void super.setMute(muted);
    this.manager.muteMix();
  }

  /** Another quality holds at once, also for what is being sent. */
  async applyProfile(profile: Partial<AudioProfile>): Promise<void> {
    // Copied out first: `setProfile` writes into the same object, so the old values would be gone
    // for the comparison.
    const { sampleRate, channelCount, bitrate } = this.profile;
    this.setProfile(profile);
    const { profile: wanted } = this;
    // Rate and channels are settled at the capture and need a new one, while the bitrate concerns
    // sending. Going from 48000 to 44100 captures a device anew; another bitrate alone goes
    // straight to `applyProfiles`.
    const isOtherSource = wanted.sampleRate !== sampleRate || wanted.channelCount !== channelCount;
    if (!isOtherSource && wanted.bitrate === bitrate) return;

    if (isOtherSource && this.deviceId && !this.isUseCustomSource) {
      await this.recapture(this.deviceId, true);
    }
    await this.room?.applyProfiles();
  }

  /** Changes what the platform does with the sound before anybody gets it. */
  async update3A(processing: Partial<AudioProcessing>): Promise<void> {
    const track = this.getCapturedTrack();
    // Keys left out or equal to the present wish don't count, so a repeated call causes no new
    // capture.
    const changes = PROCESSING.filter(
      (key) => processing[key] !== undefined && processing[key] !== this.profile[key],
    );
    if (!track || changes.length === 0) return;

    const constraints = track.getConstraints();
    // Wish and constraint are written together. Starting from `getConstraints` keeps the others,
    // since `applyConstraints` replaces the whole set.
    for (const key of changes) constraints[key] = this.profile[key] = processing[key]!;
    // The microphone must not take the place of what the caller gave. Its next capture knows the wish.
    if (this.isUseCustomSource) return;
    if (!environment.IS_FIREFOX && !environment.IS_SAFARI) {
      if (this.deviceId) await this.recapture(this.deviceId, true);
      return;
    }
    try {
      await track.applyConstraints(constraints);
    } catch (error) {
      this.log.warn("update3A failed: ", error);
    }
  }

  /** 0 upwards, 100 leaves the sound as it is. */
  setCaptureVolume(volume: number): void {
    // 150 becomes a gain of 1.5; nothing here limits it upwards.
    this.pipeline.setVolume(volume / 100);
    void this.manager.chooseOutputs();
    if (this.pipeline.gain.node) countChainUse(ChainUse.CAPTURE_VOLUME);
  }

  /** How loud the own voice is in the own ears: 0 upwards. */
  override setAudioVolume(volume: number): void {
    // The player is silenced because the own voice is heard through the ear monitor's gain
    // instead; both together would sound double.
    this.player.setVolume(0);
    // iOS ignores a volume set by script on a media element, so it has to be muted as well.
    if (environment.IS_IOS) this.player.setMuted(true);
    const context = requireAudioContext();
    // Made at the first call and used again afterwards; later calls change the gain alone.
    if (!this.earMonitorGain.node) {
      this.earMonitorGain.setNode(context.createGain());
      this.earMonitorOutput.setNode(context.destination);
    }
    (this.earMonitorGain.node as GainNode).gain.value = volume;
  }

  override getAudioLevel(): number {
    // A statistic of 0 falls back to the base class's level. With 0.4 and a capture volume of 3
    // the product is 1.2, held at 1.
    return Math.min(1, (this.volume || super.getAudioLevel()) * this.captureVolume);
  }

  /** Nothing while there is no plug-in behind which to measure. */
  getInternalAudioLevelAfter3A(): number | undefined {
    return this.pipeline.hasEffects ? this.player.getInternalAudioLevelAfter3A() : undefined;
  }

  updateAfter3aSilenceStartTime(energy: number | undefined): void {
    if (energy === undefined) return;

    // `||=` keeps the first moment of a silence; later silent readings don't move it.
    if (energy > 0) this.after3aSilenceStartTime = 0;
    else this.after3aSilenceStartTime ||= performance.now();
  }

  /** Lets a plug-in's node work on the sound, or none any more. */
  setEffect(place: EffectPlace, node?: AudioNode, exit?: AudioNode): void {
    if (!node && !this.pipeline.getEffect(place)) return;
    if (node && place === "denoiser") {
      if (!this.canDenoise()) return;
      countChainUse(ChainUse.DENOISER);
    }

    this.pipeline.setEffect(place, node, exit);
    // For the denoiser, a node in place turns the platform's part off and its removal turns it on
    // again.
    this.switchPlatformProcessing(place, !node);
  }

  async enableTrackANS(isOn: boolean): Promise<void> {
    await this.update3A({ noiseSuppression: isOn });
  }

  async enableTrackAEC(isOn: boolean): Promise<void> {
    // Without a captured source, or on Safari and iOS, the wish is dropped and the profile stays
    // as it is.
    const canChange = this.sourceTrack && !environment.IS_SAFARI && !environment.IS_IOS;
    if (canChange) await this.update3A({ echoCancellation: isOn });
  }

  /** Lets the echo canceller hear what it is to take out of the microphone's sound. Nobody is the own echo. */
  mixAudioReference(reference: AudioSource, id: string): void {
    if (reference === this.mediaTrack) return;

    this.log.info("mixAudioReference() => ", id);
    const node = createAudioNode(reference);
    if (!node) return;

    const known = this.mixedReferences.get(id);
    if (known) {
      // The gain slot stays, so the volume set for this ID holds for the new sound too.
      known[0].replaceNode(node);
      return;
    }
    const slots: [AudioPipeNode, AudioPipeNode] = [new AudioPipeNode(id), new AudioPipeNode(id)];
    const [source, gain] = slots;
    source.pipeTo(gain).pipeTo(this.pipeline.mixNode);
    source.setNode(node);
    gain.setNode(requireAudioContext().createGain());
    this.mixedReferences.set(id, slots);
  }

  unMixAudioReference(id: string): void {
    const slots = this.mixedReferences.get(id);
    if (!slots) return;

    this.log.info("unMixAudioReference() => ", id);
    for (const slot of slots) slot.deleteNode();
    this.mixedReferences.delete(id);
  }

  /** 0 to 100. */
  setAudioReferenceVolume(id: string, volume: number): void {
    const gain = this.mixedReferences.get(id)?.[1].node;
    if (!(gain instanceof GainNode)) return;

    gain.gain.value = volume / 100;
    this.log.info("setAudioReferenceVolume() => ", id, gain.gain.value);
  }

  override encodeFrame(frame: EncodedFrame): EncodedFrame {
    const ntp = networkNow();
    // Runs from the last processor to the first. An empty slot, or a processor that answers
    // nothing, hands on the frame as it was. The time is read once, so the processors share it.
    return this.manager.encodePipeline.reduceRight<EncodedFrame>(
      (encoded, processor) => processor?.({ frame: encoded, ntp }) ?? encoded,
      frame,
    );
  }

  override close(): void {
    // A map may lose entries while its keys are gone through; the rest are still visited.
    for (const id of this.mixedReferences.keys()) this.unMixAudioReference(id);
    this.pipeline.remove();
    this.earMonitorGain.deleteNode();
    this.earMonitorOutput.deleteNode();
    super.close();
  }

  /** The platform must not do once more what an effect does. */
  protected switchPlatformProcessing(place: EffectPlace, isOn: boolean): void {
    // Goes through `update3A`, so a device in use may be captured anew; that isn't waited for.
    if (place === "denoiser") void this.enableTrackANS(isOn);
  }

  private canDenoise(): boolean {
    const { CHROME_MAJOR_VERSION } = environment;
    // A major version of 0 isn't taken as an old Chrome. Version 92 passes only with sound at
    // 48000, version 93 with whatever rate.
    const isOldChrome =
      CHROME_MAJOR_VERSION > 0 && CHROME_MAJOR_VERSION < FIRST_CHROME_WITH_RESAMPLING;
    if (!isOldChrome || this.trackSettings?.sampleRate === DENOISER_SAMPLE_RATE) return true;

    this.log.warn("denoiser only support sampleRate 48000 before chrome 93");
    return false;
  }

  private getCapturedTrack(): MediaStreamTrack | null {
    // The captured track comes first, even while a caller's is being sent.
    return this.sourceTrack ?? this.mediaTrack;
  }

  private async isInUse(deviceId: string): Promise<boolean> {
    if (deviceId !== this.deviceId || this.isUseCustomSource) return false;
    // "default" may mean another microphone by now, so group and label are compared.
    if (deviceId !== MICROPHONE_DEFAULT) return true;
    return isDefaultMicrophoneUnchanged(this.groupId, this.label);
  }
}

function countChainUse(value: number): void {
  kvStatManager.addEnum({ key: AudioKVKey.CHAIN_USE, value, useUV: false });
}
