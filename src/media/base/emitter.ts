export type Listener<Arguments extends unknown[]> = (...args: Arguments) => unknown;

interface Registration {
  readonly handler: Listener<never[]>;
  readonly context: unknown;
  readonly once: boolean;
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
 * the emitter. An emit reaches the listeners that it found at its start.
 */
export class Emitter<Events extends EventTable<Events>> {
  declare readonly [eventsOf]?: Events;
  private readonly registrations = new Map<PropertyKey, readonly Registration[]>();

  on<Name extends keyof Events>(
    event: Name,
    handler: Listener<Events[Name]>,
    context?: unknown,
  ): void {
    this.register(event, { handler, context, once: false });
  }

  once<Name extends keyof Events>(
    event: Name,
    handler: Listener<Events[Name]>,
    context?: unknown,
  ): void {
    this.register(event, { handler, context, once: true });
  }

  /** Removes what was registered with the same handler and context. */
  off<Name extends keyof Events>(
    event: Name,
    handler: Listener<Events[Name]>,
    context?: unknown,
  ): void {
    const registrations = this.registrations.get(event) ?? [];
    this.keep(
      event,
      registrations.filter((entry) => entry.handler !== handler || entry.context !== context),
    );
  }

  emit<Name extends keyof Events>(event: Name, ...args: Events[Name]): void {
    this.deliver(event, args);
  }

  hasListeners(event: keyof Events): boolean {
    return this.registrations.has(event);
  }

  removeAllListeners(event?: keyof Events): void {
    if (event === undefined) this.registrations.clear();
    else this.registrations.delete(event);
  }

  /** `emit` for base classes, which know only some of the events. */
  protected deliver(event: PropertyKey, args: unknown[]): void {
    for (const registration of this.registrations.get(event) ?? []) {
      if (registration.once) this.forget(event, registration);
      try {
        registration.handler.apply(registration.context, args as never[]);
      } catch (error) {
        this.handleListenerError(event, error);
      }
    }
  }

  protected handleListenerError(event: PropertyKey, error: unknown): void {
    console.error(`A listener of "${String(event)}" failed:`, error);
  }

  private register(event: PropertyKey, registration: Registration): void {
    const registrations = this.registrations.get(event) ?? [];
    const isKnown = registrations.some(
      ({ handler, context }) =>
        handler === registration.handler && context === registration.context,
    );
    if (!isKnown) this.registrations.set(event, [...registrations, registration]);
  }

  private forget(event: PropertyKey, registration: Registration): void {
    const registrations = this.registrations.get(event) ?? [];
    this.keep(
      event,
      registrations.filter((entry) => entry !== registration),
    );
  }

  private keep(event: PropertyKey, registrations: readonly Registration[]): void {
    if (registrations.length > 0) this.registrations.set(event, registrations);
    else this.registrations.delete(event);
  }
}
