import type { ChatMessage } from "#messaging";

import type { ConversationModel } from "../models/conversation-model.ts";
import type { MessageModel } from "../models/message-model.ts";
import { ApplicationStore, type ApplicationState } from "./application-store.ts";
import { ChatStore, type ChatChanges, type ChatState } from "./chat-store.ts";
import {
  ConversationStore,
  type ConversationChanges,
  type ConversationState,
} from "./conversation-store.ts";
import { CustomStore, type CustomState } from "./custom-store.ts";
import { FriendStore, type FriendState } from "./friend-store.ts";
import { GroupStore, type GroupChanges, type GroupState } from "./group-store.ts";
import { SearchStore, type SearchState } from "./search-store.ts";
import type { UpdateValue } from "./sub-store.ts";
import { UserStore, type UserChanges, type UserState } from "./user-store.ts";

/** Everything the screens can read and watch, by sub-store and key. */
export interface StoreState {
  application: ApplicationState;
  user: UserState;
  conversation: ConversationState;
  chat: ChatState;
  group: GroupState;
  friend: FriendState;
  search: SearchState;
  custom: CustomState;
}

/** The keys whose update takes a list to wrap, or a change to work in, in place of the new value. */
interface StoreChanges {
  user: UserChanges;
  conversation: ConversationChanges;
  chat: ChatChanges;
  group: GroupChanges;
}

export type SubStoreName = keyof StoreState;
export type StoreKey<Name extends SubStoreName> = keyof StoreState[Name] & string;
export type StoreValue<
  Name extends SubStoreName,
  Key extends StoreKey<Name>,
> = StoreState[Name][Key];
type StoreUpdate<
  Name extends SubStoreName,
  Key extends StoreKey<Name>,
> = Name extends keyof StoreChanges
  ? UpdateValue<StoreState[Name], StoreChanges[Name], Key>
  : StoreState[Name][Key];
export type StoreWatchers<Name extends SubStoreName> = {
  readonly [Key in StoreKey<Name>]?: (value: StoreValue<Name, Key>) => void;
};

type Watcher = (value: unknown) => void;

/** Any sub-store, once the compiler has checked the caller's key and value. */
interface UntypedSubStore {
  update(key: string, value: unknown): void;
  getData(key: string): unknown;
  getKeys(): string[];
  reset(keys: readonly string[]): void;
}

/** Nobody is told of these lists while they are empty: a screen would take them for an answer. */
const LISTS_ANNOUNCED_WHEN_FILLED: readonly string[] = [
  "messageList",
  "conversationList",
  "newMessageList",
];

/**
 * The state of the chat UI. The engine's services write it, the screens watch it.
 *
 * Values are handed out as they are kept, not copied, and every update is told, changed or not. Watchers
 * run before the update returns and stay until they are taken off, whoever logs in or out.
 */
export class QEPStore {
  private static instance: QEPStore | undefined;

  private readonly chat = new ChatStore();
  private readonly conversation = new ConversationStore();
  private readonly subStores = new Map<string, UntypedSubStore>([
    ["application", new ApplicationStore() as UntypedSubStore],
    ["user", new UserStore() as UntypedSubStore],
    ["conversation", this.conversation as UntypedSubStore],
    ["chat", this.chat as UntypedSubStore],
    ["group", new GroupStore() as UntypedSubStore],
    ["friend", new FriendStore() as UntypedSubStore],
    ["search", new SearchStore() as UntypedSubStore],
    ["custom", new CustomStore() as UntypedSubStore],
  ]);
  private readonly watchers = new Map<string, Set<Watcher>>();

  static getInstance(): QEPStore {
    return (this.instance ??= new QEPStore());
  }

  /** Each watcher is called at once with the current value. */
  watch<Name extends SubStoreName>(subStore: Name, watchers: StoreWatchers<Name>): void {
    for (const [key, watcher] of Object.entries<Watcher>(watchers as Record<string, Watcher>)) {
      const path = watchPath(subStore, key);
      const known = this.watchers.get(path);
      if (known) known.add(watcher);
      else this.watchers.set(path, new Set([watcher]));

      const value = this.read(subStore, key);
      const isEmptyList = Array.isArray(value) && value.length === 0;
      if (!isEmptyList || !LISTS_ANNOUNCED_WHEN_FILLED.includes(key)) watcher(value);
    }
  }

  unwatch<Name extends SubStoreName>(subStore: Name, watchers: StoreWatchers<Name>): void {
    for (const [key, watcher] of Object.entries<Watcher>(watchers as Record<string, Watcher>)) {
      this.watchers.get(watchPath(subStore, key))?.delete(watcher);
    }
  }

  update<Name extends SubStoreName, Key extends StoreKey<Name>>(
    subStore: Name,
    key: Key,
    value: StoreUpdate<Name, Key>,
  ): void {
    this.subStores.get(subStore)?.update(key, value);
    this.notify(subStore, key);
  }

  /** Reading the group notices takes them out of the store. */
  getData<Name extends SubStoreName, Key extends StoreKey<Name>>(
    subStore: Name,
    key: Key,
  ): StoreValue<Name, Key> {
    return this.read(subStore, key) as StoreValue<Name, Key>;
  }

  /** Puts the named keys, or all, back to their defaults. Watchers hear of it only when asked for. */
  reset<Name extends SubStoreName>(
    subStore: Name,
    keys: readonly StoreKey<Name>[] = [],
    shouldNotify = false,
  ): void {
    const target = this.subStores.get(subStore);
    if (!target) return;

    const named = keys.length > 0 ? keys : target.getKeys();
    target.reset(named);
    if (shouldNotify) for (const key of named) this.notify(subStore, key);
  }

  getConversationModel(conversationID: string): ConversationModel | undefined {
    return this.conversation.getModel(conversationID);
  }

  getMessageModel(messageID: string): MessageModel | undefined {
    return this.chat.getModel(messageID);
  }

  /**
   * Adds messages to the end of the open conversation's list. The cost does not grow with the list. Watchers
   * are told when `arrange` has put the list in order.
   */
  appendMessages(
    messages: readonly (ChatMessage | MessageModel)[],
    arrange?: (list: MessageModel[]) => void,
  ): void {
    this.chat.append(messages, arrange);
    this.notify("chat", "messageList");
  }

  /** Shows what has changed in listed messages, without walking the list. Others are ignored. */
  refreshMessages(messages: readonly (ChatMessage | MessageModel)[]): void {
    this.chat.refresh(messages);
    this.notify("chat", "messageList");
  }

  /**
   * The listed messages that have changed since the last call. The list's watchers are told of every change, and a
   * screen that shows thousands of messages asks here which of them to draw again.
   */
  takeChangedMessages(): ReadonlySet<MessageModel> {
    return this.chat.takeChanged();
  }

  private read(subStore: string, key: string): unknown {
    return this.subStores.get(subStore)?.getData(key);
  }

  /** All watchers get the value that was read first, also when one of them updates the key again. */
  private notify(subStore: string, key: string): void {
    const watchers = this.watchers.get(watchPath(subStore, key));
    // Reading can take the value out of the store, so it needs somebody to hand it to.
    if (!watchers?.size) return;

    const value = this.read(subStore, key);
    for (const watcher of watchers) {
      try {
        watcher(value);
      } catch (error) {
        // Those behind it must hear of the change all the same.
        console.error(`QEPStore: a watcher of ${subStore}.${key} failed.`, error);
      }
    }
  }
}

function watchPath(subStore: string, key: string): string {
  return `${subStore}.${key}`;
}
