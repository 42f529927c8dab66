/** Where the actions menu opens, in pixels of the page. */
export interface ActionsMenuPosition {
  readonly top: number;
  readonly left?: number;
  /** The height of the row that the menu belongs to: near the page's end it opens above that row. */
  readonly conversationHeight?: number;
}

export function menuTop(
  { top, conversationHeight = 0 }: ActionsMenuPosition,
  menuHeight: number,
  pageHeight: number,
): number {
  return top + menuHeight > pageHeight ? top - conversationHeight - menuHeight : top;
}
