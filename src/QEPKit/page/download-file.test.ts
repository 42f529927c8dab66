// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";

import { downloadFile } from "./download-file.ts";

// The spies sit on shared objects such as the anchor prototype; left in place, they would carry
// their calls into the next test.
afterEach(() => vi.restoreAllMocks());

test("what an expired address answers is opened, not saved as the file", async () => {
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  const save = vi.spyOn(HTMLAnchorElement.prototype, "click").mockReturnValue();
  const fetch = vi.spyOn(globalThis, "fetch");

  fetch.mockResolvedValueOnce(new Response("report"));
  expect(await downloadFile("https://example.com/a", "report.pdf")).toBe(true);
  // The contexts are the `this` of each click, here the link that downloadFile made, which never
  // enters the document.
  expect(save.mock.contexts).toMatchObject([{ download: "report.pdf" }]);
  expect(open).not.toHaveBeenCalled();

  // The first download has left the map by now, so the same address is fetched anew.
  fetch.mockResolvedValueOnce(new Response("expired", { status: 403 }));
  expect(await downloadFile("https://example.com/a", "report.pdf")).toBe(false);
  expect(save).toHaveBeenCalledTimes(1);
  expect(open).toHaveBeenCalledTimes(1);
});

test("a file that the line has lost is saved once it is back, and once for two presses", async () => {
  vi.useFakeTimers();
  const save = vi.spyOn(HTMLAnchorElement.prototype, "click").mockReturnValue();
  const fetch = vi.spyOn(globalThis, "fetch").mockRejectedValue(new TypeError("Failed to fetch"));
  // The second press finds the first one's promise under the same address and shares it, hence two
  // answers but one click.
  const presses = [1, 2].map(() => downloadFile("https://example.com/b", "plan.pdf"));
  await vi.advanceTimersByTimeAsync(3_000);
  // Makes a new response for each call, because a body can be read only once.
  fetch.mockImplementation(async () => new Response("plan"));
  await vi.advanceTimersByTimeAsync(3_000);
  expect(await Promise.all(presses)).toEqual([true, true]);
  expect(save).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
