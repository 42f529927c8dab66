/*
 * Checks how readCustomCard turns the payload of a custom message into a card: the bounds of a
 * score, the addresses that are dropped, the two forms of a service's mark, and data that gives no
 * card.
 */
import { expect, test } from "vitest";

import { readCustomCard } from "./custom-card.ts";

/**
 * Strings go in untouched, so that data which isn't JSON can be tried too. An extension that is
 * left out stays undefined, as JSON.stringify gives undefined for it.
 */
const read = (data: unknown, extension?: unknown) =>
  readCustomCard({
    payload: {
      data: typeof data === "string" ? data : JSON.stringify(data),
      extension: JSON.stringify(extension),
    },
  });

test.each([
  [3, 3],
  [1_000_000_000, 5],
  [-1, 0],
  ["five", 0],
  [undefined, 0],
])("a score of %j shows %i stars", (score, starCount) => {
  expect(read({ businessID: "evaluation", score })).toMatchObject({ starCount });
});

test("cards lead to web addresses and show pictures of the web, nothing else", () => {
  // Would run a script when opened, so both the link and the picture must come out empty.
  const address = "javascript:alert(1)";
  expect(read({ businessID: "text_link", text: "Here", link: address })).toEqual({
    kind: "link",
    text: "Here",
    address: "",
  });
  expect(
    read({ businessID: "order", link: "https://example.com/1", imageUrl: address, price: 5 }),
  ).toMatchObject({ address: "https://example.com/1", picture: "", price: "5" });
});

test.each([["consultion"], [{ businessID: "consultion" }]])(
  "a service marks its card with %j",
  (data) => {
    // Incomplete items keep their places in the list, with empty texts and addresses in place of
    // what they lack.
    const item = [{ key: "Refunds", value: "https://example.com" }, { key: "Hours" }, null];
    expect(read(data, { title: "Help", item })).toEqual({
      kind: "service",
      title: "Help",
      link: { text: "", address: "" },
      items: [
        { text: "Refunds", address: "https://example.com" },
        { text: "Hours", address: "" },
        { text: "", address: "" },
      ],
      description: "",
    });
  },
);

test.each([["<b>words</b>"], [""], ["null"], [{ businessID: "poll" }], [["order"]]])(
  "%j is no card",
  (data) => {
    expect(read(data)).toBeUndefined();
    // A message without a payload must not throw.
    expect(readCustomCard({})).toBeUndefined();
  },
);
