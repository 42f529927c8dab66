/*
 * Checks how the smaller forms of a picture are measured, how the list of sizes is ordered for
 * readers and for the wire, and what becomes of odd addresses and numbers from a sender.
 */
import { expect, test } from "vitest";

import type { ImageContent } from "../../payloads.ts";
import { ElementType } from "../../protocol/index.ts";
import { ImageElement } from "./image-element.ts";
import { computeThumbInfo } from "./image-info.ts";

// In the first row the shorter side, 1000, shrinks to 720, so the longer becomes 2000 × 720 / 1000
// = 1440. In the last the shorter side is already below 198, so measures and address stay.
test.each([
  [2000, 1000, 720, { width: 1440, height: 720, url: "a?imageView2/3/w/720/h/720" }],
  [1000, 3000, 198, { width: 198, height: 594, url: "a?imageView2/3/w/198/h/198" }],
  [150, 100, 198, { width: 150, height: 100, url: "a" }],
])("%i × %i scaled to %i", (originWidth, originHeight, min, expected) => {
  expect(computeThumbInfo({ originUrl: "a", originWidth, originHeight, min })).toEqual(expected);
});

/**
 * The sizes are given in the order of the wire: full, large, thumbnail.
 */
function receive(...sizes: object[]): ImageElement {
  const MsgContent = { ImageFormat: 1, UUID: "1", ImageInfoArray: sizes };
  return ImageElement.parseServerPushElement({ MsgType: ElementType.MSG_IMAGE, MsgContent });
}

test("readers find thumbnail before large, others get the order of the way", () => {
  // The large size claims 1 × 1 to show that its measures are calculated from the full size
  // instead: 1600 × 1200 becomes 960 × 720.
  const element = receive(
    { Width: 1600, Height: 1200, URL: "https://a/full" },
    { Width: 1, Height: 1, URL: "https://a/large" },
    { Width: 264, Height: 198, URL: "https://a/thumbnail" },
  );
  expect(element.content.imageInfoArray).toMatchObject([
    { type: 0, url: "https://a/full" },
    { type: 1, url: "https://a/thumbnail", width: 264 },
    { type: 2, url: "https://a/large", width: 960, height: 720 },
  ]);
  const { ImageInfoArray: sent } = element.transformToServerFormat().MsgContent as {
    ImageInfoArray: { URL: string }[];
  };
  expect(sent.map(({ URL }) => URL)).toEqual([
    "https://a/full",
    "https://a/large",
    "https://a/thumbnail",
  ]);
});

test("a picture whose sender writes anything shows nothing but files", () => {
  // No full width and height are known here, so the list keeps the order of the wire, and the
  // third size is filled in.
  const { imageInfoArray: sizes }: ImageContent = receive(
    { URL: "javascript:alert(1)" },
    { URL: "ftp://a/b", Width: "x" },
  ).content;
  expect(sizes).toMatchObject([
    { url: "" },
    { url: "", imageUrl: "https://a/b", width: 0 },
    { url: "" },
  ]);
  expect(sizes[0].imageUrl).not.toMatch(/^javascript/);
});
