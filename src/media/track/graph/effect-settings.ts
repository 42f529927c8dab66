/*
 * Gathers what has been asked for the background, beauty and face centering, and hands it out as
 * one object. The setters only store values, and describe() merges them with the tools from
 * setTools(), so a later change shows only in the next description. areDrawn() weighs the render
 * mode against the stored background and beauty parameters.
 */
import { loadImage } from "../../base/pictures.ts";
import type { RenderMode } from "../video-manager.ts";
import type { EffectLook } from "./camera-graph.ts";
import type {
  BeautyParams,
  EffectModule,
  EffectOptions,
  MaskRefiner,
  MatrixFunctions,
  VirtualBackgroundOptions,
} from "./effect-contract.ts";

const DEFAULT_BLUR_RADIUS = 3;
const GREEN = [0, 1, 0] as const;

/** What plug-ins want of the camera's background and of the faces in front of it. */
export class EffectSettings {
  Wasm: EffectModule | undefined;
  beautyParams: BeautyParams | undefined;
  /** Hears that the background can't be hidden any more. */
  onBackgroundLost: ((error: unknown) => void) | undefined;

  /**
   * Undefined means none; otherwise the loaded picture or, for other types, the type itself.
   */
  private background: EffectOptions["bg"];
  private blurRadius = DEFAULT_BLUR_RADIUS;
  private color: EffectOptions["color"] = GREEN;
  private enableFaceCentering = false;
  private enableEffectOptimization = false;
  private tools: Pick<EffectOptions, "onAbort" | "mat4" | "postProcessing"> = {};

  get hasBackground(): boolean {
    return this.background !== undefined;
  }

  /** Beauty alone is drawn only where somebody has chosen WebGL. */
  areDrawn(renderMode: RenderMode): boolean {
    if (renderMode === "2d") return false;
    return this.hasBackground || (renderMode === "webgl" && this.beautyParams !== undefined);
  }

  setTools(
    onAbort: (error: unknown) => void,
    mat4: MatrixFunctions,
    postProcessing: MaskRefiner,
  ): void {
    this.tools = { onAbort, mat4, postProcessing };
  }

  /** A picture that can't be loaded leaves the background as it was. */
  async setBackground(options: VirtualBackgroundOptions): Promise<void> {
    const { type, imageUrl = "", blurLevel, color = GREEN, onAbort } = options;
    // Nothing may be assigned before this await: a failed load leaves here, with radius, colour
    // and callback untouched too.
    this.background = type === "image" ? await loadImage(imageUrl) : type;
    // A level of 0 counts as not given: after 7, it leaves 7. A missing colour, however, goes back
    // to green.
    this.blurRadius = blurLevel || this.blurRadius;
    this.color = color;
    this.onBackgroundLost = onAbort ?? this.onBackgroundLost;
    this.enableFaceCentering = options.enableFaceCentering ?? this.enableFaceCentering;
    this.enableEffectOptimization =
      options.enableEffectOptimization ?? this.enableEffectOptimization;
  }

  removeBackground(): void {
    // The radius and both switches stay for the next setBackground() that leaves them out.
    this.background = undefined;
    this.onBackgroundLost = undefined;
  }

  describe(): EffectLook {
    const { background: bg, Wasm, beautyParams, blurRadius, color } = this;
    const { enableFaceCentering, enableEffectOptimization } = this;
    return {
      bg,
      Wasm,
      beautyParams,
      blurRadius,
      color,
      enableFaceCentering,
      enableEffectOptimization,
      ...this.tools,
    };
  }
}
