const DEFAULT_DURATION_MS = 800;
/** After which phones open menus of their own. */
export const MENU_PRESS_MS = 500;
/** No finger lies quite still. */
const STILLNESS_PX = 10;
/** What moves by itself scrolls with each frame; a new message moves the view once. */
const SCROLLS_IN_MOTION = 3;
const MOTION_MS = 200;

export interface LongPressOptions {
  readonly element: HTMLElement;
  /** Whoever answers `false` has done nothing: the release of the finger then clicks as ever. */
  readonly onLongPress: (
    event: PointerEvent,
    target: Element,
    currentTarget: HTMLElement,
  ) => unknown;
  readonly options?: {
    readonly duration?: number;
    /** Makes the target the nearest ancestor of the pressed element that matches. Without one, nothing is pressed. */
    readonly eventDelegation?: { readonly subSelector?: string };
  };
}

/**
 * Listens for the element's lifetime to fingers, which have no second button. A move or a release before the time is up
 * ends the press, and a finger that stops a moving list means none. Some browsers have a menu event for fingers as well: it
 * isn't needed where this listens.
 */
export function addLongPressEventListener({
  element,
  onLongPress,
  options,
}: LongPressOptions): void {
  if (!element || !onLongPress) throw new Error("addLongPressEventListener missing arguments");

  const { duration = DEFAULT_DURATION_MS, eventDelegation } = options ?? {};
  let endPress: (() => void) | undefined;
  let isAnswered = false;
  /** The latest first. */
  let scrollTimes: readonly number[] = [];

  element.addEventListener("pointerdown", (event) => {
    const isSecondFinger = endPress !== undefined;
    endPress?.();
    isAnswered = false;
    const pressed = event.target as Element;
    const selector = eventDelegation?.subSelector;
    const target = selector ? pressed.closest(selector) : pressed;
    if (event.pointerType === "mouse" || isSecondFinger || !target) return;

    // Under a finger that lies still, others can move the list.
    const isStop = scrollTimes[SCROLLS_IN_MOTION - 1] > event.timeStamp - MOTION_MS;
    const ending = new AbortController();
    const { signal } = ending;
    const end = (): void => {
      clearTimeout(timer);
      ending.abort();
      endPress = undefined;
    };
    const timer = setTimeout(() => {
      end();
      isAnswered = !isStop && onLongPress(event, target, element) !== false;
    }, duration);
    endPress = end;
    element.addEventListener("pointerup", end, { signal });
    element.addEventListener("pointercancel", end, { signal });
    element.addEventListener("pointermove", (move) => isFar(move, event) && end(), { signal });
  });

  element.addEventListener(
    "scroll",
    ({ timeStamp }) => {
      scrollTimes = [timeStamp, ...scrollTimes.slice(0, SCROLLS_IN_MOTION - 1)];
    },
    { passive: true },
  );
  element.addEventListener("touchend", (event) => {
    if (isAnswered && event.cancelable) event.preventDefault();
    isAnswered = false;
  });
  const ignoreDuringPress = (event: Event): void => {
    if (!endPress && !isAnswered) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  element.addEventListener("contextmenu", ignoreDuringPress, { capture: true });
}

function isFar(event: PointerEvent, start: PointerEvent): boolean {
  const distance = Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY);
  return distance > STILLNESS_PX;
}
