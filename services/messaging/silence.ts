/** Browsers let a hidden page do something only once a minute, and one of its signs of life may be late. */
export const MAX_SILENCE_MS = 150_000;
