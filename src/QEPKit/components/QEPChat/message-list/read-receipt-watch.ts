/** How much of a message must be in view to count as read. */
const SEEN_SHARE = 0.7;
const ROUNDING_PX = 1;

/** Tells once about each message that the user has had in view. */
export class ReadReceiptWatch {
  private readonly toldIDs = new Set<string>();
  private readonly messageIDs = new Map<Element, string>();
  private observers: IntersectionObserver[] = [];
  private list: HTMLElement | undefined;

  constructor(private readonly tell: (messageID: string) => void) {}

  /** Until then, and after a stop, it only gets to know the messages. */
  start(list: HTMLElement): void {
    this.stop();
    this.list = list;
    this.observers = [this.observe([0, SEEN_SHARE], [...this.messageIDs.keys()])];
  }

  stop(): void {
    for (const observer of this.observers) observer.disconnect();
    this.observers = [];
  }

  add(item: Element, messageID: string): void {
    if (this.toldIDs.has(messageID)) return;

    this.messageIDs.set(item, messageID);
    this.observers[0]?.observe(item);
  }

  remove(item: Element): void {
    this.messageIDs.delete(item);
    for (const observer of this.observers) observer.unobserve(item);
  }

  private observe(threshold: number[], items: readonly Element[]): IntersectionObserver {
    const observer = new IntersectionObserver(
      (entries) => {
        for (const entry of entries) this.handleView(entry, observer);
      },
      { root: this.list, threshold },
    );
    for (const item of items) observer.observe(item);
    return observer;
  }

  private handleView(entry: IntersectionObserverEntry, observer: IntersectionObserver): void {
    const { target, isIntersecting, intersectionRect, boundingClientRect, rootBounds } = entry;
    const messageID = this.messageIDs.get(target);
    if (!isIntersecting || !rootBounds || messageID === undefined) return;

    // A long text never fits into the list: it counts when it fills as much of it.
    const neededHeight = SEEN_SHARE * Math.min(boundingClientRect.height, rootBounds.height);
    if (intersectionRect.height >= neededHeight - ROUNDING_PX) {
      this.remove(target);
      this.toldIDs.add(messageID);
      this.tell(messageID);
    } else if (observer === this.observers[0] && boundingClientRect.height > rootBounds.height) {
      observer.unobserve(target);
      this.observers.push(this.observe([neededHeight / boundingClientRect.height], [target]));
    }
  }
}
