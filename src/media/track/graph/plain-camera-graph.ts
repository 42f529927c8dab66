/*
 * Joins a camera with an optional screen and watermark into one picture on a 2D canvas, which
 * leaves as a single track. The context and the destination live from the constructor to `close`,
 * while `show` swaps the sources and rebuilds the nodes between them. A source whose track stays
 * the same is reused, so only new tracks have to be opened. Once the context has ended, `show`
 * changes nothing in the chain.
 */
import type { ScopedLogger } from "../../base/reports/logger.ts";
import type { CameraGraph, CameraLook, CapturedPicture } from "./camera-graph.ts";
import { Canvas2dVideoContext } from "./canvas-2d-context.ts";
import type { WatermarkPicture } from "./effect-contract.ts";
import type { ImageSourceNode } from "./image-source.ts";
import { MixNode } from "./mix-node.ts";
import { createPictureSource, waitForPicture } from "./picture-source.ts";
import type { TrackDestinationNode } from "./track-destination.ts";
import { TransformNode } from "./transform-node.ts";
import type { NodeInfo, Picture, VideoNode } from "./video-node.ts";

interface Source {
  readonly track: MediaStreamTrack;
  readonly node: ImageSourceNode;
}

/** What lies in front has the higher number. */
const Layer = { SCREEN: 0, CAMERA: 1, WATERMARK: 2 } as const;

/** Mirrors and turns the camera's picture, and draws a watermark over it or a screen behind it. */
export class PlainCameraGraph implements CameraGraph {
  readonly kind = "2d";

  private readonly context: Canvas2dVideoContext;
  private readonly destination: TrackDestinationNode;
  private camera: Source | undefined;
  private screen: Source | undefined;
  /** Between the sources and the destination. They are made anew for each look. */
  private steps: VideoNode[] = [];

  constructor(
    private readonly logger: ScopedLogger,
    frameRate: number,
    handleFrame: (picture: Picture) => void,
  ) {
    this.context = new Canvas2dVideoContext({ name: "m", logger, frameRate });
    // Has to come before the destination, which takes its track from the context's canvas in its
    // constructor and looks for it only then.
    this.context.create();
    this.destination = this.context.createVideoTrackDestination({ name: "mainDestination2d" });
    this.destination.on("render", handleFrame);
  }

  get isAvailable(): boolean {
    return this.context.available;
  }

  get canvas(): HTMLCanvasElement | undefined {
    return this.context.canvas;
  }

  get videoTrack(): MediaStreamTrack | undefined {
    return this.destination.videoTrack;
  }

  /** Until new sources have a picture, the old ones are seen. */
  async show(look: CameraLook): Promise<void> {
    // The new sources stay in local variables until the wait is over, so the chain in use goes on
    // drawing undisturbed.
    const camera = this.openSource(look.camera, this.camera, "cameraNodeSource");
    const screen = look.screen && this.openSource(look.screen, this.screen, "screenNodeSource");
    // Only the camera is waited for, and for a second at most. A screen that has no picture yet
    // holds nothing up.
    await waitForPicture(camera.node);
    // The context may have ended during the wait.
    if (!this.isAvailable) return;

    this.context.frameRate = look.frameRate;
    // A reused source is disconnected too, because the step that it leads to is about to close.
    // `openSource` hands back the same object for the same track, so comparing objects is enough
    // to tell which sources are no longer needed and can be closed.
    for (const source of [this.camera, this.screen]) {
      source?.node.disconnect();
      if (source !== camera && source !== screen) source?.node.close();
    }
    for (const step of this.steps) step.close();
    this.camera = camera;
    // `connect` reads the screen from this field, so it must be set first.
    this.screen = screen;
    this.connect(camera.node, look);
    // A canvas that has changed its size is empty until something is drawn.
    this.destination.requestFrame(0);
  }

  getInfo(): NodeInfo {
    return this.destination.getInfo();
  }

  close(): void {
    // The context tells its nodes to close, so they aren't closed one by one here.
    this.context.destroy();
  }

  private openSource(
    { track, width, height }: CapturedPicture,
    present: Source | undefined,
    name: string,
  ): Source {
    if (present?.track === track) return present;

    const node = createPictureSource(this.context, track, name);
    node.resize(width, height);
    return { track, node };
  }

  /**
   * Builds the chain from the camera onward, where `end` is the last node so far. With neither
   * mirror, rotation, watermark nor screen, the camera leads straight to the destination.
   */
  private connect(camera: ImageSourceNode, { mirror, rotation, watermark }: CameraLook): void {
    const { context, logger, destination, screen } = this;
    this.steps = [];
    let end: VideoNode = camera;
    if (mirror || rotation) {
      end = end.connect(new TransformNode(context, logger, mirror, rotation));
      this.steps.push(end);
      this.logger.info(`start mirror ${mirror} rotate ${rotation}`);
    }
    if (watermark || screen) {
      const mix = new MixNode(context, logger);
      this.steps.push(mix);
      // Without sizes in the layout the mix takes those of the input, so a picture that was turned
      // before it comes in with its turned sides.
      end.connect(mix, { zIndex: Layer.CAMERA });
      // Kept among the steps so that the next `show` closes it with them.
      if (watermark) this.steps.push(this.connectWatermark(watermark, mix));
      if (screen) {
        // The camera alone sets the pace.
        screen.node.shouldUpdate = false;
        screen.node.connect(mix, { zIndex: Layer.SCREEN });
      }
      end = mix;
    }
    // Comes last because a mix works out its size from its inputs when it is connected onward.
    end.connect(destination);
  }

  private connectWatermark({ image, ...size }: WatermarkPicture, mix: MixNode): VideoNode {
    // What comes with the watermark is spread last and wins over the values before it.
    const options = { name: "watermarkSource", autoResize: false, ...size };
    const node = this.context.createVideoImageSource(image, options);
    node.connect(mix, { zIndex: Layer.WATERMARK });
    return node;
  }
}
