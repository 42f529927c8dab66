import { expect, it, vi } from "vitest";
import { openDatabaseInMemory } from "../database/open.ts";
import { Positions } from "./positions.ts";

it("goes on behind every position of before, also when the service is back within the second", () => {
  vi.useFakeTimers();
  const database = openDatabaseInMemory();
  const before = new Positions(database);
  const known = before.next();
  vi.advanceTimersByTime(1);
  expect(new Positions(database).next()).toBeGreaterThan(known);
  vi.useRealTimers();
});
