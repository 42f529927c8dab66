interface SplitText {
  /** What stands before, between and behind the mentions. */
  readonly transSplitingList: readonly string[];
  readonly atNickList: readonly string[];
}

/**
 * Cuts the mentions out of a text, since names are not translated. Of two names that fit the longer one is meant. From
 * an "@" that begins no name, as in an e-mail address, the text stays whole.
 */
export function getSplitResult(text: string, names: readonly string[]): SplitText {
  const byLength = names.toSorted((a, b) => b.length - a.length);
  const transSplitingList: string[] = [];
  const atNickList: string[] = [];
  let start = 0;
  while (start < text.length) {
    const at = text.indexOf("@", start);
    const name = byLength.find((candidate) => at >= 0 && text.startsWith(candidate, at));
    transSplitingList.push(text.slice(start, name ? at : undefined));
    if (!name) break;

    atNickList.push(name);
    start = at + name.length;
  }
  return { transSplitingList, atNickList };
}
