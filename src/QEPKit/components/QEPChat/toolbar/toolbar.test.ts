// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createApp, h, type App, type Component } from "vue";

import {
  KitConstants,
  QEPChatEngine,
  QEPConversationService,
  QEPCore,
  QEPStore,
  type ExtensionItem,
} from "#chat-engine";
import { FakeChatClient, sampleConversation, sampleMessage } from "#chat-engine/testing";

import ForwardDialog from "../forwarding/ForwardDialog.vue";
import { aiRobotManager } from "../robots/ai-robot-manager.ts";
import { createEvaluation, scoreAfterPress } from "./evaluation/evaluation-message.ts";
import MessageInputToolbar from "./MessageInputToolbar.vue";

const { EXT_ID } = KitConstants.QEPChat.EXTENSION.INPUT_MORE;
const store = QEPStore.getInstance();
const conversations = QEPConversationService.getInstance();
const team = sampleConversation({
  conversationID: "GROUPteam",
  type: "GROUP",
  groupProfile: { groupID: "team", name: "Team" } as never,
});
const robot = sampleConversation({ conversationID: "C2C@RBT#1", userProfile: undefined });

let fake: FakeChatClient;
let app: App | undefined;

// The engine and the store are shared by all tests here, so the last user is forgotten before a
// new fake client logs in.
beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  document.body.replaceChildren();
  fake = new FakeChatClient("alice");
  // Must be set before the login below, after which the conversations are expected in the store.
  fake.answer("getConversationList", {
    conversationList: [sampleConversation(), team, robot],
    isSyncCompleted: true,
  });
  const engine = QEPChatEngine.getInstance();
  engine.forgetUser();
  await engine.login({ chat: fake.client, SDKAppID: 1, userID: "alice", userSig: "signature" });
  // The tests switch to these conversations, so none may start before the list has reached the
  // store.
  await vi.waitFor(() => expect(store.getConversationModel("C2Cbob")).toBeDefined());
});

// Covers only the app mounted last. A test that shows several in turn unmounts the earlier ones
// itself.
afterEach(() => app?.unmount());

/**
 * Opens the conversation first and mounts afterwards, so that the component finds it in the store
 * on its first render.
 */
async function show(component: Component, conversationID: string, props = {}): Promise<void> {
  await conversations.switchConversation(conversationID);
  store.update("custom", "activeConversation", conversationID);
  app = createApp({ render: () => h(component, props) });
  app.mount(document.body.appendChild(document.createElement("main")));
}

/**
 * Finds the first button with this text or title in the whole page. Where there is none nothing
 * happens, and a later expectation has to notice it.
 */
function press(name: string): void {
  const buttons = [...document.querySelectorAll("button")];
  buttons.find(({ textContent, title }) => [textContent.trim(), title].includes(name))?.click();
}

test("other kits' tools stand behind the own ones, and calls go to the peer or to chosen members", async () => {
  const onClicked = vi.fn();
  // One item of each sort: search, which has a place of its own, a call, and a tool without
  // special treatment. They share one listener, so the calls below tell by their arguments what
  // was pressed.
  const items = ["search", "voiceCall", "board"].map((name): ExtensionItem => ({
    weight: 0,
    text: name,
    icon: "",
    data: { name },
    listener: { onClicked },
  }));
  const provider = { onGetExtension: () => items };
  QEPCore.getInstance().registerExtension(EXT_ID, provider);
  const tools = () =>
    [...document.querySelectorAll<HTMLElement>("button[title]")].map((tool) => tool.title);

  await show(MessageInputToolbar, "C2Cbob");
  // The provider names search first, yet it has to stand last. The others keep their order.
  expect(tools().slice(-3)).toEqual(["voiceCall", "board", "search"]);
  press("voiceCall");
  expect(onClicked).toHaveBeenLastCalledWith({ userIDList: ["bob"], type: 1 });
  press("board");
  // A tool that is no call gets the open conversation as its first argument.
  expect(onClicked.mock.lastCall?.[0]).toMatchObject({ conversationID: "C2Cbob" });
  // Two toolbars in the page would mix up what tools and press find.
  app?.unmount();

  await show(MessageInputToolbar, "GROUPteam");
  store.update("group", "currentGroup", { groupID: "team", memberCount: 3 } as never);
  const members = ["alice", "bob", "carol"].map((userID) => ({ userID, nick: userID }));
  store.update("group", "currentGroupMemberList", members as never);
  // In a group the press does not call yet; members have to be chosen first.
  press("voiceCall");
  // The code for choosing comes late.
  await vi.waitFor(() => expect(document.body.textContent).toContain("carol"), 4_000);
  // The user who is logged in cannot be chosen for a call.
  expect(document.body.textContent).not.toContain("alice");
  press("carol");
  // Confirming before the choice has reached the page could leave carol out.
  await vi.waitFor(() => expect(document.querySelector("[aria-checked=true]")).not.toBeNull());
  press("完成");
  expect(onClicked).toHaveBeenLastCalledWith({ userIDList: ["carol"], groupID: "team", type: 1 });
  app?.unmount();

  aiRobotManager.initAiRobotChat();
  await show(MessageInputToolbar, "C2C@RBT#1");
  // In a robot chat loadExtensionItems drops calls, and search is not offered either, so of the
  // three items only the board remains.
  await vi.waitFor(() => expect(tools()).toEqual(["清空历史消息", "board"]));
  // The core outlives this test, and the provider would go on adding its tools elsewhere.
  QEPCore.getInstance().unregisterExtension(EXT_ID, provider);
});

test("messages are forwarded in the order of the chat, without those taken back, and failures told once", async () => {
  // All three have the same time, so time alone cannot put them in order.
  const [first, second, revoked] = ["1", "2", "3"].map((text) =>
    sampleMessage({ payload: { text }, time: 1_700_000_000 }),
  );
  fake.answer("getMessageList", {
    messageList: [first, second, revoked],
    nextReqMessageID: "",
    isCompleted: true,
  });
  const stopChoosing = vi.fn();
  await conversations.switchConversation("C2Cbob");
  await vi.waitFor(() => expect(store.getData("chat", "messageList")).toHaveLength(3));
  // The choice is given in reverse, so the order expected at the end cannot stem from it.
  store.update("custom", "multipleForwardMessageID", {
    isMergeForward: false,
    messageIDList: [revoked.ID, second.ID, first.ID],
  });
  await show(ForwardDialog, "C2Cbob", { onToggleMultipleSelectMode: stopChoosing });
  fake.fail("sendMessage", { code: 80001 });

  press("全选");
  await vi.waitFor(() => expect(document.querySelectorAll("[aria-checked=true]")).toHaveLength(4));
  // Taken back after the dialog has opened but before the user confirms, so leaving it out when
  // the dialog opens would not be enough.
  fake.emit("onMessageRevoked", [Object.assign(revoked, { isRevoked: true })]);
  press("完成");

  expect(stopChoosing).toHaveBeenCalledWith(false);
  expect(store.getData("custom", "multipleForwardMessageID")).toBeUndefined();
  await vi.waitFor(() => expect(document.body.textContent).toContain("内容包含敏感词汇"));
  // Sending is set to fail for each forwarded message, yet the reason may stand in the page only
  // once.
  expect(document.body.textContent.match(/内容包含敏感词汇/g)).toHaveLength(1);
  const forwarded = fake.callsOf("createForwardMessage").map(([{ to, payload }]) => [to, payload]);
  expect(forwarded.slice(0, 2)).toEqual([
    ["bob", first],
    ["bob", second],
  ]);
  // Two messages remain for each of the three conversations, which makes 6.
  expect(forwarded).toHaveLength(6);
});

// Each row holds the stars given, the star pressed and the stars left. Pressing star 3 of 3 leaves
// 2, while pressing star 2 of 4 leaves 2 because another star simply sets the score.
test.each([
  [0, 3, 3],
  [3, 3, 2],
  [1, 1, 0],
  [4, 2, 2],
])("with %i stars given, a press on star %i leaves %i", (score, pressedStar, left) => {
  expect(scoreAfterPress(score, pressedStar)).toBe(left);
});

test("other clients can read a rating", () => {
  // Compared as a string, so names, order and the score of 0 for no stars are all fixed.
  expect(createEvaluation(0, "好").data).toBe(
    '{"businessID":"evaluation","version":1,"score":0,"comment":"好"}',
  );
});
