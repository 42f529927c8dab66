/** Where the actions menu opens, in pixels of the page. */
export interface ActionsMenuPosition {
  readonly top: number;
  readonly left?: number;
  /** The height of the row that the menu belongs to: near the page's end it opens above that row. */
  readonly conversationHeight?: number;
}
