/*
 * Checks the helpers and constants as plug-ins reach them, through `pluginServices` and not
 * through their own modules, so a lost or renamed export fails here too.
 */
import { expect, test } from "vitest";

import { pluginServices } from "./plugin-services.ts";

const { constants, utils, rtcDectection } = pluginServices;

test("plug-ins find the helpers under their names", async () => {
  // One byte each from the top: 5 · 2^24 + 14 · 2^16 + 1 · 2^8 = 84,803,840. The lowest byte stays
  // 0.
  expect(utils.getUint32Version("5.14.1")).toBe(84_803_840);
  expect(utils.normalizeUrl("https://host//a///b")).toBe("https://host/a/b");
  // The rejection is passed over, and the plain 2 counts as a promise already fulfilled.
  expect(await utils.promiseAny([Promise.reject(new Error("late")), 2])).toBe(2);
  expect(rtcDectection.isSIMDSupported()).toBe(true);
  expect(constants).toMatchObject({
    EXCHANGE_SDP_TIMEOUT: 10_000,
    SIGNAL_PING_TIMEOUT: 18_000,
    SUBSCRIBE_SMALL_RETRY_COUNT: 10,
  });
  expect(constants.getRetryCount()).toBe(30);
});

// The rows to watch are 0, which is empty though `false` isn't, and an error, which isn't empty
// though it has no enumerable members.
test.each([
  ["", true],
  [0, true],
  [[], true],
  [{}, true],
  [new Error("why"), false],
  [false, false],
  [{ a: 1 }, false],
])("whether %o is empty: %s", (value, isEmpty) => {
  expect(utils.isEmpty(value)).toBe(isEmpty);
});

test("members are copied with their rules, but never what describes a class", () => {
  // A class has a `name` of its own, so the copy could overwrite the target's; the getter shows
  // that accessors come along.
  class Source {
    static get answer(): number {
      return 42;
    }
  }
  const target = utils.copyProperties(class Target {}, Source);
  expect([target.name, Reflect.get(target, "answer")]).toEqual(["Target", 42]);
});
