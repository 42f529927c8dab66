/** Written by tools/assets/make-pictures.mjs. */
export { default as openIcon } from "./message-tool/open.svg";
export { default as copyIcon } from "./message-tool/copy.svg";
export { default as recallIcon } from "./message-tool/recall.svg";
export { default as deleteIcon } from "./message-tool/delete.svg";
export { default as forwardIcon } from "./message-tool/forward.svg";
export { default as quoteIcon } from "./message-tool/quote.svg";
export { default as translateIcon } from "./message-tool/translate.svg";
export { default as convertToTextIcon } from "./message-tool/convert-to-text.svg";
export { default as selectSeveralIcon } from "./message-tool/select-several.svg";
