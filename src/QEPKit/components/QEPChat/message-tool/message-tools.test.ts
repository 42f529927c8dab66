// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { MessageModel, QEPChatEngine, QEPStore } from "#chat-engine";
import { FakeChatClient, sampleMessage } from "#chat-engine/testing";

import { findTools, toolText } from "./message-tools.ts";

const { TYPES } = QEPChatEngine.getInstance();
const { MSG_TEXT, MSG_FILE, MSG_AUDIO, MSG_CUSTOM } = TYPES;
let client: FakeChatClient;

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  client = new FakeChatClient();
  const chat = client.client;
  await QEPChatEngine.getInstance().login({ chat, SDKAppID: 1, userID: "alice", userSig: "s" });
});
afterEach(() => vi.restoreAllMocks());

function modelOf(fields: object): MessageModel {
  // By default a text that the user has sent successfully; the given fields take precedence.
  return new MessageModel(
    sampleMessage({ type: MSG_TEXT, flow: "out", status: "success", ...fields } as never),
  );
}
const offered = (message: MessageModel) => findTools(message).map(({ text }) => text);

// A failed message keeps only what doesn't ask for the status "success". The unsent file can't be
// deleted yet, but its local address is enough to open it; the received file without a payload has
// no address, so opening is missing there.
test.each([
  [{}, "复制 撤回 删除 转发 引用 翻译 多选"],
  [{ flow: "in" }, "复制 删除 转发 引用 翻译 多选"],
  [{ status: "fail" }, "复制 删除"],
  [{ type: MSG_FILE, status: "unSend", payload: { fileUrl: "blob:a" } }, "打开"],
  [{ type: MSG_FILE, flow: "in", payload: null }, "删除 转发 引用 多选"],
  [{ type: MSG_AUDIO, flow: "in" }, "删除 转发 引用 转文字 多选"],
  [{ hasRiskContent: true }, ""],
  [{ isRevoked: true }, ""],
])("a message with %j offers %s", (fields, texts) => {
  expect(offered(modelOf(fields)).join(" ")).toBe(texts);
});

// Only a way from traditional to simplified characters is on offer. The Latin letters of a mention
// or an emoji key don't stand in the way, but the English words in the last row do.
test.each([
  ["週末去划船 @Anna[QEPEmoji_Smile]", true],
  ["周末去划船", false],
  ["開會 at nine", false],
])("a service that only simplifies Chinese is asked to translate %j: %s", (text, isOffered) => {
  const application = QEPStore.getInstance();
  const offers = { translations: { zh: ["zh_tw"] }, hasVoiceToText: false };
  application.update("application", "textOffers", offers);
  expect(offered(modelOf({ payload: { text } })).includes("翻译")).toBe(isOffered);
  expect(offered(modelOf({ type: MSG_AUDIO }))).not.toContain("转文字");
  // The store is shared by all tests here and `restoreAllMocks` doesn't reset it. The tests below
  // look for the translation tool on a plain text, so the narrow offer must not stay.
  application.update("application", "textOffers", { hasVoiceToText: true });
});

test("the record of a call can only be deleted, alone or with others", () => {
  // An empty object is truthy, which is enough for the message to count as a call. Recall, forward
  // and quote then drop out, although the message is the user's own and was sent.
  client.answer("getSignalingInfo", {});
  expect(offered(modelOf({ type: MSG_CUSTOM }))).toEqual(["删除", "多选"]);
});

test("what a tool shows below the message, it hides again", () => {
  const message = modelOf({});
  const tool = findTools(message).find(({ text }) => text === "翻译")!;
  const texts = [toolText(tool, message)];
  // Two presses give three labels: before, after showing, after hiding.
  for (let press = 0; press < 2; press += 1) {
    tool.run(message, () => {});
    texts.push(toolText(tool, message));
  }
  expect(texts).toEqual(["翻译", "隐藏", "翻译"]);
});

test("only a recall that comes too late is explained", async () => {
  const message = modelOf({});
  const tool = findTools(message).find(({ text }) => text === "撤回")!;
  const recall = () => tool.run(message, () => {});

  // This code is listed in `RECALL_TOO_LATE`, so the promise resolves and a toast tells the
  // reason.
  client.fail("revokeMessage", { code: 10031 });
  await recall();
  expect(document.body.textContent).toContain("已过撤回时限");

  client.fail("revokeMessage", { code: 2801 });
  // Other codes reach the caller. The onboarding task stays open after both failures, because it
  // is marked only once the recall has gone through.
  await expect(recall()).rejects.toMatchObject({ code: 2801 });
  expect(QEPStore.getInstance().getData("application", "tasks").revokeMessage).toBe(false);

  client.resume("revokeMessage");
  await recall();
  expect(QEPStore.getInstance().getData("application", "tasks").revokeMessage).toBe(true);
});
