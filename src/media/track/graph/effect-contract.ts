/*
 * What the plug-ins for backgrounds and beauty, the video manager and the node that draws their
 * effects say to each other.
 */

/** What becomes of everything behind the person. */
export const BackgroundMode = { AS_IT_IS: 0, BLUR: 1, PICTURE: 2, COLOR: 3 } as const;
export type BackgroundMode = (typeof BackgroundMode)[keyof typeof BackgroundMode];

/** Red, green and blue, 0 to 1 each. */
export type Color = readonly [red: number, green: number, blue: number];

export interface VirtualBackgroundOptions {
  type: "blur" | "image" | "color";
  imageUrl?: string;
  /** What isn't given stays as it was. */
  blurLevel?: number;
  enableFaceCentering?: boolean;
  enableEffectOptimization?: boolean;
  /** Green when not given. */
  color?: Color;
  /** Hears that the camera is shown as it is, since nothing can be drawn any more. */
  onAbort?: (error: unknown) => void;
}

/** Each 0 to 1. */
export interface BeautyParams {
  beauty: number;
  brightness: number;
  ruddy: number;
}

/** The module that builds the program which draws all effects at once. */
export interface EffectModule {
  AllIn1: new (gl: WebGL2RenderingContext) => EffectProgram;
}

export interface EffectProgram {
  blurRadius: number;
  mirror: boolean;
  rotation: number;
  vbMode: BackgroundMode;
  setWaterMark(x: number, y: number, width: number, height: number): void;
  setBeauty(beauty: number, brightness: number, ruddy: number, width: number, height: number): void;
  /** Answers the linked program. */
  init(): WebGLProgram;
  close(): void;
}

/** Functions for 4 × 4 matrices, column by column. */
export interface MatrixFunctions {
  create(): Float32Array;
  translate(out: Float32Array, matrix: Float32Array, by: readonly number[]): Float32Array;
  scale(out: Float32Array, matrix: Float32Array, by: readonly number[]): Float32Array;
}

/** Makes the edge between person and background calmer and finer. */
export interface MaskRefiner {
  /** The picture's width by its height. */
  ratio: number;
  init(
    gl: WebGL2RenderingContext,
    positionBuffer: WebGLBuffer,
    texCoordBuffer: WebGLBuffer,
    ratio: number,
  ): void;
  postProcessing(mask: WebGLTexture): WebGLTexture;
  close(): void;
}

/** A picture that lies over the whole of the camera's. */
export interface WatermarkPicture {
  x: number;
  y: number;
  width: number;
  height: number;
  image: HTMLCanvasElement;
}

/** All that the effect node needs to begin. */
export interface EffectOptions {
  input: MediaStreamTrack;
  width: number;
  height: number;
  mirror: boolean;
  rotation: number;
  /** An element is the picture that takes the background's place. */
  bg?: "blur" | "color" | HTMLImageElement;
  waterMark?: WatermarkPicture;
  beautyParams?: BeautyParams;
  blurRadius: number;
  Wasm?: EffectModule;
  enableFaceCentering: boolean;
  enableEffectOptimization: boolean;
  /** Hears that persons can't be told from the background any more. */
  onAbort?: (error: unknown) => void;
  mat4?: MatrixFunctions;
  postProcessing?: MaskRefiner;
  color: Color;
}
