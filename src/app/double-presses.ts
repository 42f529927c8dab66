/** From one press to the next. Whoever presses again on purpose takes longer, or goes elsewhere. */
const LONGEST_DOUBLE_PRESS_MS = 300;
const FARTHEST_DOUBLE_PRESS_PX = 24;

/** A second press would take back the first. */
const SWITCHES = "[aria-expanded], [aria-pressed], [role=switch], [role=checkbox]";
const CONTROLS = "button, a, input, textarea, select, [contenteditable=true]";

interface Press {
  readonly control: Element;
  readonly event: MouseEvent;
}

/**
 * Whoever presses twice means one press on what stood there at first. The second goes to nothing that has just come there,
 * such as "Send" in the place of "Stop answering", and closes no menu that the first has opened. Likewise a key that is held
 * down too long agrees to no question that it has brought up.
 */
export function ignoreStrayPresses(): void {
  const presses = new PressJudge();
  // On a busy page the second touch comes before the first one's click, and what that click changes later still.
  const clicks = new PressJudge();
  /** What the second press is made with, while it counts for nothing. */
  let strayPointer = "";

  const capture = true;
  const handlePress = (event: PointerEvent): void => {
    strayPointer = presses.isStray(event) ? event.pointerType : "";
    if (strayPointer) event.stopImmediatePropagation();
  };
  const handleRelease = (event: PointerEvent): void => presses.handleRelease(event);
  const handleTouch = (event: TouchEvent): void => {
    // A touch whose end is prevented clicks nothing.
    if (strayPointer === "touch") stop(event);
  };
  const handleMouse = (event: MouseEvent): void => {
    // Clicks by keys, programs and assistive technology come without a press, and are meant.
    if (event.detail === 0) return;

    const isStray = event.type === "click" && clicks.isStray(event);
    if (isStray || strayPointer === "mouse") stop(event);
  };
  /** What had the focus when Enter went down. */
  let keyControl: Element | undefined;
  const handleKey = (event: KeyboardEvent): void => {
    if (event.key !== "Enter") return;

    const control = findControl(event.target as Element);
    if (!event.repeat) keyControl = control;
    else if (control !== keyControl || control.matches(SWITCHES)) stop(event);
  };
  addEventListener("pointerdown", handlePress, { capture });
  addEventListener("pointerup", handleRelease, { capture });
  addEventListener("pointercancel", handleRelease, { capture });
  addEventListener("touchstart", handleTouch, { capture, passive: true });
  addEventListener("touchend", handleTouch, { capture, passive: false });
  addEventListener("mousedown", handleMouse, { capture });
  addEventListener("click", handleMouse, { capture });
  addEventListener("keydown", handleKey, { capture });
}

function stop(event: Event): void {
  event.stopImmediatePropagation();
  if (event.cancelable) event.preventDefault();
}

class PressJudge {
  private last?: Press;

  /** Answers whether this is the second press of two, and not meant for what it meets. */
  isStray(event: MouseEvent): boolean {
    const press = { control: findControl(event.target as Element), event };
    if (this.last && isSecondPress(press, this.last) && isUnmeant(press, this.last)) return true;

    this.last = press;
    return false;
  }

  /** Whoever has moved meanwhile has scrolled or turned a page, and may soon do so again. */
  handleRelease(event: PointerEvent): void {
    const isPress = event.type === "pointerup" && this.last && isSamePlace(event, this.last.event);
    if (!isPress) this.last = undefined;
  }
}

/** A label hands its press on to its field. */
function findControl(target: Element): Element {
  return target.closest("label")?.control ?? target.closest(CONTROLS) ?? target;
}

function isSecondPress({ event }: Press, { event: before }: Press): boolean {
  // Slow hands have told their system how long a double click may take.
  const isDoubleClick = event.detail === 2;
  const isSoon = event.timeStamp - before.timeStamp < LONGEST_DOUBLE_PRESS_MS;
  return (isDoubleClick || isSoon) && isSamePlace(event, before);
}

function isSamePlace(event: MouseEvent, before: MouseEvent): boolean {
  const distance = Math.hypot(event.clientX - before.clientX, event.clientY - before.clientY);
  return distance < FARTHEST_DOUBLE_PRESS_PX;
}

/** Where the first control is still in its place, its neighbours are too: people type emoji that quickly. */
function isUnmeant({ control }: Press, before: Press): boolean {
  if (control === before.control) return control.matches(SWITCHES);

  const { clientX, clientY } = before.event;
  const present = document.elementFromPoint(clientX, clientY);
  return !present || findControl(present) !== before.control;
}
