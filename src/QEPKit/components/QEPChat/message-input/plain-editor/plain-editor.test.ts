// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { PlainEditor } from "./plain-editor.ts";

// An editor without the focus inserts at the range it remembered last.
test("a name or an emoji that is chosen elsewhere goes where the caret was", () => {
  const editor = new PlainEditor(document.body, { label: "Message", onChange: () => {} });
  editor.setContent([{ kind: "text", text: "hi @ there" }]);
  editor.focus();
  // The caret stands at offset 4, right behind the "@". blur() reads this selection once more
  // while the area still has the focus.
  getSelection()!.collapse(document.body.lastElementChild!.firstChild, "hi @".length);
  editor.blur();

  editor.insert([{ kind: "mention", userID: "bob", text: "Bob" }]);
  // It lands behind the mention because the first insert collapsed its range to the end of the new
  // node and kept it.
  editor.insert([{ kind: "emoji", key: "[QEPEmoji_Like]" }]);

  expect(editor.getContent()).toEqual([
    { kind: "text", text: "hi @" },
    { kind: "mention", userID: "bob", text: "Bob" },
    { kind: "emoji", key: "[QEPEmoji_Like]" },
    { kind: "text", text: " there" },
  ]);
});

test.each([
  ["one\n|two", "one\n", "two"],
  ["one\n|", "one\n", ""],
  ["|", "", ""],
])("%j is handed over with its caret", (marked, before, after) => {
  const editor = new PlainEditor(document.body, { label: "Message", onChange: () => {} });
  editor.setContent([{ kind: "text", text: marked.replace("|", "") }]);
  editor.focus();
  // Areas of earlier tests stay in the body, so the newest is the last one.
  const area = document.body.lastElementChild!;
  // With "|" alone there may be no text node, so the caret goes into the area itself at offset 0.
  getSelection()!.collapse(area.firstChild ?? area, marked.indexOf("|"));

  expect(editor.takeContent()).toEqual([
    [{ kind: "text", text: before }],
    [{ kind: "text", text: after }],
  ]);
});
