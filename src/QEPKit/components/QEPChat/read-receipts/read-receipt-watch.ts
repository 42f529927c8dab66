/** How much of a message must be in view to count as read. */
const SEEN_SHARE = 0.7;
const ROUNDING_PX = 1;

/**
 * Tells once about each message that the user has had in view. Browsers look at every watched element in every
 * frame, so messages are watched only while their block is in view.
 */
export class ReadReceiptWatch {
  private readonly toldIDs = new Set<string>();
  private readonly messageIDs = new Map<Element, string>();
  private readonly blocksInView = new Set<Element>();
  private list: HTMLElement | undefined;
  private blocks: IntersectionObserver | undefined;
  private items: IntersectionObserver | undefined;
  private readonly tallItems = new Map<Element, IntersectionObserver>();

  constructor(private readonly tell: (messageID: string) => void) {}

  /** Until then, and after a stop, it only gets to know the messages. */
  start(list: HTMLElement): void {
    this.stop();
    this.list = list;
    this.blocks = new IntersectionObserver((entries) => entries.forEach(this.handleBlock), {
      root: list,
    });
    this.items = this.watchItems([0, SEEN_SHARE]);
    for (const item of this.messageIDs.keys()) this.blocks.observe(blockOf(item));
  }

  stop(): void {
    for (const observer of [this.blocks, this.items, ...this.tallItems.values()]) {
      observer?.disconnect();
    }
    this.blocks = undefined;
    this.items = undefined;
    this.tallItems.clear();
    this.blocksInView.clear();
  }

  add(item: Element, messageID: string): void {
    if (this.toldIDs.has(messageID)) return;

    this.messageIDs.set(item, messageID);
    this.blocks?.observe(blockOf(item));
    if (this.blocksInView.has(blockOf(item))) this.items?.observe(item);
  }

  remove(item: Element): void {
    if (!this.messageIDs.delete(item)) return;
    this.items?.unobserve(item);
    this.tallItems.get(item)?.disconnect();
    this.tallItems.delete(item);
  }

  private readonly handleBlock = ({ target, isIntersecting }: IntersectionObserverEntry): void => {
    if (isIntersecting) this.blocksInView.add(target);
    else this.blocksInView.delete(target);

    for (const item of target.children) {
      if (isIntersecting && this.messageIDs.has(item)) this.items?.observe(item);
      else this.items?.unobserve(item);
    }
  };

  private watchItems(threshold: number[]): IntersectionObserver {
    return new IntersectionObserver((entries) => entries.forEach(this.handleItem), {
      root: this.list,
      threshold,
    });
  }

  private readonly handleItem = (entry: IntersectionObserverEntry): void => {
    const { target, isIntersecting, intersectionRect, boundingClientRect, rootBounds } = entry;
    const messageID = this.messageIDs.get(target);
    if (!isIntersecting || !rootBounds || messageID === undefined) return;

    // A long text never fits into the list: it counts when it fills as much of it.
    const { height } = boundingClientRect;
    const neededHeight = SEEN_SHARE * Math.min(height, rootBounds.height) - ROUNDING_PX;
    if (intersectionRect.height >= neededHeight) {
      this.remove(target);
      this.toldIDs.add(messageID);
      this.tell(messageID);
    } else if (height > rootBounds.height && !this.tallItems.has(target)) {
      const observer = this.watchItems([neededHeight / height]);
      observer.observe(target);
      this.tallItems.set(target, observer);
    }
  };
}

function blockOf(item: Element): Element {
  return item.parentElement ?? item;
}
