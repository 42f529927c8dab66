/*
 * Plays one long call with Ben on a faked clock, with a report every two seconds. The steps build
 * on each other: byte counters, the own sending and Ben's streams carry over from one expectation
 * to the next, so their order matters.
 */
import type { StatisticsReport } from "#media";
import { expect, test, vi } from "vitest";

import { LostPeople } from "./lost-people.ts";

test("knows who has lost the network from who isn't wanted, who is silent, and from an own line that is broken", () => {
  vi.useFakeTimers();
  const people = new LostPeople();
  let [bytesReceived, mediaBytesReceived] = [0, 0];
  let areSignalsAlive = true;
  let localStatistics = { audio: { bitrate: 30 }, video: [] };
  const report = (bytes: number, sound: number, picture?: number): boolean => {
    vi.advanceTimersByTime(2000);
    // Signals add 5 bytes to the total but none to the media count, which lets the two differ.
    bytesReceived += bytes + (areSignalsAlive ? 5 : 0);
    mediaBytesReceived += bytes;
    const video = picture === undefined ? [] : [{ bitrate: picture }];
    const remoteStatistics = [{ userId: "ben", audio: { bitrate: sound }, video }];
    people.handleReport({
      bytesReceived,
      mediaBytesReceived,
      localStatistics,
      remoteStatistics,
    } as unknown as StatisticsReport);
    return people.has("ben");
  };
  people.handleStream("ben", "audio", true);
  people.handleStream("ben", "main", true);
  // On the way into the room.
  expect([report(9, 0), report(9, 0), report(9, 0)]).toEqual([false, false, false]);

  report(9, 30, 500);
  // The first silent report only starts the clock; at the second, 2000 ms have passed, more than
  // the 1500 allowed.
  expect([report(9, 0, 0), report(9, 0, 0)]).toEqual([false, true]);
  expect(report(9, 30, 0)).toBe(false);
  expect(people.has("")).toBe(false);
  areSignalsAlive = false;
  // Not a single byte comes, so the silence is put down to the own line and Ben is excused.
  expect([report(0, 0, 0), report(0, 0, 0)]).toEqual([false, false]);
  expect(people.has("")).toBe(true);
  // On a new connection.
  bytesReceived = 0;
  // The total is now 9, less than before. Any difference counts as received, not just growth.
  expect(report(9, 30, 0)).toBe(false);
  expect(people.has("")).toBe(false);

  // Signals take another way than sound and picture, and the report is late.
  areSignalsAlive = true;
  expect([report(0, 0, 0), report(0, 0, 0), report(0, 0, 0)]).toEqual([false, false, false]);
  vi.advanceTimersByTime(3000);
  // Five seconds have passed since the last report, yet Ben's silence counts only from this one.
  expect([report(9, 0, 0), report(9, 30, 0)]).toEqual([false, false]);
  // Who only listens gets nothing else when the other is lost.
  localStatistics = { audio: { bitrate: 0 }, video: [] };
  expect([report(0, 0, 0), report(0, 0, 0)]).toEqual([false, true]);
  localStatistics = { audio: { bitrate: 30 }, video: [] };
  report(9, 30, 0);

  expect([report(9, 0, 0), report(9, 0, 0)]).toEqual([false, true]);
  // The loudspeaker is off, and Ben's camera too.
  people.handleStream("ben", "main", false);
  people.handleWish("*", "audio", false);
  // Ben still sends sound, but nobody wants it, so his silence is excused.
  expect([report(9, 0), report(9, 0), report(9, 0)]).toEqual([false, false, false]);
  people.handleWish("*", "audio", true);
  expect([report(9, 0), report(9, 0)]).toEqual([false, true]);

  people.handleStream("ben", "audio", false);
  // Who sends nothing is no longer watched at all.
  expect([report(9, 0), report(9, 0), report(9, 0)]).toEqual([false, false, false]);
  vi.useRealTimers();
});
