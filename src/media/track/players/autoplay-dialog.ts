/*
 * Builds the dialog that asks for a click, and keeps track of when it may appear. The click
 * travels as an event through `innerEmitter`, where players that tried to play listen with their
 * `resume`, so dialog and players don't hold each other. One module variable keeps the dialog even
 * after it has been confirmed, which is what stops a second showing. Loading the module also
 * starts counting joined rooms, and leaving the last one clears that variable.
 */
import { INNER_EVENT, innerEmitter } from "../../base/internal-events.ts";
import { isLangChinese } from "../../base/platform/system.ts";
import { eventLogger } from "../../base/reports/event-log.ts";
import { loggerManager } from "../../base/reports/logger.ts";
import { AUTOPLAY_HELP_PAGE } from "../../base/settings.ts";
import type { Room } from "../../room/room.ts";
import "./autoplay-dialog.css";

const CLASS = "qvmr_autoplay";

const ENGLISH = {
  content: 'Media playback failed. Click the "Resume" to resume playback.',
  detail:
    "Autoplay Policy: Before user interacts with the web page (clicking, touching), page will not be allowed to play media with sound. This Dialog is used to help users resume playback. ",
  otherSolution: "Any other solution?",
  toggle: "Detail >",
  confirm: "Resume",
  helpPage: AUTOPLAY_HELP_PAGE.en,
};
/**
 * The type makes the compiler demand the same keys as in the English texts.
 */
const CHINESE: typeof ENGLISH = {
  content: "音视频播放被浏览器拦截，请点击“恢复播放”。",
  detail:
    "浏览器自动播放策略：在用户与页面产生交互（点击、触摸）之前，浏览器禁止播放有声媒体。该弹窗用于帮助用户恢复音视频播放。",
  otherSolution: "其他方案？",
  toggle: "详情 >",
  confirm: "恢复播放",
  helpPage: AUTOPLAY_HELP_PAGE.zh,
};

/** Asks for the click without which browsers play no sound. There is one for the whole page. */
export class AutoPlayDialog {
  /**
   * Field initializers run before the constructor's body, so this is ready when `show` builds the
   * box from it.
   */
  readonly content = getTexts().content;
  private node: HTMLElement | undefined;
  private bodyPosition = "";

  constructor() {
    this.show();
  }

  get isShown(): boolean {
    return this.node !== undefined;
  }

  deleteDialog(): void {
    // `closeAutoPlayDialog` also comes here after a confirmation. A second pass would overwrite a
    // body position that the page may have set since.
    if (!this.node) return;

    this.node.remove();
    this.node = undefined;
    document.body.style.position = this.bodyPosition;
  }

  onConfirm(): void {
    loggerManager.warn("confirm clicked, try resume stream");
    // Sent from within the click, because browsers permit sound on the strength of the user's
    // gesture.
    innerEmitter.emit(INNER_EVENT.AUTOPLAY_DIALOG_CLICK_CONFIRM);
    this.deleteDialog();
  }

  private show(): void {
    this.node = this.build();
    document.body.append(this.node);
    // Read before it is overwritten, so that `deleteDialog` can give the page its own inline value
    // back.
    this.bodyPosition = document.body.style.position;
    document.body.style.position = "fixed";
    loggerManager.info("show autoplay dialog");
    eventLogger.uploadEvent({ log: "dialog-show" });
  }

  private build(): HTMLElement {
    const texts = getTexts();
    const helpLink = Object.assign(document.createElement("a"), {
      href: texts.helpPage,
      target: "_blank",
      rel: "noopener",
      textContent: texts.otherSolution,
    });
    const detail = block("detail", texts.detail, document.createElement("br"), helpLink);
    const toggleDetail = () => {
      // The inline height is the only record of whether the detail is open. Empty leaves the
      // height to the style sheet; otherwise it is the full height of the content, say "120px", so
      // a second click empties it again.
      detail.style.height = detail.style.height ? "" : `${detail.scrollHeight}px`;
    };
    const actions = block(
      "action_wrapper",
      countFirstClick("dialog-1", button("collapse", texts.toggle, toggleDetail)),
      countFirstClick(
        "dialog-2",
        button("question", "?", () => window.open(texts.helpPage, "_blank", "noopener")),
      ),
      button("action_confirm", texts.confirm, () => this.onConfirm()),
    );
    const header = block("header", location.host);
    const box = block("wrapper", header, block("content", this.content), detail, actions);
    const mask = block("mask", box);
    mask.addEventListener("click", ({ target }) => {
      // Clicks inside the box bubble up to the mask as well; only one on the mask itself counts as
      // consent.
      if (target === mask) this.onConfirm();
    });
    return mask;
  }
}

let dialog: AutoPlayDialog | undefined;

/** Once confirmed, it isn't shown again before `closeAutoPlayDialog`. */
export function showAutoPlayDialog(): void {
  dialog ??= new AutoPlayDialog();
}

export function closeAutoPlayDialog(): void {
  dialog?.deleteDialog();
  dialog = undefined;
}

export function isAutoPlayDialogShown(): boolean {
  // False after a confirmation too, when the object is still there but its node is gone.
  return dialog?.isShown === true;
}

const joinedRooms = new Set<Room>();
innerEmitter.on(INNER_EVENT.JOIN_SUCCESS, ({ room }) => joinedRooms.add(room));
innerEmitter.on(INNER_EVENT.LEAVE_SUCCESS, ({ room }) => {
  joinedRooms.delete(room);
  // With two rooms joined, leaving one keeps the dialog as it is; leaving the second closes it and
  // lets it appear anew.
  if (joinedRooms.size === 0) closeAutoPlayDialog();
});

function getTexts(): typeof ENGLISH {
  return isLangChinese() ? CHINESE : ENGLISH;
}

function block(name: string, ...content: (Node | string)[]): HTMLElement {
  const element = document.createElement("div");
  // The name "mask" gives the class "qvmr_autoplay_mask".
  element.className = `${CLASS}_${name}`;
  // Strings are added as text nodes, so markup in them would be shown and not parsed.
  element.append(...content);
  return element;
}

function button(name: string, text: string, handleClick: () => void): HTMLElement {
  const element = document.createElement("button");
  element.type = "button";
  element.className = `${CLASS}_${name}`;
  element.textContent = text;
  element.addEventListener("click", handleClick);
  return element;
}

/** The report service learns what people want to know. */
function countFirstClick(log: string, element: HTMLElement): HTMLElement {
  // A listener apart from the button's own, so the button goes on working after the count: opening
  // the detail three times makes one report.
  element.addEventListener("click", () => eventLogger.uploadEvent({ log }), { once: true });
  return element;
}
