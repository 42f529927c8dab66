import type { VideoProfile } from "../../base/profiles.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { Canvas2dVideoContext } from "./canvas-2d-context.ts";
import type { ImageSourceNode } from "./image-source.ts";
import { createPictureSource, waitForPicture } from "./picture-source.ts";
import { SmallDestinationNode } from "./small-destination.ts";

/** The canvas that it is drawn on, or the track that nothing is changed of. */
type BigPicture = HTMLCanvasElement | MediaStreamTrack;

/** Draws the camera's second, smaller picture. Its track stays the same whatever the big one becomes. */
export class SmallStream {
  private readonly context: Canvas2dVideoContext;
  private readonly destination: SmallDestinationNode;
  private picture: BigPicture | undefined;
  private source: ImageSourceNode | undefined;

  constructor(logger: ScopedLogger, profile: VideoProfile) {
    const { frameRate } = profile;
    this.context = new Canvas2dVideoContext({ name: "s", logger, frameRate });
    this.context.create();
    this.destination = new SmallDestinationNode(this.context, profile, logger);
  }

  get track(): MediaStreamTrack | undefined {
    return this.destination.videoTrack;
  }

  async show(picture: BigPicture, profile: VideoProfile): Promise<void> {
    const source = this.picture === picture && this.source ? this.source : this.open(picture);
    await waitForPicture(source);
    if (!this.context.available) return;

    this.context.frameRate = profile.frameRate;
    this.destination.resolution = profile;
    this.source?.disconnect();
    if (source !== this.source) this.source?.close();
    this.source = source;
    this.picture = picture;
    source.connect(this.destination);
    this.destination.requestFrame(0);
  }

  /** Until there is a big picture again, which may come in a moment: whoever sends the track has it still. */
  pause(): void {
    this.source?.disconnect();
    this.source?.close();
    this.source = undefined;
    this.picture = undefined;
  }

  close(): void {
    this.context.destroy();
  }

  private open(picture: BigPicture): ImageSourceNode {
    const isCanvas = picture instanceof HTMLCanvasElement;
    return createPictureSource(
      this.context,
      picture,
      isCanvas ? "smallImageSource" : "smallTrackSource",
    );
  }
}
