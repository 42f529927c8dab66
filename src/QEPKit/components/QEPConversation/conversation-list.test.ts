// @vitest-environment happy-dom
import { createApp, nextTick } from "vue";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ConversationModel, QEPChatEngine, QEPStore } from "#chat-engine";
import { sampleConversation, sampleLastMessage } from "#chat-engine/testing";

import ConversationList from "./ConversationList.vue";

type Conversation = ReturnType<typeof sampleConversation>;

const MINUTE_MS = 60_000;
const { MSG_REMIND_ACPT_NOT_NOTE } = QEPChatEngine.getInstance().TYPES;
const store = QEPStore.getInstance();
let unmount: () => void;

beforeEach(() => {
  // The clock stands still unless a test moves it, so a message sent "now" keeps the age 刚刚.
  vi.useFakeTimers();
  store.update("conversation", "conversationList", []);
  // The chat with the user "open" is the open one in every test.
  store.update("conversation", "currentConversationID", "C2Copen");
  const app = createApp(ConversationList);
  app.mount(document.body.appendChild(document.createElement("main")));
  unmount = () => app.unmount();
});
afterEach(() => {
  unmount();
  // Each test adds a main element of its own, and rowTexts reads the whole document, so old rows
  // must go.
  document.body.replaceChildren();
  vi.useRealTimers();
});

/**
 * Hands over a new list and waits until Vue has drawn it.
 */
async function show(...conversations: Conversation[]): Promise<void> {
  store.update("conversation", "conversationList", conversations);
  await nextTick();
}

/**
 * A one-to-one chat whose last message, "hi", was sent at the present moment of the fake clock.
 * lastTime is in seconds, hence the division. The given fields come last and win.
 */
function conversationWith(userID: string, fields: Partial<Conversation> = {}): Conversation {
  return sampleConversation({
    conversationID: `C2C${userID}`,
    userProfile: { userID },
    lastMessage: sampleLastMessage({ payload: { text: "hi" }, lastTime: Date.now() / 1000 }),
    ...fields,
  });
}

function rowTexts(): (string | null)[] {
  return [...document.querySelectorAll("li")].map((row) => row.textContent);
}

test("a row tells how much is unread, and of a draft, unless its chat is open", async () => {
  const draftText = '{"abstract":"to do"}';
  await show(
    conversationWith("bob", { unreadCount: 99 }),
    conversationWith("bo", { unreadCount: 100 }),
    conversationWith("b", { unreadCount: 3, messageRemindType: MSG_REMIND_ACPT_NOT_NOTE }),
    conversationWith("lin", { draftText }),
    conversationWith("open", { draftText, unreadCount: 2 }),
  );

  // A row reads as unread badge, name, age and text. 100 becomes "99+", a muted chat shows its
  // count as [3条] before the text, and a draft replaces the last message. The open chat shows
  // neither its count of 2 nor the draft mark.
  expect(rowTexts()).toEqual([
    "99bob刚刚hi",
    "99+bo刚刚hi",
    "b刚刚[3条]hi",
    "lin刚刚[草稿]to do",
    "open刚刚to do",
  ]);
});

test("a last message that can't be told leaves its chat on the list", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  // Only the first call throws, which is the one for the row "bad". That row loses its text but
  // keeps name and age, and the next one is whole.
  vi.spyOn(ConversationModel.prototype, "getLastMessageParts").mockImplementationOnce(() => {
    throw new TypeError("Cannot convert object to primitive value");
  });
  await show(conversationWith("bad"), conversationWith("good"));
  expect(rowTexts()).toEqual(["bad刚刚", "good刚刚hi"]);
});

test("a new message redraws its own row alone, wherever it moves; ages grow by themselves", async () => {
  const conversations = ["a", "b", "c", "open"].map((userID) => conversationWith(userID));
  await show(...conversations);
  // The spy lets the real method run and is set after the first drawing, so it records only the
  // rows that are drawn again.
  const draw = vi.spyOn(ConversationModel.prototype, "getShowName");

  const [a, b, c, open] = conversations;
  // Only c gets new content. The others merely change places, which must not draw them again.
  c.unreadCount = 1;
  await show(c, a, b, open);
  expect((draw.mock.contexts as ConversationModel[]).map((model) => model.conversationID)).toEqual([
    "C2Cc",
  ]);

  // Ten seconds beyond the minute, because ages are worked out again only at ticks ten seconds
  // apart.
  await vi.advanceTimersByTimeAsync(MINUTE_MS + 10_000);
  expect(rowTexts()[0]).toBe("1c 1 分钟前hi");
});
