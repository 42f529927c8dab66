import { expect, it } from "vitest";
import { areCallsCutOff, readSettings } from "./settings.ts";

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

it.each(["all", "40001-40000", "65535-65536", "-1"])("says what MEDIA_PORT may be: %s", (port) => {
  expect(() => readSettings({ MEDIA_PORT: port })).toThrow(/^MEDIA_PORT must be a port/);
});

it.each([
  [{}, false],
  [{ HOST_NAMES: "chat.example" }, true],
  [{ HOST_NAMES: "chat.example", MEDIA_HOST: "0.0.0.0" }, false],
])("knows whether whoever opens the page elsewhere could hear nobody: %o", (settings, isCutOff) => {
  expect(areCallsCutOff(readSettings(settings))).toBe(isCutOff);
});
