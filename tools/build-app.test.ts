/*
 * Checks that waitForTurn holds back a second caller for the same folder until the first one ends
 * its turn.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";

import { waitForTurn } from "./build-app.ts";

it("lets one build begin after the other", async () => {
  const dist = await mkdtemp(join(tmpdir(), "zorvik-dist-"));
  const steps: string[] = [];
  const endFirst = await waitForTurn(dist);
  // Not awaited yet, as it can't resolve before endFirst is called below.
  const second = waitForTurn(dist).then((endSecond) => {
    steps.push("second begins");
    endSecond();
  });
  // Long enough for it to ask again.
  await new Promise((resolve) => setTimeout(resolve, 500));
  steps.push("first ends");
  endFirst();
  await second;
  expect(steps).toEqual(["first ends", "second begins"]);
  await rm(dist, { recursive: true });
});
