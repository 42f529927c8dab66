/** Written by tools/assets/make-pictures.mjs. */
export { default as voiceIcon } from "./message-elements/voice.svg";
export { default as locationIcon } from "./message-elements/location.svg";
export { default as voiceCallIcon } from "./message-elements/voice-call.svg";
export { default as videoCallIcon } from "./message-elements/video-call.svg";
export { default as checkIcon } from "./message-elements/check.svg";
export { default as stopAnswerIcon } from "./message-elements/stop-answer.svg";
export { default as playIcon } from "./message-elements/play.svg";
