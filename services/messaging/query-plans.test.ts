/*
 * Collects the SQL of each statement prepared while the messaging service is built, and asks
 * SQLite for its query plan. A plan step that scans a table fails the test together with its SQL.
 */
import { expect, it, vi } from "vitest";
import { Database } from "../database/database.ts";
import { openDatabaseInMemory } from "../database/open.ts";
import { createMessagingOn } from "../testing/test-messaging.ts";

/** Read once, when the service starts. */
const READ_WHOLE = /FROM instances$/;

it("looks through no whole table for a command, however much is stored", () => {
  const database = openDatabaseInMemory();
  // Must come before the service is created, or its statements go unseen.
  const prepare = vi.spyOn(Database.prototype, "prepare");
  createMessagingOn(database);
  const statements = prepare.mock.calls.map(([sql]) => sql.trim());
  // Without statements the last check would pass and prove nothing.
  expect(statements.length).toBeGreaterThan(50);

  // Scans of `json_each`, subqueries and constants pass, and so do virtual tables whose index
  // string holds an "M" or "=".
  const scans = statements
    .filter((sql) => !READ_WHOLE.test(sql))
    .flatMap((sql) =>
      database
        .prepare<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`)
        .all()
        .filter(({ detail }) =>
          /^SCAN (?!\w+ VIRTUAL TABLE INDEX \d+:\S*[M=]|json_each|\(subquery|CONSTANT)/.test(
            detail,
          ),
        )
        .map(({ detail }) => `${detail}: ${sql}`),
    );
  expect(scans).toEqual([]);
});
