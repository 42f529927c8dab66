/*
 * Checks which of two threads sortThreads puts first for somebody who joins the meeting "call".
 * Each case describes both threads, names the expected one "best" and completes the test's title
 * with its own name.
 */
import { expect, it } from "vitest";
import { sortThreads } from "./thread-choice.ts";

/**
 * One entry per person: people(3, "other") gives "other" three times.
 */
const people = (count: number, meeting: string) => Array.from({ length: count }, () => meeting);
/**
 * Everybody in the thread counts as sending unless `changes`, spread last, says otherwise, as the
 * silent meeting does with its empty `senders`.
 */
const thread = (name: string, meetings: string[], changes = {}) => ({
  name,
  meetings,
  senders: meetings,
  isRunning: true,
  hasFailed: false,
  load: 0,
  ...changes,
});

it.each([
  {
    name: "the others of the call are, though it isn't the quietest",
    threads: [thread("quiet", []), thread("best", people(8, "call"))],
  },
  {
    name: "it is quiet, when the others' thread has little time left",
    threads: [thread("full", people(5, "call"), { load: 0.6 }), thread("best", [])],
  },
  {
    name: "it is quieter, when a meeting is large",
    threads: [thread("full", people(12, "call")), thread("best", people(4, "other"))],
  },
  {
    name: "a thread runs already, when only few people call",
    threads: [thread("new", [], { isRunning: false }), thread("best", people(3, "other"))],
  },
  {
    name: "no larger call will begin to send",
    threads: [thread("full", people(9, "other")), thread("best", [], { isRunning: false })],
  },
  {
    name: "many people are, of whom none sends anything",
    threads: [
      thread("busy", people(9, "other"), { load: 0.4 }),
      thread("best", people(50, "silent"), { senders: [] }),
    ],
  },
  {
    name: "the port is free",
    threads: [thread("taken", [], { hasFailed: true }), thread("best", people(9, "other"))],
  },
])("takes newcomers where $name", ({ threads }) => {
  // "best" is listed second in every case, so merely keeping the given order would fail.
  expect(sortThreads(threads, "call")[0].name).toBe("best");
});
