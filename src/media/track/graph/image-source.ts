import { listenerRegistry } from "../../base/listener-registry.ts";
import { environment } from "../../base/platform/environment.ts";
import { isRequestVideoFrameCallbackSupported } from "../../base/platform/features.ts";
import type { VideoContext } from "./video-context.ts";
import {
  FramePush,
  isVideoFrame,
  VideoNode,
  type Picture,
  type VideoNodeOptions,
} from "./video-node.ts";

export interface ImageSourceOptions extends VideoNodeOptions {
  /** False: the node keeps its size, and the next one draws the picture itself. Only on 2D contexts. */
  autoResize?: boolean;
}

/** Brings a picture that others change: a still one, a canvas, a playing video or decoded frames. */
export class ImageSourceNode extends VideoNode {
  /** Whether this source may set the pace, with each frame that its video presents. */
  shouldUpdate = true;
  waitingFirstFrame = true;

  private readonly _autoResize: boolean;
  private _lastImage: Picture | undefined;
  private videoCallbackId = 0;
  /** Stands for the listener at the canvas in the registry. */
  private readonly canvasListening = {};

  constructor(context: VideoContext, options: ImageSourceOptions = {}) {
    super(context, { name: "imageSource", ...options });
    this._autoResize = options.autoResize ?? true;
    this.followCanvas(options.image);
  }

  override get image(): Picture | undefined {
    return super.image;
  }

  /** A decoded frame that a newer one replaces is closed. */
  override set image(picture: Picture | undefined) {
    const previous = super.image;
    if (previous === picture) return;

    super.image = picture;
    if (isVideoFrame(previous)) previous.close();
    this.followCanvas(picture);
  }

  /** Asks the playing video to tell of its next frame, and then for a frame from this source on. */
  tryVideoFrameCallback(): void {
    const { image } = this;
    if (!this.shouldUpdate || !isVideoElement(image) || !isRequestVideoFrameCallbackSupported())
      return;

    if (this.videoCallbackId) image.cancelVideoFrameCallback(this.videoCallbackId);
    this.videoCallbackId = document.hidden
      ? 0
      : image.requestVideoFrameCallback(() => this.handleVideoFrame());
  }

  onFirstFrame(): void {
    this.waitingFirstFrame = false;
  }

  override render(_sequence: number): boolean {
    return this.takePicture(true);
  }

  override render2d(_sequence: number): boolean {
    return this.takePicture(false);
  }

  override close(): void {
    super.close();
    listenerRegistry.remove(this.canvasListening);
    const { image } = this;
    if (isVideoFrame(image)) image.close();
    if (this.videoCallbackId && isVideoElement(image))
      image.cancelVideoFrameCallback(this.videoCallbackId);
    this.videoCallbackId = 0;
  }

  private handleVideoFrame(): void {
    this.videoCallbackId = 0;
    if (this.waitingFirstFrame) this.onFirstFrame();
    // Another one may set the pace by now, or a timer, which this would end.
    if (this.shouldUpdate && !document.hidden) this.update(FramePush.VIDEO_CALLBACK);
  }

  /** On iOS 16 a canvas can't be captured and played: its owner tells of each new picture. */
  private followCanvas(picture: Picture | undefined): void {
    if (environment.IOS_MAJOR_VERSION !== 16) return;

    listenerRegistry.remove(this.canvasListening);
    if (picture instanceof HTMLCanvasElement)
      listenerRegistry.create(this.canvasListening, picture).add("rendered", () => this.update());
  }

  private takePicture(shouldUpload: boolean): boolean {
    const { image } = this;
    if (!image) return false;
    if (isVideoElement(image)) this.tryVideoFrameCallback();

    const { width, height } = measure(image);
    if (!width || !height) return false;
    if (isVideoElement(image)) Object.assign(image, { width, height });

    const hasSize = width === this.width && height === this.height;
    const isKnown = image === this._lastImage;
    this._lastImage = image;
    if (isStill(image) && isKnown && hasSize) return true;
    if (!this._autoResize) return true;

    if (shouldUpload) this.upload(image as TexImageSource, hasSize && this.totalFrames > 0);
    if (!hasSize) this.resize(width, height);
    return true;
  }

  /** With room for the picture already, only its pixels change. */
  private upload(picture: TexImageSource, hasRoom: boolean): void {
    const { gl } = this;
    this.useTexture();
    if (hasRoom) gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, gl.RGBA, gl.UNSIGNED_BYTE, picture);
    else gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, picture);
  }
}

function isVideoElement(picture: Picture | undefined): picture is HTMLVideoElement {
  return picture instanceof HTMLVideoElement;
}

/** Such a picture never changes: what was taken once is good for all frames. */
function isStill(picture: Picture): boolean {
  return (
    picture instanceof HTMLImageElement ||
    picture instanceof ImageData ||
    picture instanceof ImageBitmap
  );
}

function measure(picture: Picture): { width: number; height: number } {
  if (isVideoElement(picture)) return { width: picture.videoWidth, height: picture.videoHeight };
  if (isVideoFrame(picture)) return { width: picture.displayWidth, height: picture.displayHeight };
  return { width: Number(picture.width), height: Number(picture.height) };
}
