import { expect, test } from "vitest";

import { getFileIcon, shortenFileName } from "./file-card.ts";

test.each([
  ["application/pdf", "pdf"],
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.document", "word"],
  ["application/vnd.openxmlformats-officedocument.presentationml.presentation", "presentation"],
  ["", "unknown"],
])("a file of the type %j has the icon %j", (type, icon) => {
  expect(getFileIcon(type)).toBe(icon);
});

test.each([
  ["", ""],
  ["abcdefghijklm.pdf", "abcdefghijklm.pdf"],
  ["abcdefghijklmn.pdf", "abcdefghijklmn.pd..."],
  ["二〇二六年度工作总结.docx", "二〇二六年度工作总..."],
])("the name %j is shown as %j", (name, shown) => {
  expect(shortenFileName(name)).toBe(shown);
});
