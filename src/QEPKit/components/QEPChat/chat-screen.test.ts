// @vitest-environment happy-dom
import { createApp, nextTick, type App } from "vue";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import {
  KitConstants,
  QEPChatEngine,
  QEPConversationService,
  QEPCore,
  QEPStore,
  type ServiceCallback,
} from "#chat-engine";
import { FakeChatClient, sampleConversation, sampleMessage } from "#chat-engine/testing";

import { ChatFeatureConfig } from "../../shared/feature-switches.ts";
import ChatScreen from "./ChatScreen.vue";

vi.mock("./message-input/MessageInput.vue", () => ({
  default: { render: () => "the input" },
}));

const { SERVICE, EVENT, EVENT_SUB_KEY, EXTENSION } = KitConstants.QEPChat;
/**
 * These are singletons that all tests of the file share; only the client, the app and the page are
 * made anew each time.
 */
const engine = QEPChatEngine.getInstance();
const conversations = QEPConversationService.getInstance();
const core = QEPCore.getInstance();
const store = QEPStore.getInstance();
let client: FakeChatClient;
let app: App;
let page: HTMLElement;

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  client = new FakeChatClient();
  // The answer has to be in place before the login, and the login is done before the screen is
  // mounted, so the tests can switch to these conversations straight away.
  client.answer("getConversationList", {
    conversationList: [
      sampleConversation(),
      sampleConversation({
        conversationID: "GROUPteam",
        type: "GROUP",
        groupProfile: { groupID: "team", name: "Hiking" },
      } as never),
    ],
    isSyncCompleted: true,
  });
  await engine.login({ chat: client.client, SDKAppID: 1, userID: "alice", userSig: "s" });
  page = document.body.appendChild(document.createElement("div"));
  app = createApp(ChatScreen, { onCloseChat: vi.fn() });
  app.mount(page);
});

afterEach(() => {
  app.unmount();
  page.remove();
});

/**
 * Switching alone does not mean that the messages were asked for, so this waits until the client
 * has seen a request for them and then lets Vue draw.
 */
async function open(conversationID: string): Promise<void> {
  await conversations.switchConversation(conversationID);
  await vi.waitFor(() => expect(client.callsOf("getMessageList").length).toBeGreaterThan(0));
  await nextTick();
}

test("an opened chat is told to the other kits once, with its group and the group's buttons", async () => {
  const onNotifyEvent = vi.fn();
  core.registerEvent(EVENT.CHAT_STATE_CHANGED, EVENT_SUB_KEY.CHAT_OPENED, { onNotifyEvent });
  core.registerExtension(EXTENSION.CHAT_HEADER.EXT_ID, {
    onGetExtension: () => [
      { weight: 1, text: "Manage", icon: "", data: { name: "manage" }, listener: { onClicked } },
    ],
  });
  // The extension above names this constant before it exists. That works because `onGetExtension`
  // reads it only when the header asks for its buttons, after the chat is opened.
  const onClicked = vi.fn();

  await open("GROUPteam");
  // Announces the same conversation again. The count of two at the end, one for each opened chat,
  // shows that this repeat reached nobody.
  conversations.updateCurrentConversation();
  // A listener gets the event name, the sub-key and then the params, hence index 2.
  expect(onNotifyEvent.mock.lastCall?.[2]).toEqual({ groupID: "team" });
  expect(page.querySelector("header")?.textContent).toContain("Hiking");
  page.querySelector<HTMLElement>("header [title=Manage]")?.click();
  expect(onClicked).toHaveBeenCalledWith({ groupID: "team" });

  await open("C2Cbob");
  // A chat with one person is announced too, with an empty group ID, so that listeners let go of
  // the group before it.
  expect(onNotifyEvent.mock.lastCall?.[2]).toEqual({ groupID: "" });
  expect(onNotifyEvent).toHaveBeenCalledTimes(2);
  expect(page.querySelector("header [title=Manage]")).toBeNull();
  expect(ChatFeatureConfig.getInstance().getChatType()).toBe("C2C");
  expect(store.getData("custom", "activeConversation")).toBe("C2Cbob");

  // An empty ID closes the chat, and the header goes with it.
  await conversations.switchConversation("");
  await nextTick();
  expect(page.querySelector("header")).toBeNull();
});

test("who is no longer in a group reads why, and can write again after coming back", async () => {
  await open("GROUPteam");
  const model = store.getData("conversation", "currentConversation")!;
  for (const [operationType, text] of [
    [4, "您已被管理员移出群聊"],
    [5, "该群聊已被解散"],
    [8, "您已退出该群聊"],
    [0, "the input"],
  ] as const) {
    model.updateOperationType(operationType);
    // The model was changed in place, so the store is handed the same object again, and the screen
    // must still draw the new state.
    store.update("conversation", "currentConversation", model);
    await nextTick();
    expect(page.textContent).toContain(text);
  }
});

test("a message that cannot be drawn shows the name of its kind, and the others stay", async () => {
  // The keys are message types. `Object.entries` keeps a key whose value is undefined, so all
  // three become messages with nothing to draw from.
  const payloads = { KOVLocationElem: null, KOVImageElem: undefined, KOVTextElem: null };
  // Set before the chat is opened, because opening is what loads the list.
  client.answer("getMessageList", {
    messageList: [
      ...Object.entries(payloads).map(([type, payload]) =>
        sampleMessage({ type, payload } as never),
      ),
      sampleMessage({ payload: { text: "fine" } }),
    ],
    isCompleted: true,
    nextReqMessageID: "",
  });
  await open("C2Cbob");

  // The intact message stands last in the list, so its text shows that the three before it did not
  // stop the drawing.
  await vi.waitFor(() => expect(page.textContent).toContain("fine"));
  for (const label of ["[地理位置]", "[图片]", "[文本]"]) expect(page.textContent).toContain(label);
});

test("other kits put messages into the open chat only, and send some", async () => {
  await open("C2Cbob");
  // `callService` hands back what the service returns, so a sending can be awaited here and its
  // failure caught.
  const call = (method: string, params: object, callback?: ServiceCallback) =>
    core.callService({ serviceName: SERVICE.NAME, method, params, callback });
  const { UPDATE_MESSAGE_LIST, SEND_TEXT_MESSAGE } = SERVICE.METHOD;

  call(UPDATE_MESSAGE_LIST, { message: sampleMessage({ payload: { text: "a call" } }) });
  // This one names another conversation than the open one, and the service drops it after
  // comparing the IDs. The message before it keeps the sample's own ID, which is that of the open
  // chat.
  call(UPDATE_MESSAGE_LIST, {
    message: sampleMessage({ conversationID: "C2Czoe", payload: { text: "elsewhere" } }),
  });
  await nextTick();
  expect(page.textContent).toContain("a call");
  expect(page.textContent).not.toContain("elsewhere");

  const callback = vi.fn();
  // The callback runs only after the sending has settled, so the call is awaited before the count
  // is read.
  await call(SEND_TEXT_MESSAGE, { payload: { text: "hi" } }, callback);
  expect(callback).toHaveBeenCalledTimes(1);

  client.fail("sendMessage", { code: 20009 });
  await expect(
    call(SEND_TEXT_MESSAGE, { payload: { text: "hi" } }, callback),
  ).rejects.toMatchObject({ code: 20009 });
  // Still one call, the one from the success: a failure reaches the caller as a rejection and
  // never through the callback.
  expect(callback).toHaveBeenCalledTimes(1);
});
