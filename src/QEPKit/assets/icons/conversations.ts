/** Written by tools/assets/make-pictures.mjs. */
export { default as mutedIcon } from "./conversations/muted.svg";
export { default as startIcon } from "./conversations/start.svg";
export { default as oneToOneChatIcon } from "./conversations/one-to-one-chat.svg";
export { default as groupChatIcon } from "./conversations/group-chat.svg";
