/*
 * Checks the composed error messages: their links, the stored Chinese help and its fallback to
 * plain English. A mocked `localStorage` stands in for the browser's, and each test starts with
 * nothing stored. The last test reads a page from disk by a relative path, so the tests must run
 * from the project root.
 */
import { readFile } from "node:fs/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ErrorCodeDictionary } from "./error-codes.ts";
import { composeErrorMessage } from "./error-message.ts";

const INFO = { CAMERA_NOT_FOUND: "没有检测到摄像头" };
const LINK = { CAMERA_NOT_FOUND: "camera.html" };
const CAMERA = "no camera detected, please check your camera.";

const read = vi.fn<(key: string) => string | null>();

beforeEach(() => {
  read.mockReset().mockReturnValue(null);
  vi.stubGlobal("localStorage", { length: 0, getItem: read });
});

afterEach(() => void vi.unstubAllGlobals());

test("a message names the page that explains it", () => {
  expect(composeErrorMessage({ key: "JOIN_ROOM_TIMEOUT" })).toMatch(
    /^join room timeout\. \nRefer to: http:\/\/localhost\/qvmr\/webrtc\/doc\/en\/index\.html\n$/,
  );
  const link = { className: "QVMR", fnName: "switchRole" };
  expect(composeErrorMessage({ key: "JOIN_ROOM_TIMEOUT", link })).toMatch(
    /\/en\/QVMR\.html#switchRole\n$/,
  );
});

test("who reads Chinese gets the help that the page has stored", () => {
  vi.stubGlobal("navigator", { language: "zh-CN" });
  // Stubbed although empty: loading the stored tables writes them to these globals, and only
  // stubbed globals are put back by `unstubAllGlobals`. Without this the tables would leak into
  // later tests.
  vi.stubGlobal("QVMR_ERROR_INFO", undefined);
  vi.stubGlobal("QVMR_ERROR_LINK", undefined);
  expect(composeErrorMessage({ key: "CAMERA_NOT_FOUND", addDocLink: false })).toBe(CAMERA);

  read.mockReturnValue(JSON.stringify({ message: "no record" }));
  expect(composeErrorMessage({ key: "CAMERA_NOT_FOUND", addDocLink: false })).toBe(CAMERA);

  const message = JSON.stringify({ QVMR_ERROR_INFO: INFO, QVMR_ERROR_LINK: LINK });
  read.mockReturnValue(JSON.stringify({ message }));
  const lines = composeErrorMessage({ key: "CAMERA_NOT_FOUND" }).split("\n");
  expect(lines).toEqual([
    INFO.CAMERA_NOT_FOUND,
    expect.stringMatching(/^请查看文档: .*\/zh-cn\/camera\.html$/),
    "",
    `${CAMERA} `,
    expect.stringMatching(/^Refer to: .*\/en\/camera\.html$/),
    "",
  ]);

  // The tables now sit in the globals, so a second message must not read the storage again.
  read.mockClear();
  composeErrorMessage({ key: "CAMERA_NOT_FOUND" });
  expect(read).not.toHaveBeenCalled();
});

test("the page that errors refer to explains every code", async () => {
  const page = await readFile("src/app/public/pages/call-errors.html", "utf8");
  // The `\1` demands that the visible number equals the id.
  const explained = [...page.matchAll(/<dt id="(\d+)">\1 (\w+)<\/dt>/g)].map(
    ([, code, name]) => `${code} ${name}`,
  );
  // Drops numeric keys, which would list a code a second time.
  const codes = Object.entries(ErrorCodeDictionary).filter(([name]) => Number.isNaN(Number(name)));
  // Order counts too: the page has to follow the dictionary.
  expect(explained).toEqual(codes.map(([name, code]) => `${code} ${name}`));
});
