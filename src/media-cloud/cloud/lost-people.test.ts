import type { StatisticsReport } from "#media";
import { expect, test, vi } from "vitest";

import { LostPeople } from "./lost-people.ts";

test("knows who has lost the network from who isn't wanted, who is silent, and from an own line that is broken", () => {
  vi.useFakeTimers();
  const people = new LostPeople();
  let bytesReceived = 0;
  const report = (bytes: number, sound: number, picture?: number): boolean => {
    vi.advanceTimersByTime(2000);
    bytesReceived += bytes;
    const video = picture === undefined ? [] : [{ bitrate: picture }];
    const remoteStatistics = [{ userId: "ben", audio: { bitrate: sound }, video }];
    people.handleReport({ bytesReceived, remoteStatistics } as StatisticsReport);
    return people.has("ben");
  };
  people.handleStream("ben", "audio", true);
  people.handleStream("ben", "main", true);
  // On the way into the room.
  expect([report(9, 0), report(9, 0), report(9, 0)]).toEqual([false, false, false]);

  report(9, 30, 500);
  expect([report(9, 0, 0), report(9, 0, 0)]).toEqual([false, true]);
  expect(report(9, 30, 0)).toBe(false);
  expect(people.has("")).toBe(false);
  expect([report(0, 0, 0), report(0, 0, 0)]).toEqual([false, false]);
  expect(people.has("")).toBe(true);
  // On a new connection.
  bytesReceived = 0;
  expect(report(9, 30, 0)).toBe(false);
  expect(people.has("")).toBe(false);

  expect([report(9, 0, 0), report(9, 0, 0)]).toEqual([false, true]);
  // The loudspeaker is off, and Ben's camera too.
  people.handleStream("ben", "main", false);
  people.handleWish("*", "audio", false);
  expect([report(9, 0), report(9, 0), report(9, 0)]).toEqual([false, false, false]);
  people.handleWish("*", "audio", true);
  expect([report(9, 0), report(9, 0)]).toEqual([false, true]);

  people.handleStream("ben", "audio", false);
  expect([report(9, 0), report(9, 0), report(9, 0)]).toEqual([false, false, false]);
  vi.useRealTimers();
});
