// @vitest-environment happy-dom
import { expect, test } from "vitest";

import {
  contentFromMarkup,
  contentFromText,
  contentToMarkup,
  contentToParts,
  readContent,
  type EditorContent,
} from "./editor-content.ts";
import { addEditorFile } from "./files/editor-files.ts";

const LIKE = "[QEPEmoji_Like]";

/**
 * The area is a DIV too, but as the root it begins no line of its own.
 */
function read(markup: string): EditorContent {
  const area = document.createElement("div");
  area.innerHTML = markup;
  return readContent(area);
}

// A block's edge only makes a new line due, and the next content writes it: in the first row "one"
// opens the line, the div makes "\n" due and "two" brings it in. Of the two breaks behind "one",
// the first is a line end and the second, with nothing behind it, only holds the last line open.
test.each([
  ["one<div>two</div>", "one\ntwo"],
  ["<div>one</div><div>two</div>three", "one\ntwo\nthree"],
  ["one<div><br></div><div>two</div>", "one\n\ntwo"],
  ["<div><br></div><div>one</div>", "\none"],
  ["one<br>two<br>", "one\ntwo"],
  ["one<br><br>", "one\n"],
  ["one\ntwo\n", "one\ntwo"],
  ["one<div><div>two</div></div>", "one\ntwo"],
  ["<p>one</p><p><b>two</b> <span>three</span></p>", "one\ntwo three"],
])("the lines of %j are read as %j", (markup, text) => {
  expect(read(markup)).toEqual([{ kind: "text", text }]);
});

test.each(["", "<br>", "<div></div>"])("%j is empty", (markup) => {
  expect(read(markup)).toEqual([]);
});

// Of the two line ends behind x one is left, since only the very last is cut, while all of those
// before it go. A text of one line end leaves nothing to send.
test.each([
  ["a\r\n\nb [赞]\n", [{ text: `a\n\nb ${LIKE}` }]],
  ["\n\nx\n\n", [{ text: "x\n" }]],
  ["\n", []],
])("the text %j is sent as %j", (text, payloads) => {
  const parts = contentToParts(contentFromText(text));
  expect(parts.map(({ payload }) => payload)).toEqual(payloads);
});

test("a text names those whom it mentions, once", () => {
  const bob = { kind: "mention", userID: "bob", text: "@Bob " } as const;
  const parts = contentToParts([bob, { kind: "text", text: "hi " }, bob]);
  expect(parts).toEqual([
    { type: "text", payload: { text: "@Bob hi @Bob ", atUserList: ["bob"] } },
  ]);
});

test("files are sent between the texts around them, in their order", async () => {
  const files = ["cat.png image/png", "film.mp4 video/mp4", "plan.pdf application/pdf"].map(
    (described) => {
      const [name, type] = described.split(" ");
      return new File(["…"], name, { type });
    },
  );
  const [cat, film, plan] = (await Promise.all(files.map(addEditorFile))).map(
    (file) => ({ kind: "file", file }) as const,
  );
  const content: EditorContent = [
    { kind: "text", text: "\nlook\n" },
    cat,
    film,
    { kind: "text", text: "\n" },
    plan,
    { kind: "text", text: "\nnice?\n" },
  ];

  // Only the last text loses its closing line end, so "look\n" keeps its own. The lone line end
  // between film and plan counts as an empty line before a text and sends nothing.
  expect(contentToParts(content)).toEqual([
    { type: "text", payload: { text: "look\n" } },
    { type: "image", payload: { file: files[0] } },
    { type: "video", payload: { file: files[1] } },
    { type: "file", payload: { file: files[2] } },
    { type: "text", payload: { text: "nice?" } },
  ]);
  expect(contentFromMarkup(contentToMarkup(content))).toEqual(content);
});

test("a draft comes back as it was, whatever people call themselves", () => {
  const content: EditorContent = [
    { kind: "text", text: '  <img src=x onerror="alert(1)">\n' },
    { kind: "emoji", key: LIKE },
    { kind: "mention", userID: '"><script>', text: "<b>Bob</b>" },
    { kind: "text", text: "\n" },
  ];
  // The markup gets a break behind the closing line end, and reading drops that break again.
  expect(contentFromMarkup(contentToMarkup(content))).toEqual(content);
});

// Plain objects inherit a "constructor", so a key looked up in one would seem to exist.
test("foreign markup leaves only its text", () => {
  const markup = `<a href="javascript:x">a</a><img src="x" onerror="x"><img data-emoji="constructor">b`;
  expect(contentFromMarkup(markup)).toEqual([{ kind: "text", text: "ab" }]);
});
