import type { VideoProfile } from "../../base/profiles.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { TrackDestinationNode } from "./track-destination.ts";
import type { VideoContext } from "./video-context.ts";

/** How large the small picture is when it was asked to be no smaller than the big one: 160 × 120. */
const FALLBACK_AREA = 160 * 120;

/** Makes the small stream: the shape of the big picture in the area that the small one may take. */
export class SmallDestinationNode extends TrackDestinationNode {
  constructor(
    context: VideoContext,
    public resolution: VideoProfile,
    logger: ScopedLogger,
  ) {
    super(context, { name: "smallDestination", logger });
  }

  override resize(width: number, height: number): void {
    const scale = Math.sqrt((width * height) / this.chooseArea(width, height));
    super.resize(width / scale, height / scale);
  }

  private chooseArea(bigWidth: number, bigHeight: number): number {
    const { width, height } = this.resolution;
    this.log.info(`big res: ${bigWidth}*${bigHeight} small res: ${width}*${height} `);
    if (bigWidth * bigHeight > width * height) return width * height;

    this.log.warn(
      `Small stream resolution is not smaller than big stream, which is invalid. big: ${bigWidth} * ${bigHeight} small: ${width} * ${height}`,
    );
    return FALLBACK_AREA;
  }
}
