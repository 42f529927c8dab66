/** Written by tools/assets/make-pictures.mjs. */
export { default as addIcon } from "./contacts/add.svg";
