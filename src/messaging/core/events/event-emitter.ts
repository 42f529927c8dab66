/** A listener is stored without its argument types; each event's name fixes what it is called with. */
export type EventListener = (...args: never[]) => unknown;

interface ListenerEntry {
  readonly fn: EventListener;
  readonly context: unknown;
}

/**
 * Ordered listeners by event name. One failing listener never stops the others, and the set of
 * listeners is fixed when an emit starts: that is why every change makes a new list.
 */
export class EventEmitter {
  private readonly entriesByEvent = new Map<string, readonly ListenerEntry[]>();

  on(event: string, fn: EventListener, context?: unknown): void {
    this.entriesByEvent.set(event, [...(this.entriesByEvent.get(event) ?? []), { fn, context }]);
  }

  /** Without a context the function goes whatever context it was registered with. */
  off(event: string, fn?: EventListener, context?: unknown): void {
    const entries = this.entriesByEvent.get(event);
    if (!fn || !entries) return;

    const remaining = entries.filter(
      (entry) => entry.fn !== fn || (context !== undefined && entry.context !== context),
    );
    if (remaining.length > 0) this.entriesByEvent.set(event, remaining);
    else this.entriesByEvent.delete(event);
  }

  has(event: string): boolean {
    return this.entriesByEvent.has(event);
  }

  emit(event: string, ...args: unknown[]): void {
    const entries = this.entriesByEvent.get(event);
    if (!entries) return;

    for (const { fn, context } of entries) {
      try {
        fn.apply(context, args as never[]);
      } catch (error) {
        console.warn(`Error in event handler for ${event} error: ${String(error)}`);
      }
    }
  }

  clear(): void {
    this.entriesByEvent.clear();
  }
}
