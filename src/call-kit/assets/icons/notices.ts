/** Written by tools/assets/make-pictures.mjs. */
export { default as infoIcon } from "./notices/info.svg";
export { default as warningIcon } from "./notices/warning.svg";
export { default as successIcon } from "./notices/success.svg";
export { default as errorIcon } from "./notices/error.svg";
export { default as closeIcon } from "./notices/close.svg";
