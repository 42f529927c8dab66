/** A view that is scrolled to the end can be a fraction of a pixel away from it. */
const END_TOLERANCE_PX = 2;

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
  private isAtEnd = true;
  private lastTop = 0;
  /** The first message that begins in view, and where. */
  private reading?: { readonly message: Element; readonly top: number };
  private readonly sizes = new ResizeObserver(() => {
    this.keepEnd();
    this.keepReading();
    this.tell();
  });

  constructor(
    private readonly list: HTMLElement,
    private readonly content: HTMLElement,
    private readonly listener: ScrollListener,
  ) {
    list.addEventListener("scroll", this.judge, { passive: true });
    this.sizes.observe(list);
    this.sizes.observe(content);
  }

  stop(): void {
    this.list.removeEventListener("scroll", this.judge);
    this.sizes.disconnect();
    this.listener.handleEndInView(true);
  }

  /** Goes to the end with the next frame, in which new messages are there. */
  followEnd(): void {
    this.isAtEnd = true;
    requestAnimationFrame(() => {
      this.keepEnd();
      this.tell();
    });
  }

  goToEnd(): void {
    this.isAtEnd = true;
    this.keepEnd();
    this.tell();
  }

  /** Moves as little as needed, and at once: the way there can be hundreds of messages long. */
  showMessage(messageID: string): void {
    this.isAtEnd = false;
    document.getElementById(`qep-${messageID}`)?.scrollIntoView({ block: "nearest" });
    this.judge();
  }

  /** Whether the view stands at the newest message. */
  readonly judge = (): void => {
    const { scrollTop, clientHeight, scrollHeight } = this.list;
    // New messages may already be there when a scroll is told: only a move upwards leaves the end.
    if (scrollTop < this.lastTop) this.isAtEnd = false;
    if (scrollTop + clientHeight >= scrollHeight - END_TOLERANCE_PX) {
      this.isAtEnd = !this.listener.isEndMissing();
    }
    this.lastTop = scrollTop;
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
      }
    };
  }

  private keepEnd(): void {
    if (!this.isAtEnd) return;

    this.list.scrollTop = this.list.scrollHeight;
    // The user may scroll up before the browser tells of this move.
    this.lastTop = this.list.scrollTop;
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
    if (this.isAtEnd || !this.reading?.message.isConnected) return;
    this.list.scrollTop += this.placeOf(this.reading.message).top - this.reading.top;
  }

  private placeOf(element: Element): { readonly top: number; readonly bottom: number } {
    const start = this.list.getBoundingClientRect().top;
    const { top, bottom } = element.getBoundingClientRect();
    return { top: top - start, bottom: bottom - start };
  }

  private tell(): void {
    // A list that another tab of the screen covers has no height.
    this.listener.handleEndInView(this.isAtEnd && this.list.clientHeight > 0);
    this.listener.handleMove();
  }
}
