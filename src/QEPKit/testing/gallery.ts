/** Shows every common component in its states: serve it with the development server and add "?h5=1" for phones. */
import { loadKitTexts, type KitLanguage } from "#texts";
import { createApp } from "vue";
import { QEPChatKit } from "../index.ts";
import Gallery from "./Gallery.vue";

const language = new URLSearchParams(location.search).get("language") ?? "zh_cn";
QEPChatKit.init(
  { [language]: await loadKitTexts(language as KitLanguage) },
  language === "zh_cn" ? undefined : language,
);
createApp(Gallery).mount("#app");
