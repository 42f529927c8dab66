/** Where each key leads: on from the entry that has the focus, or to an end. */
const targets: Readonly<Record<string, ((place: number) => number) | undefined>> = {
  ArrowDown: (place) => place + 1,
  ArrowUp: (place) => (place < 0 ? -1 : place - 1),
  Home: () => 0,
  End: () => -1,
};

/** Leads the focus through the entries of an open menu, whose children they are. */
export function handleMenuKey(event: KeyboardEvent): void {
  const findTarget = targets[event.key];
  const entries = [...(event.currentTarget as Element).children] as HTMLElement[];
  if (!findTarget || entries.length === 0) return;

  event.preventDefault();
  const place = entries.indexOf(document.activeElement as HTMLElement);
  entries.at(findTarget(place) % entries.length)?.focus();
}
