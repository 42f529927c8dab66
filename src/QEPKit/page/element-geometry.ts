/** For programs that build on the kit, which itself asks the elements. */

export interface ElementRectangle {
  readonly id: string;
  readonly top: number;
  readonly left: number;
  readonly right: number;
  readonly bottom: number;
  readonly width: number;
  readonly height: number;
  readonly x: number;
  readonly y: number;
}

export interface ScrollRecord {
  readonly id: string;
  readonly scrollTop: number;
  readonly scrollLeft: number;
  readonly scrollWidth: number;
  readonly scrollHeight: number;
}

/** An element, or a selector whose first match is meant. */
export type ElementTarget = Element | string | null | undefined;

/**
 * Being async, it turns a missing element into a rejected promise, where the Sync variant throws
 * at once.
 */
export async function getBoundingClientRect(target: ElementTarget): Promise<ElementRectangle> {
  return rectangleOf(findElement(target, "getBoundingClientRect"));
}

export function getBoundingClientRectSync(target: ElementTarget): ElementRectangle {
  return rectangleOf(findElement(target, "getBoundingClientRectSync"));
}

/**
 * The numbers are a snapshot: they don't follow later scrolling. A missing element rejects here as
 * well.
 */
export async function getScrollInfo(target: ElementTarget): Promise<ScrollRecord> {
  const element = findElement(target, "getScrollInfo");
  const { id, scrollTop, scrollLeft, scrollWidth, scrollHeight } = element;
  return { id, scrollTop, scrollLeft, scrollWidth, scrollHeight };
}

/**
 * The operation is the caller's name and serves only the error messages. An element passes through
 * unchecked; a selector has to match something in the document.
 */
function findElement(target: ElementTarget, operation: string): Element {
  // An empty selector stops here together with null and undefined, before querySelector could
  // throw a syntax error of its own.
  if (!target) throw new Error(`${operation} get error selector ${typeof target}.`);
  if (typeof target !== "string") return target;

  const element = document.querySelector(target);
  if (!element) throw new Error(`${operation} can't find ${target} dom.`);
  return element;
}

/**
 * Copies the values into a plain object, since a DOMRect has them as inherited getters that
 * spreading would lose. Positions count from the viewport's edge, not the document's.
 */
function rectangleOf(element: Element): ElementRectangle {
  const { top, left, right, bottom, width, height, x, y } = element.getBoundingClientRect();
  return { id: element.id, top, left, right, bottom, width, height, x, y };
}
