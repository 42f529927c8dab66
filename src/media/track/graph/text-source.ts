/*
 * Draws text on a 2D surface of its own, and only when something has changed. Font and color are
 * kept in the canvas state, not in fields, and setting either marks the text as changed.
 * `render2d` draws marked text once and then takes the mark away.
 */
import type { VideoContext } from "./video-context.ts";
import { VideoNode, type VideoNodeOptions } from "./video-node.ts";

export interface TextOptions {
  content?: string;
  /** As canvases write it: "20px sans-serif". */
  font?: string;
  color?: string;
}

const DEFAULT_FONT_SIZE = 16;
const LINE_HEIGHT = 1.2;

/** Brings lines of text, on 2D contexts only. */
export class TextSourceNode extends VideoNode {
  /**
   * A plain field: setting it doesn't mark the text as changed.
   */
  content: string;

  private hasChange = true;

  constructor(context: VideoContext, text: TextOptions, options: VideoNodeOptions = {}) {
    super(context, { name: "textSource", ...options, create2d: true });
    this.content = text.content ?? "";
    if (text.font) this.font = text.font;
    if (text.color) this.color = text.color;
    if (this.ctx2d) this.ctx2d.textBaseline = "top";
  }

  get font(): string {
    return this.ctx2d?.font ?? "";
  }

  set font(font: string) {
    // A canvas ignores a font that it can't parse and keeps the one before.
    if (this.ctx2d) this.ctx2d.font = font;
    this.hasChange = true;
  }

  get color(): string {
    return String(this.ctx2d?.fillStyle ?? "");
  }

  set color(color: string) {
    if (this.ctx2d) this.ctx2d.fillStyle = color;
    this.hasChange = true;
  }

  override render(): boolean {
    return false;
  }

  override render2d(): boolean {
    if (!this.ctx2d || !this.hasChange) return false;

    this.ctx2d.clearRect(0, 0, this.width, this.height);
    this.drawMultilineText();
    this.hasChange = false;
    return true;
  }

  /** Also has the text drawn anew when only the `content` was changed. */
  override resize(width: number, height: number): void {
    if (!this.ctx2d) return;

    // Read before the size changes, as both getters ask the canvas itself.
    const { font, color } = this;
    super.resize(width, height);
    // A canvas that changes its size forgets all of this.
    this.ctx2d.textBaseline = "top";
    // The setters also mark the text as changed, even if the size is the same as before.
    this.font = font;
    this.color = color;
  }

  drawMultilineText(x = 0, y = 0, lineFactor = LINE_HEIGHT): void {
    const { ctx2d, content } = this;
    if (!ctx2d) return;

    // The ascent counts from the baseline in use, which is "top" here. The second value serves
    // browsers that don't know the first.
    const { fontBoundingBoxAscent, actualBoundingBoxAscent } = ctx2d.measureText(content);
    const top = y + (fontBoundingBoxAscent ?? actualBoundingBoxAscent ?? 0);
    // "20px sans-serif" gives 20 * 1.2 = 24, so the third line starts 48 below the first.
    const lineHeight = readFontSize(ctx2d.font) * lineFactor;
    for (const [index, line] of content.split("\n").entries())
      ctx2d.fillText(line, x, top + index * lineHeight);
  }
}

function readFontSize(font: string): number {
  const [, size] = /([\d.]+)px/.exec(font) ?? [];
  // A font without a size in pixels, or with a size of 0, counts as 16.
  return Number(size) || DEFAULT_FONT_SIZE;
}
