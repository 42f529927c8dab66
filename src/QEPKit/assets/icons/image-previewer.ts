/** Written by tools/assets/make-pictures.mjs. */
export { default as closeIcon } from "./image-previewer/close.svg";
export { default as previousIcon } from "./image-previewer/previous.svg";
export { default as nextIcon } from "./image-previewer/next.svg";
export { default as zoomInIcon } from "./image-previewer/zoom-in.svg";
export { default as zoomOutIcon } from "./image-previewer/zoom-out.svg";
export { default as rotateLeftIcon } from "./image-previewer/rotate-left.svg";
export { default as rotateRightIcon } from "./image-previewer/rotate-right.svg";
export { default as downloadIcon } from "./image-previewer/download.svg";
