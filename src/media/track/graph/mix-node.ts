import { isRotate90Or270 } from "../../base/pictures.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { Canvas2dVideoContext } from "./canvas-2d-context.ts";
import { computeObjectFitLayout, type FillMode } from "./object-fit.ts";
import { VideoNode, type NodeInfo } from "./video-node.ts";

/** Where an input goes. Sizes and places that are missing or 0 are those of the input itself. */
export interface MixLayout {
  x?: number;
  y?: number;
  /** The box's sides as they were before a quarter turn. */
  width?: number;
  height?: number;
  /** Lower ones are drawn first; no two inputs have the same. */
  zIndex?: number;
  /** Stretched when not given. */
  fillMode?: FillMode;
  /** Both are done by the node in front of the mix. */
  rotation?: number;
  mirror?: boolean;
  hidden?: boolean;
}

export interface MixNodeOptions {
  /** Whether the surface is as large as its inputs need; true when not given. */
  matchInputSize?: boolean;
}

interface MixInput {
  readonly node: VideoNode;
  readonly layout: MixLayout;
}

/** Draws any number of inputs over each other, each in a box of its own. It draws on 2D contexts only. */
export class MixNode extends VideoNode {
  /** Any fill style of a canvas. */
  backgroundColor = "black";
  private inputs: readonly MixInput[] = [];

  constructor(context: Canvas2dVideoContext, logger: ScopedLogger, options: MixNodeOptions = {}) {
    super(context, { ...options, name: "mix", logger, create2d: true });
  }

  override render(): boolean {
    return false;
  }

  /** Also without news from any input: whatever hears of it goes on at its own pace. */
  override render2d(sequence: number): boolean {
    for (const { node } of this.inputs) node.requestFrame(sequence);
    if (!this.ctx2d) return false;

    this.drawBackGround2d(this.backgroundColor);
    for (const input of this.inputs) if (!input.layout.hidden) this.drawInput(input);
    return true;
  }

  /** Keeps the layout itself, and writes later changes into it. */
  override addInput(node: VideoNode, layout: MixLayout): void {
    this.refuseTakenPlace(node, layout);
    this.inputs = sortInputs([...this.inputs, { node, layout }]);
  }

  /** What isn't given stays as it was. */
  changeInputLayout(node: VideoNode, layout: MixLayout): void {
    const input = this.inputs.find((entry) => entry.node === node);
    if (!input) return;

    if (layout.zIndex !== undefined) this.refuseTakenPlace(node, layout);
    const given = Object.entries(layout).filter(([, value]) => value !== undefined);
    Object.assign(input.layout, Object.fromEntries(given));
    this.inputs = sortInputs(this.inputs);
  }

  override removeInput(node: VideoNode): void {
    this.inputs = this.inputs.filter((entry) => entry.node !== node);
    if (this.hasNoInput()) this.drawBackGround2d(this.backgroundColor);
  }

  removeAllInputs(): void {
    for (const { node } of this.inputs) node.disconnect();
  }

  hasInput(node: VideoNode): boolean {
    return this.inputs.some((entry) => entry.node === node);
  }

  hasNoInput(): boolean {
    return this.inputs.length === 0;
  }

  override connect<Next extends VideoNode>(next: Next, ...details: unknown[]): Next {
    if (this.matchInputSize) this.resize();
    super.connect(next, ...details);
    this.drawBackGround2d(this.backgroundColor);
    return next;
  }

  /** A surface that follows its inputs takes no other size. */
  override resize(width = 0, height = 0): void {
    if (!this.matchInputSize) {
      super.resize(width, height);
      return;
    }

    const boxes = this.inputs.map(getBox);
    super.resize(
      Math.max(0, ...boxes.map((box) => box.x + box.width)),
      Math.max(0, ...boxes.map((box) => box.y + box.height)),
    );
  }

  override getInfo(): NodeInfo {
    const { cost: _cost, ...info } = super.getInfo();
    this.lastInfo = { ...info, parent: this.inputs.map(({ node }) => node.getInfo()) };
    return this.lastInfo;
  }

  override close(): void {
    super.close();
    this.removeAllInputs();
  }

  private drawInput({ node, layout }: MixInput): void {
    const { x, y, width, height } = getBox({ node, layout });
    const fit = computeObjectFitLayout(node.width, node.height, width, height, layout.fillMode);
    const { sx, sy, sWidth, sHeight, dx, dy, dWidth, dHeight } = fit;
    this.draw2d(node.image, x + dx, y + dy, dWidth, dHeight, sx, sy, sWidth, sHeight);
  }

  /** Without a number nothing says which input is in front, unless it is the only one. */
  private refuseTakenPlace(node: VideoNode, { zIndex }: MixLayout): void {
    const others = this.inputs.filter((entry) => entry.node !== node);
    const isTaken = others.some(({ layout }) => layout.zIndex === zIndex);
    if (isTaken || (zIndex === undefined && others.length > 0))
      throw new Error(`input already exists at zIndex ${zIndex}`);
  }
}

/** On the mix's surface: a turned picture has a turned box. */
function getBox({ node, layout }: MixInput) {
  const { x = 0, y = 0, width = 0, height = 0, rotation = 0 } = layout;
  const [across, down] = isRotate90Or270(rotation) ? [height, width] : [width, height];
  return {
    x: x || node.x,
    y: y || node.y,
    width: across || node.width,
    height: down || node.height,
  };
}

function sortInputs(inputs: readonly MixInput[]): MixInput[] {
  return inputs.toSorted((one, other) => (one.layout.zIndex ?? 0) - (other.layout.zIndex ?? 0));
}
