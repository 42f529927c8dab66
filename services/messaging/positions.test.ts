/*
 * Checks that positions keep rising across restarts, undone changes and a clock that jumps. Only
 * `Date` is faked, so time stands still until a test moves it. A restart is played by building a
 * second `Positions` on the same database, which then knows no more than what the first one
 * reserved there.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Database, IN_MEMORY } from "../database/database.ts";
import { migrations } from "../database/migrations/index.ts";
import { openDatabaseInMemory } from "../database/open.ts";
import { Positions, timeOf } from "./positions.ts";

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

  // Starts from the stored reservation, 2 ** 20 above `known`. With the clock an hour back, `next`
  // therefore counts on by one from there and doesn't fall back to the time.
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

  // The undone change took its reservation along, so this call has to write a new one. If the
  // first object still counted on the old one, the second would start too low.
  const known = database.change(() => before.next());
  vi.setSystemTime(Date.now() - HOUR_MS);
  expect(new Positions(database).newest()).toBeGreaterThanOrEqual(known);
});

it("doesn't go on from a position that a client of an earlier version made up", () => {
  const [tables, ...laterMigrations] = migrations;
  const old = new Database(IN_MEMORY);
  old.execute(tables);
  // Divided by 2 ** 20 this is a time of about 8.6 billion seconds, far ahead of the clock. The
  // row must be there before the later migrations run, as they have to deal with it.
  old.execute("INSERT INTO users (user_id, delivered_position) VALUES ('anna', 9000000000000000)");
  for (const migration of laterMigrations) old.execute(migration);

  const positions = new Positions(old);
  expect(timeOf(old.change(() => positions.next()))).toBe(Math.floor(Date.now() / 1000));
  const { delivered } = old
    .prepare<{ delivered: number }>("SELECT delivered_position AS delivered FROM users")
    .get()!;
  expect(delivered).toBeLessThanOrEqual(positions.newest());
});
