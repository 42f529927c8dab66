/*
 * Checks that slow work of one kind, hashing or pictures, doesn't hold up work of another.
 */
import { readFile } from "node:fs/promises";
import { expect, it } from "vitest";
import { isRightPassword } from "./accounts/passwords.ts";
import { useSpareThread } from "./spare-threads.ts";

it("leaves the disk a free thread while many people log in", async () => {
  const done: string[] = [];
  const logIns = Array.from({ length: 12 }, async () => {
    await isRightPassword("guess", undefined);
    done.push("log-in");
  });
  await readFile(import.meta.filename);
  done.push("disk");
  await Promise.all(logIns);
  expect(done[0]).toBe("disk");
});

it("lets people log in while pictures take long", async () => {
  let finish = () => {};
  const picture = new Promise<void>((resolve) => (finish = resolve));
  // These can't end before `finish` is called. Two take both file places and three queue, so the
  // log-in succeeds only if it waits for a place of another kind.
  const pictures = Array.from({ length: 5 }, () => useSpareThread(() => picture));
  expect(await isRightPassword("guess", undefined)).toBe(false);
  finish();
  await Promise.all(pictures);
});
