/*
 * Sets, changes and removes a virtual background through the room's video manager, and counts how
 * each attempt ended. Loading begins in the constructor, and a start waits for that same promise.
 * A start builds on the defaults and an update on the last background that worked; both go through
 * one method, which remembers a background only once it has been accepted. Errors in inference and
 * in drawing meet in one abort path, which counts the outcome, removes the effect and tells the
 * caller.
 */
import { omitBy } from "es-toolkit";

import { ErrorCode } from "../../base/errors/error-codes.ts";
import { RtcError } from "../../base/errors/public-error.ts";
import { environment } from "../../base/platform/environment.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { MaskPostProcessing } from "../../track/graph/mask-refiner.ts";
import { AllIn1 } from "../picture-effects/effect-program.ts";
import type { Plugin, PluginCore } from "../plugin.ts";
import {
  backgroundRules,
  readColor,
  type BackgroundOptions,
  type StartBackgroundOptions,
} from "./background-options.ts";
import { mat4 } from "./matrices.ts";

const OLDEST_BROWSER = 90;
const GROUP = "vb";

/** How an attempt ended, as a sum: the type, whether it failed, whether the effect ended by itself before, and why. */
const OUTCOME_KEY = 570703;
const TYPES = { blur: 0, image: 1, color: 2 } as const;
const FAILED = 256;
const ABORTED_BEFORE = 512;
/**
 * Multiples of 4096, while type and flags together reach 770 at most, so a sum can be taken apart
 * again. A failed image start after an abort gives 1 + 256 + 512 + 61440 = 62209.
 */
const Reason = { NONE: 0, IN_INFERENCE: 4096, IN_VIDEO_MANAGER: 8192, OTHER: 61440 } as const;

type Background = BackgroundOptions & { type: keyof typeof TYPES };
/**
 * The base of each start, whatever an earlier one has shown; a start without options is a blur of
 * level 3.
 */
const DEFAULTS: Background = { type: "blur", blurLevel: 3 };

let count = 0;
/**
 * Undefined until support is first asked for; from then on that one answer serves all instances.
 */
let canDraw: boolean | undefined;

/** Blurs what is behind a person, or shows a picture or a colour in its place. */
export class VirtualBackground implements Plugin {
  static readonly Name = "VirtualBackground";

  private readonly log: ScopedLogger;
  /**
   * Holds the promise and not a flag, so a start that comes while the constructor's load is still
   * running joins it.
   */
  private loading: Promise<void> | undefined;
  /**
   * The last background that the video manager accepted, and what an update builds on.
   */
  private shown: Background = DEFAULTS;
  /**
   * The type of the latest attempt, even one that failed, so that an outcome is counted under what
   * was tried and not under what is shown.
   */
  private type = DEFAULTS.type;
  private onAbort: StartBackgroundOptions["onAbort"];
  /**
   * Stays true once set, so the outcomes of later starts carry the 512 as well.
   */
  private hasAborted = false;

  constructor(private readonly core: PluginCore) {
    this.log = core.log.createChild({ id: `vb${++count}` });
    this.log.info("created");
    // Whoever starts the effect hears of a failure.
    this.load().catch(() => {});
  }

  static isSupported(): boolean {
    canDraw ??= canDrawWithWebGL();
    return environment.BROWSER_MAJOR_VERSION >= OLDEST_BROWSER && canDraw;
  }

  getName(): string {
    return VirtualBackground.Name;
  }

  getAlias(): string {
    return "vb";
  }

  getGroup(): string {
    return GROUP;
  }

  getValidateRule(phase: "start" | "update" | "stop"): object {
    return backgroundRules[phase];
  }

  /** Settles once others see the new background. After a failure there is none, and nothing is started. */
  async start(options: StartBackgroundOptions = {}): Promise<void> {
    // Cleared before anything is awaited, so an abort during this start doesn't reach the callback
    // of an earlier one. The new callback is set after success, because a failed start already
    // rejects.
    this.onAbort = undefined;
    await this.load();

    const abortedBefore = this.hasAborted ? ABORTED_BEFORE : 0;
    try {
      await this.show({ ...DEFAULTS, ...withoutGaps(options) }, abortedBefore);
      this.onAbort = options.onAbort;
    } catch (error) {
      await this.stop();
      throw error;
    }
  }

  /** What isn't given stays; after a failure everything does. */
  async update(options: BackgroundOptions): Promise<void> {
    // If a green background is shown and only face centering is given, the type and colour are
    // passed again along with it.
    await this.show({ ...this.shown, ...withoutGaps(options) });
  }

  async stop(): Promise<void> {
    // Called without options, the video manager takes the background away.
    await this.core.room.videoManager.setVirtualBackground();
  }

  private async show(background: Background, abortedBefore = 0): Promise<void> {
    // The address and the colour are taken out because the video manager gets them in another
    // form: as imageUrl, and as three numbers from 0 to 1.
    const { type, src, color, ...settings } = background;
    this.type = type;
    try {
      await this.core.room.videoManager.setVirtualBackground({
        ...settings,
        type,
        imageUrl: src,
        color: readColor(color),
        onAbort: (error) => this.handleDrawingLost(error),
      });
      // Comes after the await, so a background that was refused never becomes the base of the next
      // update.
      this.shown = background;
      this.countOutcome(abortedBefore);
    } catch (error) {
      this.countOutcome(FAILED + abortedBefore + Reason.OTHER);
      throw error;
    }
  }

  private load(): Promise<void> {
    this.loading ??= this.loadTools();
    return this.loading;
  }

  private async loadTools(): Promise<void> {
    const { room, assetsPath, initVisionTaskRegistry } = this.core;
    const { videoManager } = room;
    // Set only where it is still missing, so an effect program that is already there stays in use.
    videoManager.Wasm ??= { AllIn1 };
    const handleInferenceError = (error: unknown) => this.handleInferenceError(error);
    // Has to come before the await below, so that the error handler is in place while the rest
    // loads.
    videoManager.initVirtualBackground(handleInferenceError, mat4, new MaskPostProcessing());
    try {
      await initVisionTaskRegistry(assetsPath);
    } catch (error) {
      throw new RtcError({
        code: ErrorCode.INVALID_OPERATION,
        message: `The virtual background can't be loaded. Please deploy the media client's assets again. detail: ${String(error)}`,
        originError: error,
      });
    }
  }

  /** Persons can't be told from the room any more. */
  private handleInferenceError(error: unknown): void {
    this.log.error("mediaPipeSolutions abort", error);
    this.abort(Reason.IN_INFERENCE, error);
  }

  private handleDrawingLost(error: unknown): void {
    // Drops the finished load, so the next start sets the tools up again; an inference error keeps
    // them. A first loss while blurring counts as 256 + 8192 = 8448.
    this.loading = undefined;
    this.abort(FAILED + Reason.IN_VIDEO_MANAGER, error);
  }

  /** It can be started again. */
  private abort(outcome: number, error: unknown): void {
    // The flag is read before it is set, so the first abort lacks the 512: a blur lost to
    // inference counts as 4096 the first time and as 4608 after that.
    this.countOutcome(outcome + (this.hasAborted ? ABORTED_BEFORE : 0));
    this.hasAborted = true;
    this.core.clearStarted(this, GROUP);
    // Not awaited, and a failure is just logged, so the caller hears of the abort either way.
    this.stop().catch((reason: unknown) =>
      this.log.error("the background can't be removed", reason),
    );
    this.onAbort?.(error);
  }

  private countOutcome(outcome: number): void {
    kvStatManager.addEnum({ key: OUTCOME_KEY, value: TYPES[this.type] + outcome, useUV: false });
  }
}

/** Callers may name an option and give nothing. */
function withoutGaps(options: BackgroundOptions): Partial<Background> {
  // Spreading a key whose value is undefined would overwrite the default or the shown value
  // beneath it. Null is not dropped.
  return omitBy(options, (value) => value === undefined);
}

function canDrawWithWebGL(): boolean {
  // Gives null where WebGL 2 isn't available, and that alone decides the answer; giving the
  // context up afterwards doesn't change it.
  const gl = document.createElement("canvas").getContext("webgl2");
  // A page has only few of them.
  gl?.getExtension("WEBGL_lose_context")?.loseContext();
  return gl !== null;
}
