import type { LocalAudioOptions, QVMR } from "#media";

import { QVMRAudioQuality } from "../types/enumerations.ts";
import { ignoreAbort, startOrUpdate } from "./failures.ts";

type AudioOption = NonNullable<LocalAudioOptions["option"]>;

const PROFILES: ReadonlyMap<QVMRAudioQuality, string> = new Map([
  [QVMRAudioQuality.QVMRAudioQualitySpeech, "standard"],
  [QVMRAudioQuality.QVMRAudioQualityDefault, "standard"],
  [QVMRAudioQuality.QVMRAudioQualityMusic, "high-stereo"],
]);

/** The user's microphone: what the room hears of it, and a test that nobody else hears. */
export class Microphone {
  deviceID: string | undefined;
  isPublished = true;
  /** 100 leaves the sound as it is. */
  volume = 100;
  /** What the browser does to the sound. Where nothing is said, it is the media client's choice. */
  processing: Pick<AudioOption, "echoCancellation" | "noiseSuppression" | "autoGainControl"> = {};
  private profile: string | undefined = "standard";

  constructor(
    private readonly client: QVMR,
    private readonly testClient: QVMR,
    handleTestVolume: (volume: number) => void,
  ) {
    testClient.on("audio-volume", ({ result }) => {
      for (const { userId, volume } of result) if (!userId) handleTestVolume(volume);
    });
  }

  async start(quality: QVMRAudioQuality): Promise<void> {
    this.profile = PROFILES.get(quality);
    const getOptions = () => ({
      ...this.getOptions(),
      option: { ...this.getOptions().option, captureVolume: this.volume },
    });
    await startOrUpdate(
      () => this.client.startLocalAudio(getOptions()),
      () => this.client.updateLocalAudio(this.getOptions()),
    );
  }

  /** Tells a running microphone the present settings. */
  async update(): Promise<void> {
    await ignoreAbort(this.client.updateLocalAudio(this.getOptions()));
  }

  async switchTo(deviceID: string): Promise<void> {
    const previousID = this.deviceID;
    this.deviceID = deviceID;
    try {
      await this.update();
      await ignoreAbort(this.testClient.updateLocalAudio(this.getTestOptions()));
    } catch (error) {
      // Another one may have been chosen meanwhile.
      if (this.deviceID === deviceID) this.deviceID = previousID;
      throw error;
    }
  }

  /**
   * Goes alone: the media client waits a moment for further volumes, and what else came along would then undo a later
   * "mute".
   */
  async setVolume(volume: number): Promise<void> {
    this.volume = volume;
    const option = { ...this.processing, captureVolume: volume };
    await ignoreAbort(this.client.updateLocalAudio({ option }));
  }

  /** Tells how loud it is at every interval, in milliseconds. */
  async startTest(interval: number): Promise<void> {
    await startOrUpdate(
      () => this.testClient.startLocalAudio(this.getTestOptions()),
      () => this.testClient.updateLocalAudio(this.getTestOptions()),
    );
    return this.testClient.enableAudioVolumeEvaluation(interval);
  }

  async stopTest(): Promise<void> {
    await this.testClient.stopLocalAudio();
    return this.testClient.enableAudioVolumeEvaluation(0);
  }

  private getOptions(): LocalAudioOptions {
    const { deviceID: microphoneId, profile, processing, isPublished: publish } = this;
    return { publish, option: { microphoneId, profile, ...processing } };
  }

  private getTestOptions(): LocalAudioOptions {
    const { deviceID: microphoneId, profile } = this;
    return { publish: false, option: { microphoneId, profile } };
  }
}
