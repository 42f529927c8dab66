/*
 * Checks how file addresses change for showing, for sending and when read from a message. The
 * functions read their settings from the shared ChatCore.store at each call, so it is emptied and
 * filled anew before each test, and a test may switch the proxy midway.
 */
import { beforeEach, expect, test } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import {
  addAuthToUrl,
  readAddress,
  readPictureAddress,
  removeAuthToUrl,
} from "./resource-address.ts";

beforeEach(() => {
  ChatCore.store.clear();
  ChatCore.store.set("login", { authKey: "secret" });
  ChatCore.store.set("cloudConfig", new Map([["file_dn_list", '["files.example", ""]']]));
});

// Hosts are compared as parsed: equal to a listed domain, or ending in a dot and that domain. So
// eu.files.example gets the key, while evilfiles.example lacks the dot.
test.each([
  ["http://files.example/a", "https://files.example/a?authKey=secret"],
  ["https://eu.files.example:81/a?b=c", "https://eu.files.example:81/a?b=c&authKey=secret"],
  ["https://files.example/a?authKey=old", "https://files.example/a?authKey=old"],
  ["https://evilfiles.example/a", "https://evilfiles.example/a"],
  ["https://files.example:x@evil.example/", "https://files.example:x@evil.example/"],
  ["https://evil.example?.files.example/", "https://evil.example?.files.example/"],
  ["blob:http://files.example/1", "blob:http://files.example/1"],
  ["", ""],
])("the key goes to the own hosts alone: %s", (address, shown) => {
  expect(addAuthToUrl(address)).toBe(shown);
});

test("a proxy stands in for the own hosts alone, and gets the key only when it is one", () => {
  ChatCore.store.set("instance", { fileDownloadProxy: "http://files.localhost:8787" });
  expect(addAuthToUrl("HTTP://files.example/a?b")).toBe(
    "http://files.localhost:8787/a?b&authKey=secret",
  );
  expect(addAuthToUrl("https://elsewhere.example/a")).toBe("https://elsewhere.example/a");
  // This proxy is not on the host list. The host is checked again after the swap, so the address
  // goes through the proxy but stays without the key.
  ChatCore.store.set("instance", { fileDownloadProxy: "http://proxy.example" });
  expect(addAuthToUrl("https://files.example/a")).toBe("http://proxy.example/a");
});

test("a service that keeps all files is asked for each picture, whatever host a message names", () => {
  const address = "https://elsewhere.example:81/files/a.png?b";
  expect(readPictureAddress(address)).toBe(address);
  ChatCore.store.set("instance", { fileDownloadProxy: "http://files.localhost:8787" });
  // The picture's host and port 81 first become files.localhost, a built-in own host, which is why
  // addAuthToUrl then applies proxy and key.
  expect(addAuthToUrl(readPictureAddress(address))).toBe(
    "http://files.localhost:8787/files/a.png?b&authKey=secret",
  );
});

test.each([
  ["https://a/b", "https://a/b"],
  ["https://a/b?authKey=1", "https://a/b"],
  ["https://a/b?imageView2/3/w/198/h/198&authKey=1", "https://a/b?imageView2/3/w/198/h/198"],
  ["https://a/b?c=d=e&authKey=1&authKeys=2", "https://a/b?c=d=e&authKeys=2"],
])("%s is sent as %s", (shown, sent) => {
  // Only the name before the first "=" is compared, so authKeys stays and c=d=e keeps its second
  // "=".
  expect(removeAuthToUrl(shown)).toBe(sent);
});

test.each(["javascript:alert(1)", "data:text/html,hi", "//evil.example", "file:///etc", 5])(
  "%s becomes no link",
  (address) => {
    expect(readAddress(address)).toBe("");
  },
);
