import type { AlphaStitchingType } from "../../base/enums.ts";
import type { ScopedLogger } from "../../base/reports/logger.ts";
import { applyAlphaMask } from "./alpha-mask.ts";
import type { VideoContext } from "./video-context.ts";
import { VideoNode, type Picture } from "./video-node.ts";

const ZOOM_IN = 1.1;
const ZOOM_OUT = 0.9;
const PRIMARY_BUTTON = 0;

/**
 * Shows a person without the room: half of the picture that comes in is the mask of the other half.
 * The view then floats over the page. It can be dragged, zoomed with the wheel, and put back with a
 * double click.
 */
export class AlphaNode extends VideoNode {
  readonly minSize = 320;
  readonly maxSize = 1280;
  /** Width by height of what is seen; unknown until the picture has come. */
  baseRatio: number | undefined;
  baseWidth = 320;
  left = 0;
  top = 0;
  container: HTMLElement | undefined;

  private startDragX = 0;
  private startDragY = 0;
  private handling = new AbortController();

  constructor(
    context: VideoContext,
    logger: ScopedLogger,
    public draggable: boolean,
    /** Gives this node the container of the view, once there is one. */
    private readonly findContainer: () => void,
    public initStat: { alphaStitchingType: AlphaStitchingType },
  ) {
    super(context, {
      name: "alpha",
      logger,
      useDefaultProgram: true,
      useFbo: true,
      create2d: true,
    });
    this.bindDragEvents();
  }

  /** To be called again after `draggable` was changed. */
  bindDragEvents(): void {
    const { canvas } = this.context;
    if (!canvas) return;

    this.handling.abort();
    if (!this.draggable) {
      this.container?.style.removeProperty("left");
      this.container?.style.removeProperty("top");
      return;
    }

    this.handling = new AbortController();
    const { signal } = this.handling;
    canvas.addEventListener("mousedown", (event) => this.followDrag(event), { signal });
    canvas.addEventListener("dblclick", () => this.resetPosition(), { signal });
    canvas.addEventListener("wheel", (event) => this.handleZoom(event), { signal });
    this.renderCanvas();
  }

  override render(sequence: number): boolean {
    if (!this.input?.requestFrame(sequence)) return false;

    this.useProgram();
    this.useBufferFrame();
    this.useInputTexture();
    this.draw();
    return true;
  }

  override draw2d(
    picture: Picture | undefined,
    x: number,
    y: number,
    width: number,
    height: number,
  ): boolean {
    const { ctx2d, context } = this;
    if (!ctx2d || !context.canvas || !super.draw2d(picture, x, y, width, height)) return false;

    const pixels = ctx2d.getImageData(0, 0, width, height);
    const visible = applyAlphaMask(pixels, this.initStat.alphaStitchingType);
    ctx2d.putImageData(pixels, 0, 0);
    context.setSize(visible.width, visible.height);
    context.ctx2d?.clearRect(0, 0, width, height);
    return true;
  }

  renderCanvas(): void {
    const { container, baseRatio, baseWidth, left, top } = this;
    if (!container) {
      this.findContainer();
    } else if (baseRatio && this.draggable) {
      Object.assign(container.style, {
        width: `${baseWidth}px`,
        height: `${baseWidth / baseRatio}px`,
        position: "fixed",
        left: `${left}px`,
        top: `${top}px`,
      });
    }
  }

  onRatioReset(): void {
    this.renderCanvas();
  }

  override close(): void {
    super.close();
    this.baseRatio = undefined;
    this.handling.abort();
  }

  private followDrag(event: MouseEvent): void {
    event.preventDefault();
    // Other buttons may open a menu, and then nobody tells when they are released.
    if (event.button !== PRIMARY_BUTTON) return;

    this.startDrag(event);
    const end = new AbortController();
    const { signal } = end;
    window.addEventListener("mousemove", (move) => this.doDrag(move), { signal });
    window.addEventListener("mouseup", () => end.abort(), { signal });
  }

  private startDrag(event: MouseEvent): void {
    this.startDragX = event.clientX - this.left;
    this.startDragY = event.clientY - this.top;
  }

  private doDrag(event: MouseEvent): void {
    event.preventDefault();
    this.left = event.clientX - this.startDragX;
    this.top = event.clientY - this.startDragY;
    this.renderCanvas();
  }

  private handleZoom(event: WheelEvent): void {
    event.preventDefault();
    const width = this.baseWidth || (this.context.canvas?.clientWidth ?? 0);
    this.baseWidth =
      event.deltaY < 0
        ? Math.min(width * ZOOM_IN, this.maxSize)
        : Math.max(width * ZOOM_OUT, this.minSize);
    this.renderCanvas();
  }

  private resetPosition(): void {
    this.left = 0;
    this.top = 0;
    this.renderCanvas();
  }
}
