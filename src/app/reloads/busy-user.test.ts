// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";

import { isUserBusy } from "./busy-user.ts";

afterEach(() => document.body.replaceChildren());

test.each([
  ["nothing is written", `<input autofocus>`, false, false],
  ["a message is being written", `<div contenteditable tabindex="0">Hi</div>`, true, false],
  ["somebody is looked for", `<input enterkeyhint="search" value="Ben">`, true, false],
  ["a form is filled in", `<input value="Ben">`, true, true],
  ["a dialog is open", `<input><div aria-modal="true"></div>`, true, true],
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

test("a filled form holds up a reload until it is gone, also once the focus has left it", () => {
  document.body.innerHTML = `<form><textarea>Hi, it's me</textarea></form><button>`;
  const [form, button] = document.body.children;
  form.firstElementChild!.dispatchEvent(new Event("input", { bubbles: true }));
  (button as HTMLElement).focus();
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  expect(isUserBusy()).toBe(true);
  form.remove();
  expect(isUserBusy()).toBe(false);
});
