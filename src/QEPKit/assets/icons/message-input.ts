/** Written by tools/assets/make-pictures.mjs. */
export { default as mentionIcon } from "./message-input/mention.svg";
export { default as removeIcon } from "./message-input/remove.svg";
