/**
 * Draws whole numbers from 0 to 99,999,999, both included, and texts of 32 digits and letters,
 * using `Math.random`.
 */
const CHARACTERS = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
const TEXT_LENGTH = 32;
const MAX_INT = 99_999_999;

export function randomInt(): number {
  return Math.floor(Math.random() * (MAX_INT + 1));
}

export function randomString(): string {
  return Array.from(
    { length: TEXT_LENGTH },
    () => CHARACTERS[Math.floor(Math.random() * CHARACTERS.length)],
  ).join("");
}
