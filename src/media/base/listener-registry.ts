/**
 * Files the functions that undo listeners under the owner that asked for them. `create` ties an
 * owner to a target, and each chained `add` listens at once and stores its removal; `remove` later
 * runs them all, whatever targets they concern. Both DOM targets and emitters with `on` and `off`
 * will do.
 */
type Handler = (...args: never[]) => unknown;

type ListenerTarget =
  | Pick<EventTarget, "addEventListener" | "removeEventListener">
  | { on(event: never, handler: never): void; off(event: never, handler: never): void };

interface Binder {
  add(event: string, handler: Handler): Binder;
}

/**
 * Weak keys, so this map alone keeps no owner alive.
 */
const removalsByOwner = new WeakMap<object, (() => void)[]>();

/** Remembers who listens where, so that an owner that ends drops all its listeners at once. */
export const listenerRegistry = {
  create(owner: object, target: ListenerTarget): Binder {
    const binder: Binder = {
      add(event, handler) {
        const removals = removalsByOwner.get(owner) ?? [];
        removalsByOwner.set(owner, removals);
        removals.push(listen(target, event, handler));
        return binder;
      },
    };
    return binder;
  },

  remove(owner: object): void {
    removalsByOwner.get(owner)?.forEach((remove) => remove());
    // A second `remove` finds nothing, and the owner may listen anew.
    removalsByOwner.delete(owner);
  },
};

/** Answers what ends the listening. */
function listen(target: ListenerTarget, event: string, handler: Handler): () => void {
  if ("addEventListener" in target) {
    const listener = handler as EventListener;
    target.addEventListener(event, listener);
    return () => target.removeEventListener(event, listener);
  }

  target.on(event as never, handler as never);
  return () => target.off(event as never, handler as never);
}
