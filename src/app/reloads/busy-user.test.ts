// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";

import { isUserBusy } from "./busy-user.ts";

afterEach(() => document.body.replaceChildren());

test.each([
  ["nothing is written", `<input autofocus>`, false, false],
  ["a message is being written", `<div contenteditable tabindex="0">Hi</div>`, true, false],
  [
    "a pasted picture isn't sent",
    `<div contenteditable tabindex="0"><img data-file="blob:1"></div>`,
    true,
    true,
  ],
  ["somebody is looked for", `<input enterkeyhint="search" value="Ben">`, true, false],
  ["a form is filled in", `<input value="Ben">`, true, true],
  ["a dialog is open", `<input><div role="dialog" aria-modal="true"></div>`, true, true],
  ["a panel is open", `<input><div role="dialog" aria-modal="false"></div>`, false, false],
  ["a menu is open", `<input><div role="menu"></div>`, true, true],
])(
  "while %s, a reload waits for whoever looks, and for whoever has gone to another window",
  (_, page, whenLooking, whenAway) => {
    document.body.innerHTML = page;
    (document.body.firstElementChild as HTMLElement).focus();
    const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
    expect(isUserBusy()).toBe(whenLooking);
    hasFocus.mockReturnValue(false);
    expect(isUserBusy()).toBe(whenAway);
  },
);

test("a form that is filled in holds up a reload also once the focus has left it", () => {
  document.body.innerHTML = `<textarea>Hi, it's me</textarea><button>`;
  const [words, button] = document.body.children as unknown as HTMLTextAreaElement[];
  words.dispatchEvent(new Event("input", { bubbles: true }));
  button.focus();
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  expect(isUserBusy()).toBe(true);
  words.value = "";
  expect(isUserBusy()).toBe(false);
});
