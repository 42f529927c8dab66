import { emojiByKey } from "#chat-engine";

import {
  emojiKeyToName,
  emojiNamesToKeys,
  emojiPicture,
  splitEmojiText,
} from "../emoji/emoji-text.ts";
import type { EditorPart } from "./editor-part.ts";
import { findEditorFile, isPicture, type EditorFile } from "./files/editor-files.ts";

/** What stands in an editor, in the order of reading. It is the same for every editor and for drafts. */
export type EditorContent = readonly ContentPiece[];

export type ContentPiece = TextPiece | FilePiece;

/** What becomes part of a text. */
type TextPiece =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "emoji"; readonly key: string }
  | { readonly kind: "mention"; readonly userID: string; readonly text: string };

interface FilePiece {
  readonly kind: "file";
  readonly file: EditorFile;
}

/** Typed or pasted text. Emoji in it, by key or by name, become pictures. */
export function contentFromText(text: string): EditorContent {
  const lines = emojiNamesToKeys(text.replace(/\r\n?/g, "\n"));
  return splitEmojiText(lines).map((part) =>
    part.type === "image"
      ? { kind: "emoji", key: part.emojiKey }
      : { kind: "text", text: part.content },
  );
}

/**
 * The messages that are sent: each file is one, and so is each run of text between them. Empty lines before a
 * text, and one at the very end, are left out.
 */
export function contentToParts(content: EditorContent): EditorPart[] {
  const parts: EditorPart[] = [];
  let run: TextPiece[] = [];
  for (const piece of content) {
    if (piece.kind === "file") {
      parts.push(...runToParts(run), fileToPart(piece.file.file));
      run = [];
    } else run.push(piece);
  }
  return [...parts, ...runToParts(run, true)];
}

function runToParts(run: readonly TextPiece[], isLast = false): EditorPart[] {
  const lines = emojiNamesToKeys(run.map(pieceToText).join("")).replace(/^\n+/, "");
  const text = isLast ? lines.replace(/\n$/, "") : lines;
  if (!text) return [];

  const mentioned = run.flatMap((piece) => (piece.kind === "mention" ? [piece.userID] : []));
  const atUserList = [...new Set(mentioned)];
  return [{ type: "text", payload: atUserList.length > 0 ? { text, atUserList } : { text } }];
}

function fileToPart(file: File): EditorPart {
  if (isPicture(file)) return { type: "image", payload: { file } };
  return { type: file.type.includes("video") ? "video" : "file", payload: { file } };
}

/** What a piece looks like where there are only words. */
export function pieceToWords(piece: ContentPiece): string {
  switch (piece.kind) {
    case "emoji":
      return emojiKeyToName(piece.key);
    case "file":
      return piece.file.file.name;
    default:
      return piece.text;
  }
}

/** Elements for an editing area or for a draft. What people have written goes in as text, never as markup. */
export function contentToNodes(content: EditorContent): Node[] {
  return content.map((piece) => {
    switch (piece.kind) {
      case "text":
        return document.createTextNode(piece.text);
      case "emoji":
        return emojiElement(piece.key);
      case "mention":
        return mentionElement(piece.userID, piece.text);
      case "file":
        return fileElement(piece.file);
    }
  });
}

function pieceToText(piece: TextPiece): string {
  return piece.kind === "emoji" ? piece.key : piece.text;
}

function emojiElement(key: string): HTMLElement {
  const image = document.createElement("img");
  image.className = "custom-image-emoji";
  image.src = emojiPicture(key);
  image.alt = emojiKeyToName(key);
  image.dataset.emoji = key;
  return image;
}

function mentionElement(userID: string, text: string): HTMLElement {
  const mention = document.createElement("span");
  mention.className = "mention";
  mention.dataset.user = userID;
  // What is typed behind the name is no part of it.
  mention.contentEditable = "false";
  mention.textContent = text;
  return mention;
}

function fileElement({ source, file, picture }: EditorFile): HTMLElement {
  const image = document.createElement("img");
  image.className = isPicture(file) ? "custom-image-normal" : "custom-image-file";
  image.src = picture;
  image.alt = file.name;
  image.title = file.name;
  // What is dropped counts as a new file.
  image.draggable = false;
  image.dataset.file = source;
  return image;
}

/** Puts the content in the place of everything that the element holds. */
export function fillWithContent(element: HTMLElement, content: EditorContent): void {
  const last = content.at(-1);
  const endsWithNewLine = last?.kind === "text" && last.text.endsWith("\n");
  element.replaceChildren(...contentToNodes(content));
  // Without something behind it, the last line would not be there.
  if (endsWithNewLine) element.append(document.createElement("br"));
}

export function contentToMarkup(content: EditorContent): string {
  const container = document.createElement("div");
  fillWithContent(container, content);
  return container.innerHTML;
}

/** Whatever the markup holds, only text, emoji, mentions and files of this page come out of it. */
export function contentFromMarkup(markup: string): EditorContent {
  const template = document.createElement("template");
  // Elements in a template load nothing and run nothing.
  template.innerHTML = markup;
  return readContent(template.content);
}

const BLOCK_NAMES: ReadonlySet<string> = new Set(["DIV", "P", "LI", "PRE", "BLOCKQUOTE"]);

/** Reads what a browser has made of the user's typing: lines are blocks, breaks, or line ends in a text. */
export function readContent(root: Node): EditorContent {
  const pieces: ContentPiece[] = [];
  let isLineOpen = false;
  let isNewLineDue = false;

  const add = (piece: ContentPiece | undefined): void => {
    if (isNewLineDue) pieces.push({ kind: "text", text: "\n" });
    isNewLineDue = false;
    isLineOpen = true;
    if (piece) pieces.push(piece);
  };
  const read = (node: Node): void => {
    if (node instanceof Text) {
      const text = isLastInLine(node, root) ? node.data.replace(/\n$/, "") : node.data;
      if (node.data) add(text ? { kind: "text", text } : undefined);
    } else if (node.nodeName === "BR") {
      add(isLastInLine(node, root) ? undefined : { kind: "text", text: "\n" });
    } else {
      const piece = node instanceof HTMLElement ? readElement(node) : undefined;
      if (piece) add(piece);
      else readChildren(node);
    }
  };
  const readChildren = (node: Node): void => {
    const isBlock = BLOCK_NAMES.has(node.nodeName) && node !== root;
    if (isBlock) isNewLineDue ||= isLineOpen;
    for (const child of node.childNodes) read(child);
    if (isBlock) isNewLineDue ||= isLineOpen;
  };

  readChildren(root);
  return joinTexts(pieces);
}

function readElement({ dataset, textContent }: HTMLElement): ContentPiece | undefined {
  const { emoji, user, file: source } = dataset;
  if (emoji !== undefined && emojiByKey.has(emoji)) return { kind: "emoji", key: emoji };
  if (user) return { kind: "mention", userID: user, text: textContent ?? "" };
  const file = source && findEditorFile(source);
  return file ? { kind: "file", file } : undefined;
}

/** A break, or a line end, with nothing behind it only holds the line open for the caret. */
function isLastInLine(node: Node, root: Node): boolean {
  for (let current = node; current !== root; current = current.parentNode!) {
    let next = current.nextSibling;
    while (next instanceof Text && !next.data) next = next.nextSibling;
    if (next) return BLOCK_NAMES.has(next.nodeName);
    if (BLOCK_NAMES.has(current.parentNode!.nodeName)) return true;
  }
  return true;
}

function joinTexts(pieces: readonly ContentPiece[]): EditorContent {
  const joined: ContentPiece[] = [];
  for (const piece of pieces) {
    const last = joined.at(-1);
    if (piece.kind === "text" && last?.kind === "text") {
      joined[joined.length - 1] = { kind: "text", text: last.text + piece.text };
    } else {
      joined.push(piece);
    }
  }
  return joined;
}
