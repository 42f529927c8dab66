import { listenerRegistry } from "../../base/listener-registry.ts";
import { environment } from "../../base/platform/environment.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { INIT, StateMachine, type StateEvents } from "../../base/state-machine.ts";
import {
  compileShader,
  createFramebuffer,
  createTexture,
  isProgramLinked,
  linkProgram,
  setAttributes,
  UPRIGHT_PICTURE,
  WHOLE_SURFACE,
} from "./gl-program.ts";
import { createGraphError, GraphFailure } from "./graph-error.ts";
import type { VideoContext } from "./video-context.ts";

export type Picture = CanvasImageSource | ImageData;
export type Surface = HTMLCanvasElement | OffscreenCanvas;
export type SurfaceContext2d = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/** Why frames are pushed through the graph. */
export const FramePush = { SOURCE_EVENT: 0, VIDEO_CALLBACK: 1 } as const;

export interface VideoNodeOptions {
  name?: string;
  /** The context's own one when not given. */
  logger?: ScopedLogger;
  /** Whether the node takes on the size of its input; true when not given. */
  matchInputSize?: boolean;
  /** The canvas's size when not given. */
  width?: number;
  height?: number;
  image?: Picture;
  /** On a 2D context: a canvas of the node's own. */
  create2d?: boolean;
  /** On WebGL: a texture for the node's frame; true when not given. */
  createTexture?: boolean;
  /** On WebGL: a way to draw into that texture. */
  useFbo?: boolean;
  useDefaultProgram?: boolean;
  vertexShaderSource?: string;
  fragmentShaderSource?: string;
}

export interface NodeInfo {
  parent: NodeInfo | NodeInfo[] | undefined;
  totalFrames: number;
  x: number;
  y: number;
  width: number;
  height: number;
  timestamp: number;
  fps: number;
  name: string;
  /** How many milliseconds the last frame took. */
  cost?: number;
}

export interface VideoNodeEvents extends StateEvents {
  connected: [previous: string];
  closed: [previous: string];
  render: [picture: Picture];
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * One step on a picture's way from a source to a destination. Frames are pulled: the destination
 * asks its input, which asks its own, and each that got a frame draws it for the next one.
 */
export abstract class VideoNode extends StateMachine<VideoNodeEvents> {
  static readonly RENDER = "render";

  readonly name: string;
  readonly log: ScopedLogger;
  readonly matchInputSize: boolean;
  input: VideoNode | undefined;
  output: VideoNode | undefined;
  width: number;
  height: number;
  x = 0;
  y = 0;
  totalFrames = 0;
  cost = 0;
  lastInfo: NodeInfo | undefined;

  ctx2d: SurfaceContext2d | undefined;
  texture: WebGLTexture | undefined;
  fbo: WebGLFramebuffer | undefined;
  program: WebGLProgram | undefined;
  vertexShader: WebGLShader | undefined;
  fragmentShader: WebGLShader | undefined;
  positionBuffer: WebGLBuffer | undefined;
  texCoordBuffer: WebGLBuffer | undefined;

  private picture: Picture | undefined;
  private surface: Surface | undefined;
  private readonly webgl: WebGL2RenderingContext | undefined;

  constructor(
    readonly context: VideoContext,
    options: VideoNodeOptions = {},
  ) {
    super("VideoNode");
    this.name = options.name ?? "";
    this.log = options.logger ?? context.log;
    this.matchInputSize = options.matchInputSize ?? true;
    this.width = options.width || context.width;
    this.height = options.height || context.height;
    this.picture = options.image;
    this.webgl = context.webgl?.ctx;

    if (context.ctx2d && options.create2d) this.createSurface();
    if (this.webgl && !this.tryToPrepareDrawing(options)) return;
    listenerRegistry.create(this, context).add("disconnect", () => this.close());
  }

  /** What the next node draws on a 2D context. */
  get image(): Picture | undefined {
    return this.picture;
  }

  set image(picture: Picture | undefined) {
    this.picture = picture;
  }

  /** Draws the next frame with WebGL. Answers whether there was one. */
  abstract render(sequence: number): boolean;

  /** The same on a 2D context. */
  render2d(sequence: number): boolean {
    const { input } = this;
    if (!input?.requestFrame(sequence)) return false;

    return this.draw2d(input.image, 0, 0, this.width, this.height);
  }

  requestFrame(sequence: number): boolean {
    const startTime = performance.now();
    const isProduced = this.webgl ? this.render(sequence) : this.render2d(sequence);
    if (!isProduced) return false;

    this.totalFrames++;
    this.cost = performance.now() - startTime;
    return true;
  }

  /** Asks the destination for a frame because this end has something new. */
  update(kind: number = FramePush.SOURCE_EVENT): void {
    this.output?.update(kind);
  }

  /** Answers the next node, so that a chain is built from left to right. The details are for its `addInput`. */
  connect<Next extends VideoNode>(next: Next, ...details: unknown[]): Next {
    return this.changeStateNow({ action: "connect", from: [INIT], to: "connected" }, () => {
      next.addInput(this, ...details);
      this.output = next;
      return next;
    });
  }

  disconnect(...details: unknown[]): void {
    const transition = { action: "disconnect", from: ["connected"], to: INIT };
    this.changeStateNow({ ...transition, ignoreError: true }, () => {
      this.output?.removeInput(this, ...details);
      this.output = undefined;
    });
  }

  addInput(node: VideoNode, ..._details: unknown[]): void {
    this.input = node;
    if (this.matchInputSize && node.width && node.height) this.resize(node.width, node.height);
  }

  removeInput(_node: VideoNode, ..._details: unknown[]): void {
    this.input = undefined;
  }

  /** A change runs down to the destination, and with it to the canvas. */
  resize(width: number, height: number): void {
    if (width === this.width && height === this.height) return;

    this.width = width;
    this.height = height;
    if (this.surface) Object.assign(this.surface, { width, height });
    if (this.texture && this.fbo) this.allocateTexture(this.texture);
    if (this.output?.matchInputSize) this.output.resize(width, height);
  }

  /** Reads the whole chain up to its sources. */
  getInfo(): NodeInfo {
    const { totalFrames, x, y, width, height, name, cost } = this;
    const timestamp = Date.now();
    const previous = this.lastInfo ?? { totalFrames: 0, timestamp: 0 };
    const seconds = (timestamp - previous.timestamp) / 1000;
    const fps = seconds > 0 ? Math.floor((totalFrames - previous.totalFrames) / seconds) : 0;
    const parent = this.input?.getInfo();
    this.lastInfo = { parent, totalFrames, x, y, width, height, timestamp, fps, name, cost };
    return this.lastInfo;
  }

  close(): void {
    const success = () => this.removeAllListeners();
    this.changeStateNow({ action: "close", from: [], to: "closed", success }, () => {
      listenerRegistry.remove(this);
      this.output?.removeInput(this);
      this.output = undefined;
      this.input?.disconnect();
      this.releaseDrawing();
      if (this.surface) Object.assign(this.surface, { width: 0, height: 0 });
      this.ctx2d = undefined;
    });
  }

  /** Without all four sides of the source rectangle the whole picture is drawn. */
  draw2d(
    picture: Picture | undefined,
    dx: number,
    dy: number,
    dWidth: number,
    dHeight: number,
    sx?: number,
    sy?: number,
    sWidth?: number,
    sHeight?: number,
  ): boolean {
    const { ctx2d } = this;
    if (!ctx2d || !picture) return false;

    const source =
      sx === undefined || sy === undefined || sWidth === undefined || sHeight === undefined
        ? undefined
        : ([sx, sy, sWidth, sHeight] as const);
    if (isImageData(picture)) {
      if (source) ctx2d.putImageData(picture, dx, dy, ...source);
      else ctx2d.putImageData(picture, dx, dy);
      this.emit("render", ctx2d.canvas);
      return true;
    }

    if (source) ctx2d.drawImage(picture, ...source, dx, dy, dWidth, dHeight);
    else ctx2d.drawImage(picture, dx, dy, dWidth, dHeight);
    this.emit("render", picture);
    if (isVideoFrame(picture)) picture.close();
    return true;
  }

  drawBackGround2d(fillStyle: string): void {
    const { ctx2d } = this;
    if (!ctx2d) return;

    ctx2d.save();
    ctx2d.fillStyle = fillStyle;
    ctx2d.fillRect(0, 0, this.width, this.height);
    ctx2d.restore();
  }

  /** Only nodes on a WebGL context have it. */
  protected get gl(): WebGL2RenderingContext {
    if (!this.webgl) throw new Error(`the node "${this.name}" doesn't draw with WebGL`);
    return this.webgl;
  }

  useTexture(): void {
    this.useTextures(this.texture);
  }

  useInputTexture(): void {
    this.useTextures(this.input?.texture);
  }

  /** Each goes to the unit of its place in the list. */
  useTextures(...textures: (WebGLTexture | undefined)[]): void {
    const { gl } = this;
    for (const [unit, texture] of textures.entries()) {
      if (!texture) continue;
      gl.activeTexture(gl.TEXTURE0 + unit);
      gl.bindTexture(gl.TEXTURE_2D, texture);
    }
  }

  useProgram(): void {
    this.gl.useProgram(this.program ?? null);
  }

  /** What is drawn next goes into the own texture, or onto the canvas when there is no way into it. */
  useBufferFrame(): void {
    this.gl.bindFramebuffer(this.gl.FRAMEBUFFER, this.fbo ?? null);
  }

  createBuffer(values: readonly number[]): WebGLBuffer {
    const buffer = this.gl.createBuffer();
    this.changeBufferData(buffer, values);
    return buffer;
  }

  setTexBuffer(values: readonly number[]): void {
    if (this.texCoordBuffer) this.changeBufferData(this.texCoordBuffer, values);
  }

  setPosBuffer(values: readonly number[]): void {
    if (this.positionBuffer) this.changeBufferData(this.positionBuffer, values);
  }

  changeBufferData(buffer: WebGLBuffer, values: readonly number[]): void {
    const { gl } = this;
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
    gl.bufferData(gl.ARRAY_BUFFER, new Float32Array(values), gl.STATIC_DRAW);
  }

  /** Each is read by the attribute of its place in the list. */
  setAttributes(...buffers: (WebGLBuffer | undefined)[]): void {
    setAttributes(this.gl, buffers);
  }

  draw(positions = this.positionBuffer, textureCoordinates = this.texCoordBuffer): void {
    this.setAttributes(positions, textureCoordinates);
    this.gl.drawArrays(this.gl.TRIANGLE_STRIP, 0, 4);
  }

  createTexture(source: TexImageSource): WebGLTexture {
    const { gl } = this;
    const texture = createTexture(gl);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, source);
    return texture;
  }

  /** What is drawn next goes into the texture. */
  createFramebuffer(texture: WebGLTexture): WebGLFramebuffer {
    return createFramebuffer(this.gl, texture);
  }

  /** A pixel of this node as the place that a vertex takes. */
  getVertexPoint(x: number, y: number): [x: number, y: number] {
    return [(x / this.width) * 2 - 1, (y / this.height) * 2 - 1];
  }

  /** The positions that draw a picture into the rectangle. */
  layout2texCoords({ x, y, width, height }: Rectangle): number[] {
    return [
      ...this.getVertexPoint(x, y),
      ...this.getVertexPoint(x + width, y),
      ...this.getVertexPoint(x, y + height),
      ...this.getVertexPoint(x + width, y + height),
    ];
  }

  private createSurface(): void {
    const { willReadFrequently } = this.context;
    this.surface = createSurface(this.width, this.height);
    this.ctx2d = this.surface.getContext("2d", { willReadFrequently }) as SurfaceContext2d;
    this.picture = this.surface;
  }

  /** A failure ends the whole context, and this node with it: a subclass has nothing to close yet. */
  private tryToPrepareDrawing(options: VideoNodeOptions): boolean {
    try {
      this.prepareDrawing(options);
      return true;
    } catch (error) {
      const message = `create video node ${this.name} error ${String(error)}`;
      this.context.destroy(createGraphError(GraphFailure.NODE_NOT_CREATED, message));
      VideoNode.prototype.close.call(this);
      return false;
    }
  }

  private prepareDrawing(options: VideoNodeOptions): void {
    this.texCoordBuffer = this.createBuffer(UPRIGHT_PICTURE);
    this.positionBuffer = this.createBuffer(WHOLE_SURFACE);
    if (options.createTexture ?? true) this.texture = createTexture(this.gl);
    if (options.useFbo && this.texture) {
      this.allocateTexture(this.texture);
      this.fbo = this.createFramebuffer(this.texture);
    }
    if (options.useDefaultProgram) this.program = this.context.webgl?.defaultProgam;
    else if (options.vertexShaderSource || options.fragmentShaderSource)
      this.createProgram(options);
  }

  private createProgram({ vertexShaderSource, fragmentShaderSource }: VideoNodeOptions): void {
    const { gl } = this;
    if (vertexShaderSource)
      this.vertexShader = compileShader(gl, gl.VERTEX_SHADER, vertexShaderSource);
    if (fragmentShaderSource)
      this.fragmentShader = compileShader(gl, gl.FRAGMENT_SHADER, fragmentShaderSource);
    const vertexShader = this.vertexShader ?? this.context.webgl?.defaultVShader;
    const fragmentShader = this.fragmentShader ?? this.context.webgl?.defaultFShader;
    if (!vertexShader || !fragmentShader) throw new Error("the context has no shaders");

    this.program = linkProgram(gl, vertexShader, fragmentShader);
    if (!isProgramLinked(gl, this.program))
      throw new Error(gl.getProgramInfoLog(this.program) ?? "the program can't be linked");
  }

  private allocateTexture(texture: WebGLTexture): void {
    const { gl, width, height } = this;
    this.useTextures(texture);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
  }

  private releaseDrawing(): void {
    const { webgl } = this;
    if (!webgl) return;

    webgl.deleteBuffer(this.positionBuffer ?? null);
    webgl.deleteBuffer(this.texCoordBuffer ?? null);
    webgl.deleteFramebuffer(this.fbo ?? null);
    webgl.deleteTexture(this.texture ?? null);
    webgl.deleteShader(this.vertexShader ?? null);
    webgl.deleteShader(this.fragmentShader ?? null);
    if (this.program !== this.context.webgl?.defaultProgam)
      webgl.deleteProgram(this.program ?? null);
  }
}

/** On iOS 16 pictures that were drawn apart from the page come out black. */
function createSurface(width: number, height: number): Surface {
  if ("OffscreenCanvas" in globalThis && environment.IOS_MAJOR_VERSION !== 16)
    return new OffscreenCanvas(width, height);
  return Object.assign(document.createElement("canvas"), { width, height });
}

function isImageData(picture: Picture): picture is ImageData {
  return picture instanceof ImageData;
}

export function isVideoFrame(picture: Picture | undefined): picture is VideoFrame {
  return "VideoFrame" in globalThis && picture instanceof VideoFrame;
}
