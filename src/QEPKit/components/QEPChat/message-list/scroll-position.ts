/** A view that is scrolled to the end can be a fraction of a pixel away from it. */
const END_TOLERANCE_PX = 2;

/**
 * Keeps what the user reads in its place. At the end of the list the view stays there, whatever grows or
 * shrinks: the messages, the list itself. Each correction is made before the frame is painted.
 */
export class ScrollPosition {
  private isAtEnd = true;
  private lastTop = 0;
  private readonly sizes = new ResizeObserver(() => {
    this.keepEnd();
    this.tellEnd();
  });

  constructor(
    private readonly list: HTMLElement,
    private readonly content: HTMLElement,
    private readonly handleEndInView: (isInView: boolean) => void,
  ) {
    list.addEventListener("scroll", this.handleScroll, { passive: true });
    this.sizes.observe(list);
    this.sizes.observe(content);
  }

  stop(): void {
    this.list.removeEventListener("scroll", this.handleScroll);
    this.sizes.disconnect();
    this.handleEndInView(true);
  }

  /** Goes to the end with the next frame, in which new messages are there. */
  followEnd(): void {
    this.isAtEnd = true;
    requestAnimationFrame(() => {
      this.keepEnd();
      this.tellEnd();
    });
  }

  goToEnd(): void {
    this.isAtEnd = true;
    this.keepEnd();
    this.tellEnd();
  }

  /** Moves as little as needed. */
  showMessage(messageID: string): void {
    this.isAtEnd = false;
    this.tellEnd();
    const item = document.getElementById(`qep-${messageID}`);
    const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    item?.scrollIntoView({ behavior: isCalm ? "auto" : "smooth", block: "nearest" });
  }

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
    if (this.isAtEnd) this.list.scrollTop = this.list.scrollHeight;
  }

  /** New messages may already be there when a scroll is told: only a move upwards leaves the end. */
  private readonly handleScroll = (): void => {
    const { scrollTop, clientHeight, scrollHeight } = this.list;
    if (scrollTop < this.lastTop) this.isAtEnd = false;
    if (scrollTop + clientHeight >= scrollHeight - END_TOLERANCE_PX) this.isAtEnd = true;
    this.lastTop = scrollTop;
    this.tellEnd();
  };

  /** A list that another tab of the screen covers has no height. */
  private tellEnd(): void {
    this.handleEndInView(this.isAtEnd && this.list.clientHeight > 0);
  }
}
