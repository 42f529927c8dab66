/** Written by tools/assets/make-pictures.mjs. */
export { default as selectedIcon } from "./common/selected.svg";
export { default as closeIcon } from "./common/close.svg";
export { default as cancelIcon } from "./common/cancel.svg";
export { default as backIcon } from "./common/back.svg";
export { default as chevronRightIcon } from "./common/chevron-right.svg";
export { default as chevronDownIcon } from "./common/chevron-down.svg";
export { default as checkIcon } from "./common/check.svg";
export { default as addIcon } from "./common/add.svg";
export { default as removeIcon } from "./common/remove.svg";
export { default as editIcon } from "./common/edit.svg";
export { default as deleteIcon } from "./common/delete.svg";
export { default as moreIcon } from "./common/more.svg";
