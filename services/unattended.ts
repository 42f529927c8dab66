/**
 * For work that nobody waits for, such as that of a timer or a listener. What it throws would end the service, so it is
 * logged.
 */
export function unattended<Values extends unknown[]>(
  work: (...values: Values) => unknown,
): (...values: Values) => Promise<void> {
  return async (...values) => {
    try {
      await work(...values);
    } catch (error) {
      console.error("Something that nobody waits for failed:", error);
    }
  };
}

/** In place of the global timers, whose work nobody waits for. */
export function setTimeout(work: () => unknown, delayMs: number): NodeJS.Timeout {
  return globalThis.setTimeout(unattended(work), delayMs);
}

export function setInterval(work: () => unknown, intervalMs: number): NodeJS.Timeout {
  return globalThis.setInterval(unattended(work), intervalMs);
}

export function setImmediate(work: () => unknown): NodeJS.Immediate {
  return globalThis.setImmediate(unattended(work));
}
