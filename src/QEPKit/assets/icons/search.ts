/** Written by tools/assets/make-pictures.mjs. */
export { default as searchIcon } from "./search/search.svg";
export { default as chatSearchIcon } from "./search/chat-search.svg";
export { default as clearIcon } from "./search/clear.svg";
export { default as moreIcon } from "./search/more.svg";
