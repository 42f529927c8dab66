/*
 * Starts the service on a temporary data folder and checks what it says when it can't start, as
 * well as the address it names and the rights on its database. Each test gets a folder in which
 * the service has already run once. problem() expects a start to fail and gives the text of the
 * failure, while start() hands over a running service that the test has to stop.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { chmod, mkdtemp, rm, stat, truncate, writeFile } from "node:fs/promises";
import { type AddressInfo, createServer } from "node:net";
import { networkInterfaces, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { startService } from "./service.ts";
import { readSettings } from "./settings.ts";
import { StartProblem } from "./start-problem.ts";

/** How other machines of the same network reach this one. */
const outerAddress = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .find(({ family, internal }) => family === "IPv4" && !internal)?.address;

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "zorvik-"));
  // One full run leaves a database and a key behind, which tests below empty, delete or damage.
  await (await start()).stop();
});
afterEach(() => rm(folder, { recursive: true }));

function start(settings: Record<string, string> = {}) {
  // Port 0 lets the system choose a free one. What a test passes comes last and so wins over these
  // defaults.
  return startService(readSettings({ PORT: "0", DATA_DIR: folder, ...settings }));
}

async function problem(settings?: Record<string, string>): Promise<string> {
  // A start that succeeds by mistake becomes a string, which fails the check below.
  const error = await start(settings).then(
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

it("tells of taken ports, and can be started on others", async () => {
  // Both hold a port that the system chose, so the numbers can be read only once they listen.
  const page = createServer().listen(0, "127.0.0.1");
  const calls = createSocket("udp4").bind(0, "127.0.0.1");
  await Promise.all([once(page, "listening"), once(calls, "listening")]);
  const { port } = page.address() as AddressInfo;
  expect(await problem({ PORT: `${port}` })).toContain(`Port ${port} is taken`);
  const mediaPort = calls.address().port;
  expect(await problem({ MEDIA_PORT: `${mediaPort}` })).toContain(`can't have port ${mediaPort}`);
  page.close();
  calls.close();
  await (await start()).stop();
});

it.each([
  [{ HOST: "203.0.113.1" }, "no address 203.0.113.1. Set HOST"],
  [{ HOST: "nobody.invalid" }, "no address nobody.invalid. Set HOST"],
  [{ MEDIA_HOST: "203.0.113.1" }, "can't have the address 203.0.113.1. Set MEDIA_HOST"],
  [{ MEDIA_HOST: "calls.example" }, "can't have the address calls.example. Set MEDIA_HOST"],
])("tells of addresses that the machine doesn't have: %o", async (settings, text) => {
  expect(await problem(settings)).toContain(text);
});

// outerAddress is undefined on a machine without such an address; the default of the parameter
// then makes this a second run with 127.0.0.1.
it.each(["127.0.0.1", "0.0.0.0", outerAddress])(
  "names an address that answers when it listens at %s",
  async (host = "127.0.0.1") => {
    const service = await start({ HOST: host });
    expect(await fetch(service.address)).toHaveProperty("url", `${service.address}/`);
    await service.stop();
  },
);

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
      // A plain file takes the folder's place, so nothing can be made under that path, whatever
      // rights the user has.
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
  // 0o077 keeps the bits of the group and of others: the 0o644 set above would give 0o044, while
  // 0o600 gives 0.
  expect((await stat(databaseFile())).mode & 0o077).toBe(0);
});

/**
 * To be called only while a test runs: when the tables above are built, folder has no value yet.
 */
function databaseFile(): string {
  return join(folder, "zorvik.sqlite");
}
