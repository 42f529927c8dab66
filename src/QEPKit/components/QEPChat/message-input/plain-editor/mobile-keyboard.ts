/** Keyboards slide in: the first look may come too early. */
const FOCUS_SCROLL_DELAYS_MS = [300, 1_000];
const SMALLEST_CHANGE_PX = 10;
const INPUT_SCROLL_DELAY_MS = 200;
const ROOT_SCROLL_DELAY_MS = 100;
const ROOT_SETTLING_MS = 250;
const ROOM_ABOVE_KEYBOARD_PX = 50;

type FocusScroll = "none" | "page" | "target";

/**
 * Keeps the editing area in view when a phone's keyboard covers the lower part of the page. Answers how to end it.
 */
export function installMobileInputScroll(input: HTMLElement, target = input): () => void {
  const { userAgent } = navigator;
  const focusScroll = getFocusScroll(userAgent);
  let timers: ReturnType<typeof setTimeout>[] = [];
  const cancel = (): void => timers.forEach(clearTimeout);
  const handleFocus = (): void => {
    cancel();
    timers = FOCUS_SCROLL_DELAYS_MS.map((delay) =>
      setTimeout(() => scrollOnFocus(focusScroll, target), delay),
    );
  };
  input.addEventListener("focusin", handleFocus);
  input.addEventListener("focusout", cancel);

  const stopWatching = isIPhone(userAgent)
    ? watchKeyboardHeight((height) => {
        adjustAppRootForKeyboard(height);
        if (height > 0 && input.contains(document.activeElement)) {
          setTimeout(() => scrollSmoothly(input, "center"), INPUT_SCROLL_DELAY_MS);
        }
      })
    : undefined;
  return () => {
    cancel();
    input.removeEventListener("focusin", handleFocus);
    input.removeEventListener("focusout", cancel);
    stopWatching?.();
  };
}

/** Safari scrolls by itself. */
export function getFocusScroll(userAgent: string): FocusScroll {
  if (!isIPhone(userAgent)) return "target";
  return /Safari\/|IOS 11_[0-3]\D/.test(userAgent) ? "none" : "page";
}

/** Tells the height in CSS pixels whenever it changes. Answers how to end it. */
export function watchKeyboardHeight(callback: (height: number) => void): () => void {
  const fullHeight = window.innerHeight;
  let reported = 0;
  const handleResize = (): void => {
    const height = fullHeight - getVisibleHeight();
    if (Math.abs(height - reported) <= SMALLEST_CHANGE_PX) return;

    reported = height;
    callback(Math.max(height, 0));
  };
  const source = window.visualViewport ?? window;
  source.addEventListener("resize", handleResize);
  return () => source.removeEventListener("resize", handleResize);
}

/** Takes back what browsers have done to the page for their keyboard, and shows what has the focus. */
export function adjustAppRootForKeyboard(height: number): void {
  const root = document.querySelector<HTMLElement>("#app, .app, [data-app]") ?? document.body;
  root.style.paddingBottom = "";
  if (height <= 0) {
    setTimeout(() => (root.style.transition = ""), ROOT_SETTLING_MS);
    return;
  }

  root.style.transition = "";
  setTimeout(() => {
    const focused = document.activeElement;
    const lowest = getVisibleHeight() - ROOM_ABOVE_KEYBOARD_PX;
    if (focused && focused.getBoundingClientRect().bottom > lowest) scrollSmoothly(focused, "end");
  }, ROOT_SCROLL_DELAY_MS);
}

function scrollOnFocus(focusScroll: FocusScroll, target: HTMLElement): void {
  if (focusScroll === "page") document.body.scrollTop = document.body.scrollHeight;
  if (focusScroll === "target") target.scrollIntoView(false);
}

function scrollSmoothly(element: Element, block: ScrollLogicalPosition): void {
  element.scrollIntoView({ behavior: "smooth", block });
}

/** As if nobody had zoomed in: only a keyboard makes it smaller. */
function getVisibleHeight(): number {
  const viewport = window.visualViewport;
  return viewport ? viewport.height * viewport.scale : window.innerHeight;
}

function isIPhone(userAgent: string): boolean {
  return /iPhone|iPod/i.test(userAgent);
}
