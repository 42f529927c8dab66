/** Written by tools/assets/make-pictures.mjs. */
export { default as riskyContentPicture } from "./pictures/risky-content.svg";
export { default as noResultsPicture } from "./pictures/no-results.svg";
export { default as noContactsPicture } from "./pictures/no-contacts.svg";
