/*
 * Takes host names from `URL`, as the check expects them, with brackets around IPv6; names that
 * merely begin like a local one must fail.
 */
import { expect, test } from "vitest";

import { isThisMachine } from "./this-machine.ts";

test.each([
  ["http://localhost:8787", true],
  ["http://127.0.0.2", true],
  ["http://[::1]:80", true],
  ["http://files.localhost", true],
  ["http://localhost.example.org", false],
  ["http://127.0.0.1.example.org", false],
  ["http://192.168.0.1", false],
])("%s leads to this machine: %s", (address, expected) => {
  expect(isThisMachine(new URL(address).hostname)).toBe(expected);
});
