/*
 * Checks messages in tiny hand-made frames: byte by byte, by a round trip, and by what stays in
 * the waiting list.
 */
import { expect, test } from "vitest";
import type { EncodedFrame } from "../../room/transport/encoded-frames.ts";

import { decodeSEIFrame, encodeSEIFrame } from "./frame-messages.ts";
import type { SeiContent } from "./sei-unit.ts";

/**
 * A start code and one unit whose type byte isn't 6, so decoding takes it for the picture.
 */
const PICTURE = [0, 0, 0, 1, 0x65, 9, 8, 7];

const frameOf = (bytes: number[]) => ({ data: Uint8Array.from(bytes).buffer }) as EncodedFrame;
const message = (...bytes: number[]): SeiContent => [243, Uint8Array.from(bytes).buffer];
const bytesOf = ({ data }: EncodedFrame) => [...new Uint8Array(data)];

function receive(frame: EncodedFrame): SeiContent[] {
  const received: SeiContent[] = [];
  decodeSEIFrame({ frame, onSEI: (messages) => received.push(...messages) });
  return received;
}

test("a message stands in front of the picture, escaped", () => {
  const frame = encodeSEIFrame({
    frame: frameOf(PICTURE),
    seiMessageList: [message(0x61, 0, 0, 1)],
  });
  // The size of 4 counts the payload alone. The 3 is put in before the 1, since two zeros and a
  // one would read as a start code, and 0x80 ends the unit.
  expect(bytesOf(frame)).toEqual([...[0, 0, 0, 1, 6, 243, 4, 0x61, 0, 0, 3, 1, 0x80], ...PICTURE]);
});

test("messages of every length arrive in their order, and the picture as it was", () => {
  // A size of 255 is written as 255, 0 and one of 600 as 255, 255, 90.
  const messages = [
    message(0, 0, 1),
    message(0, 0, 3, 0, 0, 0),
    message(...Array<number>(255).fill(7)),
    // The last byte of its size is a zero, too.
    message(0, 1, ...Array<number>(253).fill(7)),
    message(...Array<number>(600).fill(0)),
  ];
  // The list that is handed over gets emptied, so it is a copy.
  const frame = encodeSEIFrame({ frame: frameOf(PICTURE), seiMessageList: [...messages] });
  expect(receive(frame)).toEqual(messages);
  expect(bytesOf(frame)).toEqual(PICTURE);
});

test("messages wait for a frame that has room, and never go into VP8", () => {
  const waiting = [message(1), message(2)];
  // Nine units leave no room. Without its first eight bytes the frame has eight units, so one
  // message fits.
  const full = Array.from({ length: 9 }, () => PICTURE).flat();
  encodeSEIFrame({ frame: frameOf(full), seiMessageList: waiting });
  const vp8 = encodeSEIFrame({
    frame: frameOf([0x10, 2, 0, 0x9d, 1, 0x2a]),
    seiMessageList: waiting,
  });
  expect([waiting.length, bytesOf(vp8).length]).toEqual([2, 6]);

  const frame = encodeSEIFrame({ frame: frameOf(full.slice(8)), seiMessageList: waiting });
  expect(waiting).toEqual([message(2)]);
  expect(receive(frame)).toEqual([message(1)]);
  expect(receive(frameOf(PICTURE))).toEqual([]);
});
