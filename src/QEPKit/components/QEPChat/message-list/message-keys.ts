const ITEM = ".message-li";
const EDGE_PX = 4;

/**
 * In the list the arrow keys lead from message to message, beginning with the lowest in view. The Tab key passes them
 * by, or the way through a long chat would never end.
 */
export function moveBetweenMessages(event: KeyboardEvent): void {
  if (event.key !== "ArrowUp" && event.key !== "ArrowDown") return;
  const list = event.currentTarget as HTMLElement;
  const current = event.target as HTMLElement;
  if (current !== list && !current.matches(ITEM)) return;

  const isUp = event.key === "ArrowUp";
  const next = current === list ? findLowestInView(list) : findNeighbour(list, current, isUp);
  if (!next) return;

  event.preventDefault();
  focusMessage(next);
}

/** Answers how to go on behind a message that is about to be removed, for those whom its end leaves without a place. */
export function keepPlaceAt(bubble: HTMLElement): () => void {
  const list = bubble.closest<HTMLElement>("[role=log]");
  const item = bubble.closest<HTMLElement>(ITEM);
  const next =
    list && item && (findNeighbour(list, item, false) ?? findNeighbour(list, item, true));
  return () => {
    const { activeElement, body } = document;
    const isPlaceLost = activeElement === body || activeElement === list;
    if (!bubble.isConnected && isPlaceLost) focusMessage(next ?? list);
  };
}

function focusMessage(item: HTMLElement | null): void {
  if (!item) return;
  if (item.matches(ITEM)) item.tabIndex = -1;
  item.focus();
}

function findLowestInView(list: HTMLElement): HTMLElement | undefined {
  const { left, width, bottom } = list.getBoundingClientRect();
  const lowest = document.elementFromPoint(left + width / 2, bottom - EDGE_PX)?.closest(ITEM);
  return (lowest as HTMLElement | null) ?? [...list.querySelectorAll<HTMLElement>(ITEM)].at(-1);
}

function findNeighbour(
  list: HTMLElement,
  current: HTMLElement,
  isUp: boolean,
): HTMLElement | undefined {
  const items = [...list.querySelectorAll<HTMLElement>(ITEM)];
  return items[items.indexOf(current) + (isUp ? -1 : 1)];
}
