/*
 * Passes on each change between foreground and background, taken from the mini-app if there is one
 * and otherwise from the page's visibility.
 */
import { DeviceEvent, InnerEvent } from "../events/event-names.ts";
import { getMiniApp } from "../mini-app/mini-app.ts";
import type { PluginCore } from "../plugin-services.ts";

/** Keeps the record "activityMonitor": whether the page or mini-app is in the foreground. */
export function watchActivity({ store, notificationCenter }: PluginCore): void {
  const tell = (isActive: boolean) => {
    // The record is set before the event, so a listener that reads it finds the new state.
    store.set("activityMonitor", { isActive });
    notificationCenter.emitInnerEvent(DeviceEvent.ACTIVITY_STATUS_CHANGE, { isActive });
  };
  const miniApp = getMiniApp();
  if (!miniApp || miniApp.watchActivity(tell)) store.set("activityMonitor", { isActive: true });
  if (miniApp) return;

  const page = globalThis.document;
  const handleChange = () => tell(page.visibilityState === "visible");
  page?.addEventListener("visibilitychange", handleChange);
  // Removal needs the same function that was added, hence the named handler.
  notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, () =>
    page?.removeEventListener("visibilitychange", handleChange),
  );
}
