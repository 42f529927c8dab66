// @vitest-environment happy-dom
import { QEPChatEngine, QEPStore } from "#chat-engine";
import { sampleMessage } from "#chat-engine/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createApp, nextTick } from "vue";

import NewsStatus from "./NewsStatus.vue";

type Fields = Parameters<typeof sampleMessage>[0];

const engine = QEPChatEngine.getInstance();
const { TYPES } = engine;
const store = QEPStore.getInstance();
const region = document.body.appendChild(document.createElement("main"));
let app: ReturnType<typeof createApp>;

beforeEach(() => {
  // The user is alice here, so a call that invites her rings on this page and stays unspoken,
  // while one that invites eve is a call of others.
  vi.spyOn(engine, "getMyUserID").mockReturnValue("alice");
  store.update("conversation", "currentConversationID", "GROUPteam");
  app = createApp(NewsStatus);
  app.mount(region);
});
// Every test mounts into the same region, so what one has drawn must go before the next begins.
afterEach(() => app.unmount());

/**
 * Puts one message into the store both as part of the list and as news, and answers what the
 * region says after the next tick. The given fields are spread last, so they replace Bob's
 * defaults. A fixed ID lets a later update reach the same message.
 */
async function hear(fields: Fields, ID = sampleMessage().ID): Promise<string | null> {
  const message = sampleMessage({
    ID,
    nick: "Bob",
    conversationID: "GROUPteam",
    conversationType: TYPES.CONV_GROUP,
    ...fields,
  });
  store.update("chat", "messageList", [message]);
  store.update("chat", "newMessageList", [message]);
  await nextTick();
  return region.textContent;
}

function custom(data: object): Fields {
  return { type: TYPES.MSG_CUSTOM, payload: { data: JSON.stringify(data) } };
}

/**
 * The signal is JSON inside JSON: its data is already a string when custom encodes the whole.
 */
function call(actionType: number, ...inviteeList: string[]): Fields {
  const data = JSON.stringify({ businessID: "av_call", data: { cmd: "audioCall" } });
  const signal = { businessID: 1, actionType, groupID: "team", inviter: "bob", inviteeList, data };
  return custom({ ...signal, timeout: actionType === 1 ? 30 : 0 });
}

test.each<[string, Fields, string]>([
  ["words", {}, "Bob: hello"],
  ["a picture", { type: TYPES.MSG_IMAGE, payload: {} }, "Bob: 图片"],
  ["a file", { type: TYPES.MSG_FILE, payload: { fileName: "plan.pdf" } }, "Bob: 文件 plan.pdf"],
  [
    "somebody's removal",
    {
      type: TYPES.MSG_GRP_TIP,
      from: "@KOV#SYSTEM",
      payload: { operationType: TYPES.GRP_TIP_MBR_KICKED_OUT, userIDList: ["eve"] },
    },
    "群成员：Bob 被踢出群组",
  ],
  ["a new group", custom({ businessID: "group_create", content: "Create Group" }), "Bob 创建群组"],
  ["a call that rings here", call(1, "alice"), ""],
  ["a call of others", call(1, "eve"), "Bob 发起通话"],
  ["a call given up", call(2, "alice"), "Bob 取消通话"],
  ["what is for programs", custom({ businessID: "ROOM_INVITE_ACTION" }), ""],
])("who listens hears of %s what stands in the chat", async (_, fields, text) => {
  expect(await hear(fields)).toBe(text);
});

test("the answer of a robot is heard once it is complete", async () => {
  const answer = (text: string, isFinished: number) =>
    custom({ chatbotPlugin: 2, chunks: text, isFinished });
  expect(await hear(answer("Open", 0), "answer")).toBe("");

  // Later states come by refreshMessages under the same ID and not as news, so the component must
  // keep following an answer that it has not spoken yet.
  const update = (fields: Fields) =>
    store.refreshMessages([sampleMessage({ ID: "answer", nick: "Guide", ...fields })]);
  update(answer("Open the", 0));
  await nextTick();
  expect(region.textContent).toBe("");
  update(answer("Open the chat.", 1));
  // The text may need more than one tick. The name is that of the refreshed message, no longer
  // Bob.
  await vi.waitFor(() => expect(region.textContent).toBe("Guide: Open the chat."));
});
