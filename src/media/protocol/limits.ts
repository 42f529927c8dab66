/*
 * What the service takes at most. Clients keep to it by themselves, so that nobody waits for a refusal.
 */

export const MAX_CUSTOM_MESSAGE_BYTES = 1000;
