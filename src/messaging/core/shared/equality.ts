/*
 * Compares two records field by field and goes into nested objects with the same ignored names, so
 * a name is left out at every depth.
 */
import { isObject } from "../utils/value-kinds.ts";

/** Whether two records say the same apart from some fields. Something missing equals nothing. */
export function isEqualIgnoringKeys<Item extends object>(
  left: Item | null | undefined,
  right: Item | null | undefined,
  ignoredKeys: readonly string[],
): boolean {
  if (!left || !right) return false;

  const leftKeys = Object.keys(left).filter((key) => !ignoredKeys.includes(key));
  const rightKeys = Object.keys(right).filter((key) => !ignoredKeys.includes(key));
  return (
    leftKeys.length === rightKeys.length &&
    leftKeys.every((key) => {
      // Equal counts don't prove equal names: without this, { a: undefined } and { b: undefined }
      // would pass as the same.
      if (!Object.hasOwn(right, key)) return false;

      const [leftValue, rightValue] = [left, right].map((item) => item[key as keyof Item]);
      return isObject(leftValue) && isObject(rightValue)
        ? isEqualIgnoringKeys(leftValue, rightValue, ignoredKeys)
        : leftValue === rightValue;
    })
  );
}
