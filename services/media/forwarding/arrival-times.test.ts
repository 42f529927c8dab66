/*
 * Has werift, a separate reader of the same format, parse what `ArrivalTimes` writes, and compares
 * numbers and times. The cases cover steady arrival, numbers that wrap past 65535 with a gap, and
 * a packet that comes late. A second report right after the first must give undefined.
 */
import { expect, it } from "vitest";
import { TransportWideCC } from "werift";
import { ArrivalTimes } from "./arrival-times.ts";

/** Reads a report as a browser does: when each packet arrived, in milliseconds after the first. */
function read(report: Buffer) {
  const { packetChunks, recvDeltas, baseSequenceNumber } = TransportWideCC.deSerialize(
    report.subarray(4),
    { length: report.length / 4 - 1, count: 15 } as never,
  );
  const states = packetChunks.flatMap((chunk) => ("symbolList" in chunk ? chunk.symbolList : []));
  let time = 0;
  let received = 0;
  const times = states.map((state) => {
    if (state === 0) return undefined;
    const step = recvDeltas[received++].delta / 1000;
    // The first step counts from the report's reference time, so 0 takes its place.
    time = received === 1 ? 0 : time + step;
    return time;
  });
  // The last chunk is filled up to seven with missing packets. At least one must have arrived, or
  // this wouldn't end.
  while (times.at(-1) === undefined) times.pop();
  return { first: baseSequenceNumber, times };
}

it.each([
  {
    name: "in their order",
    packets: [
      [7, 1000],
      [8, 1005],
      [9, 1010.5],
    ],
    first: 7,
    times: [0, 5, 10.5],
  },
  {
    name: "with a lost one and a long pause",
    packets: [
      [65_534, 1000],
      [65_535, 1200],
      [1, 1201],
    ],
    first: 65_534,
    times: [0, 200, undefined, 201],
  },
  {
    name: "when one has overtaken another",
    packets: [
      [1, 1000],
      [3, 1002],
      [2, 1004],
    ],
    first: 1,
    times: [0, 4, 2],
  },
])("reports when packets arrived, $name", ({ packets, first, times }) => {
  const arrivals = new ArrivalTimes();
  for (const [sequence, time] of packets) arrivals.add(sequence, time);
  expect(read(arrivals.report(1)!)).toEqual({ first, times });
  expect(arrivals.report(1)).toBeUndefined();
});
