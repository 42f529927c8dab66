import { ErrorCode, MAX_FOUND_PER_PAGE, MAX_KEYWORDS } from "#messaging/protocol";
import { Refusal } from "../../requests/refusal.ts";
import {
  isFlag,
  isListOf,
  isOptional,
  isShortText,
  isText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import { EVERYWHERE, Keywords } from "./word-pieces.ts";

/** Whoever gets more has to say more precisely whom or what they mean. */
export const MAX_FOUND = 1000;

/** What searches for people, groups and members have in common. */
export const KEYWORD_FIELDS = {
  Count: isWholeNumber,
  Keywords: isOptional(isListOf(isShortText, MAX_KEYWORDS)),
  KeywordMatchType: isOptional(isFlag),
  Cursor: isOptional(isText),
};

interface KeywordRequest {
  readonly Count: number;
  readonly Keywords?: readonly string[];
  readonly KeywordMatchType?: 0 | 1;
  readonly Cursor?: string;
}

/** Refuses to list everybody. */
export function keywordsOf({
  Keywords: texts = [],
  KeywordMatchType: matchType,
}: KeywordRequest): Keywords {
  if (texts.length === 0) throw new Refusal(ErrorCode.SEARCH_BAD_PARAMETERS);
  return new Keywords(texts, matchType === 1);
}

/** Finds rows with names that hold the keywords. */
export function findNames<Found extends { readonly name: string }>(
  keywords: Keywords,
  read: (condition: string) => Found[],
): Found[] {
  const condition = keywords.conditionIn(EVERYWHERE);
  return condition ? read(condition).filter(({ name }) => keywords.areIn(name)) : [];
}

export function pageSizeOf({ Count: count }: KeywordRequest): number {
  return Math.min(Math.max(count, 1), MAX_FOUND_PER_PAGE);
}

/** What was found comes in the order of its number, by which the next page is asked for. */
export function cutPage<Found extends { readonly id: number }>(
  found: readonly Found[],
  request: KeywordRequest,
): { page: Found[]; TotalCount: number; Cursor: string } {
  const after = Number(request.Cursor || 0);
  const rest = found.filter(({ id }) => id > after);
  const page = rest.slice(0, pageSizeOf(request));
  const hasMore = rest.length > page.length;
  return { page, TotalCount: found.length, Cursor: hasMore ? String(page.at(-1)!.id) : "" };
}
