type ElementRefs = Element | null | undefined | readonly (Element | null | undefined)[];

export interface OutsidePressOptions {
  /** A press inside these does not count, when it is made with the watched button. */
  readonly domRefs: ElementRefs;
  /** A press inside these never counts. */
  readonly ignoreDomRefs?: ElementRefs;
  readonly handler: (event: MouseEvent) => void;
  /** The mouse button to watch; the primary one unless given. */
  readonly button?: number;
}

let armed: OutsidePressOptions | undefined;
let isListening = false;

/** Tells once about the next press outside some elements. The page has one such listener: a second replaces the first. */
export const OutsideClickListener = {
  /** Answers how to end it, which leaves a later listener alone. */
  listen(options: OutsidePressOptions): () => void {
    if (!isListening) {
      document.addEventListener("mousedown", handlePress);
      isListening = true;
    }
    armed = options;
    return () => {
      if (armed === options) armed = undefined;
    };
  },
};

function handlePress(event: MouseEvent): void {
  if (!armed) return;

  const { domRefs, ignoreDomRefs, handler, button = 0 } = armed;
  if (isInside(event, ignoreDomRefs)) return;
  if (isInside(event, domRefs) && event.button === button) return;

  // First, since the handler may wait for the next press.
  armed = undefined;
  handler(event);
}

function isInside(event: MouseEvent, refs: ElementRefs): boolean {
  const elements = Array.isArray(refs) ? refs : [refs];
  return elements.some((element) => element?.contains(event.target as Node));
}
