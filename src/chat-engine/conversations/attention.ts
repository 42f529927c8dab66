import type { QEPStore } from "../store/store.ts";

/** Knows whether the user sees what comes into the open conversation, and keeps that in the store. */
export class Attention {
  private isEndInView = true;

  constructor(
    private readonly getStore: () => QEPStore,
    private readonly handleReturn: () => void,
  ) {
    if (typeof document === "undefined") return;

    for (const event of ["focus", "blur"]) window.addEventListener(event, this.update);
    document.addEventListener("visibilitychange", this.update);
  }

  /** A page without a message list sees what it opens. */
  handleEndInView(isInView: boolean): void {
    if (isInView === this.isEndInView) return;

    this.isEndInView = isInView;
    this.update();
  }

  readonly update = (): void => {
    const store = this.getStore();
    const isPresent = isPageAttended();
    const isSeen = isPresent && this.isEndInView;
    const wasSeen = store.getData("application", "isOpenChatSeen");
    store.update("application", "isUserPresent", isPresent);
    store.update("application", "isOpenChatSeen", isSeen);
    if (isSeen && !wasSeen) this.handleReturn();
  };
}

/** Outside a page there is nobody who could look away. */
function isPageAttended(): boolean {
  if (typeof document === "undefined") return true;
  return document.visibilityState === "visible" && document.hasFocus();
}
