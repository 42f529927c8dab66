export type View = string | HTMLElement;

/** The element, or the one with that ID. */
export function getContainerFromElement(view: View): HTMLElement | null {
  return typeof view === "string" ? document.getElementById(view) : view;
}

/** The elements that a view argument names; what isn't on the page is left out. */
export function getViewListFromView(view?: View | readonly View[] | null): HTMLElement[] {
  if (!view) return [];

  const views = typeof view === "string" || view instanceof HTMLElement ? [view] : view;
  return views.map(getContainerFromElement).filter((element) => element !== null);
}
