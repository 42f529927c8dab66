import { parseRecord } from "#common";
import { payloadOf, TYPES, type ChatMessage, type MessageType } from "#messaging";
import { pick } from "es-toolkit";

import { ClientAccess } from "../engine/client-access.ts";
import { findTextKeys, UNSENT_PREFIX } from "../engine/texts-left-behind.ts";
import type { SendOptions } from "./message-options.ts";

const LOCK_PREFIX = "chat_engine_page_";

/** With the same `clientTime` and `random` the service takes a message once, however often it is sent. */
const KEPT_FIELDS = [
  "type",
  "to",
  "conversationType",
  "payload",
  "atUserList",
  "cloudCustomData",
  "needReadReceipt",
  "time",
  "clientTime",
  "random",
  "sequence",
  "clientSequence",
] as const satisfies readonly (keyof ChatMessage)[];

/** What makes a kept message again; null for those that don't outlive their page, such as files. */
const OPERATION_BY_TYPE: Readonly<
  Record<MessageType, "createTextMessage" | "createFaceMessage" | null>
> = {
  [TYPES.MSG_TEXT]: "createTextMessage",
  [TYPES.MSG_FACE]: "createFaceMessage",
  [TYPES.MSG_IMAGE]: null,
  [TYPES.MSG_AUDIO]: null,
  [TYPES.MSG_VIDEO]: null,
  [TYPES.MSG_FILE]: null,
  [TYPES.MSG_LOCATION]: null,
  [TYPES.MSG_CUSTOM]: null,
  [TYPES.MSG_MERGER]: null,
  [TYPES.MSG_STREAM]: null,
  [TYPES.MSG_GRP_TIP]: null,
  [TYPES.MSG_GRP_SYS_NOTICE]: null,
};

type KeptFields = Pick<ChatMessage, (typeof KEPT_FIELDS)[number]>;

interface KeptRecord {
  /** The page that sends the message. */
  readonly page: string;
  readonly fields: KeptFields;
  readonly options: SendOptions;
  readonly isRefused: boolean;
}

export interface KeptMessage extends Pick<KeptRecord, "options" | "isRefused"> {
  readonly message: ChatMessage;
}

/**
 * What a user has written and the service has not taken, kept by the browser. Each message belongs to the page in which
 * it was written. When that page is gone, one of the user's other pages takes it over.
 */
export class KeptMessages extends ClientAccess {
  private readonly page = Math.random().toString(36).slice(2);
  private readonly followedPages = new Set<string>();
  private userID = "";

  constructor(private readonly handleTakenOver: (kept: readonly KeptMessage[]) => void) {
    super();
    // Without locks a page takes over what it finds at its log-in, even from pages that are still there.
    if (typeof window === "undefined" || !navigator.locks) return;

    void navigator.locks.request(LOCK_PREFIX + this.page, () => new Promise(() => {}));
    window.addEventListener("storage", ({ key, newValue }) => {
      if (key?.startsWith(UNSENT_PREFIX)) void this.follow(parseRecord(newValue)?.page);
    });
  }

  open(userID: string): void {
    this.userID = userID;
    for (const { page } of readRecords(userID)) void this.follow(page);
  }

  /** Answers whether the message outlives this page. Files don't. */
  keep(message: ChatMessage, options: SendOptions, isRefused = false): boolean {
    if (!canBeKept(message)) return false;

    const fields = pick(message, KEPT_FIELDS);
    const record: KeptRecord = { page: this.page, fields, options, isRefused };
    try {
      localStorage.setItem(keyOf(message), JSON.stringify(record));
      return true;
    } catch (error) {
      console.warn("QEPChatService: the browser can't keep a message until it is sent.", error);
      // What it says of an earlier attempt is no longer true.
      this.forget(message);
      return false;
    }
  }

  forget(message: ChatMessage): void {
    removeItem(keyOf(message));
  }

  forgetUser(userID: string): void {
    for (const key of findKeys(userID)) removeItem(key);
  }

  /** Waits until the page is gone, and takes over what it has left. */
  private async follow(page: unknown): Promise<void> {
    if (typeof page !== "string" || this.followedPages.has(page)) return;

    this.followedPages.add(page);
    const takeOver = () => this.takeOverFrom(page);
    if (page === this.page || !navigator.locks) takeOver();
    else await navigator.locks.request(LOCK_PREFIX + page, takeOver);
    this.followedPages.delete(page);
  }

  private takeOverFrom(page: string): void {
    const records = readRecords(this.userID).filter((record) => record.page === page);
    const kept = records.flatMap(({ fields, options, isRefused }) => {
      const message = this.createAgain(fields);
      return message ? [{ message, options, isRefused }] : [];
    });
    for (const { message, options, isRefused } of kept) this.keep(message, options, isRefused);
    if (kept.length > 0) this.handleTakenOver(kept);
  }

  private createAgain(fields: KeptFields): ChatMessage | undefined {
    try {
      const { atUserList, ...options } = fields;
      const operation = findOperation(fields.type);
      if (operation !== "createTextMessage") {
        return operation ? this.ask(operation, options as never) : undefined;
      }
      if (!atUserList?.length) return this.client.createTextMessage(options as never);

      const payload = { text: payloadOf(fields, TYPES.MSG_TEXT)?.text, atUserList };
      return this.ask("createTextAtMessage", { ...options, payload } as never);
    } catch (error) {
      console.warn("QEPChatService: a message that was not sent can't be read any more.", error);
      return undefined;
    }
  }
}

export function canBeKept({ type }: Pick<ChatMessage, "type">): boolean {
  return findOperation(type) !== null;
}

function findOperation(type: string) {
  return Object.hasOwn(OPERATION_BY_TYPE, type) ? OPERATION_BY_TYPE[type as MessageType] : null;
}

function keyOf({ clientTime, random, from }: ChatMessage): string {
  return `${UNSENT_PREFIX}${clientTime}-${random}_${from}`;
}

/** In the order in which they were written. */
function readRecords(userID: string): KeptRecord[] {
  return findKeys(userID)
    .flatMap((key) => readItem(key) ?? [])
    .sort(
      ({ fields: first }, { fields: second }) =>
        first.clientTime - second.clientTime || first.clientSequence - second.clientSequence,
    );
}

function findKeys(userID: string): string[] {
  return findTextKeys((owner) => owner === userID).filter((key) => key.startsWith(UNSENT_PREFIX));
}

function readItem(key: string): KeptRecord | undefined {
  const record = parseRecord(localStorage.getItem(key));
  return record?.fields ? (record as unknown as KeptRecord) : undefined;
}

function removeItem(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Nothing is kept there.
  }
}
