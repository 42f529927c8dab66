/*
 * Checks that the composing flag or key code 229 alone marks a key as the input method's, and that
 * another code does not.
 */
import { expect, test } from "vitest";

import { isForInputMethod } from "./input-method.ts";

test.each([
  ["ends a composition", { isComposing: true }, true],
  ["was taken by the input method", { keyCode: 229 }, true],
  ["is meant for the page", { keyCode: 13 }, false],
])("a key that %s", (_name, init, expected) => {
  expect(isForInputMethod({ isComposing: false, ...init } as KeyboardEvent)).toBe(expected);
});
