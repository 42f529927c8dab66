// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";

import { KeptDrafts } from "./kept-drafts.ts";

// Drafts live in localStorage, which outlasts a test, so each test starts from an empty one.
beforeEach(() => localStorage.clear());

/** As a page that has just been loaded. */
function openDrafts(userID: string): KeptDrafts {
  // A new instance has nothing in memory, so whatever it answers after `open` was read from
  // localStorage. That is what stands in for a reload here.
  const drafts = new KeptDrafts();
  drafts.open(userID);
  return drafts;
}

test("a draft is there for its user after a reload, until it is sent or the user logs out", () => {
  const drafts = openDrafts("alice");
  drafts.set("C2Cbob", "half a mess");
  drafts.set("GROUPteam", "sent by now");
  drafts.set("GROUPteam", "");

  // The empty text took the GROUPteam key out of storage, so only one draft is left to read.
  expect([...openDrafts("alice").getAll()]).toEqual([["C2Cbob", "half a mess"]]);
  expect(openDrafts("carol").get("C2Cbob")).toBe("");

  drafts.forget("alice");
  // `drafts` answers from memory and the new instance from storage, so the pair shows that
  // `forget` clears both.
  expect([drafts, openDrafts("alice")].map((each) => each.get("C2Cbob"))).toEqual(["", ""]);
});

test.each<[string, object, object | undefined]>([
  ["files alone", { html: "<img>", abstract: "[图片]", textAbstract: "" }, undefined],
  [
    "words and a file",
    { html: "see <img>", abstract: "see [图片]", textAbstract: "see " },
    { html: "see <img>", abstract: "see " },
  ],
  [
    "a quote and a file",
    { html: "<img>", abstract: "[图片]", textAbstract: "", messageID: "1" },
    { html: "<img>", abstract: "", messageID: "1" },
  ],
])("after a reload a draft of %s promises no files", (_, draft, expected) => {
  // `set` stores the text as it is. The files are taken out when the next instance opens, which
  // puts `textAbstract` in the place of `abstract`. A blank one drops the draft, unless it has a
  // `messageID`.
  openDrafts("alice").set("C2Cbob", JSON.stringify(draft));

  const kept = openDrafts("alice").get("C2Cbob");
  expect(kept ? JSON.parse(kept) : undefined).toEqual(expected);
});

test("two tabs keep each other's drafts, and hear when one of them has ended", () => {
  const ended: string[] = [];
  const one = openDrafts("alice");
  const other = new KeptDrafts((conversationID) => ended.push(conversationID));
  other.open("alice");
  const write = (conversationID: string, draft: string) => {
    one.set(conversationID, draft);
    const key = `chat_engine_drafts_${conversationID}/alice`;
    // Browsers send this event only to other windows, so it is dispatched by hand. `one` hears it
    // too, which merely repeats its own change.
    window.dispatchEvent(new StorageEvent("storage", { key, newValue: draft || null }));
  };
  write("GROUPteam", "sent by now");
  // Neither knows yet what the other does.
  one.set("C2Cbob", "one");
  // `other` has not heard of C2Cbob, yet can't overwrite it, as each draft has its own key.
  other.set("C2Ccarol", "two");
  write("GROUPteam", "");

  expect(ended).toEqual(["GROUPteam"]);
  expect(Object.fromEntries(openDrafts("alice").getAll())).toEqual({
    C2Cbob: "one",
    C2Ccarol: "two",
  });
});

test("drafts of earlier builds are still there", () => {
  localStorage.setItem("chat_engine_drafts_alice", '[["C2Cbob","half a mess"]]');
  // The first opening moves the old record to a key per conversation, and the second reads that
  // key.
  for (const drafts of [openDrafts("alice"), openDrafts("alice")]) {
    expect([...drafts.getAll()]).toEqual([["C2Cbob", "half a mess"]]);
  }
  expect(localStorage).toHaveLength(1);
});

// Broken JSON, an object instead of a list, and a list whose entries are not pairs of strings.
test.each(["{", '{"C2Cbob":"x"}', '[1,["C2Cbob"],["C2Cbob",{}]]'])(
  "the unreadable record %j is no draft",
  (record) => {
    localStorage.setItem("chat_engine_drafts_alice", record);
    expect([...openDrafts("alice").getAll()]).toEqual([]);
  },
);
