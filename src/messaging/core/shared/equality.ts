import { isEqual, omit } from "es-toolkit";

/** Whether two records say the same apart from some fields. Something missing equals nothing. */
export function isEqualIgnoringKeys<Item extends object>(
  left: Item | null | undefined,
  right: Item | null | undefined,
  ignoredKeys: readonly (keyof Item)[],
): boolean {
  if (!left || !right) return false;

  return isEqual(omit(left, [...ignoredKeys]), omit(right, [...ignoredKeys]));
}
