/** Letters, digits and pictures of any script. Everything else parts words. */
const WORD = /[\p{L}\p{N}\p{M}\p{So}]+/gu;

/** From here on a single sign says about as much as several letters. */
const FIRST_DENSE_SIGN = "\u2e80";

/** The scope of what everybody may find. */
export const EVERYWHERE = "";

const DENSE_PIECE_LENGTH = 2;
const PIECE_LENGTH = 3;

/**
 * Cuts a text into all pieces of two signs or three letters, so that any part of a word is found by the pieces that it is
 * made of. Each begins with the name of its scope: whoever searches in one chat never touches what others have said.
 */
export function piecesOf(scope: string, text: string): string {
  const pieces: string[] = [];
  for (const word of wordsOf(text)) {
    for (let start = 0; start < word.length; start++) pieces.push(pieceAt(scope, word, start));
  }
  return pieces.join(" ");
}

/** A term that no word can be taken for, such as a kind of message. */
export function markOf(scope: string, name: string): string {
  return `${scope}__${name}`;
}

/** The condition for texts that hold any or all of the keywords. Nothing when no text can hold them. */
export function conditionForAll(
  scope: string,
  keywords: readonly string[],
  isAll: boolean,
): string | undefined {
  const conditions = keywords.map((keyword) => conditionFor(scope, keyword));
  const known = conditions.filter((condition) => condition !== undefined);
  return known.length > 0 ? `(${known.join(isAll ? " AND " : " OR ")})` : undefined;
}

/** All words of a keyword count. */
function conditionFor(scope: string, keyword: string): string | undefined {
  const conditions = wordsOf(keyword).map((word) => {
    const pieces: string[] = [];
    let end = 0;
    for (let start = 0; end < word.length; start++) {
      pieces.push(pieceAt(scope, word, start));
      end = start + pieceLength(word[start]);
    }
    // The last piece may go on in the text.
    return `"${pieces.join(" ")}"${end > word.length ? " *" : ""}`;
  });
  return conditions.length > 0 ? `(${conditions.join(" AND ")})` : undefined;
}

/** Wide and narrow, large and small letters are the same. */
export function foldText(text: string): string {
  return text.normalize("NFKC").toLowerCase();
}

function wordsOf(text: string): string[][] {
  const words = foldText(text).match(WORD) ?? [];
  return words.map((word) => [...word]);
}

function pieceAt(scope: string, word: readonly string[], start: number): string {
  return `${scope}_${word.slice(start, start + pieceLength(word[start])).join("")}`;
}

function pieceLength(sign: string): number {
  return sign >= FIRST_DENSE_SIGN ? DENSE_PIECE_LENGTH : PIECE_LENGTH;
}
