/*
 * Checks TranslationManager against a fake client that translates by turning letters into
 * capitals, so a result shows which pieces went to the service. Each test puts a message into the
 * store, asks a new manager for it, and compares the parts or counts the requests that the client
 * received.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPChatService, QEPStore } from "#chat-engine";
import { FakeChatClient, sampleMessage, sampleProfile } from "#chat-engine/testing";

import { TranslationManager } from "./translation-manager.ts";

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
let client: FakeChatClient;
let manager: TranslationManager;

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  client = new FakeChatClient();
  client.answer("translateText", ({ sourceTextList }: { sourceTextList: string[] }) => ({
    translatedTextList: sourceTextList.map((text) => text.toUpperCase()),
  }));
  client.answer("getUserProfile", ({ userIDList }: { userIDList: string[] }) =>
    userIDList.map((userID) => ({
      ...sampleProfile(userID),
      nick: userID === "al" ? "Al" : "Alice",
    })),
  );
  await engine.login({ chat: client.client, SDKAppID: 1, userID: "ann", userSig: "s" });
  // Made anew rather than taken from getInstance, so no translation from an earlier test is
  // cached.
  manager = new TranslationManager();
});

function show(text: string, atUserList: readonly string[] = []) {
  const message = sampleMessage({ payload: { text }, atUserList } as never);
  store.update("chat", "messageList", [message]);
  return message;
}
/**
 * The value of a face is the address of its picture, so only its type is compared.
 */
const translated = async (message: { ID: string }) =>
  (await manager.get(message)).map(({ type, value }) => (type === "face" ? type : value));

// In the second row the "@" of the mail address begins no name, so the text stays in one piece and
// even the real mention behind it is translated.
test.each([
  ["hi @Alice, @Al and @所有人 bye", ["HI ", "@Alice", ", ", "@Al", " AND ", "@所有人", " BYE"]],
  ["mail a@b.c to @Al", ["MAIL A@B.C TO @AL"]],
  ["one[QEPEmoji_Smile] two", ["ONE", "face", " TWO"]],
])("of %j only the words are translated", async (text, parts) => {
  const message = show(text, ["al", "alice", engine.TYPES.MSG_AT_ALL]);
  expect(await translated(message)).toEqual(parts);
  // The mark for everybody is no user, so no profile is requested for it.
  expect(client.callsOf("getUserProfile").at(-1)).toEqual([{ userIDList: ["al", "alice"] }]);
});

test("a text without words asks nobody", async () => {
  // The empty first part is what stands before a mention at the very start.
  expect(await translated(show("@Al [QEPEmoji_Smile]", ["al"]))).toEqual(["", "@Al", " ", "face"]);
  expect(client.callsOf("translateText")).toHaveLength(0);
});

test("a translation is fetched once, until the user wants another language or it has failed", async () => {
  const message = show("hello");
  client.fail("translateText", { message: "no such language" });
  await expect(manager.get(message)).rejects.toEqual({ message: "no such language" });
  client.answer("translateText", { translatedTextList: ["你好"] });

  await manager.get(message);
  await manager.get(message);
  // One request failed and one succeeded; the third get was answered from the cache.
  expect(client.callsOf("translateText")).toHaveLength(2);

  QEPChatService.getInstance().setTranslationLanguage("jp");
  await manager.get(message);
  expect(client.callsOf("translateText").at(-1)).toMatchObject([{ targetLanguage: "jp" }]);
  expect(client.callsOf("translateText")).toHaveLength(3);
});
