import { ImageSegmenter, type MPMask } from "@mediapipe/tasks-vision";

import { createTexture } from "../../../track/graph/gl-program.ts";
import { SmallPicture } from "./small-picture.ts";
import type { VisionTask } from "./vision-task-registry.ts";

/** Where persons are in one frame. Whoever has drawn it closes it. */
export interface PersonResult {
  /** In the red channel: 1 for a person, 0 for the background, the first row on top. */
  confidenceMasks?: readonly [{ getAsWebGLTexture(): WebGLTexture }];
  close(): void;
}

const NO_MASK: PersonResult = { close() {} };

/** Tells persons from the background, for those who draw with the WebGL context of one canvas. */
export class PersonFinder implements VisionTask<PersonResult> {
  private readonly picture = new SmallPicture();
  private readonly gl: WebGL2RenderingContext;

  constructor(
    private readonly segmenter: ImageSegmenter,
    canvas: HTMLCanvasElement,
  ) {
    const gl = canvas.getContext("webgl2");
    if (!gl) throw new Error("masks of persons can only be drawn with WebGL 2");
    this.gl = gl;
  }

  find(frame: HTMLCanvasElement): PersonResult {
    let result = NO_MASK;
    this.segmenter.segment(this.picture.take(frame), ({ confidenceMasks }) => {
      if (confidenceMasks) result = this.draw(confidenceMasks[0]);
    });
    return result;
  }

  private draw(mask: MPMask): PersonResult {
    const { gl } = this;
    const { width, height } = mask;
    const texture = createTexture(gl);
    const values = mask.getAsUint8Array();
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.R8, width, height, 0, gl.RED, gl.UNSIGNED_BYTE, values);
    return {
      confidenceMasks: [{ getAsWebGLTexture: () => texture }],
      close: () => gl.deleteTexture(texture),
    };
  }
}
