// @vitest-environment happy-dom
import { QEPChatEngine, QEPStore } from "#chat-engine";
import { sampleConversation, sampleMessage } from "#chat-engine/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createApp, nextTick } from "vue";

import ArrivalStatus from "./ArrivalStatus.vue";

const { TYPES } = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
/**
 * One element serves all tests; the component is mounted into it and removed again each time, so
 * its text comes from the current test alone.
 */
const region = document.body.appendChild(document.createElement("main"));
let app: ReturnType<typeof createApp>;

beforeEach(() => {
  vi.useFakeTimers();
  // C2Cbob is left out on purpose of the cases below: a message from there is heard with the
  // sender's name alone, while a listed chat adds its own name in front.
  store.update("conversation", "conversationList", [
    sampleConversation({
      conversationID: "GROUPquiet",
      messageRemindType: TYPES.MSG_REMIND_ACPT_NOT_NOTE,
    }),
    sampleConversation({
      conversationID: "GROUPteam",
      type: TYPES.CONV_GROUP,
      groupProfile: { name: "Team" } as never,
    }),
    sampleConversation({ conversationID: "C2Ceve", remark: "Mum" }),
  ]);
  // Messages for this chat stay silent, because it counts as the open one.
  store.update("conversation", "currentConversationID", "C2Ccarol");
  app = createApp(ArrivalStatus);
  app.mount(region);
});
afterEach(() => {
  // Unmounting comes before the real timers return, so the component cleans up while the fake
  // clock that it started with is still in place.
  app.unmount();
  vi.useRealTimers();
});

// The fields override those of a sample message from Bob. An empty text means that nothing is
// heard.
test.each([
  ["another chat", { conversationID: "C2Cbob" }, "Bob: hello"],
  ["a group", { conversationID: "GROUPteam" }, "Team, Bob: hello"],
  ["a chat that the user has named", { conversationID: "C2Ceve" }, "Mum, Bob: hello"],
  ["a muted group", { conversationID: "GROUPquiet" }, ""],
  ["the open chat, which tells it itself", { conversationID: "C2Ccarol" }, ""],
  ["a request to join a group", { type: TYPES.MSG_GRP_SYS_NOTICE, payload: {} }, ""],
  ["another device of the user", { conversationID: "C2Cbob", flow: "out" as const }, ""],
])("a message is heard, unless it needn't be: in %s", async (_, fields, text) => {
  store.update("chat", "newMessageList", [sampleMessage({ nick: "Bob", ...fields })]);
  // Vue applies changes in a later tick, so the text can't be read right after the update.
  await nextTick();
  await nextTick();
  expect(region.textContent).toBe(text);
  // A heard text is gone after three seconds. The silent cases must still be silent then.
  vi.advanceTimersByTime(3_000);
  await nextTick();
  expect(region.textContent).toBe("");
});

test("of all that has come in a break only the newest messages are heard", async () => {
  const texts = Array.from({ length: 40 }, (_, index) => `${index}.`);
  const messages = texts.map((text) =>
    sampleMessage({ nick: "Bob", conversationID: "C2Cbob", payload: { text } }),
  );
  store.update("chat", "newMessageList", messages);
  await nextTick();
  await nextTick();
  // Of the messages "0." to "39." the last five remain, oldest first, each on a line of its own.
  const heard = ["35.", "36.", "37.", "38.", "39."].map((text) => `Bob: ${text}`);
  expect(region.textContent).toBe(heard.join("\n"));
});

test("a request for friendship is heard with its name", async () => {
  const request = { userID: "dave", nick: "Dave", time: 2, type: TYPES.SNS_APPLICATION_SENT_TO_ME };
  // Eve's request is the older one, with time 1 against 2, and comes first in the list. With one
  // unread request, it is Dave's that has to be heard.
  const requests = [{ ...request, userID: "eve", nick: "Eve", time: 1 }, request] as never;
  store.update("friend", "friendApplicationList", requests);
  // The count rises after the list is filled, so that the request is there when the count is
  // noticed.
  store.update("friend", "friendApplicationUnreadCount", 1);
  await nextTick();
  await nextTick();
  expect(region.textContent).toContain("Dave");
});
