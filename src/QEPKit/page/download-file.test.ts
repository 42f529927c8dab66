// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

import { downloadFile } from "./download-file.ts";

test("what an expired address answers is opened, not saved as the file", async () => {
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  const save = vi.spyOn(HTMLAnchorElement.prototype, "click").mockReturnValue();
  const fetch = vi.spyOn(globalThis, "fetch");

  fetch.mockResolvedValueOnce(new Response("report"));
  expect(await downloadFile("https://example.com/a", "report.pdf")).toBe(true);
  expect(save.mock.contexts).toMatchObject([{ download: "report.pdf" }]);
  expect(open).not.toHaveBeenCalled();

  fetch.mockResolvedValueOnce(new Response("expired", { status: 403 }));
  expect(await downloadFile("https://example.com/a", "report.pdf")).toBe(false);
  expect(save).toHaveBeenCalledTimes(1);
  expect(open).toHaveBeenCalledTimes(1);
});
