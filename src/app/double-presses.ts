/** Fingers take so long for the second press, and stray so far. Of a mouse the browser itself says what a double click is. */
const LONGEST_DOUBLE_TAP_MS = 300;
const FARTHEST_DOUBLE_TAP_PX = 24;

/** A second press would take back the first. */
const SWITCHES = "[aria-expanded], [role=switch]";
const CONTROLS = "button, a, input, textarea, select, [contenteditable=true]";

interface Press {
  readonly control: Element;
  readonly event: MouseEvent;
}

/**
 * Whoever presses twice means one press on what stood there at first. The second goes to nothing that has just come there,
 * such as "Send" in the place of "Stop answering", and closes no menu that the first has opened.
 */
export function ignoreStrayPresses(): void {
  let last: Press | undefined;
  addEventListener(
    "click",
    (event) => {
      // Keys press nothing twice by mistake, and programs mean what they do.
      if (!event.isTrusted || event.detail === 0) return;

      const control = findControl(event.target as Element);
      const isUnmeant = last?.control !== control || control.matches(SWITCHES);
      if (last && isUnmeant && isSecondPress(event, last.event)) {
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      last = { control, event };
    },
    { capture: true },
  );
}

/** A label hands its press on to its field. */
function findControl(target: Element): Element {
  return target.closest("label")?.control ?? target.closest(CONTROLS) ?? target;
}

function isSecondPress(event: MouseEvent, before: MouseEvent): boolean {
  if ((event as PointerEvent).pointerType !== "touch") return event.detail > 1;

  const distance = Math.hypot(event.clientX - before.clientX, event.clientY - before.clientY);
  const lengthMs = event.timeStamp - before.timeStamp;
  return lengthMs < LONGEST_DOUBLE_TAP_MS && distance < FARTHEST_DOUBLE_TAP_PX;
}
