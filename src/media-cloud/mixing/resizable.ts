/*
 * Puts handles on an element's edges and corners and resizes it while one is dragged. A press
 * records the box and its limits once; each pointer move then computes a new box from that record
 * and the whole distance, writes it to the element's style and emits "resize". One abort signal
 * serves both to remove the press listeners and to silence a gesture still under way.
 */
import { Emitter } from "#common";

import { type HandlePlace, resizeBox } from "./box-resizing.ts";
import { followPointer } from "./pointer-gestures.ts";

export enum ResizeAnchorMode {
  Both = 0,
  Corner = 1,
  Edge = 2,
}

export interface ResizableOptions {
  readonly keepRatio?: boolean;
  /** Nobody else hears of presses on handles. */
  readonly stopPropagation?: boolean;
  readonly anchorMode?: ResizeAnchorMode;
  readonly canExceedContainer?: boolean;
}

interface Handle extends HandlePlace {
  readonly name: string;
  readonly cursor: string;
}

/**
 * For x, -1 is the left side, 1 the right and 0 the middle; y runs likewise from top to bottom.
 * Both the styling and the resizing read these.
 */
const EDGE_HANDLES: readonly Handle[] = [
  { name: "top", cursor: "n-resize", x: 0, y: -1 },
  { name: "left", cursor: "w-resize", x: -1, y: 0 },
  { name: "right", cursor: "e-resize", x: 1, y: 0 },
  { name: "bottom", cursor: "s-resize", x: 0, y: 1 },
];
const CORNER_HANDLES: readonly Handle[] = [
  { name: "top-left", cursor: "nw-resize", x: -1, y: -1 },
  { name: "top-right", cursor: "ne-resize", x: 1, y: -1 },
  { name: "bottom-left", cursor: "sw-resize", x: -1, y: 1 },
  { name: "bottom-right", cursor: "se-resize", x: 1, y: 1 },
];
const HANDLE_SIZE = 8;
/** Fingers also hit what lies this far beside a handle. */
const FINGER_REACH = 8;
const COLOR = "#1c66e5";

type ResizableEvents = {
  resize: [left: number, top: number, width: number, height: number];
};

/** Gives an element handles by which the user can resize it. */
export class Resizable extends Emitter<ResizableEvents> {
  private readonly listening = new AbortController();
  private readonly handles: HTMLElement[];

  constructor(
    private readonly element: HTMLElement,
    private readonly container: HTMLElement = document.body,
    private readonly options: ResizableOptions = {},
  ) {
    super();
    element.classList.add("qvmr-resizable");
    // The border counts towards the width, so the offsetWidth read at a press can be written back
    // as the style's width without the element growing by 2 pixels.
    Object.assign(element.style, {
      position: "absolute",
      border: `1px solid ${COLOR}`,
      boxSizing: "border-box",
    });
    const { Corner, Edge } = ResizeAnchorMode;
    const { anchorMode } = options;
    // Leaving out the mode gives all eight handles, as Both does. Corners come last, so they lie
    // above the edge handles where a small element makes them overlap.
    const handles = [
      ...(anchorMode === Corner ? [] : EDGE_HANDLES),
      ...(anchorMode === Edge ? [] : CORNER_HANDLES),
    ];
    this.handles = handles.map((handle) => this.createHandle(handle));
    element.append(...this.handles);
  }

  destroy(): void {
    this.listening.abort();
    this.removeAllListeners();
    for (const handle of this.handles) handle.remove();
  }

  private createHandle(handle: Handle): HTMLElement {
    const element = document.createElement("div");
    element.className = `qvmr-resizable-resize-anchor qvmr-resizable-${handle.name}-anchor`;
    styleHandle(element.style, handle);
    // The controller itself serves as the listener's options, because it has a signal property.
    element.addEventListener("pointerdown", (press) => this.follow(press, handle), this.listening);
    return element;
  }

  private follow(press: PointerEvent, handle: Handle): void {
    if (press.button !== 0) return;

    const { element, container, options } = this;
    press.preventDefault();
    // Handles are children of the element, so a press would otherwise bubble up and could also
    // start a Movable on the same element.
    if (options.stopPropagation) press.stopPropagation();
    const { left, top } = getComputedStyle(element);
    const box = {
      left: Number.parseInt(left, 10),
      top: Number.parseInt(top, 10),
      width: element.offsetWidth,
      height: element.offsetHeight,
    };
    // The container is measured at the press, so a change of its size counts only from the next
    // one.
    const limits = {
      keepRatio: options.keepRatio,
      container: options.canExceedContainer
        ? undefined
        : { width: container.clientWidth, height: container.clientHeight },
    };
    followPointer(press, (...distance) => {
      if (this.listening.signal.aborted) return;

      const resized = resizeBox(box, handle, distance, limits);
      // The keys of the result are used as style properties, so they have to stay valid CSS names.
      for (const [side, length] of Object.entries(resized))
        element.style.setProperty(side, `${length}px`);
      this.emit("resize", resized.left, resized.top, resized.width, resized.height);
    });
  }
}

/** Its middle lies on the border of the element. */
function styleHandle(style: CSSStyleDeclaration, { x, y, cursor }: Handle): void {
  const reach = matchMedia("(any-pointer: coarse)").matches ? FINGER_REACH : 0;
  const outside = `-${HANDLE_SIZE / 2}px`;
  const middle = `calc(50% - ${HANDLE_SIZE / 2}px)`;
  // For fingers the transparent border widens the target from 8 to 24 pixels. The negative margin
  // cancels the shift this causes, and the padding-box background keeps the visible square at 8.
  Object.assign(style, {
    position: "absolute",
    boxSizing: "content-box",
    width: `${HANDLE_SIZE}px`,
    height: `${HANDLE_SIZE}px`,
    border: `${reach}px solid transparent`,
    margin: `-${reach}px`,
    background: `${COLOR} padding-box`,
    touchAction: "none",
    cursor,
  });
  // The right handle, with x 1 and y 0, gets right -4px and top calc(50% - 4px).
  style.setProperty(x === 1 ? "right" : "left", x === 0 ? middle : outside);
  style.setProperty(y === 1 ? "bottom" : "top", y === 0 ? middle : outside);
}
