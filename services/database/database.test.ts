/*
 * Runs Database and LogThread against real SQLite files, in a new temporary folder for each test.
 * Tests that close the database and open it again assign the new one to the shared variable, so
 * that reading it proves what reached the file and afterEach closes the right one. A second
 * Database on the same file shows what has been committed.
 */
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Database } from "./database.ts";
import { LogThread } from "./log-thread.ts";

let folder: string;
let database: Database;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "zorvik-"));
  database = new Database(join(folder, "test.sqlite"));
  database.execute("CREATE TABLE names (name TEXT PRIMARY KEY)");
});
afterEach(async () => {
  await database.close();
  await rm(folder, { recursive: true });
});

/**
 * The default is evaluated at each call, so it means the database that is open then.
 */
const names = (from = database) => from.prepare("SELECT name FROM names").all();
const add = (name: string) => database.prepare("INSERT INTO names VALUES (?)").run(name);

it("undoes a failed change alone, though it shares a transaction with others", async () => {
  database.change(() => add("anna"));
  // "ben" goes in before the second "anna" breaks the primary key, so the failed change has
  // something to undo. The first "anna" must survive it.
  expect(() =>
    database.change(() => {
      add("ben");
      add("anna");
    }),
  ).toThrow("UNIQUE");
  database.change(() => add("carl"));

  await database.saved();
  expect(names()).toEqual([{ name: "anna" }, { name: "carl" }]);
});

it("tells in the order of asking, and only when another reader of the file sees the change", async () => {
  const other = new Database(join(folder, "test.sqlite"));
  const told: string[] = [];
  // Nothing has changed yet, so this is told at once and comes first in the list.
  database.whenSaved(() => told.push("nothing to wait for"));

  database.change(() => add("anna"));
  database.whenSaved(() => told.push(`first, others see ${names(other).length}`));
  // The row is still in an open transaction, which another connection can't see.
  expect(names(other)).toEqual([]);

  // Committed by now, but perhaps not on disk: whoever has read it waits as well.
  await new Promise(setImmediate);
  database.whenSaved(() => told.push("second"));
  await database.saved();
  expect(told).toEqual(["nothing to wait for", "first, others see 1", "second"]);
  await other.close();
});

it("does what may wait at the latest when it closes", async () => {
  database.changeLater(() => add("anna"));
  // Not even the own connection sees the row, so the work itself hasn't run yet.
  expect(names()).toEqual([]);
  await database.close();

  database = new Database(join(folder, "test.sqlite"));
  expect(names()).toEqual([{ name: "anna" }]);
});

it("tells everybody who waits, also when one of them fails", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  database.change(() => add("anna"));
  // The error must end in the log and not keep saved from resolving.
  database.whenSaved(() => {
    throw new Error("on purpose");
  });
  await database.saved();
  expect(logged).toHaveBeenCalledOnce();
});

it("tells whoever keeps copies that a change was undone", () => {
  let undone = 0;
  database.onRollback(() => undone++);
  // Builds a change that does its work and then throws, wrapped in a function because toThrow has
  // to make the call itself.
  const fail = (work: () => unknown) => () =>
    database.change(() => {
      work();
      throw new Error("on purpose");
    });
  // A change that only read has nothing to undo, so nobody is told; the insert below raises the
  // count to 1.
  expect(fail(names)).toThrow("on purpose");
  expect(undone).toBe(0);
  expect(fail(() => add("anna"))).toThrow("on purpose");
  expect(undone).toBe(1);
});

it("begins no change while it closes, and keeps those from before", async () => {
  database.change(() => add("anna"));
  // Deliberately not awaited: the next change has to arrive while closing is under way.
  const closed = database.close();
  expect(() => database.change(() => add("ben"))).toThrow("takes no more changes");
  await closed;

  database = new Database(join(folder, "test.sqlite"));
  expect(names()).toEqual([{ name: "anna" }]);
});

it("goes on emptying the log after the disk has failed for a while", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  // This folder doesn't exist yet, so the thread can't open its file, and the first logged error
  // shows that it has tried.
  const late = join(folder, "late");
  const thread = new LogThread(join(late, "test.sqlite"));
  await vi.waitFor(() => expect(logged).toHaveBeenCalledOnce(), 3000);

  await mkdir(late);
  const connection = new DatabaseSync(join(late, "test.sqlite"));
  connection.exec("PRAGMA journal_mode = WAL; CREATE TABLE names (name TEXT)");
  // NOOP reports the state of the log without moving anything, so progress seen here is the
  // thread's work. "log" counts the frames in it and "checkpointed" those already copied to the
  // database; 2 and 2 means that none is left to copy.
  const log = () => connection.prepare("PRAGMA wal_checkpoint(NOOP)").get();
  await vi.waitFor(() => expect(log()).toMatchObject({ log: 2, checkpointed: 2 }), 3000);
  await thread.stop();
  connection.close();
});
