// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";

import { CopyManager } from "./copy-manager.ts";

afterEach(() => vi.unstubAllGlobals());

test.each([
  [true, "复制成功"],
  [false, "此机型暂不支持复制功能"],
])(
  "without a clipboard the page's own command copies; its answer %s is told",
  async (isCopied, toast) => {
    // Without `clipboard` the call to `writeText` throws, which sends the text on to
    // `execCommand`.
    vi.stubGlobal("navigator", {});
    const copied: (string | undefined)[] = [];
    document.execCommand = () => {
      // The selection has to be read during the command, since the element that holds the text is
      // removed right after it.
      copied.push(getSelection()?.toString());
      return isCopied;
    };
    await CopyManager.getInstance().copyTextOrHtml("<b>plain</b>");

    expect(copied).toEqual(["<b>plain</b>"]);
    expect(document.body.textContent).toContain(toast);
  },
);
