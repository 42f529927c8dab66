/** A listener is stored without its argument types; each event's name fixes what it is called with. */
export type EventListener = (...args: never[]) => unknown;

interface ListenerOptions {
  /** The listener hears only what this answers with true. */
  readonly filter?: EventListener;
  /** The listener stays when the others are cleared. */
  readonly isLasting?: boolean;
}

interface ListenerEntry extends ListenerOptions {
  readonly fn: EventListener;
  readonly context: unknown;
}

/**
 * Ordered listeners by event name. One failing listener never stops the others, and the set of
 * listeners is fixed when an emit starts: that is why every change makes a new list.
 */
export class EventEmitter {
  private readonly entriesByEvent = new Map<string, readonly ListenerEntry[]>();

  on(event: string, fn: EventListener, context?: unknown, options?: ListenerOptions): void {
    const entries = this.entriesByEvent.get(event) ?? [];
    this.entriesByEvent.set(event, [...entries, { fn, context, ...options }]);
  }

  /** The listener goes before it is called for the first time. */
  once(event: string, fn: EventListener, context?: unknown): void {
    const listener = (...args: never[]) => {
      this.off(event, listener);
      fn.apply(context, args);
    };
    this.on(event, listener);
  }

  /**
   * Without a context the function goes whatever context it was registered with. A listener with a filter goes alone,
   * and only with its own context.
   */
  off(event: string, fn?: EventListener, context?: unknown): void {
    const entries = this.entriesByEvent.get(event);
    if (!fn || !entries) return;

    const filtered = entries.find(
      (entry) => entry.filter && entry.fn === fn && entry.context === context,
    );
    const remaining = entries.filter((entry) => {
      if (filtered || entry.filter) return entry !== filtered;
      return entry.fn !== fn || (context !== undefined && entry.context !== context);
    });
    if (remaining.length > 0) this.entriesByEvent.set(event, remaining);
    else this.entriesByEvent.delete(event);
  }

  has(event: string): boolean {
    return this.entriesByEvent.has(event);
  }

  emit(event: string, ...args: unknown[]): void {
    const entries = this.entriesByEvent.get(event);
    if (!entries) return;

    // By index, like all else that each message passes: iterators cost much until V8 has compiled the code for good.
    for (let index = 0; index < entries.length; index++) {
      const { fn, context, filter } = entries[index];
      try {
        if (!filter || filter.apply(context, args as never[])) fn.apply(context, args as never[]);
      } catch (error) {
        console.warn(`Error in event handler for ${event} error: ${String(error)}`);
      }
    }
  }

  clear(): void {
    this.entriesByEvent.clear();
  }

  clearPassing(): void {
    for (const [event, entries] of this.entriesByEvent) {
      const lasting = entries.filter(({ isLasting }) => isLasting);
      if (lasting.length > 0) this.entriesByEvent.set(event, lasting);
      else this.entriesByEvent.delete(event);
    }
  }
}
