import { KitConstants } from "./kit-constants.ts";

const { EVENT, EVENT_SUB_KEY } = KitConstants.QEPLogin;

export interface KitEventListener {
  onNotifyEvent(eventName: string, subKey: string, params?: unknown): unknown;
}

export class QEPEventManager {
  private readonly eventMap = new Map<string, Set<KitEventListener>>();

  constructor(private readonly isUserLoggedIn: () => boolean) {}

  /** A part that registers for the login after it has happened is told at once. */
  registerEvent(eventName: string, subKey: string, listener: KitEventListener): void {
    console.log(`QEPEventManager.registerEvent eventName:${eventName} subKey:${subKey}`);
    const key = eventKey(eventName, subKey);
    const listeners = this.eventMap.get(key) ?? new Set();
    if (listeners.has(listener)) return;

    this.eventMap.set(key, listeners.add(listener));
    const isLoginListener =
      eventName === EVENT.LOGIN_STATE_CHANGED && subKey === EVENT_SUB_KEY.USER_LOGIN_SUCCESS;
    if (isLoginListener && this.isUserLoggedIn()) {
      listener.onNotifyEvent(eventName, subKey);
      console.log("QEPEventManager.renotify success.");
    }
  }

  unregisterEvent(eventName: string, subKey: string, listener: KitEventListener): void {
    console.log(`QEPEventManager.unregisterEvent eventName:${eventName} subKey:${subKey}`);
    this.eventMap.get(eventKey(eventName, subKey))?.delete(listener);
  }

  notifyEvent(eventName: string, subKey: string, params?: unknown): void {
    const paramsText = params === undefined ? "" : JSON.stringify(params);
    console.log(
      `QEPEventManager.notifyEvent eventName:${eventName} subKey:${subKey} params:${paramsText}`,
    );
    for (const listener of this.eventMap.get(eventKey(eventName, subKey)) ?? []) {
      try {
        listener.onNotifyEvent(eventName, subKey, params);
      } catch (error) {
        // A fault in one part of the UI must not keep the news from the others.
        console.error(
          `QEPEventManager.notifyEvent ${eventName} ${subKey}: a listener failed.`,
          error,
        );
      }
    }
  }
}

/**
 * A listener with any sub-key hears every notice of its event that carries one, and tells them apart by
 * itself: the call kit registers for the log-in and counts on hearing of the log-out.
 */
function eventKey(eventName: string, subKey: string): string {
  return subKey ? `${eventName}-${eventName}` : eventName;
}
