/** What pictures get of a narrow line, and in which size they fit. All rates are in kilobits a second. */

export type PictureSize = "big" | "small" | "none";

/** With less, a picture hardly moves. */
const LEAST_PICTURE = 10;

/** What is filmed next may take so much more than what is seen now. */
const NEED_PART = 1.5;

/** Only with so much to spare a picture becomes larger. */
const SPARE_PART = 1.1;
/** Rates go up and down a little. */
const TOLERANCE = 1.05;

/** Receivers whose lines carry so much of what the best one does get the same picture. The others do without it. */
const PART_OF_BEST = 2 / 3;

/** A picture as its publisher sends it at the moment. */
export interface OfferedPicture {
  readonly size: PictureSize;
  readonly bigRate: number;
  /** Missing when there is only the big one. */
  readonly smallRate: number | undefined;
}

/** How much each picture could have: an equal part, and what the others leave. */
export function shareLine(lineRate: number, pictures: readonly OfferedPicture[]): number[] {
  const needs = pictures.map(({ bigRate }) => bigRate * NEED_PART);
  return needs.map((_, index) => {
    const others = needs.filter((_need, other) => other !== index).toSorted((a, b) => a - b);
    let left = lineRate;
    for (const [served, need] of others.entries()) {
      const part = left / (others.length + 1 - served);
      if (need >= part) return part;
      left -= need;
    }
    return left;
  });
}

/** What a publisher may send, given what the lines of those carry who want the picture; Infinity without a limit. */
export function limitPicture(shares: readonly number[]): number {
  if (shares.length === 0) return Infinity;

  const best = Math.max(LEAST_PICTURE, ...shares);
  return Math.min(best, ...shares.filter((share) => share >= best * PART_OF_BEST));
}

/** First as many pictures as fit, then as many big ones. Those go before that are seen already. */
export function choosePictureSizes(
  lineRate: number,
  pictures: readonly OfferedPicture[],
): PictureSize[] {
  let left = lineRate * TOLERANCE;
  const take = (rate: number, isSeen: boolean) => {
    const fits = rate * (isSeen ? 1 : SPARE_PART) <= left;
    if (fits) left -= rate;
    return fits;
  };
  const sizes = new Map<OfferedPicture, PictureSize>();
  if (lineRate < LEAST_PICTURE) return pictures.map(() => "none");

  const isShown = ({ size }: OfferedPicture) => size !== "none";
  for (const picture of first(pictures, isShown)) {
    const { bigRate, smallRate = Infinity } = picture;
    const least = Math.min(bigRate, smallRate);
    if (take(least, isShown(picture))) sizes.set(picture, least === bigRate ? "big" : "small");
  }
  const isBig = ({ size }: OfferedPicture) => size === "big";
  for (const picture of first(pictures, isBig)) {
    if (sizes.get(picture) !== "small") continue;
    if (take(picture.bigRate - picture.smallRate!, isBig(picture))) sizes.set(picture, "big");
  }
  return pictures.map((picture) => sizes.get(picture) ?? "none");
}

function first<Item>(items: readonly Item[], goesFirst: (item: Item) => boolean): Item[] {
  return items.toSorted((one, other) => Number(goesFirst(other)) - Number(goesFirst(one)));
}
