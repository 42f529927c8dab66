/** A page that was opened by an ordinary navigation leaves without a word: the call engine says its own farewell. */
export function addPageUnloadHook(handler: (event: BeforeUnloadEvent) => unknown): void {
  if (typeof window === "undefined") return;

  window.addEventListener("beforeunload", (event) => {
    const [navigation] = performance.getEntriesByType("navigation");
    if ((navigation as PerformanceNavigationTiming | undefined)?.type !== "navigate")
      handler(event);
  });
}
