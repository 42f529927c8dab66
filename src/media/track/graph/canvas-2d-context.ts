/*
 * Provides a video context that draws on a canvas through the browser's 2D interface. `create`
 * makes the canvas and its drawing context, which nodes then reach through `ctx2d`, and `release`
 * lets go of both. Creation and destruction are counted under keys of their own.
 */
import type { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { GraphKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import { createGraphError, GraphFailure } from "./graph-error.ts";
import { VideoContext } from "./video-context.ts";

export interface Canvas2dSettings {
  alpha?: boolean;
  /** For nodes that work on the pixels themselves. */
  willReadFrequently?: boolean;
}

/** Draws where WebGL is missing or not worth it. When it fails it only ceases to bring frames. */
export class Canvas2dVideoContext extends VideoContext {
  /**
   * Undefined before `create` and after `release`, so whoever draws has to check for it.
   */
  ctx: CanvasRenderingContext2D | undefined;

  override get ctx2d(): CanvasRenderingContext2D | undefined {
    return this.ctx;
  }

  create({ alpha = false, willReadFrequently = false }: Canvas2dSettings = {}): void {
    this.createWith("2d", GraphKVKey.CANVAS_CONTEXT_CREATED, () => {
      this.hasAlpha = alpha;
      this.willReadFrequently = willReadFrequently;
      this.surface = this.createCanvas();
      // The browser answers null instead of throwing when it can't give a context, so the failure
      // is raised here.
      const context = this.surface.getContext("2d", { alpha, willReadFrequently });
      if (!context)
        throw createGraphError(GraphFailure.NO_DRAWING_CONTEXT, "2d context not supported");

      this.ctx = context;
      // A browser restores a lost 2D context by itself unless the event is cancelled, so logging
      // is enough here. What was drawn and set on the context is gone by then.
      this.surface.addEventListener("contextlost", () => this.log.error("2d context lost"));
      this.surface.addEventListener("contextrestored", () => this.log.warn("2d context restored"));
    });
  }

  protected override countDestruction(error: CoreRtcError | undefined): void {
    const key = GraphKVKey.CANVAS_CONTEXT_DESTROYED;
    if (error) kvStatManager.addFailedEvent({ key, error });
    kvStatManager.addSuccessEvent({ key });
  }

  protected override release(): void {
    this.ctx = undefined;
    this.surface?.remove();
    this.setSize(0, 0);
    this.surface = undefined;
  }
}
