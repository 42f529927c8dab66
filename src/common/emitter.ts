export type Listener<Arguments extends unknown[]> = (...args: Arguments) => unknown;

export interface Registration {
  readonly handler: Listener<never[]>;
  readonly context: unknown;
  readonly isOnce?: boolean;
}

/** The events of an emitter: each name with what its listeners are called with. */
export type EventTable<Events> = Record<keyof Events, unknown[]>;

/** No emitter has such a member: by its type, the compiler finds out which events a `waitFor` may name. */
declare const eventsOf: unique symbol;

/** What an emitter offers to those who hold one; fakes need no more. */
export type Emits<Events extends EventTable<Events>> = Pick<
  Emitter<Events>,
  "on" | "once" | "off" | "emit" | typeof eventsOf
>;

/**
 * Listeners by event name, called at once and in the order of their registration. The same handler
 * with the same context is registered once, and a listener that throws harms neither the others nor
 * the emitter. An emit reaches the listeners that it found at its start: every change makes a new list.
 */
export class Emitter<Events extends EventTable<Events>> {
  declare readonly [eventsOf]?: Events;
  protected readonly registrations = new Map<PropertyKey, readonly Registration[]>();

  on<Name extends keyof Events>(
    event: Name,
    handler: Listener<Events[Name]>,
    context?: unknown,
  ): this {
    return this.register(event, { handler, context });
  }

  /** The listener goes before it is called. */
  once<Name extends keyof Events>(
    event: Name,
    handler: Listener<Events[Name]>,
    context?: unknown,
  ): this {
    return this.register(event, { handler, context, isOnce: true });
  }

  /** Without a context the handler goes whatever context it was registered with. */
  off<Name extends keyof Events>(
    event: Name,
    handler: Listener<Events[Name]>,
    context?: unknown,
  ): this {
    return this.keepListeners(
      event,
      (entry) => entry.handler !== handler || (context !== undefined && entry.context !== context),
    );
  }

  emit<Name extends keyof Events>(event: Name, ...args: Events[Name]): void {
    const registrations = this.registrations.get(event);
    if (!registrations) return;

    // By index, since each message passes here: iterators cost much until V8 has compiled the code for good.
    for (let index = 0; index < registrations.length; index++) {
      const registration = registrations[index];
      if (registration.isOnce) this.keepListeners(event, (entry) => entry !== registration);
      try {
        registration.handler.apply(registration.context, args as unknown[] as never[]);
      } catch (error) {
        this.handleListenerError(event, error);
      }
    }
  }

  hasListeners(event: keyof Events): boolean {
    return this.registrations.has(event);
  }

  removeAllListeners(event?: keyof Events): void {
    if (event === undefined) this.registrations.clear();
    else this.registrations.delete(event);
  }

  protected handleListenerError(event: PropertyKey, error: unknown): void {
    console.warn(`Error in event handler for ${String(event)} error:`, error);
  }

  protected register(event: PropertyKey, registration: Registration): this {
    const { handler, context } = registration;
    const registrations = this.registrations.get(event) ?? [];
    if (!registrations.some((entry) => entry.handler === handler && entry.context === context)) {
      this.registrations.set(event, [...registrations, registration]);
    }
    return this;
  }

  protected keepListeners(event: PropertyKey, isKept: (entry: Registration) => unknown): this {
    const kept = this.registrations.get(event)?.filter(isKept);
    if (kept?.length) this.registrations.set(event, kept);
    else this.registrations.delete(event);
    return this;
  }
}
