/*
 * Checks which address findAvatar gives for the same kinds of picture when the page itself is
 * opened under different addresses.
 */
import { afterEach, expect, test, vi } from "vitest";

import { findAvatar, pictureAddresses } from "../index.ts";

const UPLOADED = "http://files.localhost:8787/avatars/anna/1.png";

// The replaced location would otherwise stay in place for the next case.
afterEach(() => {
  vi.unstubAllGlobals();
});

test.each([
  ["on the service's machine", "http://localhost:8787/", UPLOADED, UPLOADED],
  [
    "from another machine",
    "http://192.168.0.7:8787/#/home",
    UPLOADED,
    "http://192.168.0.7:8787/avatars/anna/1.png",
  ],
  [
    "behind a name of its own",
    "https://chat.example/",
    UPLOADED,
    "https://chat.example/avatars/anna/1.png",
  ],
  [
    "of the presets",
    "https://chat.example/",
    "http://pictures.localhost/avatars/2.png",
    `${pictureAddresses.presets}avatars/2.png`,
  ],
  [
    "from a stranger's website",
    "https://chat.example/",
    "https://example.com/who-has-seen-me.png",
    pictureAddresses.defaultUser,
  ],
])("finds a picture %s", (_where, page, address, shown) => {
  // A URL has the href and hostname that findAvatar reads from location at the time of the call.
  vi.stubGlobal("location", new URL(page));
  expect(findAvatar(address)).toBe(shown);
});
