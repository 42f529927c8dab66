import type { EventListener } from "../core/events/event-emitter.ts";
import type { InnerEventSubTypeName } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";

interface Listeners {
  /** By the name of the inner event. */
  readonly events?: Readonly<Record<string, EventListener>>;
  /** By the kind of news that a push of the service brings. */
  readonly pushes?: Readonly<Partial<Record<InnerEventSubTypeName, EventListener>>>;
}

export function listen(
  { notificationCenter, InnerEvent }: PluginCore,
  { events = {}, pushes = {} }: Listeners,
): void {
  for (const [event, listener] of Object.entries(events)) {
    notificationCenter.subscribeInnerEvent(event, listener);
  }
  for (const [subType, listener] of Object.entries(pushes)) {
    notificationCenter.subscribeInnerEvent(InnerEvent.MESSAGE_PUSH, subType, listener);
  }
}
