import { expect, test } from "vitest";

import { isUrl, parseTextAndValidateUrls } from "./message-links.ts";
import { sanitizeUrl } from "./safe-address.ts";

const REFUSED = "about:blank";

test.each([
  ["https://example.com", "https://example.com"],
  ["  https://example.com/a/b?c=d#e\u200B ", "https://example.com/a/b?c=d#e"],
  ["https://example.com/a%252Eb", "https://example.com/a%252Eb"],
  [`https://example.com/${"a".repeat(2083 - 20)}`, `https://example.com/${"a".repeat(2083 - 20)}`],
  [`https://example.com/${"a".repeat(2084 - 20)}`, REFUSED],
  ["https://example.com/?open=true", REFUSED],
  ["https://example.com/0x1", REFUSED],
  ["https://example.com/%3Cscript", REFUSED],
  ["https://example.com/%253Cscript", REFUSED],
  ["https://user:secret@example.com/", REFUSED],
  ["https://exam ple.com", REFUSED],
  ["javascript:alert(1)", REFUSED],
  ["ftp://example.com", REFUSED],
  ["mailto:a@example.com", REFUSED],
  ["//example.com", REFUSED],
  ["", REFUSED],
  [7, REFUSED],
])("the address %j is cleaned to %j", (text, expected) => {
  expect(sanitizeUrl(text)).toBe(expected);
});

test("a message text is cut into words and links that are safe to open", () => {
  expect(parseTextAndValidateUrls("see www.example.com/a-b then mailto:a@example.com")).toEqual([
    { type: "text", text: "see " },
    { type: "url", text: "www.example.com/a-b", url: "https://www.example.com/a-b" },
    { type: "text", text: " then " },
    { type: "text", text: "mailto:a@example.com" },
  ]);
});

test.each([
  ["https://my-site.example.com:8080/a?b#c", true],
  ["http://a.example.com", false],
  ["http://a--b.com", false],
  ["ftp://example.com", false],
  ["see https://example.com", false],
  [`http://${"ab.".repeat(50_000)}!`, false],
])("whether %.40j is one web address: %j", (text, expected) => {
  expect(isUrl(text)).toBe(expected);
});
