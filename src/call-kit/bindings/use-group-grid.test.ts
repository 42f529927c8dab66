/*
 * Checks where placeTiles puts the tiles of a group call and how findRowLength picks the length of
 * a row. The first two tables pass the row length of the one into the other and compare the result
 * as text; the last tests findRowLength alone against the shape of the room.
 */
import { expect, test } from "vitest";

import { findRowLength, placeTiles } from "./use-group-grid.ts";

const [PHONE, DESKTOP] = [false, true];

/** Each tile as column, row and size. */
test.each([
  ["one alone", PHONE, 1, null, "0,0,6"],
  ["the third in the middle", PHONE, 3, null, "0,0,6 6,0,6 3,6,6"],
  ["three in a row", PHONE, 5, null, "0,0,4 4,0,4 8,0,4 0,4,4 4,4,4"],
  ["a row of two in the middle", DESKTOP, 5, null, "0,0,4 4,0,4 8,0,4 2,4,4 6,4,4"],
  ["a single one stays", DESKTOP, 7, null, "0,0,4 4,0,4 8,0,4 0,4,4 4,4,4 8,4,4 0,8,4"],
  ["the last of three large", PHONE, 3, 2, "4,12,4 0,12,4 0,0,12"],
  ["the first of five large", PHONE, 5, 0, "0,0,8 8,0,4 8,4,4 0,8,4 4,8,4"],
  ["the second of five large", PHONE, 5, 1, "0,0,4 4,0,8 0,4,4 0,8,4 4,8,4"],
  ["the third of five large", PHONE, 5, 2, "0,0,4 0,4,4 4,0,8 0,8,4 4,8,4"],
  ["the fourth of seven large", PHONE, 7, 3, "0,0,4 4,0,4 8,0,4 0,4,8 8,4,4 8,8,4 0,12,4"],
  ["nobody has that number", PHONE, 2, 2, "0,0,6 6,0,6"],
])("%s", (_name, isWide, count, focus, expected) => {
  // Without a room shape the row length follows from the count alone: five people get 3, so each
  // tile is 12 / 3 = 4 units wide.
  const tiles = placeTiles({ count, rowLength: findRowLength(count), focus, isWide });

  expect(tiles.map(({ x, y, w }) => `${x},${y},${w}`).join(" ")).toBe(expected);
  // The text above leaves out the height, so the tiles are shown to be square here.
  expect(tiles.every(({ i, w, h }, index) => i === index && w === h)).toBe(true);
});

test.each([
  ["one alone", 1, 0, "0,0,12,12"],
  ["the second of three", 3, 1, "8,0,4,6 0,0,8,12 8,6,4,6"],
  [
    "the first of nine",
    9,
    0,
    "0,0,8,12 8,0,2,3 10,0,2,3 8,3,2,3 10,3,2,3 8,6,2,3 10,6,2,3 8,9,2,3 10,9,2,3",
  ],
])(
  "on a phone's side %s is large, and the others stand beside",
  (_name, count, focus, expected) => {
    const tiles = placeTiles({ count, rowLength: findRowLength(count, 3), focus, isWide: true });
    expect(tiles.map(({ x, y, w, h }) => [x, y, w, h].join()).join(" ")).toBe(expected);
  },
);

test.each([
  ["the usual window", 9, 1.9, 3],
  ["a low one, where three in a row would be strips", 9, 6, 5],
  ["a low one with four people", 4, 6, 4],
  ["two people, who fill it", 2, 6, 2],
  ["a crowd", 25, 1.9, 5],
])("in %s the pictures show faces", (_name, count, roomShape, expected) => {
  // Nine people in a room of shape 6: three rows give tiles of 6 / 3 * 3 = 6, wider than the limit
  // of 3; two rows give 6 / 5 * 2 = 2.4, so five stand in a row.
  expect(findRowLength(count, roomShape)).toBe(expected);
});
