/*
 * Pins where a name is cut: 17 narrow characters stay whole, and an 18th brings the dots.
 */
import { expect, test } from "vitest";

import { shortenFileName } from "./file-card.ts";

test.each([
  ["", ""],
  ["abcdefghijklm.pdf", "abcdefghijklm.pdf"],
  ["abcdefghijklmn.pdf", "abcdefghijklmn.pd..."],
  ["二〇二六年度工作总结.docx", "二〇二六年度工作总..."],
])("the name %j is shown as %j", (name, shown) => {
  expect(shortenFileName(name)).toBe(shown);
});
