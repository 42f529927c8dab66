/*
 * Feeds single events to a fresh manager and checks the report that comes out: how often a value
 * counts, which bucket a number falls into and which entries an outcome leaves. The shared helper
 * flattens the nested report into rows of key, item and count, and no case sees the numbers of
 * another.
 */
import { expect, test } from "vitest";

import { KVStatManager } from "./counters.ts";

function count(action: (counters: KVStatManager) => void) {
  const counters = new KVStatManager(false);
  action(counters);
  const { stats_count, stats_distribution } = counters.getReportData("signature", "token");
  // Building the first report emptied the maps, so a second one straight after it has no counts.
  expect(counters.getReportData("signature", "token").stats_count).toEqual([]);
  return {
    counts: stats_count.map(({ uint32_key, uint32_count }) => [uint32_key, uint32_count]),
    items: stats_distribution.flatMap(({ uint32_key, distribution_items }) =>
      distribution_items.map(({ uint32_item_key, uint32_item_value }) => [
        uint32_key,
        uint32_item_key,
        uint32_item_value,
      ]),
    ),
  };
}

test("a value counts once in a report, unless every time is wanted", () => {
  const add = (counters: KVStatManager, useUV?: boolean) => {
    counters.addEnum({ key: 501701, value: 2, useUV });
    counters.addEnum({ key: 501701, value: 2, useUV });
  };
  expect(count((counters) => add(counters)).items).toEqual([[501701, 2, 1]]);
  expect(count((counters) => add(counters, false)).items).toEqual([[501701, 2, 2]]);
});

const BOUNDS = [0, 500, 1000, 1500, 2000, 3000];

// With bounds, 2500 is above 2000 at index 4 but not above 3000, and 0 is above none, which gives
// bucket 0. Without them, 250 / 100 rounds down to 2, and 90000 is first capped at 5000, hence 50.
test.each([
  [2500, { split: BOUNDS }, 4],
  [0, { split: BOUNDS }, 0],
  [250, {}, 2],
  [90_000, {}, 50],
])("the number %i lies in its bucket", (value, options, bucket) => {
  const { items } = count((counters) => counters.addNumber({ key: 507800, value, ...options }));
  expect(items).toEqual([[507800, bucket, 1]]);
});

test("outcomes count with their time or their code", () => {
  // The time goes under 521701 + 100 = 521801, where 120 falls into bucket 1.
  expect(count((counters) => counters.addSuccessEvent({ key: 521701, cost: 120 })).items).toEqual([
    [521701, 1, 1],
    [521801, 1, 1],
  ]);
  // The last digits 000 are outside 700~799, so neither the outcome nor its time is counted.
  expect(count((counters) => counters.addSuccessEvent({ key: 500000, cost: 5 })).counts).toEqual(
    [],
  );
  for (const [error, code] of [
    [{ code: 16460 }, 16460],
    [-5, 5],
    [undefined, 65535],
  ] as const) {
    expect(count((counters) => counters.addFailedEvent({ key: 521700, error }))).toEqual({
      counts: [[521700, 2]],
      items: [
        [521700, 0, 1],
        [521700, code, 1],
      ],
    });
  }
});
