import { once } from "node:events";
import { chmod, mkdtemp, rm, stat, truncate, writeFile } from "node:fs/promises";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { startService } from "./service.ts";
import { readSettings } from "./settings.ts";
import { StartProblem } from "./start-problem.ts";

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "zorvik-"));
  await (await start()).stop();
});
afterEach(() => rm(folder, { recursive: true }));

function start(port = 0) {
  return startService(readSettings({ PORT: String(port), DATA_DIR: folder }));
}

async function problem(port?: number): Promise<string> {
  const error = await start(port).then(
    () => "It started",
    (reason: unknown) => reason,
  );
  expect(error).toBeInstanceOf(StartProblem);
  return (error as StartProblem).message;
}

it("leaves a data folder to the service that uses it, until that one ends", async () => {
  const first = await start();
  expect(await problem()).toContain("Another service uses");
  await first.stop();
  await (await start()).stop();
});

it("tells of a taken port, and can be started on another one", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  expect(await problem(port)).toContain(`Port ${port} is taken`);
  other.close();
  await (await start()).stop();
});

it.each([
  ["an empty database beside a key", () => truncate(databaseFile()), "there were accounts"],
  ["a lost database beside a key", () => rm(databaseFile()), "there were accounts"],
  [
    "a damaged database",
    () => writeFile(databaseFile(), "no database".repeat(1000)),
    "is damaged. Put a copy",
  ],
  ["an empty key", () => truncate(join(folder, "signature.key")), "is damaged. Delete it"],
  [
    "a folder in which nothing can be made",
    async () => {
      await rm(folder, { recursive: true });
      await writeFile(folder, "");
    },
    "can't write to",
  ],
])("tells of %s what is wrong and what to do", async (_name, harm, text) => {
  await harm();
  expect(await problem()).toContain(text);
});

it("closes the database to other users of the machine, also in a folder from before", async () => {
  await chmod(folder, 0o755);
  await chmod(databaseFile(), 0o644);
  await (await start()).stop();
  expect((await stat(databaseFile())).mode & 0o077).toBe(0);
});

function databaseFile(): string {
  return join(folder, "zorvik.sqlite");
}
