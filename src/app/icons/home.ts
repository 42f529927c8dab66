/** Written by tools/assets/make-pictures.mjs. */
export { default as messagesIcon } from "./home/messages.svg";
export { default as messagesSelectedIcon } from "./home/messages-selected.svg";
export { default as contactsIcon } from "./home/contacts.svg";
export { default as contactsSelectedIcon } from "./home/contacts-selected.svg";
export { default as profileIcon } from "./home/profile.svg";
export { default as profileSelectedIcon } from "./home/profile-selected.svg";
export { default as settingsIcon } from "./home/settings.svg";
export { default as languagesIcon } from "./home/languages.svg";
export { default as menuIcon } from "./home/menu.svg";
export { default as arrowDownIcon } from "./home/arrow-down.svg";
export { default as arrowRightIcon } from "./home/arrow-right.svg";
export { default as backIcon } from "./home/back.svg";
export { default as checkIcon } from "./home/check.svg";
export { default as warningIcon } from "./home/warning.svg";
export { default as showPasswordIcon } from "./home/show-password.svg";
export { default as hidePasswordIcon } from "./home/hide-password.svg";
