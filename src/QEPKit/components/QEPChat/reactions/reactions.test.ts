// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import { MessageModel, QEPChatEngine } from "#chat-engine";
import { FakeChatClient, sampleMessage } from "#chat-engine/testing";

import { toggleReaction } from "./react.ts";
import { reactionNames } from "./reaction-names.ts";

const SMILE = "[QEPEmoji_Smile]";
let client: FakeChatClient;

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  client = new FakeChatClient();
  const chat = client.client;
  await QEPChatEngine.getInstance().login({ chat, SDKAppID: 1, userID: "alice", userSig: "s" });
});

// In the first row the twelve characters of "Bartholomew1" are cut to ten, the empty nick gives
// way to the ID "id2", and the fourth person appears only in the total. Three people need no
// total. Without names the count stands alone.
test.each([
  [["Ann", "Bartholomew1", "", "Dan"], 4, "Ann,Bartholome...,id2...等 4 人"],
  [["Ann", "Ben", "Cy"], 3, "Ann,Ben,Cy"],
  [[], 2, "2"],
])("%j are called %s", (nicks, totalUserCount, text) => {
  const partialUserList = nicks.map((nick, index) => ({ nick, userID: `id${index}`, avatar: "" }));
  const { names, total } = reactionNames({ partialUserList, totalUserCount });
  expect(names + total).toBe(text);
});

test("a reaction that the user has given is taken back, however many others there are", async () => {
  const message = new MessageModel(sampleMessage());
  // The list of users is empty although 300 have reacted, so the user can't be found by name in
  // it; `reactedByMyself` alone has to decide.
  const reaction = { reactionID: SMILE, totalUserCount: 300, partialUserList: [] };
  message.reactionList = [{ ...reaction, reactedByMyself: false }];
  await toggleReaction(message, SMILE);
  message.reactionList = [{ ...reaction, reactedByMyself: true }];
  await toggleReaction(message, SMILE);

  // The fake client records other calls too, such as those of the login, so only adding and
  // removing are kept.
  const changes = client.calls
    .map(({ name }) => name)
    .filter((name) => /(add|remove)Mess/.test(name));
  expect(changes).toEqual(["addMessageReaction", "removeMessageReaction"]);
});

test("who may not add another reaction is told why", async () => {
  // The call must still resolve with this code, or the await below would fail the test before the
  // toast is looked for.
  client.fail("addMessageReaction", { code: 23005 });
  await toggleReaction(new MessageModel(sampleMessage()), SMILE);
  expect(document.body.textContent).toContain("已达到表情回应上限数量");
});
