export { default as addIcon } from "./contacts/add.svg";
