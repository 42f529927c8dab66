/*
 * Runs an OutsideAddresses on fake timers with a scripted resolver and checks what addTo offers at
 * once, after the first lookups, after a changed answer and after a failed one. The steps build on
 * each other, since every later lookup starts from the addresses found before.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { OutsideAddresses } from "./outside-addresses.ts";

const OWN = [
  { ip: "10.0.0.2", port: 40_000 },
  { ip: "127.0.0.1", port: 40_000 },
];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("offers where the service's names lead, also when that changes, and waits for no name", async () => {
  const answers: Record<string, readonly string[]> = {
    "home.example": ["203.0.113.7"],
    "inside.example": ["10.0.0.2", "127.0.1.1"],
  };
  const resolve4 = vi.fn<(name: string) => Promise<string[]>>(async (name) => {
    // This promise never settles, so the lookup round as a whole never ends, yet the other names
    // must still be stored.
    if (name === "silent.example") return new Promise(() => {});
    if (!answers[name]) throw new Error("It leads nowhere");
    return [...answers[name]];
  });
  const names = ["silent.example", "nowhere.example", ...Object.keys(answers), "198.51.100.4"];
  const outside = new OutsideAddresses(names, { resolve4, cancel: () => {} } as never);
  const offer = () => outside.addTo(OWN).map(({ ip, port }) => `${ip}:${port}`);
  const own = ["10.0.0.2:40000", "127.0.0.1:40000"];
  expect(offer().slice(0, 2)).toEqual(own);

  await vi.advanceTimersByTimeAsync(0);
  expect(offer().toSorted()).toEqual([...own, "198.51.100.4:40000", "203.0.113.7:40000"]);

  answers["home.example"] = ["203.0.113.99"];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(offer()).toContain("203.0.113.99:40000");
  expect(offer()).not.toContain("203.0.113.7:40000");

  // From here the lookup throws, and the address found last has to stay.
  delete answers["home.example"];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(offer()).toContain("203.0.113.99:40000");
  outside.close();
});
