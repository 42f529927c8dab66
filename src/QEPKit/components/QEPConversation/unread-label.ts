const MOST_COUNTED = 99;

/** "99+" stands for all that nobody counts any more. */
export function unreadLabel(count: number): string {
  return count > MOST_COUNTED ? `${MOST_COUNTED}+` : String(count);
}
