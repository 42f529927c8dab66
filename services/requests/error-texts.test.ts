/*
 * Checks that English texts reach the table with curly apostrophes and that no straight one is
 * left anywhere in it.
 */
import { expect, test } from "vitest";

import { errorTextTable } from "./error-texts.ts";

test("the table keeps its apostrophes, of which clients remove the straight ones", () => {
  const table = errorTextTable();
  expect(table).toContain("20026_en:The message doesn’t exist;");
  expect(table).not.toContain("'");
});
