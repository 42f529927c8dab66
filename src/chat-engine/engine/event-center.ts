import { EVENT, type ChatInstance, type EventContents } from "#messaging";

import type { QEPChatEngine } from "./chat-engine.ts";

const boundEvents = [
  EVENT.SDK_READY,
  EVENT.SDK_NOT_READY,
  EVENT.KICKED_OUT,
  EVENT.NET_STATE_CHANGE,
  EVENT.SERVER_CONFIG_UPDATED,
  EVENT.MESSAGE_RECEIVED,
  EVENT.MESSAGE_MODIFIED,
  EVENT.MESSAGE_REVOKED,
  EVENT.MESSAGE_READ_BY_PEER,
  EVENT.MESSAGE_READ_RECEIPT_RECEIVED,
  EVENT.MESSAGE_REACTIONS_UPDATED,
  EVENT.CONVERSATION_LIST_UPDATED,
  EVENT.HISTORY_CLEARED,
  EVENT.MESSAGES_DELETED,
  EVENT.TOTAL_UNREAD_MESSAGE_COUNT_UPDATED,
  EVENT.PROFILE_UPDATED,
  EVENT.BLACKLIST_UPDATED,
  EVENT.USER_STATUS_UPDATED,
  EVENT.GROUP_LIST_UPDATED,
  EVENT.GROUP_ATTRIBUTES_UPDATED,
  EVENT.GROUP_COUNTER_UPDATED,
  EVENT.FRIEND_LIST_UPDATED,
  EVENT.FRIEND_APPLICATION_LIST_UPDATED,
  EVENT.FRIEND_GROUP_LIST_UPDATED,
] as const;

type BoundEvent = (typeof boundEvents)[number];
/** The data of the client's event. The conversation list comes with its whole event, to be read later. */
type HandledData<Name extends BoundEvent> = Name extends typeof EVENT.CONVERSATION_LIST_UPDATED
  ? EventContents[Name]
  : EventContents[Name] extends { readonly data: infer Data }
    ? Data
    : undefined;
type ClientEventHandler<Name extends BoundEvent> = (data: HandledData<Name>) => unknown;

/** Hands each event of the messaging client to the services that asked for it, in the order of their start. */
export class EventCenter {
  private readonly events = new Map<string, Set<ClientEventHandler<never>>>();
  private client?: ChatInstance;

  constructor(private readonly engine: QEPChatEngine) {}

  addEvent<Name extends BoundEvent>(eventName: Name, handler: ClientEventHandler<Name>): void {
    const handlers = this.events.get(eventName);
    if (handlers) handlers.add(handler);
    else this.events.set(eventName, new Set([handler]));
  }

  removeEvents(): void {
    this.events.clear();
  }

  dispatch(eventName: string, data: unknown): void {
    for (const handler of this.events.get(eventName) ?? []) {
      try {
        handler(data as never);
      } catch (error) {
        // The services behind this one must hear of the event all the same.
        console.error(`EventCenter.dispatch ${eventName}: a handler failed.`, error);
      }
    }
  }

  /** Hears the engine's present client, once. A client that was destroyed and made again has lost its listeners. */
  bindIMEvents(): void {
    this.unbindIMEvents();
    this.client = this.engine.chat;
    for (const eventName of boundEvents) this.client?.on(eventName, this.handleClientEvent);
  }

  unbindIMEvents(): void {
    for (const eventName of boundEvents) this.client?.off(eventName, this.handleClientEvent);
    this.client = undefined;
  }

  private readonly handleClientEvent = (event: { name: string; data?: unknown }): void => {
    // The client makes its list when it is read: this event's handler chooses the moment.
    const isReadLater = event.name === EVENT.CONVERSATION_LIST_UPDATED;
    this.dispatch(event.name, isReadLater ? event : event.data);
  };
}
