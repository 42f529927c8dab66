import { chineseInitials } from "./chinese-initials.ts";

const FIRST_CHINESE_CHARACTER = 0x4e00;
const LAST_CHINESE_CHARACTER = 0x9fa5;

const DIGIT = "0";
const OTHER_SCRIPT = "ZZ";
const OTHERS_GROUP = "#";

type NameOf<Entry> = (entry: Entry) => string | undefined;

export interface FirstLetterIndex<Entry> {
  readonly sortedList: Entry[];
  /** By letter, "#" last; empty when grouping is off. */
  readonly groupedList: Record<string, Entry[]>;
}

/** Sorts a list by the first letters of its names, Chinese ones by their pinyin, and groups it under them. */
export function sortAndGroup<Entry>(
  list: readonly Entry[],
  nameOf: NameOf<Entry>,
  isGrouped = true,
): FirstLetterIndex<Entry> {
  const sortedList = sortByFirstLetter(list, nameOf);
  return { sortedList, groupedList: isGrouped ? groupByFirstLetter(sortedList, nameOf) : {} };
}

export function sortByFirstLetter<Entry>(list: readonly Entry[], nameOf: NameOf<Entry>): Entry[] {
  const { compare } = new Intl.Collator();
  return list.toSorted((left, right) => {
    const leftLetter = getFirstLetter(nameOf(left));
    const rightLetter = getFirstLetter(nameOf(right));
    return (
      getTier(leftLetter) - getTier(rightLetter) ||
      compare(leftLetter, rightLetter) ||
      compareNames(nameOf(left), nameOf(right), compare)
    );
  });
}

/** The groups come in the order in which the list reaches them. */
export function groupByFirstLetter<Entry>(
  list: readonly Entry[],
  nameOf: NameOf<Entry>,
): Record<string, Entry[]> {
  const groups: Record<string, Entry[]> = {};
  for (const entry of list) {
    const letter = getFirstLetter(nameOf(entry));
    (groups[isLetter(letter) ? letter : OTHERS_GROUP] ??= []).push(entry);
  }

  const { compare } = new Intl.Collator();
  for (const group of Object.values(groups)) {
    group.sort((left, right) => compareNames(nameOf(left), nameOf(right), compare));
  }
  return groups;
}

/** A capital letter, "0" for digits, "ZZ" for other scripts and signs, and nothing for an empty name. */
export function getFirstLetter(name: string | undefined): string {
  if (!name) return "";

  const first = withoutAccent(name.charAt(0));
  if (/\d/.test(first)) return DIGIT;

  const letter = getChineseInitial(first).toUpperCase();
  return isLetter(letter) ? letter : OTHER_SCRIPT;
}

/** The first letter of a Chinese character's pinyin; any other character is its own. */
export function getChineseInitial(character: string): string {
  const code = character.charCodeAt(0);
  const isChinese = code >= FIRST_CHINESE_CHARACTER && code <= LAST_CHINESE_CHARACTER;
  return isChinese ? chineseInitials.charAt(code - FIRST_CHINESE_CHARACTER) : character;
}

/** Letters come first, then digits and other scripts, and empty names last. */
function getTier(firstLetter: string): number {
  if (isLetter(firstLetter)) return 1;
  return firstLetter === "" ? 3 : 2;
}

/** Latin names stand before Chinese ones. */
function compareNames(left = "", right = "", compare: Intl.Collator["compare"]): number {
  const isLeftLatin = isLetter(withoutAccent(left.charAt(0)));
  const isRightLatin = isLetter(withoutAccent(right.charAt(0)));
  if (isLeftLatin !== isRightLatin) return isLeftLatin ? -1 : 1;
  return compare(left, right);
}

/** Éric stands among the others with an E. */
function withoutAccent(character: string): string {
  return character.normalize("NFD").charAt(0);
}

function isLetter(text: string): boolean {
  return /^[A-Za-z]$/.test(text);
}
