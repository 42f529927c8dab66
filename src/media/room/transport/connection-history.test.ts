/*
 * Feeds ConnectionHistory with failures and state changes and checks when it answers true.
 */
import { expect, it } from "vitest";
import { ConnectionHistory } from "./connection-history.ts";

it("suspects a firewall once, when three connections in a row fail while the service answers", () => {
  const history = new ConnectionHistory();
  const other = {};
  const fail = (isServiceReached = true) => history.handleTimeout(isServiceReached);
  // The third failure can't be suspicious as the service is out of reach.
  expect([fail(), fail(), fail(false), fail(), fail()]).toEqual([false, false, false, true, false]);

  history.handleState(other, true);
  // These failures still count, so one more is enough once the other connection is gone.
  expect([fail(), fail(), fail()]).toEqual([false, false, false]);
  history.handleState(other, false);
  expect(fail()).toBe(true);
});
