import { MAX_NICKNAME_LENGTH } from "#common";
import { Editor, Extension, Node } from "@tiptap/core";
import { Document } from "@tiptap/extension-document";
import { Paragraph } from "@tiptap/extension-paragraph";
import { Text } from "@tiptap/extension-text";
import { UndoRedo } from "@tiptap/extensions";
import { Fragment, Slice, type Node as DocumentNode, type Schema } from "@tiptap/pm/model";
import { EditorState, TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

import {
  contentFromText,
  contentToNodes,
  pieceToWords,
  type ContentPiece,
  type EditorContent,
} from "../editor-content.ts";
import type { TypedMention } from "../mentions/mentionable.ts";
import type { TextEditor, TextEditorOptions } from "../text-editor.ts";

/** Stands for an emoji, a mention or a file among the letters of a line. */
const PIECE_MARK = "\uFFFC";

/** An emoji, a mention or a file: one thing for the caret. */
const PieceNode = Node.create({
  name: "piece",
  group: "inline",
  inline: true,
  atom: true,
  selectable: false,
  addAttributes: () => ({ piece: {} }),
  renderHTML: ({ node }) => ({
    dom: contentToNodes([node.attrs.piece as ContentPiece])[0] as HTMLElement,
  }),
  // Copied text needs this, as a node without text of its own would be missing from it.
  renderText: ({ node }) => pieceToWords(node.attrs.piece as ContentPiece),
});

/** The message input decides what Enter does. */
const QuietEnter = Extension.create({
  name: "quietEnter",
  // Answering true marks the key as handled, so it splits no paragraph here.
  addKeyboardShortcuts: () => ({ Enter: () => true }),
});

/** The editing area of the desktop layout. Each line is a paragraph. */
export class RichEditor implements TextEditor {
  private readonly editor: Editor;

  constructor(
    element: HTMLElement,
    private readonly options: TextEditorOptions,
  ) {
    const { label, onChange } = options;
    this.editor = new Editor({
      element,
      extensions: [Document, Paragraph, Text, PieceNode, UndoRedo, QuietEnter],
      coreExtensionOptions: { clipboardTextSerializer: { blockSeparator: "\n" } },
      injectCSS: false,
      editorProps: {
        attributes: { class: "editing-area", "aria-label": label, "aria-multiline": "true" },
        // The editor would keep it from the menus and dialogs that it closes.
        handleDOMEvents: { keydown: (_view, { key }) => key === "Escape" },
        handlePaste: (_view, { clipboardData }) => this.takeText(clipboardData),
        // For content moved within the editor the answer is false. The editor then moves it
        // itself, and pieces stay pieces instead of becoming words.
        handleDrop: (view, event, _slice, isMoved) => !isMoved && this.handleDrop(view, event),
      },
      onUpdate: onChange,
      onSelectionUpdate: onChange,
      onFocus: onChange,
      onBlur: onChange,
    });
  }

  /**
   * A document has at least one paragraph, so empty means a single one without content. A lone
   * line break makes two and is not empty.
   */
  get isEmpty(): boolean {
    const { doc } = this.editor.state;
    return doc.childCount === 1 && doc.firstChild?.content.size === 0;
  }

  get hasFocus(): boolean {
    return this.editor.view.hasFocus();
  }

  getContent(): EditorContent {
    const pieces: ContentPiece[] = [];
    // Breaks become pieces of their own: the lines "ab", "" and "c" give "ab", "\n", "\n", "c".
    this.editor.state.doc.forEach((line, _offset, index) => {
      if (index > 0) pieces.push({ kind: "text", text: "\n" });
      line.forEach(({ text, attrs }) => {
        pieces.push(text === undefined ? (attrs.piece as ContentPiece) : { kind: "text", text });
      });
    });
    return pieces;
  }

  setContent(content: EditorContent, afterCaret: EditorContent = []): void {
    const { view, state, schema } = this.editor;
    const doc = toDocument(schema, [...content, ...afterCaret]);
    // The last position inside the last paragraph of `content` alone. For "ab\nc" the paragraphs
    // take 4 and 3 positions, so the caret is at 6, behind the "c". It holds in the joined
    // document too, because `afterCaret` goes on in that same paragraph.
    const caret = toDocument(schema, content).content.size - 1;
    const selection = TextSelection.create(doc, caret);
    // A new state starts with an empty undo history. It is set without a transaction, so onChange
    // has to be called by hand.
    view.updateState(EditorState.create({ doc, selection, plugins: state.plugins }));
    this.options.onChange();
  }

  insert(content: EditorContent): void {
    const { view, state, schema } = this.editor;
    const lines = toDocument(schema, content).content;
    // Both ends of the slice are open by one level, so its outer lines merge with the line at the
    // caret: "x\ny" put between "a" and "b" gives "ax" and "yb".
    view.dispatch(state.tr.replaceSelection(new Slice(lines, 1, 1)).scrollIntoView());
  }

  insertNewLine(): void {
    this.editor.chain().splitBlock().scrollIntoView().run();
  }

  /** An "@" begins a mention wherever it stands. It goes on for as long as a name can. */
  findMention(): TypedMention | undefined {
    const { view, state } = this.editor;
    const { $from: caret, empty: hasCaret } = state.selection;
    if (!hasCaret || !this.hasFocus) return undefined;

    // A piece takes one position and its mark is one character, so an index in this string is also
    // an offset in the paragraph.
    const line = caret.parent.textBetween(0, caret.parentOffset, "", PIECE_MARK);
    const start = line.lastIndexOf("@");
    const query = line.slice(start + 1);
    const firstBlank = query.search(/\s/);
    const isOver = firstBlank === 0 || (firstBlank > 0 && query.length > MAX_NICKNAME_LENGTH);
    if (start < 0 || isOver || query.includes(PIECE_MARK)) return undefined;

    // Points before the "@", so that a replacement takes the "@" along.
    const position = caret.start() + start;
    const { left, top } = view.coordsAtPos(position);
    return { query, position, left, top };
  }

  replaceMention(content: EditorContent): void {
    // Looked up afresh, as the caret may have moved since. Without the focus there is no mention
    // and nothing is replaced.
    const mention = this.findMention();
    if (!mention) return;

    const { view, state } = this.editor;
    const typed = TextSelection.create(state.doc, mention.position, state.selection.from);
    view.dispatch(state.tr.setSelection(typed));
    this.insert(content);
  }

  focus(): void {
    // The editor's own command waits for the next frame. What is typed until then would be lost.
    this.editor.view.focus();
  }

  blur(): void {
    this.editor.view.dom.blur();
  }

  destroy(): void {
    this.editor.destroy();
  }

  private handleDrop(view: EditorView, event: DragEvent): boolean {
    const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
    // The caret must move before the text is taken, as insert knows only the selection. With no
    // position under the pointer, the text goes to the old one.
    if (place) {
      const selection = TextSelection.near(view.state.doc.resolve(place.pos));
      view.dispatch(view.state.tr.setSelection(selection));
    }
    return this.takeText(event.dataTransfer);
  }

  /** Only text comes in from outside. Without any, what is selected stays. */
  private takeText(data: DataTransfer | null): true {
    const text = data?.getData("text/plain");
    if (text) this.insert(contentFromText(text));
    // True even without text, or the editor would go on to handle the data itself.
    return true;
  }
}

/**
 * Begins with one empty line, so that empty content still gives the paragraph that the caret in
 * setContent needs.
 */
function toDocument(schema: Schema, content: EditorContent): DocumentNode {
  const lines: DocumentNode[][] = [[]];
  for (const piece of content) {
    if (piece.kind !== "text") {
      lines.at(-1)?.push(schema.node("piece", { piece }));
      continue;
    }
    for (const [index, text] of piece.text.split("\n").entries()) {
      if (index > 0) lines.push([]);
      // The schema refuses empty text nodes, so an empty line stays a paragraph without children.
      if (text) lines.at(-1)?.push(schema.text(text));
    }
  }
  const paragraphs = lines.map((line) => schema.node("paragraph", null, line));
  return schema.node("doc", null, Fragment.from(paragraphs));
}
