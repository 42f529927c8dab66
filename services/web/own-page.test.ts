/*
 * Puts pairs of host and origin before OwnPage and checks which it takes for requests of its own
 * page. Without an origin the host alone decides; with one, the two have to belong together, port
 * included: chat.example:443 fits https but not http.
 */
import { expect, it } from "vitest";
import { OwnPage } from "./own-page.ts";

/**
 * Written with capitals, while the cases below use small letters, so the match can't depend on
 * case.
 */
const ownPage = new OwnPage(["Chat.Example"]);

it.each([
  ["localhost:8787", undefined, true],
  ["192.168.1.5:8787", undefined, true],
  ["[fe80::1]:8787", undefined, true],
  ["chat.example", "https://chat.example", true],
  ["chat.example:443", "https://chat.example", true],
  ["chat.example:443", "http://chat.example", false],
  ["192.168.1.5:8787", "http://192.168.1.5:8787", true],
  ["ws.localhost:8787", "http://localhost:8787", true],
  ["ws.localhost:8787", "http://127.0.0.1:8787", true],
  ["other.example:8787", undefined, false],
  ["localhost.other.example", undefined, false],
  [undefined, undefined, false],
  ["localhost:8787", "http://localhost:3000", false],
  ["localhost:8787", "http://files.localhost:8787", false],
  ["files.localhost:8787", "http://files.localhost:8787", false],
  ["localhost:8787", "null", false],
  ["192.168.1.5:8787", "http://192.168.1.6:8787", false],
])("knows whether a request to %s from a page at %s is its own", (host, origin, isOwn) => {
  expect(ownPage.hasSent({ host, origin })).toBe(isOwn);
});
