/**
 * How everything but texts is drawn. It comes in one piece with the first message that needs any of it: what follows
 * is there at once, and a chat of texts opens sooner.
 */
export { default as MessageCustom } from "./custom/MessageCustom.vue";
export { default as MessageFile } from "./file/MessageFile.vue";
export { default as MessageLocation } from "./location/MessageLocation.vue";
export { default as MessageRecord } from "./merged/MessageRecord.vue";
export { default as MessageImage } from "./picture/MessageImage.vue";
export { default as MessageQuote } from "./quote/MessageQuote.vue";
export { default as MessageCallC2c } from "./records/MessageCallC2c.vue";
export { default as MessageRoomDefault } from "./records/MessageRoomDefault.vue";
export { default as MessageFace } from "./sticker/MessageFace.vue";
export { default as MessageVideo } from "./video/MessageVideo.vue";
export { default as MessageAudio } from "./voice/MessageAudio.vue";
