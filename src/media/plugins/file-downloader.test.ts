/*
 * Checks FileDownloader against a stubbed fetch: which address is asked for, and how often after
 * which failure.
 */
import { expect, test, vi } from "vitest";

import { FileDownloader } from "./file-downloader.ts";

/**
 * Each call takes the next answer, a number as the response's status and an Error as a rejection.
 * Once the list is used up, calls get status 200.
 */
function answerWith(...answers: (number | Error)[]) {
  const fetch = vi.fn((_address: string) => {
    const answer = answers.shift() ?? 200;
    return typeof answer === "number"
      ? Promise.resolve(new Response("file", { status: answer }))
      : Promise.reject(answer);
  });
  vi.stubGlobal("fetch", fetch);
  return fetch;
}

test.each([
  ["https://host//files///a.js", "https://host/files/a.js"],
  ["//files/a.js", "/files/a.js"],
  ["data:audio/wav;base64,AA//BB//", "data:audio/wav;base64,AA//BB//"],
])("%s is asked for as %s", async (address, asked) => {
  const fetch = answerWith();
  const file = await new FileDownloader().download(address);
  expect(fetch).toHaveBeenCalledExactlyOnceWith(asked);
  expect(await file.text()).toBe("file");
});

test("a download is tried again, unless there is no such file", async () => {
  const fetch = answerWith(503, new TypeError("offline"));
  const bytes = await new FileDownloader().download("/a", { type: "arraybuffer" });
  // Four is the length of "file" in bytes; the three calls are the 503, the rejection and then a
  // 200.
  expect([bytes.byteLength, fetch.mock.calls.length]).toEqual([4, 3]);

  const fetchMissing = answerWith(404);
  await expect(new FileDownloader().download("/a")).rejects.toMatchObject({ status: 404 });
  expect(fetchMissing).toHaveBeenCalledOnce();

  const fetchBroken = answerWith(500, 500, 500, 500);
  await expect(new FileDownloader().download("/a")).rejects.toThrow("not ok: 500");
  // The first try and three more, after which the last error reaches the caller.
  expect(fetchBroken).toHaveBeenCalledTimes(4);
});
