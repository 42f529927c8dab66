/*
 * Draws the picture of a remote track's player into a canvas through a chain of nodes: a source
 * fed by the player, an alpha node if a stitching type is given, and a destination. The player is
 * handed the canvas and gives it up again in `close`. Where the browser can't announce new
 * pictures, the drawing rate follows the decoding rate with each heartbeat report of the room.
 */
import { AlphaStitchingType } from "../../base/enums.ts";
import { isRequestVideoFrameCallbackSupported } from "../../base/platform/features.ts";
import { AlphaNode } from "../graph/alpha-node.ts";
import { Canvas2dVideoContext } from "../graph/canvas-2d-context.ts";
import { VideoDestinationNode } from "../graph/video-destination.ts";
import type { VideoNode } from "../graph/video-node.ts";
import type { RemoteVideoTrack } from "../remote-video-track.ts";

/** What a canvas may be drawn at, where the browser doesn't tell of each new picture. */
const FRAME_RATES = [15, 30, 45, 60];

/** Shows what a remote track's player plays in a canvas: as it is, or as a person without the room. */
export class CanvasPlayer {
  /**
   * Exists only if a stitching type was given at construction; without it `changeStitching` does
   * nothing.
   */
  readonly alphaNode: AlphaNode | undefined;

  private readonly context: Canvas2dVideoContext;

  constructor(
    private readonly track: RemoteVideoTrack,
    stitchingType?: AlphaStitchingType,
  ) {
    const { player, log, userId } = track;
    const name = stitchingType ? this.nameCanvas(stitchingType) : userId;
    // Drawing starts at the lowest rate, 15, until a heartbeat report tells what is decoded.
    const [frameRate] = FRAME_RATES;
    this.context = new Canvas2dVideoContext({ name, logger: log, frameRate });
    const alpha = stitchingType !== undefined;
    this.context.create({ alpha, willReadFrequently: alpha });
    const destination = new VideoDestinationNode(this.context, { name: "remotePlayer" });
    let end: VideoNode = this.context.createVideoPlayerSource(player);
    player.setCanvas(this.context.canvas ?? null);
    if (stitchingType) {
      this.alphaNode = this.createAlphaNode(stitchingType);
      end = end.connect(this.alphaNode);
    }
    end.connect(destination);
    if (!isRequestVideoFrameCallbackSupported())
      track.room.on("heartbeat-report", this.updateFrameRate, this);
  }

  /** Which half is the mask. The shape of what is seen is known only once the picture has come. */
  changeStitching(type: AlphaStitchingType): void {
    const { alphaNode, track, context } = this;
    // The same type is let through while the ratio is still unknown, so that a later call can fill
    // it in.
    if (!alphaNode || (alphaNode.baseRatio && alphaNode.initStat.alphaStitchingType === type))
      return;

    alphaNode.initStat = { alphaStitchingType: type };
    const { videoWidth = 0, videoHeight = 0 } = track.player.element ?? {};
    if (videoWidth && videoHeight) {
      // The picture holds image and mask, so its own ratio is that of two halves. Side by side,
      // 1440 x 1280 gives 1.125 * 0.5 = 0.5625; one above the other, 720 x 2560 gives 0.28125 * 2
      // = 0.5625. Both show a person at 720 x 1280.
      const share = type === AlphaStitchingType.horizontal ? 0.5 : 2;
      alphaNode.baseRatio = (videoWidth / videoHeight) * share;
      alphaNode.onRatioReset();
    }
    if (context.canvas) context.canvas.id = this.nameCanvas(type);
  }

  close(): void {
    const { track, context } = this;
    track.room.off("heartbeat-report", this.updateFrameRate, this);
    // The player may show another canvas by now, which must stay.
    if (track.player.canvas === context.canvas) track.player.setCanvas(null);
    context.destroy();
  }

  private createAlphaNode(alphaStitchingType: AlphaStitchingType): AlphaNode {
    const { track, context } = this;
    // Looks the container up when called, not when created, as the player may get it later. The
    // field `alphaNode` is still empty while the node's constructor runs, hence the second check.
    const findContainer = () => {
      const { container } = track.player;
      if (!container || !this.alphaNode) return;
      this.alphaNode.container = container;
      this.alphaNode.renderCanvas();
    };
    return new AlphaNode(context, track.log, track.shouldBeDraggable, findContainer, {
      alphaStitchingType,
    });
  }

  private nameCanvas(type: AlphaStitchingType): string {
    // Looks up the key that belongs to the value, so the canvas is named "alpha_horizontal_" and
    // the user's id, for example.
    const name = Object.entries(AlphaStitchingType).find(([, value]) => value === type)?.[0];
    return `alpha_${name}_${this.track.userId}`;
  }

  private updateFrameRate(): void {
    const { context, track } = this;
    const decoded = track.decodeFPS;
    // Nothing decoded says nothing about the right rate, so the last one stays.
    if (decoded <= 0) return;

    const distance = (rate: number) => Math.abs(rate - decoded);
    // For 24 decoded pictures the distances are 9, 6, 21 and 36, so 30 is taken. On a tie, as at
    // 22.5, the lower rate stays.
    const nearest = FRAME_RATES.reduce((best, rate) =>
      distance(rate) < distance(best) ? rate : best,
    );
    if (nearest === context.frameRate) return;

    track.log.info(`draw ${nearest} pictures a second, of ${decoded} that are decoded`);
    context.frameRate = nearest;
  }
}
