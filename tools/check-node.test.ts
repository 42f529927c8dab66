import { afterEach, expect, it, vi } from "vitest";

const { versions } = process;
afterEach(() => void Object.defineProperty(process, "versions", { value: versions }));

it.each([
  ["18.20.4", false],
  ["20.10.0", false],
  ["20.20.0", true],
  ["21.7.3", false],
  ["22.11.0", false],
  ["22.12.0", true],
  ["24.0.0", true],
])("tells from the start whether Node %s is new enough: %s", async (node, isNewEnough) => {
  const exit = vi.spyOn(process, "exit").mockImplementation(() => undefined as never);
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  Object.defineProperty(process, "versions", { value: { ...versions, node } });
  vi.resetModules();
  await import("./check-node.js");
  expect(exit).toHaveBeenCalledTimes(isNewEnough ? 0 : 1);
  if (!isNewEnough) expect(logged.mock.lastCall?.[0]).toContain(`but this is ${node}`);
});
