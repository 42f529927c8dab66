/** Written by tools/assets/make-pictures.mjs. */
export { default as voiceCallIcon } from "./toolbar/voice-call.svg";
export { default as videoCallIcon } from "./toolbar/video-call.svg";
