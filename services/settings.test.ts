/*
 * Feeds small environments to `readSettings` and compares what comes out, or the complaint that
 * names the variable and quotes its value. Variables left out take their defaults, so each case
 * shows only what it is about.
 */
import { expect, it } from "vitest";
import { areCallsCutOff, readSettings } from "./settings.ts";

// The last range has 10,000 ports, but only the first four are taken, as each gets a thread.
it.each([
  { MEDIA_PORT: "40000", ports: [40000] },
  { MEDIA_PORT: "40000-40001", ports: [40000, 40001] },
  { MEDIA_PORT: "40000-49999", ports: [40000, 40001, 40002, 40003] },
])(
  "takes as many ports for sound and picture as it is given: $MEDIA_PORT",
  ({ MEDIA_PORT, ports }) => {
    expect(readSettings({ MEDIA_PORT }).mediaPorts).toEqual(ports);
  },
);

it("takes names in any letters and capitals", () => {
  const { hostNames } = readSettings({ HOST_NAMES: "Chat.example, 聊天.example" });
  expect(hostNames).toEqual(["chat.example", "xn--rss932g.example"]);
});

// "40001-40000" counts 0 ports, and "65535-65536" ends above the highest one.
it.each([
  ...["all", "40001-40000", "65535-65536", "-1"].map((port) => ["MEDIA_PORT", port]),
  ["PORT", "99999"],
  ["PORT", "http"],
  ["HOST_NAMES", "https://chat.example"],
  ["HOST_NAMES", "chat.example:8443"],
  ["HOST_NAMES", "chat.example;talk.example"],
  ["MEDIA_RELAY", "chat.example:3478"],
  ["MEDIA_RELAY", "turn://chat.example"],
])("says what %s may be, when it is %s", (name, value) => {
  expect(() => readSettings({ [name]: value })).toThrow(
    new RegExp(`^${name} must be .*"${value}"$`),
  );
});

it("takes several relays, and none without its secret", () => {
  const MEDIA_RELAY = "turn:chat.example:3478?transport=tcp, turns:chat.example";
  const { mediaRelay } = readSettings({ MEDIA_RELAY, MEDIA_RELAY_SECRET: "hush" });
  expect(mediaRelay).toEqual({ addresses: MEDIA_RELAY.split(", "), secret: "hush" });
  expect(() => readSettings({ MEDIA_RELAY })).toThrow("MEDIA_RELAY_SECRET must be");
});

// Without `MEDIA_HOST` sound and picture stay on the loopback address, which matters only once the
// page has a name for others.
it.each([
  [{}, false],
  [{ HOST_NAMES: "chat.example" }, true],
  [{ HOST_NAMES: "chat.example", MEDIA_HOST: "0.0.0.0" }, false],
])("knows whether whoever opens the page elsewhere could hear nobody: %o", (settings, isCutOff) => {
  expect(areCallsCutOff(readSettings(settings))).toBe(isCutOff);
});
