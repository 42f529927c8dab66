/*
 * Remembers, message by message, which keys and values people have attached, and registers the
 * operations that read and change them. The operations and the pushes from the service work on the
 * same MessageExtensions object, so a request can name the sequence that a push brought. A push
 * first updates what is known and is then passed on as a public event. Everything is forgotten at
 * logout.
 */
import { EVENT, InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { ExtensionOperation, type MessageExtensionPush } from "../protocol/index.ts";
import { messageIDOf } from "./message-addresses.ts";
import { REQUIRED_LIST, REQUIRED_RECORD } from "./parameter-rules.ts";

export interface MessageExtension {
  readonly key: string;
  readonly value: string;
}

/** What the service says of one key. Deleted ones have no value. */
interface ExtensionNews {
  readonly Key: string;
  readonly Value?: string;
  readonly Seq: number;
}

export function installMessageExtensions(core: PluginCore): void {
  const extensions = new MessageExtensions(core);
  core.helper.registerLateApi({
    apiNames: ["setMessageExtensions", "getMessageExtensions", "deleteMessageExtensions"],
    // The module with the requests is imported only when this is called. It is handed the object
    // that already listens to pushes, so changes that arrived before are not lost.
    load: async () =>
      new (await import("./extension-requests.ts")).ExtensionRequests(core, extensions),
  });

  // One rule serves all three operations, so each refuses the same messages with the same texts.
  const message = { key: "message", ...REQUIRED_RECORD, customValidator: checkMessage };
  core.helper.registerValidateConfig({
    auth: {
      setMessageExtensions: true,
      getMessageExtensions: true,
      deleteMessageExtensions: true,
    },
    params: {
      setMessageExtensions: [message, { key: "extensions", ...REQUIRED_LIST }],
      getMessageExtensions: [message],
      deleteMessageExtensions: [message],
    },
  });
}

/** Answers true, or what is wrong. */
function checkMessage({ status, isSupportExtension }: Record<string, unknown>) {
  if (status !== "success") return "message is not success";
  return isSupportExtension === true || "message is not support extension";
}

/** What this client knows of the values that people have attached to one message. */
class KnownExtensions {
  /** The service's number of the last change that is known. */
  latestSequence?: number;
  /** Once all have been fetched, only what is newer needs to be. */
  isComplete = false;

  /**
   * A deleted key stays here without a value, because its sequence is still needed by sequenceOf.
   */
  private readonly extensions = new Map<string, { value: string; sequence: number }>();

  store({ Key, Value = "", Seq }: ExtensionNews): void {
    this.extensions.set(Key, { value: Value, sequence: Seq });
  }

  /** Answers the keys that had a value. */
  clearUpTo(sequence: number): string[] {
    // Collected before anything is removed, as the values are needed for the answer. With "a" at 2
    // and "b" at 5, clearing up to 4 removes and answers "a" and keeps "b"; an equal sequence is
    // cleared too.
    const cleared = [...this.extensions].filter(([, known]) => known.sequence <= sequence);
    for (const [key] of cleared) this.extensions.delete(key);
    return cleared.filter(([, { value }]) => value).map(([key]) => key);
  }

  /** 0 for an unknown key. */
  sequenceOf(key: string): number {
    return this.extensions.get(key)?.sequence ?? 0;
  }

  list(): MessageExtension[] {
    // Leaves out the keys that are kept only for their sequence.
    return [...this.extensions]
      .filter(([, { value }]) => value)
      .map(([key, { value }]) => ({ key, value }));
  }
}

/** Keeps what is attached to messages, and hears what others change. */
export class MessageExtensions {
  /**
   * By message ID, in the form that messageIDOf gives.
   */
  private readonly messages = new Map<string, KnownExtensions>();

  constructor(private readonly core: PluginCore) {
    const { notificationCenter } = core;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.MESSAGE_EXTENSIONS_UPDATED,
      this.handleChange,
      this,
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, () => this.messages.clear());
  }

  /**
   * Creates the entry on first use and stores it at once, so that everyone who asks for this
   * message changes the same object.
   */
  of(messageID: string): KnownExtensions {
    const known = this.messages.get(messageID) ?? new KnownExtensions();
    this.messages.set(messageID, known);
    return known;
  }

  private handleChange({ MsgExtensionNotify: change }: MessageExtensionPush): void {
    const { TinyId, ExtensionC2cMsgInfo, ExtensionGroupMsgInfo } = change;
    // A push carries the numbers of a message either between two people or in a group. TinyId
    // "1442" with time 1001 and random 1 becomes "1442-1001-1".
    const messageID = messageIDOf({ TinyId, ...(ExtensionC2cMsgInfo ?? ExtensionGroupMsgInfo) });
    const known = this.of(messageID);
    // Noted for each kind of change, before the kind is looked at.
    known.latestSequence = change.MsgLastSeq;

    if (change.MsgOptType === ExtensionOperation.SET) {
      const news = (change.SetKVInfo ?? []).flatMap(({ MsgKeyValue }) => MsgKeyValue);
      for (const extension of news) known.store(extension);
      const name = EVENT.MESSAGE_EXTENSIONS_UPDATED;
      // Made from the push and not from what is stored, so listeners get the changed keys only,
      // not the whole list.
      const extensions = news.map(({ Key, Value }) => ({ key: Key, value: Value }));
      this.core.notificationCenter.emitOuterEvent(name, { name, data: { messageID, extensions } });
    } else if (change.MsgOptType === ExtensionOperation.DELETE) {
      const news = (change.DeleteKVInfo ?? []).flatMap(({ MsgKeyValue }) => MsgKeyValue);
      // Stored without a value but with the new sequence, instead of being removed from the map.
      for (const { Key, Seq } of news) known.store({ Key, Seq });
      this.tellDeleted(
        messageID,
        news.map(({ Key }) => Key),
      );
    } else if (change.MsgOptType === ExtensionOperation.CLEAR) {
      for (const { ClearMsgSeq } of change.ClearKVInfo ?? []) {
        // Each entry causes an event of its own, with an empty list if no key had a value.
        this.tellDeleted(messageID, known.clearUpTo(ClearMsgSeq));
      }
    }
  }

  private tellDeleted(messageID: string, keyList: readonly string[]): void {
    const name = EVENT.MESSAGE_EXTENSIONS_DELETED;
    this.core.notificationCenter.emitOuterEvent(name, { name, data: { messageID, keyList } });
  }
}
