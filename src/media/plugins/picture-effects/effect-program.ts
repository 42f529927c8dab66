/*
 * Turns the chosen effects into a WebGL program for the shader and its uniforms. Fields and
 * setters only store values; `init` compiles the program and writes all of them at once, so they
 * have to be set before it. `close` frees the program, and `init` may then build another.
 */
import { createPictureProgram } from "../../track/graph/gl-program.ts";
import { BackgroundMode, type EffectProgram } from "../../track/graph/effect-contract.ts";
import { EFFECT_SHADER } from "./effect-shader.ts";

/** One program for everything that can be done to the camera's picture. What is set counts from `init` on. */
export class AllIn1 implements EffectProgram {
  /**
   * The shader multiplies this by 0.02 of the picture's height: 3 gives 6 %, or about 43 pixels of
   * 720.
   */
  blurRadius = 3;
  mirror = false;
  /**
   * In degrees, and a multiple of 90, since `init` divides it into quarter turns: 270 becomes 3.
   */
  rotation = 0;
  vbMode: BackgroundMode = BackgroundMode.AS_IT_IS;

  /**
   * A width of 0 means no watermark: the shader draws one only where the third number is above 0.
   */
  private waterMarkArea = [0, 0, 0, 0];
  /**
   * The keys are the names of the shader's uniforms, which `init` looks up by them, so both must
   * be renamed together.
   */
  private beauty = { smoothness: 0, brightness: 0, rosiness: 0 };
  private program: WebGLProgram | undefined;

  constructor(private readonly gl: WebGL2RenderingContext) {}

  setWaterMark(x: number, y: number, width: number, height: number): void {
    this.waterMarkArea = [x, y, width, height];
  }

  setBeauty(smoothness: number, brightness: number, rosiness: number): void {
    this.beauty = { smoothness, brightness, rosiness };
  }

  init(): WebGLProgram {
    const { gl } = this;
    const program = createPictureProgram(gl, "the camera's effects", EFFECT_SHADER);
    this.program = program;
    const find = (name: string) => gl.getUniformLocation(program, name);
    // Uniforms are written to the program in use, so this has to come before them.
    gl.useProgram(program);
    gl.uniform1i(find("backgroundMode"), this.vbMode);
    gl.uniform1f(find("blurRadius"), this.blurRadius);
    gl.uniform1i(find("isMirrored"), Number(this.mirror));
    gl.uniform1i(find("quarterTurns"), this.rotation / 90);
    gl.uniform4fv(find("waterMarkArea"), this.waterMarkArea);
    for (const [name, strength] of Object.entries(this.beauty)) gl.uniform1f(find(name), strength);
    return program;
  }

  close(): void {
    this.gl.deleteProgram(this.program ?? null);
    this.program = undefined;
  }
}
