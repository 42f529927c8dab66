// @vitest-environment happy-dom
// @vitest-environment-options {"url": "http://localhost/?h5=1"}
import { QEPChatEngine, QEPStore } from "#chat-engine";
import { sampleConversation, sampleMessage } from "#chat-engine/testing";
import { beforeEach, expect, test, vi } from "vitest";

import { installMessageAlerts } from "./message-alerts.ts";
import { NotificationManager } from "./notification-manager.ts";

type Fields = Parameters<typeof sampleMessage>[0];

const { TYPES } = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const showNotice = vi.fn();

/**
 * Extending `EventTarget` matters because `showSystemNotice` adds "close" and "click" listeners to
 * what it constructs. As the constructor doesn't throw, notices take the page's own path and not
 * the worker's. The fixed "granted" lets `requestNotificationPermission` return before it asks
 * anybody.
 */
class FakeNotification extends EventTarget {
  static readonly permission = "granted";

  constructor(title: string, { body, requireInteraction }: NotificationOptions) {
    super();
    showNotice(title, body, requireInteraction);
  }
}

beforeEach(() => {
  showNotice.mockReset();
  vi.stubGlobal("Notification", FakeNotification);
  // A new mock for each test, since `receive` takes any recorded vibration as an alert.
  Object.assign(navigator, { vibrate: vi.fn() });
  store.update("conversation", "currentConversationID", "C2Cbob");
  store.update("conversation", "totalUnreadCount", 3);
  store.update("conversation", "conversationList", [
    sampleConversation({
      conversationID: "GROUPquiet",
      messageRemindType: TYPES.MSG_REMIND_ACPT_NOT_NOTE,
    }),
  ]);
  // Takes effect in the first test only: later calls return at `isInstalled`, so the store's
  // watchers and the notice settings last for the whole run.
  installMessageAlerts();
});

/** Answers whether the phone has vibrated, and what the notice said. */
async function receive(fields: Fields, hasFocus = false) {
  // The focus has to be settled before the store changes, because the alert is decided during that
  // update.
  vi.spyOn(document, "hasFocus").mockReturnValue(hasFocus);
  store.update("chat", "newMessageList", [sampleMessage({ nick: "Bob", ...fields })]);
  // Vibration comes within the store's update and can be read at once. The notice is queued behind
  // promises, so it is awaited, but only where an alert makes one due.
  const isAlerted = vi.mocked(navigator.vibrate).mock.calls.length > 0;
  if (isAlerted) await vi.waitFor(() => expect(showNotice).toHaveBeenCalledOnce());
  const [, body, stays] = showNotice.mock.lastCall ?? [];
  return { isAlerted, body, stays };
}

function custom(data: object): Fields {
  return { type: TYPES.MSG_CUSTOM, payload: { data: JSON.stringify(data) } };
}

/**
 * Signalling is JSON within JSON: the description is a string inside the outer object, which
 * `custom` turns into a string once more.
 */
function call(actionType: number, description: object = {}): Fields {
  const data = JSON.stringify({ businessID: "av_call", ...description });
  return custom({ businessID: 1, actionType, inviter: "somebody else", data });
}

// The two flags are whether the page has the focus and whether an alert is expected.
test.each<[string, Fields, boolean, boolean]>([
  ["a message of the open chat, looked at", {}, true, false],
  ["the same while the page is behind others", {}, false, true],
  ["a message of another chat", { conversationID: "C2Ccarol" }, true, true],
  ["a message of a muted chat", { conversationID: "GROUPquiet" }, false, false],
  ["an own message from another device", { flow: "out" }, false, false],
  ["a revoked message", { isRevoked: true }, false, false],
  ["an answer to a call", call(3), false, false],
  ["the record of an ended call", call(1, { call_end: 5, data: { cmd: "hangup" } }), false, false],
  [
    "the record of one that ended at once",
    call(1, { call_end: 0, data: { cmd: "hangup" } }),
    false,
    false,
  ],
  ["a group's tip", { type: TYPES.MSG_GRP_TIP }, false, false],
  ["somebody's typing", custom({ businessID: "user_typing_status" }), false, false],
])("%s", async (_, fields, hasFocus, isExpected) => {
  expect(await receive(fields, hasFocus)).toMatchObject({ isAlerted: isExpected });
});

// An empty `nick` falls back to `from`, hence "bob: 图片". Only the call that still rings stays
// until the user acts.
test.each<[string, Fields, string, boolean]>([
  ["a text", {}, "Bob: hello", false],
  ["a picture of a nameless sender", { type: TYPES.MSG_IMAGE, nick: "" }, "bob: 图片", false],
  ["a custom message that cannot be read", { ...custom([]), nick: "Bob" }, "Bob: 自定义", false],
  ["a call", call(1), "bob 发起通话", true],
  ["a call that is given up", call(2), "bob 取消通话", false],
])("a notice tells of %s", async (_, fields, body, stays) => {
  expect(await receive(fields)).toEqual({ isAlerted: true, body, stays });
  expect(showNotice.mock.lastCall?.[0]).toBe("Zorvik");
});

test("without previews a notice only counts", async () => {
  const notifications = NotificationManager.getInstance();
  notifications.setNotificationConfiguration({ showPreviews: false });
  expect(await receive({})).toMatchObject({ body: "您有 3 条新消息" });
  // The manager is a single shared instance, so the setting would otherwise outlast this test.
  notifications.setNotificationConfiguration({ showPreviews: true });
});
