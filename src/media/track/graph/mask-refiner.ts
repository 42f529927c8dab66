/*
 * Refines a person's mask on the GPU in a chain of shader passes, each drawn into a new texture.
 * init() must come first, as it builds the programs that the passes use. postProcessing() blends
 * the mask with the one kept from the frame before, shrinks it, and then repeats the median, edge
 * and border passes. The blended mask is kept until the next call or close(); the context and the
 * buffers belong to the caller and aren't deleted here.
 */
import type { MaskRefiner } from "./effect-contract.ts";
import {
  createFramebuffer,
  createPictureProgram,
  createTexture,
  setAttributes,
} from "./gl-program.ts";
import { MASK_STEPS } from "./mask-shaders.ts";

type Step = keyof typeof MASK_STEPS;

const WIDE_RATIO = 16 / 9;
const WIDTH = 640;
const BORDER_ROUNDS = 3;
/** The camera's picture keeps its place before them. */
const FIRST_UNIT = 1;

/** Calms a person's mask from frame to frame, and gives it a smooth, soft edge. */
export class MaskPostProcessing implements MaskRefiner {
  ratio = 4 / 3;

  private drawing:
    | {
        gl: WebGL2RenderingContext;
        positionBuffer: WebGLBuffer;
        texCoordBuffer: WebGLBuffer;
        programs: ReadonlyMap<Step, WebGLProgram>;
      }
    | undefined;
  private lastMask: WebGLTexture | undefined;

  init(
    gl: WebGL2RenderingContext,
    positionBuffer: WebGLBuffer,
    texCoordBuffer: WebGLBuffer,
    ratio: number,
  ): void {
    // Has to run before `drawing` is replaced, because old textures and programs are deleted
    // through the old context.
    this.close();
    this.ratio = ratio;
    const steps = Object.keys(MASK_STEPS) as Step[];
    const programs = new Map(steps.map((step) => [step, createStepProgram(gl, step)]));
    this.drawing = { gl, positionBuffer, texCoordBuffer, programs };
  }

  /** The given mask is used up. Whoever gets the new one releases it. */
  postProcessing(mask: WebGLTexture): WebGLTexture {
    // A value going from 0.5 to 0.6 becomes only 0.505, while one going from 0.2 to 0.9 is taken
    // at once.
    const calm = this.draw("temporal", mask, this.lastMask);
    this.release(mask, this.lastMask);
    // Not released below: each border round reads it, and so does the next frame.
    this.lastMask = calm;

    let refined = this.draw("erosion", calm);
    for (let round = 0; round < BORDER_ROUNDS; round++) {
      const even = this.draw("median", refined);
      const edge = this.draw("edge", even);
      this.release(refined);
      refined = this.draw("border", even, edge, calm);
      this.release(even, edge);
    }
    return refined;
  }

  close(): void {
    this.release(this.lastMask);
    this.lastMask = undefined;
    for (const program of this.drawing?.programs.values() ?? [])
      this.drawing?.gl.deleteProgram(program);
    this.drawing = undefined;
  }

  private draw(step: Step, ...inputs: (WebGLTexture | undefined)[]): WebGLTexture {
    if (!this.drawing) throw new Error("the mask can't be refined before init");

    const { gl, positionBuffer, texCoordBuffer, programs } = this.drawing;
    // Only exactly 16 / 9 gives 640 x 360; other ratios give 640 x 480.
    const height = WIDTH / (this.ratio === WIDE_RATIO ? WIDE_RATIO : 4 / 3);
    const output = createTexture(gl);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, WIDTH, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
    const framebuffer = createFramebuffer(gl, output);
    for (const [index, input] of inputs.entries()) {
      // The order of the inputs must be that in MASK_STEPS, since createStepProgram() ties each
      // name to its unit.
      gl.activeTexture(gl.TEXTURE0 + FIRST_UNIT + index);
      gl.bindTexture(gl.TEXTURE_2D, input ?? null);
    }
    setAttributes(gl, [positionBuffer, texCoordBuffer]);
    gl.useProgram(programs.get(step) ?? null);
    gl.viewport(0, 0, WIDTH, height);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    gl.bindFramebuffer(gl.FRAMEBUFFER, null);
    // The texture outlives the framebuffer it was attached to.
    gl.deleteFramebuffer(framebuffer);
    return output;
  }

  private release(...textures: (WebGLTexture | undefined)[]): void {
    for (const texture of textures) this.drawing?.gl.deleteTexture(texture ?? null);
  }
}

function createStepProgram(gl: WebGL2RenderingContext, step: Step): WebGLProgram {
  const { inputs, source } = MASK_STEPS[step];
  const program = createPictureProgram(gl, `the ${step} of masks`, source);
  // Uniforms are set on the program in use, and keep their values for later draws.
  gl.useProgram(program);
  for (const [index, input] of inputs.entries())
    gl.uniform1i(gl.getUniformLocation(program, input), FIRST_UNIT + index);
  return program;
}
