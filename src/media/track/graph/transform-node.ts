import { isRotate90Or270 } from "../../base/pictures.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { Canvas2dVideoContext } from "./canvas-2d-context.ts";
import { VideoNode, type Picture } from "./video-node.ts";

/** Turns its input clockwise by quarters, and then mirrors it. It draws on 2D contexts only. */
export class TransformNode extends VideoNode {
  constructor(
    context: Canvas2dVideoContext,
    logger: ScopedLogger,
    public mirror = false,
    /** In degrees. Whoever changes it calls `resize` with the input's size. */
    public rotation = 0,
  ) {
    super(context, { name: "transform", logger, create2d: true });
  }

  override render(): boolean {
    return false;
  }

  override resize(width: number, height: number): void {
    if (isRotate90Or270(this.rotation)) super.resize(height, width);
    else super.resize(width, height);
  }

  override draw2d(
    picture: Picture | undefined,
    x: number,
    y: number,
    width: number,
    height: number,
  ): boolean {
    const { ctx2d } = this;
    if (!ctx2d) return false;

    ctx2d.clearRect(0, 0, width, height);
    ctx2d.save();
    if (this.mirror) ctx2d.transform(-1, 0, 0, 1, width, 0);
    ctx2d.translate(width / 2, height / 2);
    ctx2d.rotate((this.rotation * Math.PI) / 180);
    // A quarter turn lays the surface's height along the picture's width.
    if (isRotate90Or270(this.rotation)) ctx2d.scale(height / width, width / height);
    ctx2d.translate(-width / 2, -height / 2);
    const isDrawn = super.draw2d(picture, x, y, width, height);
    ctx2d.restore();
    return isDrawn;
  }
}
