/*
 * Looks for faces in a small copy of the frame, then converts their boxes back to pixels of the
 * frame itself.
 */
import type { FaceDetector } from "@mediapipe/tasks-vision";

import { SmallPicture } from "./small-picture.ts";
import type { VisionTask } from "./vision-task-registry.ts";

/** In pixels of the frame. */
export interface FaceBox {
  originX: number;
  originY: number;
  width: number;
  height: number;
}

export interface FaceResult {
  detections: readonly { boundingBox: FaceBox }[];
}

export class FaceFinder implements VisionTask<FaceResult> {
  private readonly picture = new SmallPicture();

  constructor(private readonly detector: FaceDetector) {}

  find(frame: HTMLCanvasElement): FaceResult {
    const picture = this.picture.take(frame);
    // A frame of 1280 by 720 is looked at as 256 by 144, so the scale is 5 and an originX of 20
    // becomes 100. One factor serves both axes because the copy keeps the proportions.
    const scale = frame.width / picture.width;
    // A face without a box becomes an empty list here and so drops out.
    const boxes = this.detector
      .detect(picture)
      .detections.flatMap((face) => face.boundingBox ?? []);
    return {
      detections: boxes.map(({ originX, originY, width, height }) => ({
        boundingBox: {
          originX: originX * scale,
          originY: originY * scale,
          width: width * scale,
          height: height * scale,
        },
      })),
    };
  }
}
