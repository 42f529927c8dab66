import { parseRecord } from "#common";

import {
  getStorageItem,
  removeStorageItem,
  setStorageItem,
} from "../engine/display-switch-storage.ts";
import { DRAFTS_PREFIX } from "../engine/texts-left-behind.ts";

type Draft = [conversationID: string, draftText: string];

/**
 * What a user has written and not sent, by conversation ID, also of conversations that are on no list. The
 * browser keeps it for them from one page and one session to the next.
 */
export class KeptDrafts {
  private userID = "";
  private drafts: ReadonlyMap<string, string> = new Map();

  /** `handleEnd` hears of those that the user has sent or deleted in another tab. */
  constructor(private readonly handleEnd: (conversationID: string) => void = () => {}) {
    if (typeof window === "undefined") return;
    // Another tab of the same user writes the same record.
    window.addEventListener("storage", ({ key }) => {
      if (this.userID && key === DRAFTS_PREFIX + this.userID) this.takeOthersDrafts();
    });
  }

  /** From now on drafts are this user's. */
  open(userID: string): void {
    if (userID === this.userID) return;

    this.userID = userID;
    this.drafts = new Map([...readDrafts(userID)].flatMap(withoutFiles));
  }

  get(conversationID: string): string {
    return this.drafts.get(conversationID) ?? "";
  }

  getAll(): Iterable<readonly [conversationID: string, draftText: string]> {
    return this.drafts;
  }

  /** The empty text removes the draft. */
  set(conversationID: string, draftText: string): void {
    if (draftText === this.get(conversationID)) return;

    const drafts = new Map(this.drafts);
    if (draftText) drafts.set(conversationID, draftText);
    else drafts.delete(conversationID);
    this.drafts = drafts;
    if (this.userID) setStorageItem(DRAFTS_PREFIX + this.userID, [...drafts], false);
  }

  forget(userID: string): void {
    removeStorageItem(DRAFTS_PREFIX + userID);
    if (userID === this.userID) this.drafts = new Map();
  }

  private takeOthersDrafts(): void {
    const before = this.drafts;
    this.drafts = readDrafts(this.userID);
    for (const conversationID of before.keys()) {
      if (!this.drafts.has(conversationID)) this.handleEnd(conversationID);
    }
  }
}

function readDrafts(userID: string): ReadonlyMap<string, string> {
  const entries = getStorageItem(DRAFTS_PREFIX + userID, false);
  return new Map(Array.isArray(entries) ? entries.filter(isDraft) : []);
}

/**
 * Files end with the page in which they were picked. A draft that has some says in its `textAbstract` what is left
 * without them.
 */
function withoutFiles([conversationID, draftText]: Draft): Draft[] {
  const { textAbstract, ...draft } = parseRecord(draftText) ?? {};
  if (typeof textAbstract !== "string") return [[conversationID, draftText]];
  if (!textAbstract.trim() && !draft.messageID) return [];

  return [[conversationID, JSON.stringify({ ...draft, abstract: textAbstract })]];
}

function isDraft(entry: unknown): entry is Draft {
  return (
    Array.isArray(entry) && entry.length === 2 && entry.every((part) => typeof part === "string")
  );
}
