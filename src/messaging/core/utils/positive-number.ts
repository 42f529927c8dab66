/** A number from outside, which may come as a text. What is no number above 0 gives the default. */
export function readPositiveNumber(value: unknown, byDefault: number): number {
  const number = Number(value);
  return Number.isFinite(number) && number > 0 ? number : byDefault;
}
