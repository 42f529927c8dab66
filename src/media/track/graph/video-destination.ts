import { TIMER_TYPE } from "../../base/enums.ts";
import { listenerRegistry } from "../../base/listener-registry.ts";
import { TaskTimer } from "../../base/task-timer.ts";
import { UPSIDE_DOWN_PICTURE } from "./gl-program.ts";
import { createGraphError, GraphFailure } from "./graph-error.ts";
import type { VideoContext } from "./video-context.ts";
import { FramePush, VideoNode, type VideoNodeOptions } from "./video-node.ts";

export interface DestinationOptions extends VideoNodeOptions {
  /** With WebGL the first row of a picture lies at the bottom of the canvas, unless it is turned here. */
  mirrorUpAndDown?: boolean;
}

/**
 * Puts a chain's frames on the context's canvas, and sets its pace: with each frame that a source
 * presents, or by a timer while the page is hidden and the browser tells of none.
 */
export class VideoDestinationNode extends VideoNode {
  /** To find out in which frame WebGL fails. */
  checkGLError = false;

  private _intervalId = 0;
  private _sequence = 0;
  /** Stands for whoever waits for the page to be hidden in the registry. */
  private readonly checkVisibilityChange = {};

  constructor(context: VideoContext, { mirrorUpAndDown, ...options }: DestinationOptions = {}) {
    super(context, {
      name: "destination",
      useDefaultProgram: true,
      createTexture: false,
      ...options,
    });
    this.ctx2d = context.ctx2d;
    if (mirrorUpAndDown && context.webgl?.available) this.setTexBuffer(UPSIDE_DOWN_PICTURE);
  }

  start(fps: number): void {
    this.log.info(`${this.name} start render ${fps} fps`);
    this.endPace();
    this._intervalId = TaskTimer.run(TIMER_TYPE.INTERVAL_IN_WORKER, () => this.handleTick(fps), {
      fps,
    });
  }

  override addInput(node: VideoNode): void {
    super.addInput(node);
    this.start(this.context.frameRate);
  }

  override removeInput(node: VideoNode): void {
    super.removeInput(node);
    this.endPace();
  }

  override update(kind: number = FramePush.SOURCE_EVENT): void {
    if (this.state === "closed") return;

    if (this._intervalId) {
      this.endPace();
      if (kind === FramePush.VIDEO_CALLBACK) this.followVideoCallbacks();
    }
    this.requestFrame(this._sequence++);
  }

  override render(sequence: number): boolean {
    if (!this.input?.requestFrame(sequence)) return false;

    this.useProgram();
    this.useBufferFrame();
    this.useInputTexture();
    this.draw();
    this.emit("render", this.gl.canvas);
    return true;
  }

  override resize(width: number, height: number): void {
    super.resize(width, height);
    this.context.setSize(width, height);
  }

  override close(): void {
    super.close();
    this.endPace();
  }

  private handleTick(fps: number): void {
    const { context } = this;
    if (fps !== context.frameRate) this.start(context.frameRate);
    this.requestFrame(this._sequence++);
    if (this.checkGLError && context.webgl?.ctx) this.reportDrawingError(context.webgl.ctx);
  }

  private reportDrawingError(gl: WebGL2RenderingContext): void {
    const error = gl.getError();
    if (error === gl.NO_ERROR) return;

    const message = `${this.name} req ${this._sequence} render ${this.totalFrames} faild ${error}`;
    this.context.destroy(createGraphError(GraphFailure.FRAME_NOT_DRAWN, message));
  }

  /** Also the wait for a hidden page, which would begin a new timer. */
  private endPace(): void {
    if (this._intervalId) TaskTimer.clearTask(this._intervalId);
    this._intervalId = 0;
    listenerRegistry.remove(this.checkVisibilityChange);
  }

  private followVideoCallbacks(): void {
    const { log, name } = this;
    log.info(`${name} use requestVideoFrameCallback`);
    listenerRegistry.create(this.checkVisibilityChange, document).add("visibilitychange", () => {
      if (!document.hidden) return;

      this.start(this.context.frameRate);
      log.info(`${name} use timer`);
    });
  }
}
