import type { ChatInstance } from "../chat-instance.ts";
import type { ChatPlugin } from "./plugin-manager.ts";

/** The clients by the number of their application. Only one lives at a time. */
export const liteChatInstanceMap = new Map<number, ChatInstance>();

/** What every client installs, in this order. Whoever creates clients fills the list. */
export const builtInPlugins: ChatPlugin[] = [];
