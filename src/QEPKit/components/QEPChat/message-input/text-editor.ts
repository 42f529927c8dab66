import type { EditorContent } from "./editor-content.ts";

/** An editing area. The message input works with either kind. */
export interface TextEditor {
  readonly isEmpty: boolean;
  readonly hasFocus: boolean;
  getContent(): EditorContent;
  /** Puts the caret behind it. What was there before cannot be undone: it may belong to another chat. */
  setContent(content: EditorContent): void;
  /** Inserts at the caret, also while something else has the focus. */
  insert(content: EditorContent): void;
  insertNewLine(): void;
  focus(): void;
  blur(): void;
  destroy(): void;
}

export interface TextEditorOptions {
  /** Names the area for assistive technology. */
  readonly label: string;
  /** After every change of the content or the focus. */
  readonly onChange: () => void;
}
