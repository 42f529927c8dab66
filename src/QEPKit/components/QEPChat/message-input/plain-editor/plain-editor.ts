import {
  contentFromText,
  contentToNodes,
  fillWithContent,
  readContent,
  type EditorContent,
} from "../editor-content.ts";
import type { TextEditor, TextEditorOptions } from "../text-editor.ts";

/** No text holds this code. */
const CARET_MARK = "\uFFFF";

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

  /** The content, cut at the caret. The editor is of no use afterwards. */
  takeContent(): [before: EditorContent, after: EditorContent] {
    this.findCaret().insertNode(document.createTextNode(CARET_MARK));
    const content = this.getContent();
    const place = content.findIndex((piece) => "text" in piece && piece.text.includes(CARET_MARK));
    const { text } = content[place] as { readonly text: string };
    const [before, after] = text.split(CARET_MARK);
    return [
      [...content.slice(0, place), { kind: "text", text: before }],
      [{ kind: "text", text: after }, ...content.slice(place + 1)],
    ];
  }

  setContent(content: EditorContent): void {
    fillWithContent(this.area, content);
    this.lastCaret = this.endOfContent();
    if (this.hasFocus) this.showCaret(this.lastCaret);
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

    const caret = this.findCaret();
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
    const caret = this.findCaret();
    this.area.focus();
    this.showCaret(caret);
  }

  blur(): void {
    // The browser may not have told yet where the last key has put it.
    this.rememberCaret();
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

  /** Only text comes in from outside, whatever way it takes. Without any, what is selected stays. */
  private handleBeforeInput(event: InputEvent): void {
    const { inputType, dataTransfer } = event;
    if (inputType.startsWith("format")) event.preventDefault();
    if (!/^insertFrom(Paste|Drop)/.test(inputType) || !dataTransfer) return;

    event.preventDefault();
    const text = dataTransfer.getData("text/plain");
    if (text) this.insert(contentFromText(text));
  }

  private findCaret(): Range {
    this.rememberCaret();
    return this.lastCaret ?? this.endOfContent();
  }

  /** Only while the area has the focus: on iPhones the selection is gone before "blur" tells that it was lost. */
  private rememberCaret(): void {
    const selection = getSelection();
    if (!this.hasFocus || !selection?.rangeCount) return;

    const range = selection.getRangeAt(0);
    if (this.area.contains(range.commonAncestorContainer)) this.lastCaret = range.cloneRange();
  }

  private showCaret(caret: Range): void {
    const selection = getSelection();
    selection?.removeAllRanges();
    selection?.addRange(caret);
  }

  /** The browser does so for typed text only. */
  private scrollToCaret(): void {
    const { area } = this;
    const caret = getSelection()?.getRangeAt(0).getBoundingClientRect();
    const bottom = area.getBoundingClientRect().top + area.clientTop + area.clientHeight;
    if (caret && caret.bottom > bottom) area.scrollTop += caret.bottom - bottom;
  }

  private endOfContent(): Range {
    const range = document.createRange();
    range.selectNodeContents(this.area);
    range.collapse(false);
    return range;
  }
}
