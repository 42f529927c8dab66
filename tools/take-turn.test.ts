/*
 * Competes for turns within one process over a real temporary folder, first with turns that end,
 * then with one gone silent.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";

import { takeTurn } from "./take-turn.js";

it("lets one program after the other, also after one that was killed", async () => {
  const folder = mkdtempSync(join(tmpdir(), "zorvik-turn-"));
  const endFirst = await takeTurn(folder);
  const steps: string[] = [];
  const others = ["one", "two"].map(async (name) => {
    const endTurn = await takeTurn(folder);
    steps.push(name);
    await new Promise((resolve) => setTimeout(resolve, 50));
    steps.push(name);
    endTurn();
  });
  steps.push("first ends");
  endFirst();
  await Promise.all(others);
  const [first, ...names] = steps;
  expect(first).toBe("first ends");
  expect(names).toHaveLength(4);
  // Either may go first, but one, two, one, two would mean overlapping turns.
  expect([names[0], names[2]]).toEqual([names[1], names[3]]);

  // Turns 1 to 3 are used up, so this is the latest, which takeTurn checks.
  const killed = join(folder, "4");
  writeFileSync(killed, "");
  // In seconds, as utimesSync expects; 60 exceeds the 10 of LONGEST_SILENCE_MS.
  const silentSince = Date.now() / 1000 - 60;
  utimesSync(killed, silentSince, silentSince);
  (await takeTurn(folder))();
  rmSync(folder, { recursive: true });
});
