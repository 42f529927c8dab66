import type {
  InnerEventListener,
  InnerEventName,
  PushContents,
  PushListener,
} from "../core/events/inner-event-contents.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";

interface Listeners {
  /** By the name of the inner event. */
  readonly events?: { readonly [Name in InnerEventName]?: InnerEventListener<Name> };
  /** By the kind of news that a push of the service brings. */
  readonly pushes?: { readonly [Kind in keyof PushContents]?: PushListener<Kind> };
}

export function listen(
  { notificationCenter }: PluginCore,
  { events = {}, pushes = {} }: Listeners,
): void {
  // A list of entries no longer says which listener belongs to which name.
  for (const [event, listener] of Object.entries(events)) {
    notificationCenter.subscribeInnerEvent(event as InnerEventName, listener as never);
  }
  for (const [kind, listener] of Object.entries(pushes)) {
    const subType = kind as keyof PushContents;
    notificationCenter.subscribeInnerEvent(InnerEvent.MESSAGE_PUSH, subType, listener as never);
  }
}
