/*
 * Checks that useAimedRows answers with former rows for 300 ms after they change, following two
 * changes on a fake clock.
 */
import { expect, test, vi } from "vitest";
import { effectScope, nextTick, shallowRef } from "vue";

import { useAimedRows } from "./aimed-rows.ts";

test("a press means the row that stood in its place when it was aimed at", async () => {
  // Only the clock that useAimedRows reads is faked; nextTick goes on working.
  vi.useFakeTimers({ toFake: ["performance"] });
  const rows = shallowRef(["Ann", "Ben", "Cem"]);
  const scope = effectScope();
  const aimedRow = scope.run(() => useAimedRows(rows))!;
  const change = async (...next: string[]) => {
    rows.value = next;
    await nextTick();
  };

  await change("Ben", "Ann", "Cem");
  vi.advanceTimersByTime(200);
  await change("Cem", "Ben", "Ann");
  // At 200 ms both former lists still count, and the oldest wins. At 350 ms the first has expired
  // and the second is 150 ms old. At 500 ms that one is exactly 300 ms old, which is too old, so
  // the current rows answer.
  expect([0, 1, 2].map(aimedRow)).toEqual(["Ann", "Ben", "Cem"]);
  vi.advanceTimersByTime(150);
  expect([0, 1, 2].map(aimedRow)).toEqual(["Ben", "Ann", "Cem"]);
  vi.advanceTimersByTime(150);
  expect([0, 1, 2].map(aimedRow)).toEqual(["Cem", "Ben", "Ann"]);

  scope.stop();
  vi.useRealTimers();
});
