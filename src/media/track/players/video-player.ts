import { VideoPlayerMode } from "../../base/enums.ts";
import { environment } from "../../base/platform/environment.ts";
import type { FillMode } from "../graph/object-fit.ts";
import { isAutoPlayDialogShown } from "./autoplay-dialog.ts";
import {
  CHROME_WITH_STALE_STREAMS,
  MediaElementPlayer,
  type ElementEvent,
  type PlayerOptions,
  type PlayOptions,
  type TrackEvent,
} from "./media-player.ts";

export interface VideoPlayerOptions extends PlayerOptions {
  container?: HTMLElement | null;
  canvas?: HTMLCanvasElement;
  viewMirror?: boolean;
  objectFit?: FillMode;
}

export const PAUSED_RETRY_COUNT = 5;
/** How long a page may take to move the view to another place. */
const CONTAINER_MOVE_MS = 500;
const FRAME_COUNT_INTERVAL_MS = 2000;
const MIRRORED = "scaleX(-1)";

/** Shows one track in a container of the page: in an element, or in a canvas that others draw. */
export class VideoPlayer extends MediaElementPlayer {
  declare element: HTMLVideoElement | undefined;
  container: HTMLElement | undefined;
  canvas: HTMLCanvasElement | undefined;
  viewMirror: boolean;
  objectFit: FillMode | undefined;
  /** Whether what lies behind the picture shines through. */
  shouldRenderAlpha = false;
  /** The picture as it was last shown. */
  readonly stat = { width: 0, height: 0, fps: 0 };

  private poster = environment.IS_ANDROID ? "noposter" : "";
  private pausedRetryCount = PAUSED_RETRY_COUNT;
  private size = { width: 0, height: 0 };
  private countedElement: HTMLVideoElement | undefined;

  constructor(options: VideoPlayerOptions) {
    super("video", options);
    this.container = options.container ?? undefined;
    this.canvas = options.canvas;
    this.mode = options.canvas ? VideoPlayerMode.CANVAS_FROM_ELEMENT : VideoPlayerMode.ELEMENT;
    this.viewMirror = options.viewMirror ?? false;
    this.objectFit = options.objectFit;
  }

  override get isPlaying(): boolean {
    return (
      this.state === "PLAYING" &&
      !this.element?.paused &&
      this.track?.readyState === "live" &&
      !this.track.muted
    );
  }

  get elementToRender(): HTMLElement | undefined {
    return this.canvas ?? this.element;
  }

  override async play(options?: PlayOptions): Promise<void> {
    if (this.element) this.show();
    else this.initializeElement();
    if (this.mode !== VideoPlayerMode.CANVAS_WITHOUT_ELEMENT) await super.play(options);
  }

  override stop(delayMs = 0): void {
    super.stop(delayMs);
    this.stat.fps = 0;
    this.canvas?.remove();
  }

  override pause(): void {
    super.pause();
    // The stream that it gets when it goes on would begin with a black picture.
    const isRenewed = environment.CHROME_MAJOR_VERSION >= CHROME_WITH_STALE_STREAMS;
    if (isRenewed) this.keepPicture();
  }

  /** Shows what is seen now until the next track brings something. An ended one leaves a black picture. */
  holdPicture(): void {
    if (!this.element || this.mode !== VideoPlayerMode.ELEMENT) return;

    this.keepPicture();
    this.element.srcObject = null;
  }

  setTrack(track: MediaStreamTrack | null): void {
    if (track === this.track) return;

    this.unbindTrackEvents();
    this.track = track;
    this.emit("media-track-changed", track);
    if (!track) return;

    this.bindTrackEvents();
    if (this.element && this.mode !== VideoPlayerMode.CANVAS_WITHOUT_ELEMENT) {
      this.element.srcObject = this.getMediaStream();
      this.element.remove();
    }
    this.show();
  }

  setContainer(container: HTMLElement | null): void {
    this.container = container ?? undefined;
    if (this.track) this.show();
  }

  /** In mode 2 somebody else's pictures take the track's place. */
  setCanvas(
    canvas: HTMLCanvasElement | null,
    mode: number = VideoPlayerMode.CANVAS_FROM_ELEMENT,
  ): void {
    if ((canvas ?? undefined) === this.canvas) return;

    this.canvas?.remove();
    this.canvas = canvas ?? undefined;
    this.mode = canvas ? mode : VideoPlayerMode.ELEMENT;
    if (canvas) this.applyStyle(canvas);
    if (canvas && mode === VideoPlayerMode.CANVAS_WITHOUT_ELEMENT)
      this.setTrack(canvas.captureStream().getVideoTracks()[0]);
    if (canvas) this.element?.remove();
    this.show();
  }

  setViewMirror(isMirrored: boolean): void {
    this.viewMirror = isMirrored;
    const { elementToRender } = this;
    if (elementToRender) elementToRender.style.transform = isMirrored ? MIRRORED : "";
  }

  setObjectFit(fit: FillMode): void {
    this.objectFit = fit;
    const { elementToRender } = this;
    if (elementToRender) elementToRender.style.objectFit = fit;
  }

  setPoster(poster: string): void {
    this.poster = poster;
    if (this.element) this.element.poster = poster;
  }

  /** In pixels of the page. */
  setRect(width: number, height: number): void {
    const style = this.elementToRender?.style;
    if (style) Object.assign(style, { width: `${width}px`, height: `${height}px` });
  }

  /** What is seen now, as a PNG in an address; empty while nothing is seen. */
  getVideoFrame(): string {
    if (this.canvas) return toAddress(this.canvas);
    if (!this.element) return "";

    const canvas = document.createElement("canvas");
    canvas.width = this.element.videoWidth;
    canvas.height = this.element.videoHeight;
    canvas.getContext("2d")?.drawImage(this.element, 0, 0);
    return toAddress(canvas);
  }

  /** Counts the frames that are shown, for as long as the element is there. */
  calculateStat(): void {
    const { element } = this;
    if (!element?.requestVideoFrameCallback || element === this.countedElement) return;

    this.countedElement = element;
    let previous: { time: number; presentedFrames: number } | undefined;
    const countFrames: VideoFrameRequestCallback = (time, { width, height, presentedFrames }) => {
      Object.assign(this.stat, { width, height });
      if (previous) {
        // A new track in the element is counted from the beginning.
        const frames = Math.max(0, presentedFrames - previous.presentedFrames);
        this.stat.fps = Math.round((frames / (time - previous.time)) * 1000);
      }
      previous = { time, presentedFrames };
      setTimeout(request, FRAME_COUNT_INTERVAL_MS);
    };
    const request = () => {
      if (element === this.element) element.requestVideoFrameCallback(countFrames);
    };
    request();
  }

  protected override bindElementEvents(): void {
    super.bindElementEvents();
    if (!this.element) return;

    this.listenToElement("resize", () => this.handleResize());
    this.listenToElement("enterpictureinpicture", () => this.setFloating(true));
    this.listenToElement("leavepictureinpicture", () => this.setFloating(false));
  }

  protected override handleElementEvent(event: ElementEvent): void {
    if (this.mode === VideoPlayerMode.CANVAS_WITHOUT_ELEMENT) return;

    super.handleElementEvent(event);
    if (event === "loadeddata" || event === "loadedmetadata") this.emit(event);
    if (event === "pause") this.handleElementPaused();
  }

  protected override handleTrackEvent(event: TrackEvent): void {
    if (event === "mute") this.stat.fps = 0;
    super.handleTrackEvent(event);
  }

  /** Before anything has come, what was kept the last time is still seen. */
  private keepPicture(): void {
    const picture = this.getVideoFrame();
    if (picture && this.element) this.element.poster = picture;
  }

  private initializeElement(): void {
    const element = document.createElement("video");
    this.element = element;
    if (this.mode !== VideoPlayerMode.CANVAS_WITHOUT_ELEMENT)
      element.srcObject = this.getMediaStream();
    // The sound has a player of its own.
    element.muted = true;
    element.id = `video_${this.id}`;
    element.autoplay = true;
    element.playsInline = true;
    element.poster = this.poster;
    this.applyStyle(element);
    if (this.canvas) this.applyStyle(this.canvas);
    this.show();
    this.bindElementEvents();
    this.calculateStat();
  }

  private show(): void {
    const { container, elementToRender } = this;
    if (container && elementToRender && elementToRender.parentElement !== container)
      container.append(elementToRender);
  }

  private applyStyle({ style }: HTMLElement): void {
    style.width = "100%";
    style.height = "100%";
    style.objectFit = this.objectFit ?? "";
    style.backgroundColor = this.shouldRenderAlpha ? "" : "#000";
    style.transform = this.viewMirror ? MIRRORED : "";
  }

  private handleElementPaused(): void {
    this.stat.fps = 0;
    if (this.container?.isConnected === false) this.watchRemovedContainer(this.container);
    if (this.pausedRetryCount === 0 || isAutoPlayDialogShown() || this.isPausedByUser) return;

    const count = PAUSED_RETRY_COUNT - this.pausedRetryCount + 1;
    this.log.info(`[${count}/${PAUSED_RETRY_COUNT}] ${this.kind} player auto resume when paused`);
    this.pausedRetryCount--;
    void this.doResume();
  }

  /** Browsers pause an element that leaves the page: one that is only moved deserves all its retries. */
  private watchRemovedContainer(container: HTMLElement): void {
    this.log.warn(`${this.kind} player has been remove, element ID: ${container.id}`);
    setTimeout(() => {
      if (!container.isConnected) return;

      this.pausedRetryCount = PAUSED_RETRY_COUNT;
      this.log.info(`view container ${container.id} is in dom, reset pausedRetryCount`);
    }, CONTAINER_MOVE_MS);
  }

  /** The window that floats above the page shows the picture as others see it. */
  private setFloating(isFloating: boolean): void {
    if (this.viewMirror && this.element) this.element.style.transform = isFloating ? "" : MIRRORED;
  }

  private handleResize(): void {
    const { videoWidth: width = 0, videoHeight: height = 0 } = this.element ?? {};
    if (width === this.size.width && height === this.size.height) return;

    this.log.info(`video size changed to ${width}x${height}`);
    this.size = { width, height };
    this.emit("resize", { newWidth: width, newHeight: height });
  }
}

function toAddress(picture: HTMLCanvasElement): string {
  return picture.width > 0 && picture.height > 0 ? picture.toDataURL("image/png") : "";
}
