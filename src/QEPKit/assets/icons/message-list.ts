/** Written by tools/assets/make-pictures.mjs. */
export { default as toLatestIcon } from "./message-list/to-latest.svg";
