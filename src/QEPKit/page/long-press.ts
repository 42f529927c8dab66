const DEFAULT_DURATION_MS = 800;

export interface LongPressOptions {
  readonly element: HTMLElement;
  readonly onLongPress: (
    event: PointerEvent,
    target: Element | null,
    currentTarget: HTMLElement,
  ) => void;
  readonly options?: {
    readonly duration?: number;
    /** Makes the target the nearest ancestor of the pressed element that matches. */
    readonly eventDelegation?: { readonly subSelector?: string };
  };
}

/** Listens for the element's lifetime. A move, a release or a scroll before the time is up ends the press. */
export function addLongPressEventListener({
  element,
  onLongPress,
  options,
}: LongPressOptions): void {
  if (!element || !onLongPress) throw new Error("addLongPressEventListener missing arguments");

  const { duration = DEFAULT_DURATION_MS, eventDelegation } = options ?? {};
  const endings = ["pointerup", "pointermove", "pointercancel"] as const;

  element.addEventListener("pointerdown", (event) => {
    const pressed = event.target as Element;
    const selector = eventDelegation?.subSelector;
    const target = selector ? pressed.closest(selector) : pressed;

    const timer = setTimeout(() => onLongPress(event, target, element), duration);
    const stop = () => {
      clearTimeout(timer);
      for (const name of endings) element.removeEventListener(name, stop);
    };
    for (const name of endings) element.addEventListener(name, stop);
  });
}
