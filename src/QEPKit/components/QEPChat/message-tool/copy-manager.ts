import { isMobile } from "#common";

import { showToast } from "../../../common/toast/show-toast.ts";
import { ToastType } from "../../../shared/constants.ts";
import { translate } from "../../../shared/translate.ts";

/** Puts texts on the clipboard, or what the user has marked in the messages. */
export class CopyManager {
  private static instance: CopyManager | undefined;

  private savedSelection: Range | undefined;

  static getInstance(): CopyManager {
    return (this.instance ??= new CopyManager());
  }

  /**
   * Called before a menu takes the focus, which ends the selection. What is marked elsewhere is not meant: a triple click
   * on the newest message reaches beyond the list, and over the menu as soon as that is there.
   */
  saveCurrentSelection(message: Element, list: Element): void {
    const selection = isMobile ? null : getSelection();
    const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
    this.savedSelection = range && !isEmpty(cut(range, message)) ? cut(range, list) : undefined;
  }

  /** Copies what was marked when the selection was saved, or else the text. */
  async copySelection(text: string): Promise<void> {
    const marked = this.savedSelection;
    this.savedSelection = undefined;
    await this.copyTextOrHtml(marked ?? text);
  }

  /** What is marked is copied as by the keys for it: with its look, its lines and the names of its emoji. */
  async copyTextOrHtml(content: string | Range): Promise<void> {
    const isCopied =
      typeof content === "string"
        ? (await writeToClipboard(content)) || copyByCommand(content)
        : copyMarked(content);
    showToast(
      isCopied
        ? { message: translate("QEPChat.复制成功"), type: ToastType.SUCCESS }
        : { message: translate("QEPChat.此机型暂不支持复制功能"), type: ToastType.ERROR },
    );
  }
}

/** The part of the range that lies within the element. */
function cut(range: Range, element: Element): Range {
  const part = range.cloneRange();
  const whole = new Range();
  whole.selectNodeContents(element);
  if (part.compareBoundaryPoints(Range.START_TO_START, whole) < 0) part.setStart(element, 0);
  if (part.compareBoundaryPoints(Range.END_TO_END, whole) > 0) {
    part.setEnd(element, element.childNodes.length);
  }
  return part;
}

function isEmpty(range: Range): boolean {
  return !range.toString() && !range.cloneContents().querySelector("img");
}

/** Pages without an encrypted connection have no clipboard, and the user can refuse it. */
async function writeToClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}

function copyByCommand(text: string): boolean {
  const place = document.createElement("div");
  place.style.cssText = "position: fixed; opacity: 0; white-space: pre-wrap; user-select: text";
  place.textContent = text;
  document.body.append(place);
  const range = new Range();
  range.selectNodeContents(place);
  const isCopied = copyMarked(range);
  place.remove();
  return isCopied;
}

function copyMarked(range: Range): boolean {
  try {
    const selection = getSelection();
    selection?.removeAllRanges();
    selection?.addRange(range);
    return document.execCommand("copy");
  } catch (error) {
    console.warn("use document.execCommand copy failed:", error);
    return false;
  }
}
