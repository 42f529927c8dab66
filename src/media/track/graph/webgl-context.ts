/*
 * Owns a WebGL2 context together with its canvas, a default shader program and, on request, a
 * second canvas for plain copies. `create` sees to the canvas first, because the context and the
 * listener for its loss depend on it. A lost context leads to `destroy` with an error. The
 * overridden hooks supply what is particular to WebGL: which ends are counted, what is given back
 * and which event tells of a loss.
 */
import type { CoreRtcError } from "../../base/errors/core-rtc-error.ts";
import { listenerRegistry } from "../../base/listener-registry.ts";
import { GraphKVKey } from "../../base/reports/counter-keys.ts";
import { kvStatManager } from "../../base/reports/counters.ts";
import {
  compileShader,
  DEFAULT_FRAGMENT_SHADER,
  DEFAULT_VERTEX_SHADER,
  isProgramLinked,
  linkProgram,
} from "./gl-program.ts";
import { createGraphError, GraphFailure } from "./graph-error.ts";
import { setCanvasSize, VideoContext } from "./video-context.ts";

/** Rather none than one that is as slow as it is hungry. */
const SETTINGS: WebGLContextAttributes = {
  alpha: true,
  antialias: false,
  premultipliedAlpha: false,
  preserveDrawingBuffer: false,
  depth: false,
  stencil: false,
  failIfMajorPerformanceCaveat: true,
  powerPreference: "low-power",
};

export class WebGLVideoContext extends VideoContext {
  static readonly UNAVAILABLE = "unavailable";

  ctx: WebGL2RenderingContext | undefined;
  defaultVShader: WebGLShader | undefined;
  defaultFShader: WebGLShader | undefined;
  defaultProgam: WebGLProgram | undefined;
  /** A plain copy of each frame, for browsers that can't capture the WebGL canvas. */
  _canvas2d: HTMLCanvasElement | undefined;

  override get canvas(): HTMLCanvasElement | undefined {
    return this._canvas2d ?? this.surface;
  }

  /** The canvas that WebGL itself draws on. */
  get webglCanvas(): HTMLCanvasElement | undefined {
    return this.surface;
  }

  override get webgl(): this {
    return this;
  }

  create(hasCopy = false): void {
    this.createWith("webgl", GraphKVKey.WEBGL_CONTEXT_CREATED, () => {
      // A canvas left by `release` is used again; a new one is made when there is none.
      this.surface ??= this.createCanvas();
      if (hasCopy) this._canvas2d = document.createElement("canvas");
      const gl = this.surface.getContext("webgl2", SETTINGS);
      if (!gl) throw createGraphError(GraphFailure.NO_DRAWING_CONTEXT, "webgl2 not supported");

      this.ctx = gl;
      this.createDefaultProgram(gl);
      listenerRegistry.create(this, this.surface).add("webglcontextlost", () => {
        this.destroy(createGraphError(GraphFailure.CONTEXT_LOST, "webgl context lost"));
      });
    });
  }

  override setSize(width: number, height: number): void {
    // The viewport doesn't follow the canvas size by itself, so without this call drawing would
    // keep to the old area.
    this.ctx?.viewport(0, 0, width, height);
    super.setSize(width, height);
    if (this._canvas2d) setCanvasSize(this._canvas2d, width, height);
  }

  /**
   * An end without an error isn't counted as a failure.
   */
  protected override countDestruction(error: CoreRtcError | undefined): void {
    if (error) kvStatManager.addFailedEvent({ key: GraphKVKey.WEBGL_CONTEXT_DESTROYED, error });
  }

  /** A page has only few contexts. The canvas of one that is given back can't be drawn on again: the next takes its place. */
  protected override release(): void {
    // The listener goes first: `loseContext` raises `webglcontextlost` too, which would otherwise
    // call `destroy` for a loss that was intended.
    listenerRegistry.remove(this);
    this.ctx?.getExtension("WEBGL_lose_context")?.loseContext();
    this.ctx = undefined;
    // `cloneNode` copies the element with its width and height, but neither its pixels nor its
    // context.
    this.surface = this.surface?.cloneNode() as HTMLCanvasElement | undefined;
  }

  protected override reportLoss(error: CoreRtcError): void {
    this.emit(WebGLVideoContext.UNAVAILABLE, error);
  }

  private createDefaultProgram(gl: WebGL2RenderingContext): void {
    this.defaultVShader = compileShader(gl, gl.VERTEX_SHADER, DEFAULT_VERTEX_SHADER);
    this.defaultFShader = compileShader(gl, gl.FRAGMENT_SHADER, DEFAULT_FRAGMENT_SHADER);
    this.defaultProgam = linkProgram(gl, this.defaultVShader, this.defaultFShader);
    // A program that can't be linked is logged and doesn't throw, so `create` goes on.
    if (!isProgramLinked(gl, this.defaultProgam))
      this.log.error(
        "the default program can't be linked",
        gl.getProgramInfoLog(this.defaultProgam),
      );
  }
}
