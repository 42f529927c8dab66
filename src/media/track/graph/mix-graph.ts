import type { ScopedLogger } from "../../base/reports/logger.ts";
import { Canvas2dVideoContext } from "./canvas-2d-context.ts";
import { MixNode, type MixLayout } from "./mix-node.ts";
import type { FillMode } from "./object-fit.ts";
import type { TrackDestinationNode } from "./track-destination.ts";
import { TransformNode } from "./transform-node.ts";
import type { NodeInfo, VideoNode } from "./video-node.ts";

export interface MixSource<Node extends VideoNode = VideoNode> {
  node: Node;
  /** Turns and mirrors the source on its way into the mix. */
  readonly transform: TransformNode;
}

const FRAME_RATE = 15;

/** Lays sources out on one canvas, each turned and mirrored as it likes. */
export class MixGraph {
  readonly context: Canvas2dVideoContext;
  readonly destination: TrackDestinationNode;
  readonly mix: MixNode;

  constructor(private readonly logger: ScopedLogger) {
    this.context = new Canvas2dVideoContext({ name: "mix-ctx", logger, frameRate: FRAME_RATE });
    this.context.create();
    this.destination = this.context.createVideoTrackDestination({ name: "mainDestination2d" });
    this.mix = new MixNode(this.context, logger, { matchInputSize: false });
  }

  get isAvailable(): boolean {
    return this.context.available;
  }

  getInfo(): NodeInfo {
    return this.destination.getInfo();
  }

  /** From here on there are frames. */
  start(): void {
    this.mix.disconnect();
    this.mix.connect(this.destination);
  }

  /** Refuses a `zIndex` that is taken; nothing is left of the node then. */
  add<Node extends VideoNode>(
    node: Node,
    layout: MixLayout,
    defaultFit: FillMode,
  ): MixSource<Node> {
    const { mirror, rotation } = layout;
    layout.fillMode ??= defaultFit;
    const transform = new TransformNode(this.context, this.logger, mirror, rotation);
    const source = { node, transform };
    try {
      node.connect(transform);
      transform.connect(this.mix, layout);
    } catch (error) {
      this.remove(source);
      throw error;
    }
    return source;
  }

  /** What isn't given stays as it was. */
  changeLayout({ node, transform }: MixSource, layout: MixLayout): void {
    this.mix.changeInputLayout(transform, layout);
    transform.mirror = layout.mirror ?? transform.mirror;
    transform.rotation = layout.rotation ?? transform.rotation;
    transform.resize(node.width, node.height);
  }

  replaceNode<Node extends VideoNode>(source: MixSource<Node>, node: Node): void {
    source.node.close();
    source.node = node;
    node.connect(source.transform);
  }

  remove({ node, transform }: MixSource): void {
    transform.close();
    node.close();
  }

  close(): void {
    this.context.destroy();
  }
}
