/*
 * Moves an absolutely positioned element with the pointer and reports each new place as a "move"
 * event. A press fixes the starting place, and later positions are that start plus the pointer's
 * whole distance, so errors don't add up.
 */
import { Emitter } from "#common";

import { followPointer, isDrag } from "./pointer-gestures.ts";

export interface MovableOptions {
  /** Only tells where the element would go. */
  readonly calcPositionOnly?: boolean;
  /**
   * Otherwise left and top are held within the container's inner size.
   */
  readonly canExceedContainer?: boolean;
}

/** Lets the user drag an element inside a container. */
export class Movable extends Emitter<{ move: [left: number, top: number] }> {
  private readonly listening = new AbortController();

  constructor(
    private readonly element: HTMLElement,
    private readonly container: HTMLElement = document.body,
    private readonly options: MovableOptions = {},
  ) {
    super();
    // Without touchAction the browser may take a finger's drag for scrolling and cancel the
    // pointer, which ends the gesture.
    Object.assign(element.style, { position: "absolute", cursor: "move", touchAction: "none" });
    element.addEventListener("pointerdown", (press) => this.follow(press), this.listening);
  }

  /** Also takes up a press that began beside the element. */
  follow(press: PointerEvent): void {
    if (press.button !== 0) return;

    press.preventDefault();
    const { left, top } = getComputedStyle(this.element);
    const [originLeft, originTop] = [left, top].map((length) => Number.parseInt(length, 10));
    let isDragged = false;
    followPointer(press, (distanceX, distanceY) => {
      // The event that reaches 5 pixels only sets the flag; the next one moves the element by the
      // full distance, and it may then come back to its start.
      if (isDragged) this.moveTo(originLeft + distanceX, originTop + distanceY);
      else isDragged = isDrag(distanceX, distanceY);
    });
  }

  destroy(): void {
    this.listening.abort();
    this.removeAllListeners();
  }

  private moveTo(wantedLeft: number, wantedTop: number): void {
    // Destroying doesn't end a gesture under way, whose listeners sit on the document.
    if (this.listening.signal.aborted) return;

    const { element, container, options } = this;
    const { canExceedContainer, calcPositionOnly } = options;
    // With 200 pixels of space, 250 becomes 200 and -30 becomes 0. An element larger than its
    // container stays at 0.
    const keepInside = (position: number, space: number) =>
      canExceedContainer ? position : Math.max(0, Math.min(position, space));
    const left = keepInside(wantedLeft, container.clientWidth - element.offsetWidth);
    const top = keepInside(wantedTop, container.clientHeight - element.offsetHeight);
    if (!calcPositionOnly) Object.assign(element.style, { left: `${left}px`, top: `${top}px` });
    this.emit("move", left, top);
  }
}
