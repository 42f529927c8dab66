/** Written by tools/assets/make-pictures.mjs. */
export { default as oneByOneIcon } from "./forwarding/one-by-one.svg";
export { default as mergedIcon } from "./forwarding/merged.svg";
export { default as cancelIcon } from "./forwarding/cancel.svg";
