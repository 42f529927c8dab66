/**
 * The chat screen alone, with a scripted messaging client in place of a service. In the address: "messages" that
 * the chat has, "page" for how many come at once, "group", "language", and "h5" for phones.
 */
import { QEPChatEngine, QEPConversationService } from "#chat-engine";
import { loadKitTexts, type KitLanguage } from "#texts";
import { createApp } from "vue";

import { ChatScreen, QEPChatKit } from "../index.ts";
import { ScriptedChat } from "./scripted-chat.ts";

declare global {
  interface Window {
    /** For the console and for browser tests: what the other side does. */
    chat: ScriptedChat;
  }
}

const address = new URLSearchParams(location.search);
const language = address.get("language") ?? "zh_cn";
QEPChatKit.init(
  { [language]: await loadKitTexts(language as KitLanguage) },
  language === "zh_cn" ? undefined : language,
);

const chat = new ScriptedChat({
  isGroup: address.has("group"),
  messageCount: Number(address.get("messages") ?? 60),
  pageSize: Number(address.get("page") ?? 20),
});
await QEPChatEngine.getInstance().login({
  chat: chat.client,
  SDKAppID: 1,
  userID: "alice",
  userSig: "none",
});
createApp(ChatScreen).mount("#app");
await QEPConversationService.getInstance().switchConversation(chat.conversationID);
window.chat = chat;
