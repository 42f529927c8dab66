/** Letters, digits and pictures of any script. Everything else parts words. */
const WORD = /[\p{L}\p{N}\p{M}\p{So}]+/gu;

/** From here on a single sign says about as much as several letters. */
const FIRST_DENSE_SIGN = "\u2e80";

/** The scope of what everybody may find. */
export const EVERYWHERE = "";

const DENSE_PIECE_LENGTH = 2;
const PIECE_LENGTH = 3;

/** In signs. Nobody remembers more of a text. */
const MAX_KEYWORD_LENGTH = 64;
/** Hardly a text has so many pieces of a keyword and not the keyword. */
const MAX_WHOLE_PIECES = 6;
/** Each stands for all pieces that begin with it. */
const MAX_BEGUN_PIECES = 2;

/**
 * Cuts a text into all pieces of two signs or three letters, so that any part of a word is found by the pieces that it is
 * made of. Single letters are pieces as well: too many others begin with one. Each begins with the name of its scope: whoever searches in one chat never touches what others have said.
 */
export function piecesOf(scope: string, text: string): string {
  const pieces = new Set<string>();
  for (const word of wordsOf(foldText(text)).map((found) => [...found])) {
    for (let start = 0; start < word.length; start++) {
      pieces.add(pieceAt(scope, word, start));
      if (!isDense(word[start])) pieces.add(`${scope}_${word[start]}`);
    }
  }
  return [...pieces].join(" ");
}

/** A term that no word can be taken for, such as a kind of message. */
export function markOf(scope: string, name: string): string {
  return `${scope}__${name}`;
}

/** The scope of a chat. */
export function chatScope(chat: number): string {
  return chat.toString(36);
}

/** The term that all messages of a sender have. */
export function senderMark(scope: string, tinyId: number | string): string {
  return markOf(scope, `from${tinyId}`);
}

/**
 * What somebody looks for: any or all of some keywords, and of each all its words. The index knows which pieces a text
 * has but not their order, so texts that it finds may have to be compared.
 */
export class Keywords {
  /** Keywords that hold only signs look for nothing. */
  private readonly keywords: readonly (readonly string[])[];

  /** Whether a text that meets the condition may still not hold them. */
  readonly needsComparing: boolean;

  constructor(
    texts: readonly string[],
    private readonly isAll: boolean,
  ) {
    this.keywords = texts
      .map((text) => wordsOf([...foldText(text)].slice(0, MAX_KEYWORD_LENGTH).join("")))
      .filter((words) => words.length > 0);
    this.needsComparing = this.keywords.some(
      (words) => conditionsFor(EVERYWHERE, words).length > 1,
    );
  }

  /** For the texts of a scope that may hold them. Nothing when no text can. */
  conditionIn(scope: string): string | undefined {
    const conditions = this.keywords.map(
      (words) => `(${conditionsFor(scope, words).join(" AND ")})`,
    );
    return conditions.length > 0
      ? `(${conditions.join(this.isAll ? " AND " : " OR ")})`
      : undefined;
  }

  areIn(text: string): boolean {
    const folded = foldText(text);
    const isThere = (words: readonly string[]) => words.every((word) => folded.includes(word));
    return this.isAll ? this.keywords.every(isThere) : this.keywords.some(isThere);
  }
}

/** What the index is asked for, to find all words as any part of others: as few pieces as cover them. */
function conditionsFor(scope: string, words: readonly string[]): string[] {
  const whole = new Set<string>();
  const begun = new Set<string>();
  for (const word of words.map((text) => [...text])) {
    const endOf = (start: number) => start + pieceLength(word[start]);
    let covered = 0;
    while (covered < word.length) {
      let start = covered;
      while (start >= 0 && endOf(start) > word.length) start--;
      if (start >= 0 && endOf(start) > covered) {
        whole.add(`"${pieceAt(scope, word, start)}"`);
        covered = endOf(start);
      } else if (word.length === 1 && !isDense(word[0])) {
        whole.add(`"${pieceAt(scope, word, 0)}"`);
        covered = 1;
      } else {
        // It may go on in the text.
        begun.add(`"${pieceAt(scope, word, start + 1)}" *`);
        covered = word.length;
      }
    }
  }
  return [...[...whole].slice(0, MAX_WHOLE_PIECES), ...[...begun].slice(0, MAX_BEGUN_PIECES)];
}

/** Wide and narrow, large and small letters are the same. */
function foldText(text: string): string {
  return text.normalize("NFKC").toLowerCase();
}

function wordsOf(foldedText: string): readonly string[] {
  return foldedText.match(WORD) ?? [];
}

function pieceAt(scope: string, word: readonly string[], start: number): string {
  return `${scope}_${word.slice(start, start + pieceLength(word[start])).join("")}`;
}

function pieceLength(sign: string): number {
  return isDense(sign) ? DENSE_PIECE_LENGTH : PIECE_LENGTH;
}

function isDense(sign: string): boolean {
  return sign >= FIRST_DENSE_SIGN;
}
