/*
 * Checks the pure arithmetic that divides a narrow line among pictures: the share each could have,
 * the limit a publisher gets from its receivers' shares, and the sizes that fit. Rates are in
 * kilobits a second, and results keep the order of the input.
 */
import { expect, it } from "vitest";
import { choosePictureSizes, limitPicture, shareLine, type PictureSize } from "./line-shares.ts";

const picture = (bigRate: number, smallRate?: number, size: PictureSize = "big") => ({
  bigRate,
  smallRate,
  size,
});

// Needs are 1.5 times the rates. With 100 and 900 they are 150 and 1350: the second leaves the
// first half of 900, the first leaves the second 750. So shares may add up to more than the line.
it.each([
  { name: "all to the only one", line: 500, rates: [1200], shares: [500] },
  { name: "equal parts", line: 900, rates: [1200, 1200, 1200], shares: [300, 300, 300] },
  { name: "what one doesn't need to the others", line: 900, rates: [100, 900], shares: [450, 750] },
])("gives of a line $name", ({ line, rates, shares }) => {
  const pictures = rates.map((rate) => picture(rate));
  expect(shareLine(line, pictures)).toEqual(shares);
});

it.each([
  { name: "nobody has a narrow line", shares: [Infinity, Infinity], limit: Infinity },
  { name: "nobody watches", shares: [], limit: Infinity },
  { name: "one of several has a narrow line", shares: [300, Infinity], limit: Infinity },
  { name: "all lines are alike", shares: [500, 600, 550], limit: 500 },
  { name: "one is much narrower than the others", shares: [100, 600, 550], limit: 550 },
])("limits a picture to what the best lines carry when $name", ({ shares, limit }) => {
  expect(limitPicture(shares)).toBe(limit);
});

// A line of 1500 counts as 1575. Two small ones leave 1275, the big one's further 1050 leaves 225,
// too little for another.
it.each([
  {
    name: "all in small rather than one in full",
    line: 950,
    pictures: [picture(1200, 150), picture(1200, 150), picture(1200, 150)],
    sizes: ["small", "small", "small"],
  },
  {
    name: "those in full that fit, the one that is seen so before others",
    line: 1500,
    pictures: [picture(1200, 150, "small"), picture(1200, 150)],
    sizes: ["small", "big"],
  },
  {
    name: "as many as fit, those first that are seen",
    line: 250,
    pictures: [picture(1200, 150, "none"), picture(1200, 150, "small")],
    sizes: ["none", "small"],
  },
  {
    name: "nobody where hardly anything is left",
    line: 5,
    pictures: [picture(1)],
    sizes: ["none"],
  },
])("shows $name", ({ line, pictures, sizes }) => {
  expect(choosePictureSizes(line, pictures)).toEqual(sizes);
});
