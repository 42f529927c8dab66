/*
 * Runs `describeFiles` against a fake host that has only fixed system info and a mocked
 * `uploadFile`. The tests cover how picker answers become a file, the version check for file
 * pickers, and the form that an upload sends on iOS.
 */
import { expect, test, vi } from "vitest";

import type { FoundHost } from "./hosts.ts";
import { describeFiles } from "./mini-app-files.ts";

const uploadFile = vi.fn();
const version = { platform: "ios", SDKVersion: "2.10.1" };

function filesOf(host: Partial<FoundHost>) {
  const api = { uploadFile, getSystemInfoSync: () => version };
  return describeFiles({ api, ...host } as never);
}

// An absent name is cut from the path, an absent size reads as 1, and an empty list falls back to
// the input itself, which has no path here.
test.each([
  [
    { tempFiles: [{ path: "tmp/a.PNG", size: 5 }] },
    { path: "tmp/a.PNG", name: "a.PNG", type: "png" },
  ],
  [
    { tempFilePath: "tmp/b.mp3", fileSize: 9, duration: 1200 },
    { size: 9, duration: 1200 },
  ],
  [
    { tempFiles: [{ path: "tmp/1", name: "plan.pdf" }] },
    { name: "plan.pdf", type: "pdf", size: 1 },
  ],
  [{ tempFiles: [] }, undefined],
  ["tmp/a.png", undefined],
])("the file in %o", (input, expected) => {
  const file = filesOf({}).take(input);
  if (expected) expect(file).toMatchObject(expected);
  else expect(file).toBeUndefined();
});

test("only newer hosts can pick files of any kind", () => {
  const check = (wanted?: string) => () =>
    filesOf({
      filePicker: wanted ? { name: "Picker", version: wanted } : undefined,
    }).checkFilePicker();
  // The fake host has 2.10.1: as numbers 10 is above 5 but below 11, while a comparison as text
  // would put 2.10.1 before 2.5.0.
  expect(check("2.5.0")).not.toThrow();
  expect(check("2.11.0")).toThrow("Picker requires SDK version 2.11.0 or higher");
  expect(check()).toThrow("Unsupported mini app environment");
});

test("a file is sent as a form, whatever the host calls its answer", async () => {
  // The host reports a status of 200 through `fail`, and the upload still has to resolve with it.
  uploadFile.mockImplementation(({ fail }: { fail: (answer: object) => void }) => {
    fail({ statusCode: 200, data: "", header: { Date: "today" } });
  });
  const heard = await filesOf({ isNativeApp: true }).upload({
    file: { path: "tmp/a.png", name: "a.png", size: 1, type: "png" },
    uploadFileType: 1,
    url: "https://a.example/put?sign=a=b%26c",
    downloadUrl: "https://a.example/bucket/my%20files/a.png?x=1",
    fileKey: "",
    onProgress: () => {},
  });
  // The key leaves out `bucket/` and the query, and the signature `a=b%26c` is decoded to `a=b&c`
  // before the address gets it encoded whole.
  expect(heard).toEqual({ status: 200, text: "", date: "today" });
  expect(uploadFile).toHaveBeenCalledWith(
    expect.objectContaining({
      url: "https://a.example/put?sign=a%3Db%26c",
      name: "file",
      formData: expect.objectContaining({ key: "my files/a.png", signature: "a=b&c" }) as object,
    }),
  );
});
