import { cpSync, readFileSync, writeFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, it, vi } from "vitest";
import { seededRandom } from "#common/testing";
import { Database } from "./database.ts";

/*
 * The disk takes the pages of the log when a wait ends, in any order, or refuses them. Now and then the power fails, and
 * a database is opened from what the disk has by then.
 */
const STEPS = 300;
const REFUSED_SHARE = 0.1;
const PAGE_BYTES = 4096;

/** What the machine and its disk do with the log. */
class SimulatedDisk {
  path = "";
  /** What the disk has, by the number of the page. */
  readonly stored = new Map<number, Buffer>();
  private waits: { file: number; pages: Map<number, Buffer>; end: (error?: Error) => void }[] = [];
  /** What the machine holds for written, also when the disk has refused it. */
  private taken: Buffer[] = [];
  /** Each open file is told once of every error. */
  private errorCount = 0;
  private readonly toldErrors = new Map<number, number>();

  get waitCount(): number {
    return this.waits.length;
  }

  begin(file: number, end: (error?: Error) => void): void {
    const log = readFileSync(this.path);
    const pages = Array.from({ length: Math.ceil(log.length / PAGE_BYTES) }, (_, page) =>
      log.subarray(page * PAGE_BYTES, (page + 1) * PAGE_BYTES),
    );
    const changed = [...pages.entries()].filter(
      ([page, bytes]) => !this.taken[page]?.equals(bytes),
    );
    this.taken = pages;
    this.waits.push({ file, pages: new Map(changed), end });
  }

  handleWritten(): void {
    this.taken = [];
  }

  /** A wait is also one for the pages that earlier ones have under way. */
  endWait(index: number, isRefused: boolean): void {
    for (const { pages } of this.waits.slice(0, index + 1)) {
      for (const [page, bytes] of isRefused ? [] : pages) this.stored.set(page, bytes);
      if (isRefused && pages.size > 0) this.errorCount++;
      pages.clear();
    }
    const [{ file, end }] = this.waits.splice(index, 1);
    const hasFailed = (this.toldErrors.get(file) ?? 0) < this.errorCount;
    this.toldErrors.set(file, this.errorCount);
    end(hasFailed ? new Error("on purpose") : undefined);
  }
}

const disk = vi.hoisted(() => ({ current: undefined as SimulatedDisk | undefined }));

vi.mock("node:fs", async (importOriginal) => {
  const fs = await importOriginal<typeof import("node:fs")>();
  return {
    ...fs,
    fdatasync: (file: number, end: (error?: Error) => void) => disk.current!.begin(file, end),
    writeSync: (...parameters: Parameters<typeof fs.writeSync>) => {
      disk.current!.handleWritten();
      return fs.writeSync(...parameters);
    },
  };
});
// It writes to the disk past the simulated one.
vi.mock("./log-thread.ts", () => ({
  LogThread: class {
    async stop() {}
  },
}));

it.each([1, 2, 3])("loses nothing in a power cut that it has called saved (%i)", async (seed) => {
  const random = seededRandom(seed);
  const folder = await mkdtemp(join(tmpdir(), "zorvik-"));
  const path = join(folder, "test.sqlite");
  const empty = new DatabaseSync(path);
  empty.exec("PRAGMA journal_mode = WAL; CREATE TABLE numbers (number INTEGER PRIMARY KEY)");
  empty.close();

  const simulated = new SimulatedDisk();
  simulated.path = `${path}-wal`;
  disk.current = simulated;
  const database = new Database(path);
  const insert = database.prepare("INSERT INTO numbers VALUES (?)");
  const saved: number[] = [];
  let refusedCount = 0;

  const numbersAfterPowerCut = (): unknown[] => {
    const copy = join(folder, "copy.sqlite");
    cpSync(path, copy);
    const log = Buffer.alloc(PAGE_BYTES * (Math.max(-1, ...simulated.stored.keys()) + 1));
    for (const [page, bytes] of simulated.stored) bytes.copy(log, page * PAGE_BYTES);
    writeFileSync(`${copy}-wal`, log);
    const left = new DatabaseSync(copy);
    const rows = left.prepare("SELECT number FROM numbers").all() as { number: number }[];
    left.close();
    return rows.map(({ number }) => number);
  };

  for (let number = 0; number < STEPS; number++) {
    if (random() < 0.5) {
      database.change(() => insert.run(number));
      database.whenSaved((failure) => {
        if (failure) refusedCount++;
        else saved.push(number);
      });
      await new Promise(setImmediate);
    } else if (simulated.waitCount > 0) {
      simulated.endWait(Math.floor(random() * simulated.waitCount), random() < REFUSED_SHARE);
    }
    if (random() < 0.05) expect(numbersAfterPowerCut()).toEqual(expect.arrayContaining(saved));
  }
  expect(saved.length).toBeGreaterThan(STEPS / 10);
  expect(refusedCount).toBeGreaterThan(0);

  while (simulated.waitCount > 0) simulated.endWait(0, false);
  await database.close();
  await rm(folder, { recursive: true });
});
