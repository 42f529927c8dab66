/** Holds at the registration and for every later name. */
export const MAX_NICKNAME_LENGTH = 32;
