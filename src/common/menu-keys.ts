/** Where each key leads: on from the entry that has the focus, or to an end. */
const targets: Readonly<Record<string, ((place: number) => number) | undefined>> = {
  ArrowDown: (place) => place + 1,
  ArrowUp: (place) => (place < 0 ? -1 : place - 1),
  Home: () => 0,
  End: () => -1,
};

/** Leads the focus through the entries of an open menu, whose children they are. */
export function handleMenuKey(event: KeyboardEvent): void {
  moveFocus(event, [...(event.currentTarget as Element).children]);
}

/**
 * Leads the focus through the rows of a list: the first button of each item. The Tab key stops at one row
 * only, or the way past a long list would never end.
 */
export function handleListKey(event: KeyboardEvent): void {
  const rows = (event.currentTarget as Element).querySelectorAll("li button:first-child");
  moveFocus(event, [...rows]);
}

/** Leads the focus through pictures that stand in rows, as the arrows point. They are the children of the element. */
export function handleGridKey(event: KeyboardEvent): void {
  const entries = [...(event.currentTarget as Element).children] as HTMLElement[];
  const columnCount = entries.filter(({ offsetTop }) => offsetTop === entries[0].offsetTop).length;
  const steps = new Map([
    ["ArrowRight", 1],
    ["ArrowLeft", -1],
    ["ArrowDown", columnCount],
    ["ArrowUp", -columnCount],
  ]);
  const step = steps.get(event.key);
  if (step === undefined) return;

  event.preventDefault();
  entries[entries.indexOf(document.activeElement as HTMLElement) + step]?.focus();
}

function moveFocus(event: KeyboardEvent, entries: readonly Element[]): void {
  const findTarget = targets[event.key];
  if (!findTarget || entries.length === 0) return;

  event.preventDefault();
  const place = entries.indexOf(document.activeElement!);
  (entries.at(findTarget(place) % entries.length) as HTMLElement).focus();
}
