/*
 * Turns the payload of a custom message into one of four kinds of card, or into undefined. The
 * mark in the data picks the kind, and small readers then take each field as an unknown value. A
 * field of the wrong type becomes an empty text, an empty address or 0 stars, so a malformed card
 * is still drawn and doesn't throw.
 */
import { isRecord, readNumber } from "#common";
import type { MessageModel } from "#chat-engine";

import { isUrl } from "../../../../page/message-links.ts";
import { CustomBusinessID } from "../../../../shared/constants.ts";
import { JSONToObject } from "../../../../shared/lenient-json.ts";

/** A text of a card, and where it leads: empty for nowhere. */
export interface CardLink {
  readonly text: string;
  readonly address: string;
}

/** What a custom message shows. Its fields come from others: addresses that are left can be opened. */
export type CustomCard =
  | {
      readonly kind: "service";
      readonly title: string;
      readonly link: CardLink;
      readonly items: readonly CardLink[];
      readonly description: string;
    }
  | { readonly kind: "evaluation"; readonly starCount: number; readonly comment: string }
  | {
      readonly kind: "order";
      /**
       * Empty when the message named no usable address, as is the picture's.
       */
      readonly address: string;
      readonly picture: string;
      readonly title: string;
      readonly description: string;
      readonly price: string;
    }
  | { readonly kind: "link"; readonly text: string; readonly address: string };

const MOST_STARS = 5;

/** Answers undefined for messages that are no card of ours. */
export function readCustomCard({ payload }: Partial<MessageModel>): CustomCard | undefined {
  // A missing payload becomes an empty record, and the message then ends as no card.
  const { data, extension } = asRecord(payload);
  const content = JSONToObject(data);
  const card = asRecord(content);
  // Services send their mark in a record, or alone.
  switch (isRecord(content) ? card.businessID : content) {
    // The data of a service holds just the mark; the words and links of its card are read from the
    // extension.
    case CustomBusinessID.SERVICE:
      return readServiceCard(asRecord(JSONToObject(extension)));
    case CustomBusinessID.EVALUATE:
      return {
        kind: "evaluation",
        starCount: countStars(card.score),
        comment: asText(card.comment),
      };
    case CustomBusinessID.ORDER:
      return {
        kind: "order",
        address: asAddress(card.link),
        picture: asPictureAddress(card.imageUrl),
        title: asText(card.title),
        description: asText(card.description),
        price: asText(card.price),
      };
    case CustomBusinessID.LINK:
      return { kind: "link", text: asText(card.text), address: asAddress(card.link) };
  }
  // Reached by unknown marks and by data without one.
  return undefined;
}

/**
 * A list of items that is missing or no array gives a card without items.
 */
function readServiceCard(card: Record<string, unknown>): CustomCard {
  return {
    kind: "service",
    title: asText(card.title),
    link: asLink(card.hyperlinks_text),
    items: Array.isArray(card.item) ? card.item.map(asLink) : [],
    description: asText(card.description),
  };
}

function asLink(value: unknown): CardLink {
  const link = asRecord(value);
  return { text: asText(link.key), address: asAddress(link.value) };
}

function countStars(score: unknown): number {
  // Cuts off fractions, then keeps the number between 0 and 5: 3.7 gives 3, -1 gives 0 and
  // 1000000000 gives 5. What can't be read as a number counts as 0.
  return Math.min(Math.max(Math.trunc(readNumber(score) ?? 0), 0), MOST_STARS);
}

function asRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

function asText(value: unknown): string {
  // Numbers are let through because a price may come as 5 instead of "5". Records and lists would
  // give useless words, so they become empty.
  return typeof value === "string" || typeof value === "number" ? String(value) : "";
}

function asAddress(value: unknown): string {
  // Whoever sent the message chose this value, so what isUrl refuses must not become a link.
  return typeof value === "string" && isUrl(value) ? value : "";
}

function asPictureAddress(value: unknown): string {
  return typeof value === "string" && /^https?:\/\//i.test(value) ? value : "";
}
