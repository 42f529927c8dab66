/**
 * A pushed item is told once for each notice in it, and each time whole. For listeners that go through all of them at
 * the first time.
 */
export function oncePerItem<Item extends object>(
  listener: (item: Item) => unknown,
): (item: Item) => void {
  const told = new WeakSet<Item>();
  return (item) => {
    if (told.has(item)) return;

    told.add(item);
    listener(item);
  };
}
