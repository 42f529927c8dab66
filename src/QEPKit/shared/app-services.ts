/** What the screens ask of the app around them. They cannot import it: it imports them. */
export interface AppServices {
  /** Whether the logged-in user may talk to somebody. Rejects, with a text for the user, when nobody can say. */
  canInteractWith(userID: string): Promise<boolean>;
  /** Logs the messaging client in again when needed; rejects when that fails. */
  ensureImReady(): Promise<void>;
  /** Waits until messages can be sent and received; rejects after the time, given in milliseconds. */
  requireImReady(timeout?: number): Promise<void>;
}

let provided: AppServices | undefined;

/** The app calls this once, before it shows the first screen. */
export function provideAppServices(services: AppServices): void {
  provided = services;
}

export function getAppServices(): AppServices {
  if (!provided) throw new Error("The app has not provided its services: call provideAppServices.");
  return provided;
}
