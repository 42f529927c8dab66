/*
 * Turns the three separate planes of a decoded picture into RGB on the GPU. The constructor ties a
 * sampler to each plane, `resize` allocates the textures, and `render` fills them from `Y`, `U`
 * and `V` and draws. `resize` has to come before the first `render`, because `texSubImage2D` can
 * only write into storage that exists.
 */
import { createTexture, UPSIDE_DOWN_PICTURE } from "./gl-program.ts";
import { VideoNode } from "./video-node.ts";
import type { WebGLVideoContext } from "./webgl-context.ts";

/** Television colours: brightness between 16 and 235, two colour differences around 128. */
const FRAGMENT_SHADER = `#version 300 es
precision highp float;
uniform sampler2D ySampler;
uniform sampler2D uSampler;
uniform sampler2D vSampler;
in vec2 pictureCoordinate;
out vec4 color;

void main() {
  float y = 1.1643828125 * texture(ySampler, pictureCoordinate).r;
  float u = texture(uSampler, pictureCoordinate).r;
  float v = texture(vSampler, pictureCoordinate).r;
  color = vec4(
    y + 1.59602734375 * v - 0.87078515625,
    y - 0.39176171875 * u - 0.81296875 * v + 0.52959375,
    y + 2.017234375 * u - 1.081390625,
    1.0
  );
}`;
/**
 * The order counts: a name's index is its texture unit, its place in `planes` and the index given
 * to `measurePlane`.
 */
const SAMPLERS = ["ySampler", "uSampler", "vSampler"];

/** Draws decoded pictures onto the context's canvas as they leave a decoder: brightness and colours apart. */
export class YuvSourceNode extends VideoNode {
  Y: Uint8Array | undefined;
  /** In half the width and half the height, like `V`. */
  U: Uint8Array | undefined;
  V: Uint8Array | undefined;

  private readonly planes: WebGLTexture[] = [];

  constructor(context: WebGLVideoContext) {
    super(context, {
      name: "yuv-source",
      createTexture: false,
      fragmentShaderSource: FRAGMENT_SHADER,
    });
    // Without a program `planes` stays empty, so `resize` and `close` have no textures to go
    // through.
    if (!this.program) return;

    const { gl, program } = this;
    this.setTexBuffer(UPSIDE_DOWN_PICTURE);
    // `uniform1i` writes to the program in use, so this has to come before the loop.
    this.useProgram();
    for (const [unit, name] of SAMPLERS.entries()) {
      this.planes.push(createTexture(gl));
      gl.uniform1i(gl.getUniformLocation(program, name), unit);
    }
  }

  override resize(width: number, height: number): void {
    super.resize(width, height);
    this.context.setSize(width, height);
    const { gl } = this;
    for (const [index, texture] of this.planes.entries()) {
      const [planeWidth, planeHeight] = this.measurePlane(index);
      const layout = [planeWidth, planeHeight, 0, gl.RED, gl.UNSIGNED_BYTE] as const;
      this.useTextures(texture);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.R8, ...layout, null);
    }
  }

  override render(): boolean {
    const { gl, Y, U, V } = this;
    if (!Y || !U || !V) return false;

    for (const [index, pixels] of [Y, U, V].entries()) {
      const [width, height] = this.measurePlane(index);
      this.useTextures(this.planes[index]);
      const place = [0, 0, 0, width, height] as const;
      gl.texSubImage2D(gl.TEXTURE_2D, ...place, gl.RED, gl.UNSIGNED_BYTE, pixels);
    }
    this.useProgram();
    this.useBufferFrame();
    // The uploads took the planes one at a time; the shader needs the three together, in sampler
    // order.
    this.useTextures(...this.planes);
    gl.viewport(0, 0, this.width, this.height);
    this.draw();
    return true;
  }

  override close(): void {
    const { context, planes } = this;
    // `splice(0)` empties the list, so a second call deletes nothing. The context may be gone
    // already.
    for (const texture of planes.splice(0)) context.webgl?.ctx?.deleteTexture(texture);
    super.close();
  }

  private measurePlane(index: number): [width: number, height: number] {
    const { width, height } = this;
    // Rounded up so that an odd last column or row keeps its colour: 641 by 361 gives 321 by 181.
    return index === 0 ? [width, height] : [Math.ceil(width / 2), Math.ceil(height / 2)];
  }
}
