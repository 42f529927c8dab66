// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import {
  QEPChatEngine,
  QEPConversationService,
  QEPStore,
  type ConversationModel,
} from "#chat-engine";
import { FakeChatClient, sampleConversation } from "#chat-engine/testing";

import { OfflinePushInfoManager } from "./offline-push-info.ts";
import { sendMessages } from "./send-messages.ts";

const store = QEPStore.getInstance();
/**
 * Has a group profile and no user profile, the counterpart to the one-to-one sample chat with bob.
 */
const team = sampleConversation({
  conversationID: "GROUPteam",
  type: "GROUP",
  userProfile: undefined,
  groupProfile: { groupID: "team", name: "Team" } as never,
});

let fake: FakeChatClient;

// Engine and store are singletons shared by the tests, so the former user is forgotten before a
// new fake client logs in.
beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  // An error text left on the page by an earlier test would satisfy a later search for it.
  document.body.replaceChildren();
  fake = new FakeChatClient("alice");
  fake.answer("getConversationList", {
    conversationList: [sampleConversation(), team],
    isSyncCompleted: true,
  });
  const engine = QEPChatEngine.getInstance();
  engine.forgetUser();
  await engine.login({ chat: fake.client, SDKAppID: 1, userID: "alice", userSig: "signature" });
  // The conversations may reach the store after the login has resolved, and the tests need them
  // there.
  await vi.waitFor(() => expect(store.getConversationModel("C2Cbob")).toBeDefined());
});

/**
 * Makes the conversation the current one and returns its model, so that the message list in the
 * store belongs to it.
 */
async function open(conversationID: string): Promise<ConversationModel> {
  return (await QEPConversationService.getInstance().switchConversation(
    conversationID,
  )) as ConversationModel;
}

/**
 * Pairs of payload and status let one comparison cover content, order and state.
 */
function listedTexts(): unknown[] {
  return store.getData("chat", "messageList").map(({ payload, status }) => [payload, status]);
}

test("all pieces are in the list at once, in their order, and blanks are not sent", async () => {
  const bob = await open("C2Cbob");
  // Held requests stay unanswered, which keeps the messages in the state "unSend" while they are
  // compared.
  const waiting = fake.hold("sendMessage");
  const file = new File(["…"], "cat.png", { type: "image/png" });

  sendMessages(
    [
      { type: "text", payload: { text: "look" } },
      { type: "image", payload: { file } },
      { type: "text", payload: { text: " \n" } },
      { type: "text", payload: { text: "my cat" } },
    ],
    bob,
  );

  // There is no waiting before this check, so the messages must be listed by the time sendMessages
  // returns. Of four pieces three remain, as the third is just a space and a line break.
  expect(listedTexts()).toEqual([
    [{ text: "look" }, "unSend"],
    [{ file }, "unSend"],
    [{ text: "my cat" }, "unSend"],
  ]);
  // All three requests are out although none was answered: a piece does not wait for the one
  // before it.
  expect(waiting).toHaveLength(3);
});

test("a failed message says why and stays in the list with its mark", async () => {
  const bob = await open("C2Cbob");
  // The text expected on the page belongs to this code and is not the message of the error.
  fake.fail("sendMessage", { code: 20007, message: "sendMessage failed" });

  sendMessages([{ type: "text", payload: { text: "hello?" } }], bob);

  // The failure arrives after sendMessages has returned, so the page is polled.
  await vi.waitFor(() => expect(document.body.textContent).toContain("对方拒收了您的消息"));
  expect(listedTexts()).toEqual([[{ text: "hello?" }, "fail"]]);
});

test("notifications on closed phones name the sender, or the group", async () => {
  const pushes = OfflinePushInfoManager.getInstance();
  // The nickname differs from the user ID by its capital letter, which shows which of the two
  // became the title.
  store.update("user", "userProfile", { userID: "alice", nick: "Alice" } as never);
  const payload = { text: "[QEPEmoji_Smile]" };

  const toBob = pushes.create({
    conversation: await open("C2Cbob"),
    messageType: "KOVTextElem",
    payload,
  });
  const toTeam = pushes.create({
    conversation: await open("GROUPteam"),
    messageType: "KOVCustomElem",
  });

  expect(toBob.title).toBe("Alice");
  expect(JSON.parse(toBob.extension)).toEqual({
    entity: { sender: "alice", nickName: "Alice", chatType: 1, version: 1, action: 1 },
  });
  // The custom message came without a payload, so its description falls back to the name of its
  // kind.
  expect([toTeam.title, toTeam.description]).toEqual(["Team", "[自定义消息]"]);
  // In a group the sender field holds the group's ID instead of alice's.
  expect(JSON.parse(toTeam.extension).entity).toMatchObject({ sender: "team", chatType: 2 });
});
