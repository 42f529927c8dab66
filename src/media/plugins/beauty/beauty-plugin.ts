/*
 * Offers the room's beauty effect as a plug-in with three strengths. start prepares the video
 * manager and then goes through update, which sends a full set of strengths each time. stop sets
 * the render mode back and ends the effect.
 */
import type { ParameterRule } from "../../client/calls/argument-check.ts";
import type { BeautyParams } from "../../track/graph/effect-contract.ts";
import { AllIn1 } from "../picture-effects/effect-program.ts";
import type { Plugin, PluginCore } from "../plugin.ts";

const MIDDLE = 0.5;

const strength: ParameterRule = { type: "number" };
const startRule: ParameterRule = {
  name: "BasicBeautyOptions",
  required: true,
  type: "object",
  properties: { beauty: strength, brightness: strength, ruddy: strength },
};
const stopRule: ParameterRule = { name: "StopBasicBeautyOptions" };

/**
 * Numbers the instances, so that their log lines can be told apart as bb1, bb2 and so on.
 */
let count = 0;

/** Smooths skin, brightens the picture and makes faces rosier. */
export class BasicBeauty implements Plugin {
  static readonly Name = "BasicBeauty";

  constructor(private readonly core: PluginCore) {
    core.log.createChild({ id: `bb${++count}` }).info("created");
  }

  getName(): string {
    return BasicBeauty.Name;
  }

  getAlias(): string {
    return "bb";
  }

  getGroup(): string {
    return "bb";
  }

  /**
   * start and update share a rule, as both take the same strengths.
   */
  getValidateRule(phase: "start" | "update" | "stop"): object {
    return phase === "stop" ? stopRule : startRule;
  }

  async start(options: Partial<BeautyParams>): Promise<void> {
    const { videoManager } = this.core.room;
    // An effect program that is there already is kept. It and the render mode are set before the
    // strengths are sent.
    videoManager.Wasm ??= { AllIn1 };
    videoManager.renderMode = "webgl";
    await this.update(options);
  }

  /** A strength that isn't given goes back to the middle. */
  async update(options: Partial<BeautyParams>): Promise<void> {
    // Earlier values aren't remembered: after { ruddy: 0.9 }, a call with { beauty: 0.8 } sends
    // 0.8, 0.5 and 0.5. A strength of 0 is kept, since defaults replace undefined alone.
    const { beauty = MIDDLE, brightness = MIDDLE, ruddy = MIDDLE } = options;
    await this.core.room.videoManager.setBeautyParams({ beauty, brightness, ruddy });
  }

  async stop(): Promise<void> {
    this.destroy();
    await this.core.room.videoManager.stopBeauty();
  }

  destroy(): void {
    this.core.room.videoManager.renderMode = "auto";
  }
}
