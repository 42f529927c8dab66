/** Written by tools/assets/make-pictures.mjs. */
export { default as hangUpIcon } from "./float-window/hang-up.svg";
export { default as runningCallIcon } from "./float-window/running-call.svg";
export { default as restoreIcon } from "./float-window/restore.svg";
export { default as microphoneOnIcon } from "./float-window/microphone-on.svg";
export { default as microphoneOffIcon } from "./float-window/microphone-off.svg";
export { default as cameraOnIcon } from "./float-window/camera-on.svg";
export { default as cameraOffIcon } from "./float-window/camera-off.svg";
