import { Holds } from "./holds.ts";

/** A view that is scrolled to the end can be a fraction of a pixel away from it. */
const END_TOLERANCE_PX = 2;
/** The click of a press comes after its release, and may be the first of two. */
const AFTER_PRESS_MS = 300;
const READING_BACK_MS = 5_000;

/**
 * What keeps others from moving the view: an open panel beside a message, the choice of messages to forward, a finger on
 * them, its click that is yet to come, and that the user has scrolled back.
 */
type Hold = "panel" | "choice" | "press" | "click" | "reading back";

interface ScrollListener {
  /** Where the newest messages are missing, the end of the list is a place like any other. */
  isEndMissing(): boolean;
  handleEndInView(isInView: boolean): void;
  /** After each scroll, and whenever something has grown or shrunk. */
  handleMove(): void;
}

/**
 * Keeps what the user reads in its place. At the end of the list the view stays there, whatever grows or
 * shrinks: the messages, the list itself. Each correction is made before the frame is painted.
 */
export class ScrollPosition {
  /** The view belongs at the end, and goes there as soon as nothing holds it. */
  private isFollowing = true;
  /** The user has left the end, and hasn't been there since. */
  private hasScrolledBack = false;
  private readonly holds = new Holds<Hold>(() => {
    // By now the newest message may be far away.
    if (this.hasScrolledBack && isFarFromEnd(this.list)) this.isFollowing = false;
    this.keepView();
  });
  private placePanel?: () => void;
  /** How the view stood when it was last looked at. */
  private last = { top: 0, height: 0, isAtEnd: true };
  /** The first message that begins in view, and where. */
  private reading?: { readonly message: Element; readonly top: number };
  private readonly sizes = new ResizeObserver(() => this.keepView());

  constructor(
    private readonly list: HTMLElement,
    private readonly content: HTMLElement,
    private readonly listener: ScrollListener,
  ) {
    list.addEventListener("scroll", this.judge, { passive: true });
    list.addEventListener("pointerdown", this.handlePress);
    this.sizes.observe(list);
    this.sizes.observe(content);
  }

  stop(): void {
    this.list.removeEventListener("scroll", this.judge);
    this.list.removeEventListener("pointerdown", this.handlePress);
    this.sizes.disconnect();
    this.listener.handleEndInView(true);
  }

  /** From now on only the user moves the view. */
  hold(reason: Hold, durationMs?: number): void {
    // Few messages stand at the bottom, from where the next would push them up.
    const isShort = !this.holds.isAny && this.list.scrollHeight <= this.list.clientHeight;
    const first = this.list.firstElementChild as HTMLElement;
    if (isShort) this.list.style.paddingTop = `${first.offsetTop}px`;
    this.holds.add(reason, durationMs);
  }

  release(reason: Hold): void {
    this.holds.remove(reason);
  }

  /**
   * A panel beside a message scrolls with the list, and must stand still even where messages grow. Without `place`, which
   * brings it beside its message again, there is none.
   */
  handlePanel(place?: () => void): void {
    this.placePanel = place;
    this.list.style.overflowAnchor = place ? "none" : "";
    if (place) this.hold("panel");
    else this.release("panel");
  }

  /** Goes to the end with the next frame, in which new messages are there. Some the user has waited for. */
  followEnd(isAwaited: boolean): void {
    if (isAwaited) for (const reason of ["press", "reading back"] as const) this.release(reason);
    this.isFollowing = true;
    requestAnimationFrame(() => this.keepView());
  }

  /** Whatever holds the view: the user has asked for it. */
  goToEnd(): void {
    this.release("reading back");
    this.isFollowing = true;
    this.list.scrollTop = this.list.scrollHeight;
    this.noteView();
    this.tell();
  }

  /** Moves as little as needed, and at once: the way there can be hundreds of messages long. */
  showMessage(messageID: string): void {
    this.isFollowing = false;
    document.getElementById(`qep-${messageID}`)?.scrollIntoView({ block: "nearest" });
    this.judge();
  }

  /** Whether the view stands at the newest message. */
  readonly judge = (): void => {
    // New messages may already be there when a scroll is told: only a move upwards leaves the end. A list that has grown or
    // shrunk has moved by itself.
    const { scrollTop, clientHeight } = this.list;
    const isMovedBack = scrollTop < this.last.top && clientHeight === this.last.height;
    if (this.isAtEnd) {
      this.release("reading back");
      this.isFollowing = !this.listener.isEndMissing();
    } else if (isMovedBack) {
      this.isFollowing = false;
      this.hasScrolledBack = true;
      this.hold("reading back", this.holds.has("press") ? undefined : READING_BACK_MS);
    }
    this.noteView();
    this.noteReading();
    this.tell();
  };

  /**
   * Called before messages are put in front; the answer is called when they stand there. Browsers that keep the
   * view by themselves don't do so at the very top.
   */
  holdView(): () => void {
    const first = this.content.firstElementChild;
    const bottom = first?.getBoundingClientRect().bottom ?? 0;
    return () => {
      if (first?.isConnected) {
        this.list.scrollTop += first.getBoundingClientRect().bottom - bottom;
        this.placePanel?.();
      }
    };
  }

  private get isAtEnd(): boolean {
    const { scrollTop, clientHeight, scrollHeight } = this.list;
    return scrollTop + clientHeight >= scrollHeight - END_TOLERANCE_PX;
  }

  private readonly handlePress = ({ target, pointerType, button }: PointerEvent): void => {
    // Browsers don't tell when a scrollbar is released, nor a button that has opened their own menu.
    if (pointerType === "mouse" && (target === this.list || button !== 0)) return;

    this.hold("press");
    const ending = new AbortController();
    const end = (): void => {
      ending.abort();
      this.hold("click", AFTER_PRESS_MS);
      if (this.holds.has("reading back")) this.hold("reading back", READING_BACK_MS);
      this.release("press");
    };
    // A finger that scrolls is no pointer any more. What it touched hears of its end, even when that is gone.
    const [place, names] =
      pointerType === "touch"
        ? [target!, ["touchend", "touchcancel"]]
        : [window, ["pointerup", "pointercancel"]];
    for (const name of names) {
      place.addEventListener(name, end, { passive: true, signal: ending.signal });
    }
  };

  private keepView(): void {
    // The user may have left the chat meanwhile.
    if (!this.list.isConnected) return;

    // Tools that come or go below the messages cover none, whatever holds the view.
    const isMadeRoomFor = this.last.isAtEnd && this.list.clientHeight !== this.last.height;
    const isFree = this.isFollowing && !this.holds.isAny;
    if (isFree) this.list.style.paddingTop = "";
    if (isFree || (this.isFollowing && isMadeRoomFor)) {
      this.list.scrollTop = this.list.scrollHeight;
    } else {
      this.keepReading();
    }
    // The user may scroll up before the browser tells of this move.
    this.noteView();
    this.tell();
  }

  private noteView(): void {
    const { scrollTop: top, clientHeight: height } = this.list;
    this.last = { top, height, isAtEnd: this.isAtEnd };
    if (this.last.isAtEnd) this.hasScrolledBack = false;
  }

  /** Safari doesn't keep the view by itself when something above it grows, such as by a reaction. */
  private noteReading(): void {
    if (CSS.supports("overflow-anchor: auto")) return;

    const isBelowTop = (edge: "top" | "bottom") => (element: Element | null) =>
      element !== null && this.placeOf(element)[edge] >= 0;
    const block = [...this.content.children].find(isBelowTop("bottom"));
    const candidates = block ? [...block.children, block.nextElementSibling] : [];
    const message = candidates.find(isBelowTop("top"));
    this.reading = message ? { message, top: this.placeOf(message).top } : undefined;
  }

  private keepReading(): void {
    if (this.holds.has("panel") || !this.reading?.message.isConnected) return;
    this.list.scrollTop += this.placeOf(this.reading.message).top - this.reading.top;
  }

  private placeOf(element: Element): { readonly top: number; readonly bottom: number } {
    const start = this.list.getBoundingClientRect().top;
    const { top, bottom } = element.getBoundingClientRect();
    return { top: top - start, bottom: bottom - start };
  }

  private tell(): void {
    // A list that another tab of the screen covers has no height.
    const isSeen = this.list.clientHeight > 0 && (!this.holds.isAny || this.isAtEnd);
    this.listener.handleEndInView(this.isFollowing && isSeen);
    this.listener.handleMove();
  }
}

/** By more than a screen. */
export function isFarFromEnd({ scrollHeight, scrollTop, clientHeight }: Element): boolean {
  return scrollHeight - scrollTop > 2 * clientHeight;
}
