import { expect, test } from "vitest";

import { isWebAddress } from "./web-address.ts";

test.each([
  ["https://files.example.com/a b.png?size=2#top", true],
  ["http://my-host.localhost:8787/avatar/1", true],
  ["http://HOST.Example.COM", true],
  ["https://a.example.com/x.png", false],
  ["https://127.0.0.1/x.png", false],
  ["https://localhost/x.png", false],
  ["https://example.c0m", false],
  ["https://my--host.com", false],
  ["https://user:secret@example.com", false],
  ["javascript:alert(1)", false],
  ["//example.com/x.png", false],
  ["", false],
  [undefined, false],
])("%s: %s", (text, expected) => {
  expect(isWebAddress(text)).toBe(expected);
});

test("a text made to keep the test busy is answered at once", () => {
  const start = performance.now();
  expect(isWebAddress(`http://${"a".repeat(100_000)}!`)).toBe(false);
  expect(isWebAddress(`http://${"aa-".repeat(30_000)}.com`)).toBe(false);
  expect(performance.now() - start).toBeLessThan(1000);
});
