/*
 * Filters the microphone's sound through an audio worklet that the room's audio manager holds as a
 * node. `start` loads the sound module, creates the worklet if there is none yet, sends it the
 * settings, enables it and then adds its node; `stop` disables it and removes the node. The
 * worklet and the settings outlive a stop, so a later start goes on with both. Because `update`
 * needs a worklet, it has no effect before the first start.
 */
import type { ParameterRule } from "../../client/calls/argument-check.ts";
import { isSIMDSupported } from "../../base/platform/features.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { Plugin, PluginCore } from "../plugin.ts";
import type { DenoiserSettings } from "../run-time-modules/sound/messages.ts";
import { createSoundStartRule } from "../sound-rules.ts";
import { loadSoundModule, SoundWorklet } from "../sound-worklet.ts";

export interface UpdateDenoiserOptions {
  /** 1 also lowers voices that are far from the microphone. */
  mode?: 0 | 1;
  /** 0 to 1. */
  farFieldReduceThreshold?: number;
}

export interface StartDenoiserOptions extends UpdateDenoiserOptions {
  assetsPath?: string;
}

const updateRule: ParameterRule = {
  type: "object",
  properties: {
    mode: { type: "number", values: [0, 1] },
    farFieldReduceThreshold: { type: "number", min: 0, max: 1 },
  },
};

let count = 0;

/** Leaves of the microphone's sound what people say. */
export class AIDenoiser implements Plugin {
  static readonly Name = "AIDenoiser";

  private readonly log: ScopedLogger;
  private readonly settings: DenoiserSettings = {
    enableFarFieldReduce: false,
    farFieldReduceThreshold: 0.5,
  };
  private worklet: SoundWorklet<DenoiserSettings> | undefined;

  constructor(private readonly core: PluginCore) {
    // The counter is shared by all instances on the page, so their log entries can be told apart:
    // the first is `ad1`, the second `ad2`.
    this.log = core.log.createChild({ id: `ad${++count}` });
  }

  getName(): string {
    return AIDenoiser.Name;
  }

  getAlias(): string {
    return "ad";
  }

  getGroup(): string {
    return "AIDenoiser";
  }

  getValidateRule(phase: "start" | "update" | "stop"): ParameterRule {
    if (phase === "stop") return { type: "object" };
    if (phase === "update") return updateRule;
    const { audioManager } = this.core.room;
    // The function reads `hasAudioTrack` when it is called, not when the rule is built. Where both
    // rules have a key, the sound rule's one wins, as it is spread last.
    return { ...updateRule, ...createSoundStartRule(() => audioManager.hasAudioTrack) };
  }

  async start(options: StartDenoiserOptions): Promise<void> {
    const { core } = this;
    core.validateSourceNode();
    const moduleName = isSIMDSupported() ? "denoiser-wasm" : "denoiser-wasm-nosimd";
    try {
      // `||` rather than `??`: an empty path falls back to the core's one too.
      await loadSoundModule(core, options.assetsPath || core.assetsPath, moduleName);
    } catch (error) {
      this.log.error("load worklet failed", error);
      throw error;
    }
    this.worklet ??= this.createWorklet();
    // Has to follow the creation of the worklet, or `update` would return at once. It precedes
    // `enable`, so the settings are there before the first sound is treated.
    this.update(options);
    this.worklet.send({ type: "enable" });
    core.room.audioManager.addDenoiser(this.worklet.node);
    await core.room.sendAbilityStatus({ ai_denoise: 1 });
  }

  update({ mode, farFieldReduceThreshold }: UpdateDenoiserOptions = {}): void {
    const { worklet, settings } = this;
    if (!worklet || (mode === undefined && farFieldReduceThreshold === undefined)) return;

    if (mode !== undefined) settings.enableFarFieldReduce = mode === 1;
    // `??` lets a threshold of 0 through, while a missing one keeps the last value: after 0.8, an
    // update with `mode` alone sends 0.8 again.
    settings.farFieldReduceThreshold = farFieldReduceThreshold ?? settings.farFieldReduceThreshold;
    worklet.send({ type: "setConfig", data: settings });
  }

  stop(): void {
    if (!this.worklet) return;

    this.worklet.send({ type: "disable" });
    this.core.room.audioManager.removeDenoiser(this.worklet.node);
  }

  destroy(): void {
    this.worklet?.destroy();
  }

  private createWorklet(): SoundWorklet<DenoiserSettings> {
    return new SoundWorklet({
      processorName: "qvmr-denoiser-processor",
      inputCount: 1,
      log: this.log,
      costLimits: { info: ({ max }) => max > 10, warn: ({ max }) => max > 20 },
    });
  }
}
