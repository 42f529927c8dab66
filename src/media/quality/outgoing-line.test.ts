import { afterEach, beforeEach, expect, it, vi } from "vitest";

import { OutgoingLine } from "./outgoing-line.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  ["is poor once it was narrow for a while", 1200, [300, 200, 250, 300, 300], true],
  ["stays poor until it carries enough again", 1200, [300, 200, 250, 300, 300, 500], true],
  ["is good then", 1200, [300, 200, 250, 300, 300, 700, 500], false],
  ["is not to blame while the others want less", 150, [200, 200, 200, 200, 200], false],
  ["is not to blame while no picture is sent", 0, [200, 200, 200, 200, 200], false],
])("%s", (_case, wanted, reports, isPoor) => {
  const line = new OutgoingLine();
  for (const carried of reports) {
    line.handleReport(carried, wanted);
    vi.advanceTimersByTime(2000);
  }
  expect(line.isPoor).toBe(isPoor);
});
