import { pictureAddresses } from "#chat-engine";

const ICON_WORDS = [
  "image",
  "pdf",
  "text",
  "ppt",
  "presentation",
  "sheet",
  "zip",
  "word",
  "video",
  "unknown",
] as const;
type IconWord = (typeof ICON_WORDS)[number];

/** Endings that don't contain the word themselves. */
const WORDS_BY_ENDING: ReadonlyMap<string, IconWord> = new Map([
  ...wordFor("image", "jpg jpeg png gif webp heic svg bmp"),
  ...wordFor("text", "txt md log"),
  ...wordFor("sheet", "xls xlsx csv ods"),
  ...wordFor("presentation", "key odp"),
  ...wordFor("zip", "rar 7z gz tar"),
  ...wordFor("word", "doc docx odt rtf"),
  ...wordFor("video", "mp4 mov avi mkv webm"),
]);

/** The last word that fits says most: a Word document's type speaks of "text" as well. */
export function getFileIcon(mimeType: string): IconWord {
  return ICON_WORDS.findLast((word) => mimeType.includes(word)) ?? "unknown";
}

/** The picture for files that are called like this one. */
export function iconOfFile(name: string): string {
  const ending = name.split(".").at(-1)?.toLowerCase() ?? "";
  return iconAddress(WORDS_BY_ENDING.get(ending) ?? getFileIcon(ending));
}

export function iconAddress(word: IconWord): string {
  return `${pictureAddresses.fileTypes}file-${word}.svg`;
}

function wordFor(word: IconWord, endings: string): [string, IconWord][] {
  return endings.split(" ").map((ending) => [ending, word]);
}
