/*
 * What the service takes at most. Clients keep to it by themselves, so that nobody waits for a refusal.
 */

export const MAX_ROOM_MEMBERS = 50;
export const MAX_ROOM_ID_LENGTH = 64;
export const MAX_CUSTOM_MESSAGE_BYTES = 1000;
