export { default as toLatestIcon } from "./message-list/to-latest.svg";
