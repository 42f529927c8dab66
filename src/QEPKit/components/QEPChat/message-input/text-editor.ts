import type { EditorContent } from "./editor-content.ts";
import type { TypedMention } from "./mentions/mentionable.ts";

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
  /** Only some editors know what is being typed. */
  findMention?(): TypedMention | undefined;
  /** Puts the content in the place of what `findMention` answers. */
  replaceMention?(content: EditorContent): void;
  focus(): void;
  blur(): void;
  destroy(): void;
}

export interface TextEditorOptions {
  /** Names the area for assistive technology. */
  readonly label: string;
  /** After every change of the content, the caret or the focus. */
  readonly onChange: () => void;
}
