/*
 * Tests the path from a search answer to the text on the screen: marking keywords, shortening a
 * line, naming emoji and files, and collecting pages. The text tests compare plain strings made by
 * show(). The page tests share one FoundPages and a faked service whose answers are given by hand,
 * so each test decides in which order they arrive.
 */
import { beforeEach, expect, test, vi, type MockInstance } from "vitest";

import {
  QEPChatEngine,
  QEPChatService,
  QEPStore,
  QEPTranslateService,
  type FoundMessages,
  type IsLost,
} from "#chat-engine";

import { loadKitTexts } from "#texts";
import { abstractOf, labelledAbstractOf } from "./found-message.ts";
import { FoundPages } from "./found-pages.ts";
import { beginNearMark, splitByKeywords, type AbstractSegment } from "./marked-text.ts";

const { MSG_FILE, MSG_TEXT } = QEPChatEngine.getInstance().TYPES;

/** Marked pieces stand in <>. */
function show(segments: readonly AbstractSegment[]): string {
  return segments.map(({ text, isHighlight }) => (isHighlight ? `<${text}>` : text)).join("");
}

// In "abcab" the marks for b and a fall on places 0, 1, 3 and 4, so neighbours join into "<ab>"
// twice. "(b" would be a broken pattern if keywords were not escaped.
test.each([
  ["abcab", ["b", "a"], "<ab>c<ab>"],
  ["abc", ["bc", "ab"], "<abc>"],
  ["The KEY (blue)", ["key", "(b"], "The <KEY> <(b>lue)"],
  ["abc", [], "abc"],
  ["", ["a"], ""],
])("%j searched for %j reads %j", (text, keywords, shown) => {
  expect(show(splitByKeywords(text, keywords))).toBe(shown);
});

test("what is found stands in view, however late it comes in a text", () => {
  const segments = splitByKeywords("a long time ago: the key is here", ["key"]);
  // The lead has 21 characters. With 5 allowed, the last 6 are ": the "; the torn piece up to the
  // first space goes, and "the " stays. With 50 allowed nothing is cut.
  expect(show(beginNearMark(segments, 5))).toBe("…the <key> is here");
  expect(show(beginNearMark(segments, 50))).toBe("a long time ago: the <key> is here");
});

test("emoji read as their names and are never torn apart; files are found by name", async () => {
  QEPTranslateService.getInstance().provideLanguages({
    zh_cn: await loadKitTexts("zh_cn"),
  });
  QEPTranslateService.getInstance().useI18n("zh");
  const smile = { type: MSG_TEXT, payload: { text: "hi [QEPEmoji_Smile]" } };
  expect(show(abstractOf(smile, ["emoji"]))).toBe("hi [微笑]");
  expect(show(abstractOf(smile, ["微笑"]))).toBe("hi [<微笑>]");
  // The invisible character that turns the writing direction must not reach the shown name.
  const file = { type: MSG_FILE, payload: { fileName: "\u202Eplan.pdf" } };
  expect(show(labelledAbstractOf(file, ["plan"]))).toBe("[文件]<plan>.pdf");
  const longName = { type: MSG_FILE, payload: { fileName: "the summer's great plan.pdf" } };
  // The last 11 characters before the mark are "er's great ", so the rest of "summer's" is left
  // out.
  expect(show(labelledAbstractOf(longName, ["plan"]))).toBe("[文件]…great <plan>.pdf");
  // A payload may hold an object where text belongs; it reads as no words instead of throwing.
  expect(show(abstractOf({ payload: { text: { length: 9 } } }, ["a"]))).toBe("");
});

/**
 * The resolver of the latest request for each first keyword; a second request with the same
 * keyword replaces it.
 */
const answers = new Map<string, (names: string[], cursor?: string) => void>();
let ask: MockInstance<QEPChatService["searchCloudMessages"]>;
/**
 * Pages pass through unchanged, so plain strings can stand for them in the tests.
 */
const found = new FoundPages((entries) => entries as (string & FoundMessages)[]);
const search = (keyword: string) => found.search({ keywordList: [keyword] });

// The collector outlives each test, so what the last one found or left waiting is dropped first.
beforeEach(() => {
  found.clear();
  ask = vi
    .spyOn(QEPChatService.getInstance(), "searchCloudMessages")
    .mockImplementation(
      ({ keywordList = [] }) =>
        new Promise((resolve) =>
          answers.set(keywordList[0], (searchResultList, cursor) =>
            resolve({ code: 0, data: { searchResultList, cursor, totalCount: 9 } }),
          ),
        ),
    );
});

test("only the latest search counts, and none after the field was cleared", async () => {
  const [first, second] = [search("old"), search("new")];
  answers.get("new")!(["new"], "2");
  await second;
  // The older answer comes last and is ignored, because the second search has already taken its
  // turn.
  answers.get("old")!(["old"]);
  await first;
  expect(found.entries.value).toEqual(["new"]);

  // The cursor "2" from the first answer goes into this request, and its page is added behind the
  // first one.
  const page = found.loadPage();
  expect(ask).toHaveBeenLastCalledWith({ keywordList: ["new"], cursor: "2" });
  answers.get("new")!(["more"]);
  await page;
  expect(found.entries.value).toEqual(["new", "more"]);

  // The clock is faked before the search starts its pause, as a timer already running would stay a
  // real one.
  vi.useFakeTimers();
  const waiting = found.search({ keywordList: ["late"] }, 500);
  found.clear();
  await vi.advanceTimersByTimeAsync(500);
  vi.useRealTimers();
  await waiting;
  expect(answers.has("late")).toBe(false);
  expect(found.isLoading.value).toBe(false);
});

test("what is deleted, cleared or taken back is found no more", async () => {
  // messageCount can exceed the listed messages, as in a conversation with more hits than are
  // shown.
  const inChat = (conversationID: string, IDs: string[], messageCount = IDs.length) => ({
    conversation: { conversationID },
    messageCount,
    messageList: IDs.map((ID) => ({ ID, conversationID })),
  });
  const searched = search("both");
  answers.get("both")!([
    inChat("C2Cann", ["1", "2"], 5),
    inChat("C2Cben", ["3"]),
    inChat("C2Ceve", [], 4),
  ] as never);
  await searched;
  const lose = (isLost: IsLost) => QEPStore.getInstance().update("chat", "latestLoss", isLost);
  // Ann keeps "2" and counts 5 - 1 = 4. Ben has 1 - 1 = 0 left and goes. Eve lists nothing, so
  // nothing is subtracted and she stays.
  lose(({ ID }) => ["1", "3"].includes(ID));
  expect(found.entries.value).toEqual([inChat("C2Cann", ["2"], 4), inChat("C2Ceve", [], 4)]);
  lose(({ conversationID }) => ["C2Cann", "C2Ceve"].includes(conversationID ?? ""));
  expect(found.entries.value).toEqual([]);
  // The total falls from 9 by the listed messages lost: two at first, then Ann's last one. Eve's
  // four were never listed and do not lower it.
  expect(found.totalCount.value).toBe(6);
});
