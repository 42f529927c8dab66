/*
 * Follows a key through the translation service to its text: without tables, with the built-in
 * TextLookup, with another library, and with tables whose keys are identifiers. It also checks how
 * languages are named in usage reports, and looks up some texts in the real language tables.
 */
import { loadKitTexts } from "#texts";
import { beforeEach, expect, test, vi } from "vitest";

import { QEPChatEngine } from "../index.ts";
import { FakeChatClient } from "../testing/index.ts";
import { TextLookup } from "./text-lookup.ts";
import { QEPTranslateService } from "./translate-service.ts";

const RECALLED = "QEPChat.撤回了一条消息";
/**
 * The dots in "2.10.1" belong to the source text, so this key shows that a lookup does not simply
 * split at every dot.
 */
const UPGRADE = "QEPChat.请使用2.10.1或以上版本: 查看";

let translations: QEPTranslateService;

beforeEach(() => {
  vi.spyOn(console, "log").mockReturnValue();
  // A new service instead of the shared instance, because the first library handed over stays and
  // the key map only grows.
  translations = new QEPTranslateService();
});

test("without tables a key shows its source text", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // With no tables this warns and returns before a language counts as chosen, so t cuts the key
  // after its last dot.
  translations.useI18n();

  expect(translations.t("QEPConversation.我")).toBe("我");
  expect(translations.t("系统通知")).toBe("系统通知");
  expect(warn).toHaveBeenCalledTimes(1);
});

test("a language can be fetched when it is chosen; missing texts show in Chinese", async () => {
  const client = new FakeChatClient();
  // The service reports each choice of a language through the engine, so the fake client has to be
  // in place before useI18n.
  QEPChatEngine.getInstance().chat = client.client;
  const zh_cn = {
    QEPChat: { 撤回了一条消息: "撤回了一条消息", "请使用2.10.1或以上版本: 查看": "请升级" },
  };
  // Lacks the upgrade text on purpose, to make the lookup fall back to zh_cn.
  const zh_tw = { QEPChat: { 撤回了一条消息: "收回了訊息" } };
  translations.setI18nInstance(new TextLookup(async () => ({ zh_tw })));
  translations.provideLanguages({ zh_cn });
  translations.useI18n();
  // No language was named, so "zh" is used. There is no table of that name, and the text comes
  // from the Chinese fallback zh_cn.
  expect(translations.t(UPGRADE)).toBe("请升级");

  await translations.changeLanguage("zh_tw");
  expect(translations.t(RECALLED)).toBe("收回了訊息");
  expect(translations.t(UPGRADE)).toBe("请升级");
  // Once tables are in use, an unknown key comes back whole, with its namespace.
  expect(translations.t("QEPChat.没有")).toBe("QEPChat.没有");
  expect(client.callsOf("callExperimentalAPI")).toEqual([
    ["statQEPKeyFeatures", { code: 201, msg: "201-zh-cn" }],
    ["statQEPKeyFeatures", { code: 201, msg: "201-zh-tw" }],
  ]);
});

test("another library can find the texts; the first one stays", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const first = { init: vi.fn(), changeLanguage: vi.fn(), t: (key: string) => `first ${key}` };
  translations.setI18nInstance(first);
  translations.setI18nInstance(new TextLookup());
  expect(warn).toHaveBeenCalledOnce();

  translations.provideLanguages({ zh: {} });
  translations.useI18n("en");
  expect(first.init).toHaveBeenCalledWith({ zh: {} }, "en");
  // The key arrives unchanged, since only a "zh-CN" table with a Chat namespace fills the key map.
  expect(translations.t(RECALLED)).toBe(`first ${RECALLED}`);
});

test("tables with identifier keys are found by their Chinese texts", () => {
  // The "zh-CN" table links the two kinds of keys: Chat.recall is entered as "QEPChat.撤回了一条消息" and
  // Call.over as "message.custom.通话结束". The English table is then asked for "Chat.recall" and
  // "Call.over".
  translations.provideLanguages({
    "zh-CN": { greeting: "你好", Chat: { recall: "撤回了一条消息" }, Call: { over: "通话结束" } },
    en: { greeting: "Hello", Chat: { recall: "Recalled" }, Call: { over: "Call ended" } },
  });
  translations.useI18n("en");

  expect(["你好", RECALLED, "message.custom.通话结束"].map((key) => translations.t(key))).toEqual([
    "Hello",
    "Recalled",
    "Call ended",
  ]);
});

// The order of the known languages decides: "zh_tw" contains both "zh" and "tw", and is reported
// as Taiwanese because "tw" is tried first.
test.each([
  ["zh_cn", "zh-cn"],
  ["zh_tw", "zh-tw"],
  ["en_US", "en-us"],
  ["ko", "ko-kr"],
  ["fr", "other-fr"],
])("%s is reported as %s", (language, expected) => {
  expect(translations.normalizeLanguageKey(language)).toBe(expected);
});

test.each([
  ["zh_cn", "component.保存图片", "保存图片"],
  ["zh_cn", "component.全选", "全选"],
  ["en", "message.tip.被禁言", " was muted"],
  ["en", "QEPGroup.人", ""],
  ["en", "QEPContact.好友资料", "Friend profile"],
  [
    "en",
    "QEPContact.修改备注失败: 备注长度不得超过 96 字节",
    "Failed to modify the remark: the length of the remark cannot exceed 96 bytes",
  ],
  [
    "en",
    "QEPChat.请使用2.10.1或以上版本的即时通信客户端查看此消息",
    "This message can only be viewed with version 2.10.1 or later of the messaging client",
  ],
] as const)("a page in %s finds %s, whichever table has it", async (language, key, text) => {
  // Only the one language is provided, so an English page has no Chinese table to fall back on and
  // a missing text would show as its key.
  translations.provideLanguages({ [language]: await loadKitTexts(language) });
  translations.useI18n(language);

  expect(translations.t(key)).toBe(text);
});
