import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { Database } from "../database/database.ts";
import { openDatabaseInMemory } from "../database/open.ts";
import { Positions } from "./positions.ts";

const HOUR_MS = 60 * 60 * 1000;

let database: Database;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"] });
  database = openDatabaseInMemory();
});
afterEach(() => {
  vi.useRealTimers();
});

it.each([
  ["within the second", 1],
  ["with the clock set back", -HOUR_MS],
])("goes on behind every position that anybody knows after a restart %s", (_when, later) => {
  const before = new Positions(database);
  // Nothing is stored with it, as for a typing hint.
  const known = database.change(() => before.next());
  vi.setSystemTime(Date.now() + later);

  const after = new Positions(database);
  expect(after.newest()).toBeGreaterThanOrEqual(known);
  expect(database.change(() => after.next())).toBeGreaterThan(known);
});

it("does so also when the change that reserved positions was undone", () => {
  const before = new Positions(database);
  expect(() =>
    database.change(() => {
      before.next();
      throw new Error("on purpose");
    }),
  ).toThrow("on purpose");

  const known = database.change(() => before.next());
  vi.setSystemTime(Date.now() - HOUR_MS);
  expect(new Positions(database).newest()).toBeGreaterThanOrEqual(known);
});
