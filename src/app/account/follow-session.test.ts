// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import { settings } from "../settings.ts";
import { followStoredSession } from "./follow-session.ts";

/**
 * `vi.mock` is lifted above the imports, so the function that its factory uses must be hoisted as
 * well.
 */
const followLogOut = vi.hoisted(() => vi.fn());
vi.mock("./sign-in.ts", () => ({ loadChat: async () => ({ followLogOut }) }));

const alice = { userID: "alice", userSig: "1" };
const bob = { userID: "bob", userSig: "2" };

// Called once for all cases: each further call would add a listener, and every log-out would be
// counted again.
followStoredSession();

beforeEach(() => void followLogOut.mockReset());

// Only the user ID counts, so a new signature for Alice does nothing.
test.each([
  ["renews a session", alice, { ...alice, userSig: "3" }, [], false],
  ["logs out", alice, null, [["alice"]], false],
  ["logs in", null, bob, [], true],
  ["logs somebody else in", alice, bob, [["alice"]], true],
])("another tab that %s", async (_, before, after, logOuts, isReloaded) => {
  const reload = vi.spyOn(location, "reload").mockReturnValue();
  // Browsers send this event to the other tabs only, so it is made by hand.
  const event = new StorageEvent("storage", {
    key: settings.sessionStorageKey,
    oldValue: before && JSON.stringify(before),
    newValue: after && JSON.stringify(after),
  });
  window.dispatchEvent(event);
  // The listener doesn't hand out its promise; a timer lets the pending steps finish first.
  await new Promise((resolve) => setTimeout(resolve));
  expect(followLogOut.mock.calls).toEqual(logOuts);
  expect(reload).toHaveBeenCalledTimes(isReloaded ? 1 : 0);
});
