/** Written by tools/assets/make-pictures.mjs. */
export { default as liveMicrophoneIcon } from "./people/live-microphone.svg";
export { default as mutedMicrophoneIcon } from "./people/muted-microphone.svg";
export { default as defaultAvatarIcon } from "./people/default-avatar.svg";
export { default as poorNetworkIcon } from "./people/poor-network.svg";
