import { Emitter, type Listener, type Registration } from "#common";

/** A listener is stored without its argument types; each event's name fixes what it is called with. */
export type EventListener = Listener<never[]>;

interface Entry extends Registration {
  /** The listener itself, where `handler` asks its filter first. */
  readonly filtered?: EventListener;
  readonly isLasting?: boolean;
}

/** An emitter whose listeners may have a filter or outlast the others, and are called as often as they are registered. */
export class EventEmitter extends Emitter<Record<string, unknown[]>> {
  /** With a filter the listener hears only what that answers with true. */
  override on(
    event: string,
    handler: EventListener,
    context?: unknown,
    filter?: EventListener,
  ): this {
    if (!filter) return this.register(event, { handler, context });

    const ask: EventListener = (...args) =>
      filter.apply(context, args) && handler.apply(context, args);
    return this.register(event, { handler: ask, context, filtered: handler });
  }

  /** The listener stays when the passing ones are removed. */
  onForGood(event: string, handler: EventListener, context?: unknown): this {
    return this.register(event, { handler, context, isLasting: true });
  }

  /** A listener with a filter goes alone, and only with its own context. */
  override off(event: string, handler?: EventListener, context?: unknown): this {
    if (!handler) return this;

    const filtered = this.registrations
      .get(event)
      ?.find((entry: Entry) => entry.filtered === handler && entry.context === context);
    return filtered
      ? this.keepListeners(event, (entry) => entry !== filtered)
      : super.off(event, handler as Listener<unknown[]>, context);
  }

  removePassingListeners(): void {
    for (const event of this.registrations.keys()) {
      this.keepListeners(event, ({ isLasting }: Entry) => isLasting);
    }
  }

  protected override register(event: string, entry: Entry): this {
    this.registrations.set(event, [...(this.registrations.get(event) ?? []), entry]);
    return this;
  }
}
