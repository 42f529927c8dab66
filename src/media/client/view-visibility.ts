/** How long views may come and go before that counts. */
const SETTLING_MS = 200;

/** Tells whether any of some elements is on the screen. */
export class ViewVisibility {
  private readonly visibleViews = new Map<Element, boolean>();
  private readonly observer: IntersectionObserver;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly root: HTMLElement | undefined,
    private readonly tell: (isAnyVisible: boolean) => void,
    private readonly log: { info(text: string): void },
  ) {
    this.observer = new IntersectionObserver((entries) => this.handleEntries(entries), { root });
  }

  /** New views count as visible until they are seen not to be. */
  observe(views: readonly HTMLElement[]): void {
    for (const view of this.visibleViews.keys()) {
      if (views.includes(view as HTMLElement)) continue;
      this.observer.unobserve(view);
      this.visibleViews.delete(view);
    }
    for (const view of views) {
      this.visibleViews.set(view, true);
      this.observer.observe(view);
    }
    for (const { target, isIntersecting } of this.observer.takeRecords()) {
      this.visibleViews.set(target, isIntersecting);
    }
  }

  disconnect(): void {
    clearTimeout(this.timer);
    this.observer.disconnect();
  }

  private handleEntries(entries: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of entries) {
      this.visibleViews.set(target, isIntersecting);
      this.log.info(`view ${target.id} is${isIntersecting ? "" : " not"} visible`);
    }
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.tell([...this.visibleViews.values()].includes(true));
    }, SETTLING_MS);
  }
}
