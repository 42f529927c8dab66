// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { CopyManager } from "./copy-manager.ts";

const manager = CopyManager.getInstance();
const write = vi.fn<(items: { readonly texts: object }[]) => Promise<void>>();
let message: HTMLElement;

beforeEach(() => {
  write.mockReset();
  vi.stubGlobal(
    "ClipboardItem",
    class {
      constructor(readonly texts: object) {}
    },
  );
  vi.stubGlobal("navigator", { clipboard: { write } });
  message = document.createElement("p");
  message.innerHTML = 'See <b>you</b> <img alt="[Smile]"> soon';
  document.body.replaceChildren(message);
});
afterEach(() => vi.unstubAllGlobals());

test("what is marked in the message is copied as it looks and as it reads, once", async () => {
  getSelection()?.setBaseAndExtent(message, 1, message, 4);
  manager.saveCurrentSelection(message);
  await manager.copySelection("all of it");
  await manager.copySelection("all of it");

  expect(write.mock.calls.map(([[{ texts }]]) => texts)).toEqual([
    { "text/html": '<b>you</b> <img alt="[Smile]">', "text/plain": "you [Smile]" },
    { "text/plain": "all of it" },
  ]);
  expect(document.body.textContent).toContain("复制成功");
});

test.each([
  [true, "复制成功"],
  [false, "此机型暂不支持复制功能"],
])(
  "without a clipboard the page's own command copies; its answer %s is told",
  async (isCopied, toast) => {
    vi.stubGlobal("navigator", {});
    const copied: (string | undefined)[] = [];
    document.execCommand = () => {
      copied.push(getSelection()?.toString());
      return isCopied;
    };
    await manager.copyTextOrHtml("<b>plain</b>");

    expect(copied).toEqual(["<b>plain</b>"]);
    expect(document.body.textContent).toContain(toast);
  },
);
