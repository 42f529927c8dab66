/*
 * Measures the sound that reaches an audio node and keeps the latest reading for callers to poll.
 * Loading makes a worklet node, or a script processor if that fails, and the callback of either
 * one overwrites the stored numbers. The time of the last message and the loading of the worklet
 * module are shared by all meters of the page.
 */
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { eventLogger, KIBANA_EVENT } from "../../base/reports/event-log.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { getAudioContext, loadAudioWorkletModule, requireAudioContext } from "./audio-context.ts";
import type { MeterMessage, MeterReading } from "./volume-meter.worklet.ts";
import workletAddress from "./volume-meter.worklet.ts?worker&url";

/** A meter that is silent for longer isn't running: its context is suspended. */
const MESSAGE_PATIENCE_MS = 2000;
const DEFAULT_INTERVAL_MS = 200;
const SCRIPT_PROCESSOR_FRAMES = 2048;

/** Measures sound on the thread that makes it, or on the page's where that can't be. */
export class VolumeMeter {
  /**
   * Starts at minus infinity so that no meter counts as running before the first message, even
   * right after the page has loaded.
   */
  private static lastMessageTime = -Infinity;
  private static workletReady: Promise<void> | undefined;

  /** Whether any meter of the page tells volumes at present. */
  static get isRunning(): boolean {
    return performance.now() - VolumeMeter.lastMessageTime < MESSAGE_PATIENCE_MS;
  }

  private worklet: AudioWorkletNode | undefined;
  private scriptProcessor: ScriptProcessorNode | undefined;
  private volume = 0;
  private volumeDb = 0;
  private intervalMs = DEFAULT_INTERVAL_MS;

  constructor(private readonly log: ScopedLogger) {}

  get node(): AudioNode | undefined {
    return this.worklet ?? this.scriptProcessor;
  }

  async load(): Promise<void> {
    // Without a context nothing is loaded and node stays undefined, which callers must expect.
    if (this.node || !getAudioContext()) return;

    innerEmitter.on(INNER_EVENT.AUDIO_LEVEL_INTERVAL, this.handleAudioLevelInterval, this);
    try {
      // The promise is kept, so later meters wait for the same load. A rejected one is kept too
      // and sends them straight to the script processor.
      VolumeMeter.workletReady ??= loadAudioWorkletModule(requireAudioContext(), workletAddress);
      await VolumeMeter.workletReady;
      // Another call of load may have made the node during the wait; that one is kept.
      this.worklet ??= this.createWorklet();
    } catch (error) {
      this.log.error("volumeMeter init audio worklet error: ", error);
      const { userId } = this.log;
      eventLogger.logFailedEvent({ eventType: KIBANA_EVENT.LOAD_WORKLET, userId, error });
      this.scriptProcessor ??= this.createScriptProcessor();
    }
  }

  destroy(): void {
    innerEmitter.off(INNER_EVENT.AUDIO_LEVEL_INTERVAL, this.handleAudioLevelInterval, this);
    // Must come before the worklet is forgotten below, since send does nothing without it. The
    // processor then answers false and ends.
    this.send({ name: "stop" });
    if (this.worklet) this.worklet.port.onmessage = null;
    if (this.scriptProcessor) this.scriptProcessor.onaudioprocess = null;
    this.worklet = undefined;
    this.scriptProcessor = undefined;
    this.volume = 0;
    this.volumeDb = 0;
  }

  /** 0 to 1. */
  getInternalAudioLevel(): number {
    return this.volume;
  }

  getCalculatedVolume(): number {
    return Number(this.volume.toFixed(2));
  }

  /** 0 to 100. */
  getVolumeDb(): number {
    // Rounds down: 0.756 gives 75.
    return Math.floor(this.volumeDb * 100);
  }

  /** Plays decoded sound. */
  write(audioData: AudioData): void {
    if (this.worklet) {
      const options = { planeIndex: 0 };
      // The size is in bytes, and a 32-bit float takes four: 1920 bytes make 480 samples. Only the
      // first plane is played.
      const samples = new Float32Array(audioData.allocationSize(options) / 4);
      audioData.copyTo(samples, options);
      // The buffer is moved to the sound thread, not copied, so samples can't be used here
      // afterwards.
      this.send({ name: "chunk", data: samples }, [samples.buffer]);
    }
    // Closed even if there is no worklet to play it: this method owns the data, and callers can't
    // use it again.
    audioData.close();
  }

  private handleAudioLevelInterval({ interval }: { interval: number }): void {
    // Remembered as well as sent, because a change may come before the worklet exists;
    // createWorklet passes it on.
    this.intervalMs = interval;
    this.send({ name: "setIntervalTime", intervalTime: interval });
  }

  private send(message: MeterMessage, transfer: Transferable[] = []): void {
    this.worklet?.port.postMessage(message, transfer);
  }

  private createWorklet(): AudioWorkletNode {
    const worklet = new AudioWorkletNode(requireAudioContext(), "volume-meter");
    worklet.port.onmessage = ({ data }: MessageEvent<MeterReading>) => {
      VolumeMeter.lastMessageTime = performance.now();
      this.volume = data.volume;
      this.volumeDb = data.volumeDb;
    };
    const { intervalMs } = this;
    worklet.port.postMessage({ name: "setIntervalTime", intervalTime: intervalMs });
    return worklet;
  }

  private createScriptProcessor(): ScriptProcessorNode {
    const processor = requireAudioContext().createScriptProcessor(SCRIPT_PROCESSOR_FRAMES, 1, 1);
    processor.onaudioprocess = ({ inputBuffer }) => {
      VolumeMeter.lastMessageTime = performance.now();
      const samples = inputBuffer.getChannelData(0);
      const squares = samples.reduce((sum, sample) => sum + sample * sample, 0);
      // The root of the mean square, where the worklet tells the peak: samples of 0.5 and -0.5
      // give 0.5. It comes once per 2048 frames, whatever the interval, and volumeDb stays 0 on
      // this path.
      this.volume = Math.sqrt(squares / samples.length) || 0;
    };
    return processor;
  }
}
