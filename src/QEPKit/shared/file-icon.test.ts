import { expect, test } from "vitest";

import { getFileIcon, iconOfFile } from "./file-icon.ts";

test.each([
  ["application/pdf", "pdf"],
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.document", "word"],
  ["application/vnd.openxmlformats-officedocument.presentationml.presentation", "presentation"],
  ["", "unknown"],
])("a file of the type %j has the icon %j", (type, icon) => {
  expect(getFileIcon(type)).toBe(icon);
});

test.each([
  ["plan.PDF", "pdf"],
  ["plan.v2.docx", "word"],
  ["notes", "unknown"],
])("a file called %j has the icon %j", (name, icon) => {
  expect(iconOfFile(name)).toContain(`file-${icon}.svg`);
});
