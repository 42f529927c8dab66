import {
  contentFromText,
  contentToNodes,
  fillWithContent,
  readContent,
  type EditorContent,
} from "../editor-content.ts";
import type { TextEditor, TextEditorOptions } from "../text-editor.ts";

/**
 * An element that the browser lets the user edit. It is there at once, on phones for good, on desktops until
 * the rich-text editor takes over.
 */
export class PlainEditor implements TextEditor {
  private readonly area = document.createElement("div");
  private readonly listeners = new AbortController();
  private readonly onChange: () => void;
  /** Where to insert while something else has the focus. */
  private lastCaret: Range | undefined;
  private isComposing = false;

  constructor(place: HTMLElement, { label, onChange }: TextEditorOptions) {
    this.onChange = onChange;
    const { area } = this;
    area.contentEditable = "true";
    area.className = "editing-area";
    area.setAttribute("role", "textbox");
    area.setAttribute("aria-multiline", "true");
    area.setAttribute("aria-label", label);
    place.append(area);

    const { signal } = this.listeners;
    area.addEventListener("beforeinput", (event) => this.handleBeforeInput(event), { signal });
    area.addEventListener("input", onChange, { signal });
    area.addEventListener("focus", onChange, { signal });
    area.addEventListener("blur", onChange, { signal });
    area.addEventListener("compositionstart", () => (this.isComposing = true), { signal });
    area.addEventListener("compositionend", () => (this.isComposing = false), { signal });
    document.addEventListener("selectionchange", () => this.rememberCaret(), { signal });
  }

  get hasFocus(): boolean {
    return document.activeElement === this.area;
  }

  get isEmpty(): boolean {
    return this.getContent().length === 0;
  }

  getContent(): EditorContent {
    return readContent(this.area);
  }

  getContentBeforeCaret(): EditorContent {
    const caret = this.lastCaret;
    if (!caret) return this.getContent();

    const before = document.createRange();
    before.setStart(this.area, 0);
    before.setEnd(caret.endContainer, caret.endOffset);
    return readContent(before.cloneContents());
  }

  setContent(content: EditorContent): void {
    fillWithContent(this.area, content);
    this.lastCaret = undefined;
    if (this.hasFocus) this.focus();
    this.onChange();
  }

  insert(content: EditorContent): void {
    const inserted = document.createElement("div");
    inserted.append(...contentToNodes(content));
    // The browser's own command can be undone, but needs the focus.
    if (this.hasFocus && document.execCommand("insertHTML", false, inserted.innerHTML)) {
      this.scrollToCaret();
      return;
    }

    const caret = this.lastCaret ?? this.endOfContent();
    caret.deleteContents();
    for (const node of [...inserted.childNodes]) {
      caret.insertNode(node);
      caret.collapse(false);
    }
    this.lastCaret = caret;
    this.onChange();
  }

  insertNewLine(): void {
    document.execCommand("insertLineBreak");
    this.scrollToCaret();
  }

  focus(): void {
    const caret = this.lastCaret ?? this.endOfContent();
    this.area.focus();
    const selection = getSelection();
    selection?.removeAllRanges();
    selection?.addRange(caret);
  }

  blur(): void {
    this.area.blur();
  }

  destroy(): void {
    this.listeners.abort();
    this.area.remove();
  }

  /** Ends at once unless an input method is in the middle of a word. */
  async untilComposed(): Promise<void> {
    while (this.isComposing) {
      await new Promise((resolve) =>
        this.area.addEventListener("compositionend", resolve, { once: true }),
      );
    }
  }

  /** Only text comes in from outside, whatever way it takes. */
  private handleBeforeInput(event: InputEvent): void {
    const { inputType, dataTransfer } = event;
    if (inputType.startsWith("format")) event.preventDefault();
    if (!/^insertFrom(Paste|Drop)/.test(inputType) || !dataTransfer) return;

    event.preventDefault();
    this.insert(contentFromText(dataTransfer.getData("text/plain")));
  }

  private rememberCaret(): void {
    const selection = getSelection();
    if (!selection?.rangeCount) return;

    const range = selection.getRangeAt(0);
    if (this.area.contains(range.commonAncestorContainer)) this.lastCaret = range.cloneRange();
  }

  /** The browser does so for typed text only. */
  private scrollToCaret(): void {
    const caret = getSelection()?.getRangeAt(0).getBoundingClientRect();
    const view = this.area.getBoundingClientRect();
    if (caret && caret.bottom > view.bottom) this.area.scrollTop += caret.bottom - view.bottom;
  }

  private endOfContent(): Range {
    const range = document.createRange();
    range.selectNodeContents(this.area);
    range.collapse(false);
    return range;
  }
}
