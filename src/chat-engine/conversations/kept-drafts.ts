import { parseRecord } from "#common";

import { getStorageItem, removeStorageItem } from "../engine/display-switch-storage.ts";
import { DRAFTS_PREFIX, findTextKeys } from "../engine/texts-left-behind.ts";

type Draft = [conversationID: string, draftText: string];

/**
 * What a user has written and not sent, by conversation ID, also of conversations that are on no list. The browser
 * keeps it for them from one page and one session to the next, each draft by itself: several windows may go at once.
 */
export class KeptDrafts {
  private userID = "";
  private drafts: ReadonlyMap<string, string> = new Map();

  /** `handleEnd` hears of those that the user has sent or deleted in another tab. */
  constructor(private readonly handleEnd: (conversationID: string) => void = () => {}) {
    if (typeof window === "undefined") return;

    window.addEventListener("storage", ({ key, newValue }) => {
      const conversationID = this.userID && key ? readConversationID(key, this.userID) : "";
      if (!conversationID) return;

      this.change(conversationID, newValue ?? "");
      if (!newValue) this.handleEnd(conversationID);
    });
  }

  /** From now on drafts are this user's. */
  open(userID: string): void {
    if (userID === this.userID) return;

    this.userID = userID;
    this.drafts = new Map(readDrafts(userID).flatMap(withoutFiles));
    this.takeOldRecord();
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

    this.change(conversationID, draftText);
    if (!this.userID) return;

    const key = keyOf(conversationID, this.userID);
    try {
      if (draftText) localStorage.setItem(key, draftText);
      else localStorage.removeItem(key);
    } catch (error) {
      console.warn("The browser can't keep a draft for the next page.", error);
    }
  }

  forget(userID: string): void {
    findDraftKeys(userID).forEach(removeStorageItem);
    if (userID === this.userID) this.drafts = new Map();
  }

  private change(conversationID: string, draftText: string): void {
    const drafts = new Map(this.drafts);
    if (draftText) drafts.set(conversationID, draftText);
    else drafts.delete(conversationID);
    this.drafts = drafts;
  }

  /** Earlier builds kept all drafts of a user in one. */
  private takeOldRecord(): void {
    const key = DRAFTS_PREFIX + this.userID;
    const entries = getStorageItem(key, false);
    if (!Array.isArray(entries)) return;

    for (const draft of entries.filter(isDraft).flatMap(withoutFiles)) this.set(...draft);
    removeStorageItem(key);
  }
}

function readDrafts(userID: string): Draft[] {
  return findDraftKeys(userID).flatMap((key) => {
    const conversationID = readConversationID(key, userID);
    return conversationID ? [[conversationID, localStorage.getItem(key) ?? ""]] : [];
  });
}

function findDraftKeys(userID: string): string[] {
  return findTextKeys((owner) => owner === userID).filter((key) => key.startsWith(DRAFTS_PREFIX));
}

function keyOf(conversationID: string, userID: string): string {
  return `${DRAFTS_PREFIX}${encodeURIComponent(conversationID)}/${userID}`;
}

/** Empty for any other key. */
function readConversationID(key: string, userID: string): string {
  const isDraftOfUser = key.startsWith(DRAFTS_PREFIX) && key.endsWith(`/${userID}`);
  return isDraftOfUser
    ? decodeURIComponent(key.slice(DRAFTS_PREFIX.length, -userID.length - 1))
    : "";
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
