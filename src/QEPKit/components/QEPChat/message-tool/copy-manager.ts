import { isMobile } from "#common";

import { showToast } from "../../../common/toast/show-toast.ts";
import { ToastType } from "../../../shared/constants.ts";
import { translate } from "../../../shared/translate.ts";

/** Puts texts on the clipboard, or the part of a message that the user has marked. */
export class CopyManager {
  private static instance: CopyManager | undefined;

  private savedSelection: Range | undefined;

  static getInstance(): CopyManager {
    return (this.instance ??= new CopyManager());
  }

  /** Called before a menu takes the focus, which ends the selection. What is marked elsewhere is not meant. */
  saveCurrentSelection(message: Element): void {
    const selection = isMobile ? null : getSelection();
    const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
    this.savedSelection = range?.intersectsNode(message) ? range.cloneRange() : undefined;
  }

  /** Copies what was marked when the selection was saved, or else the text. */
  async copySelection(text: string): Promise<void> {
    const marked = document.createElement("div");
    if (this.savedSelection) marked.append(this.savedSelection.cloneContents());
    this.savedSelection = undefined;
    await this.copyTextOrHtml(marked.innerHTML ? marked : text);
  }

  async copyTextOrHtml(content: string | HTMLElement): Promise<void> {
    const isCopied = (await writeToClipboard(content)) || copyByCommand(content);
    showToast(
      isCopied
        ? { message: translate("QEPChat.复制成功"), type: ToastType.SUCCESS }
        : { message: translate("QEPChat.此机型暂不支持复制功能"), type: ToastType.ERROR },
    );
  }
}

/** Pages without an encrypted connection have no clipboard, and the user can refuse it. */
async function writeToClipboard(content: string | HTMLElement): Promise<boolean> {
  const texts: Record<string, string> =
    typeof content === "string"
      ? { "text/plain": content }
      : { "text/html": content.innerHTML, "text/plain": plainTextOf(content) };
  try {
    await navigator.clipboard.write([new ClipboardItem(texts)]);
    return true;
  } catch {
    return false;
  }
}

function copyByCommand(content: string | HTMLElement): boolean {
  const place = addUnseen(content);
  try {
    getSelection()?.selectAllChildren(place);
    return document.execCommand("copy");
  } catch (error) {
    console.warn("use document.execCommand copy failed:", error);
    return false;
  } finally {
    place.remove();
  }
}

/** As it reads on the page: with its lines, and the names of its emoji. */
function plainTextOf(content: HTMLElement): string {
  const place = addUnseen(content);
  for (const picture of place.querySelectorAll("img")) picture.replaceWith(picture.alt);
  const text = place.innerText;
  place.remove();
  return text;
}

function addUnseen(content: string | HTMLElement): HTMLElement {
  const place = document.createElement("div");
  place.style.cssText = "position: fixed; opacity: 0; white-space: pre-wrap; user-select: text";
  place.append(...(typeof content === "string" ? [content] : content.cloneNode(true).childNodes));
  document.body.append(place);
  return place;
}
