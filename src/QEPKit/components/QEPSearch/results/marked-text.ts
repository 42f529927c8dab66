import { escapeRegExp } from "es-toolkit";

/** A piece of a text, and whether it is what somebody has searched for. */
export interface AbstractSegment {
  readonly text: string;
  readonly isHighlight: boolean;
}

/** Marks every keyword, whatever its case. Where keywords touch or overlap they make one mark. */
export function splitByKeywords(text: string, keywords: readonly string[]): AbstractSegment[] {
  const marks = Array<boolean>(text.length).fill(false);
  for (const keyword of keywords) {
    for (const { 0: found, index } of text.matchAll(new RegExp(escapeRegExp(keyword), "gi"))) {
      marks.fill(true, index, index + found.length);
    }
  }

  const segments: AbstractSegment[] = [];
  for (let start = 0; start < text.length;) {
    const isHighlight = marks[start];
    const change = marks.indexOf(!isHighlight, start);
    const end = change < 0 ? text.length : change;
    segments.push({ text: text.slice(start, end), isHighlight });
    start = end;
  }
  return segments;
}

/** Where there is no room for the whole text, it begins shortly before the first mark. */
export function beginNearMark(
  segments: readonly AbstractSegment[],
  lead: number,
): readonly AbstractSegment[] {
  const [first, ...others] = segments;
  if (others.length === 0 || first.isHighlight || first.text.length <= lead) return segments;
  // The character before tells a torn word, which is left out. Emoji take two places: a half of one may be left.
  const end = first.text.slice(-lead - 1).replace(/^\S*\s+(?=\S)|^[\uDC00-\uDFFF]/, "");
  return [{ ...first, text: `…${end}` }, ...others];
}
