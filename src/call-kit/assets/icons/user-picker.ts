/** Written by tools/assets/make-pictures.mjs. */
export { default as selectedIcon } from "./user-picker/selected.svg";
export { default as backIcon } from "./user-picker/back.svg";
export { default as removeIcon } from "./user-picker/remove.svg";
