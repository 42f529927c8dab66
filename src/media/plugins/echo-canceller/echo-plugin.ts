/*
 * Runs echo cancelling for one room: the microphone and the shared screen can each have a sound
 * worklet, whose nodes go to the audio manager together with a mix node and a silent one. start
 * loads the sound module first, then creates what is missing and enables it. stop disables and
 * unhooks the worklets but keeps them, so that a later start finds them again. References are held
 * in a map from the object to an ID, which update needs to take them back. The worklets and the
 * silent source end with destroy.
 */
import type { ParameterRule } from "../../client/calls/argument-check.ts";
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { requireAudioContext } from "../../track/audio/audio-context.ts";
import type { AudioReference } from "../../track/audio/audio-manager.ts";
import type { Plugin, PluginCore } from "../plugin.ts";
import type { EchoSettings } from "../run-time-modules/sound/messages.ts";
import { createSoundStartRule } from "../sound-rules.ts";
import { loadSoundModule, SoundWorklet } from "../sound-worklet.ts";

export interface UpdateEchoCancellerOptions {
  /** What else the page plays, beside the people of the call and music. */
  audioReference?: AudioReference[];
  /** How much is done against what is left of an echo: from 0, nothing, to 3. */
  processLevel?: number;
  enableDump?: boolean;
}

export interface StartEchoCancellerOptions extends UpdateEchoCancellerOptions {
  assetsPath?: string;
  isLocalAudioNeedAudioProcess?: boolean;
  isScreenAudioNeedAudioProcess?: boolean;
}

/**
 * Shared by all instances, so that their log IDs differ: ap1, ap2 and so on.
 */
let count = 0;

/** Takes out of the microphone's or a shared screen's sound what the page itself plays. */
export class AudioProcessor implements Plugin {
  static readonly Name = "AudioProcessor";

  private readonly log: ScopedLogger;
  private readonly referenceIds = new Map<AudioReference, string>();
  /**
   * Not set back when references are removed, so an ID isn't used twice: after o-0 and o-1 comes
   * o-2, whatever is left in the map.
   */
  private referenceCount = 0;
  private microphoneWorklet: SoundWorklet<EchoSettings> | undefined;
  private screenWorklet: SoundWorklet<EchoSettings> | undefined;
  private mixNode: GainNode | undefined;
  private silentNode: ConstantSourceNode | undefined;

  constructor(private readonly core: PluginCore) {
    this.log = core.log.createChild({ id: `ap${++count}` });
  }

  getName(): string {
    return AudioProcessor.Name;
  }

  getAlias(): string {
    return "ap";
  }

  getGroup(): string {
    return "ap";
  }

  getValidateRule(phase: "start" | "update" | "stop"): ParameterRule {
    if (phase !== "start") return { type: "object" };
    const { audioManager } = this.core.room;
    // A microphone or a screen track is enough for a start. The function reads both when it is
    // called, not when the rule is made.
    return createSoundStartRule(
      () => audioManager.hasAudioTrack || audioManager.hasScreenAudioTrack,
    );
  }

  async start(options: StartEchoCancellerOptions): Promise<void> {
    const { core } = this;
    const { audioManager } = core.room;
    const { isLocalAudioNeedAudioProcess = true, isScreenAudioNeedAudioProcess = false } = options;
    // Without options this means yes for the microphone and no for the screen. The audio manager
    // keeps the choice in its own fields, written before anything is loaded.
    Object.assign(audioManager, { isLocalAudioNeedAudioProcess, isScreenAudioNeedAudioProcess });
    core.validateSourceNode();
    try {
      const assetsPath = options.assetsPath || core.assetsPath;
      await loadSoundModule(core, assetsPath, "audioProcessor-wasm");
    } catch (error) {
      this.log.error("preload audioProcessor failed.", error);
      throw error;
    }

    // A worklet from an earlier start is used again; the enable message below undoes the disable
    // that stop sent to it.
    if (isLocalAudioNeedAudioProcess) this.microphoneWorklet ??= this.createWorklet("dump");
    if (isScreenAudioNeedAudioProcess) {
      this.screenWorklet ??= this.createWorklet("dump-screen-audio", "[screenAudio] ");
    }
    if (isLocalAudioNeedAudioProcess) this.microphoneWorklet?.send({ type: "enable" });
    if (isScreenAudioNeedAudioProcess) this.screenWorklet?.send({ type: "enable" });
    this.mixNode ??= requireAudioContext().createGain();
    this.silentNode ??= createSilence();
    audioManager.addAudioProcessor(
      this.mixNode,
      this.silentNode,
      this.microphoneWorklet?.node,
      this.screenWorklet?.node,
    );
    this.addReferences(options.audioReference);
    this.configure(options);
  }

  update(options: UpdateEchoCancellerOptions = {}): void {
    if (options.audioReference) {
      // A given list replaces the old one: with x and y known as o-0 and o-1, an update with y
      // alone removes both and adds y as o-2. An empty list just removes, while a missing one
      // changes nothing.
      for (const refId of this.referenceIds.values())
        this.core.room.audioManager.updateAudioReference({ type: "remove", refId });
      this.referenceIds.clear();
      this.addReferences(options.audioReference);
    }
    this.configure(options);
    const { enableDump: enable } = options;
    if (enable !== undefined) this.screenWorklet?.send({ type: "dump", data: { enable } });
  }

  stop(): void {
    const { microphoneWorklet, screenWorklet } = this;
    microphoneWorklet?.send({ type: "disable" });
    screenWorklet?.send({ type: "disable" });
    this.core.room.audioManager.removeAudioProcessor(microphoneWorklet?.node, screenWorklet?.node);
  }

  destroy(): void {
    this.microphoneWorklet?.destroy();
    this.screenWorklet?.destroy();
    this.silentNode?.stop();
  }

  /** What is known from an earlier start is still listened to. */
  private addReferences(references: readonly AudioReference[] = []): void {
    for (const audioReference of references) {
      // The same object given twice, in one list or on a second start, keeps its first ID and
      // isn't added again.
      if (this.referenceIds.has(audioReference)) continue;

      const refId = `o-${this.referenceCount++}`;
      this.referenceIds.set(audioReference, refId);
      this.core.room.audioManager.updateAudioReference({ type: "add", audioReference, refId });
    }
  }

  private configure({ processLevel, enableDump }: UpdateEchoCancellerOptions): void {
    // Compared with undefined, since level 0 and a dump set to false are real values that have to
    // be sent.
    if (processLevel !== undefined) {
      const data: EchoSettings = { aecEnable: 1, aecNlpLevel: processLevel };
      this.microphoneWorklet?.send({ type: "setConfig", data });
    }
    if (enableDump !== undefined) {
      this.microphoneWorklet?.send({ type: "dump", data: { enable: enableDump } });
    }
  }

  private createWorklet(
    type: "dump" | "dump-screen-audio",
    logPrefix?: string,
  ): SoundWorklet<EchoSettings> {
    const { room } = this.core;
    return new SoundWorklet({
      processorName: "qvmr-audio-processor",
      inputCount: 2,
      log: this.log,
      logPrefix,
      costLimits: { info: ({ value }) => value > 10 },
      // The type tells listeners where the data comes from: "dump" for the microphone,
      // "dump-screen-audio" for the screen.
      handleDump: (data) =>
        innerEmitter.emit(INNER_EVENT.AUDIO_PROCESSOR_DEBUG, { room, data, type }),
    });
  }
}

/** Keeps an input alive that nobody else feeds. */
function createSilence(): ConstantSourceNode {
  const silence = new ConstantSourceNode(requireAudioContext(), { offset: 0 });
  // A source node gives nothing out until it is started, and it can be started only once, so start
  // keeps this one node for later.
  silence.start();
  return silence;
}
