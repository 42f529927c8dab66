/** From one tap to the next. Whoever taps again on purpose takes longer, or goes elsewhere. */
const LONGEST_DOUBLE_TAP_MS = 300;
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
  let isByMouse = false;
  /** The press under way counts for nothing. */
  let isStray = false;

  const capture = true;
  const handlePress = (event: PointerEvent): void => {
    isByMouse = event.pointerType === "mouse";
    // Of a mouse the next event tells more.
    isStray = !isByMouse && presses.isStray(event, isSoon);
    if (isStray) event.stopImmediatePropagation();
  };
  const handleRelease = (event: PointerEvent): void => presses.handleRelease(event);
  const handleTouch = (event: TouchEvent): void => {
    // A touch whose end is prevented clicks nothing.
    if (isStray) stop(event);
  };
  const handleMouse = (event: MouseEvent): void => {
    // Clicks by keys, programs and assistive technology come without a press, and are meant.
    if (event.detail === 0) return;

    const isSecond = isByMouse ? isDoubleClick : isSoon;
    if (event.type === "click") isStray = clicks.isStray(event, isSecond) || isStray;
    else if (isByMouse) isStray = presses.isStray(event, isSecond);
    if (isStray) stop(event);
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
  isStray(
    event: MouseEvent,
    isSecond: (event: MouseEvent, before: MouseEvent) => boolean,
  ): boolean {
    const press = { control: findControl(event.target as Element), event };
    const { last } = this;
    if (last && isSecond(event, last.event) && isSamePlace(event, last.event)) {
      if (isUnmeant(press, last)) return true;
    }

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

/** As slow as the user has told the system. */
function isDoubleClick(event: MouseEvent): boolean {
  return event.detail > 1;
}

function isSoon(event: MouseEvent, before: MouseEvent): boolean {
  return event.timeStamp - before.timeStamp < LONGEST_DOUBLE_TAP_MS;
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
