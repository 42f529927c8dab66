/** Whoever goes on choosing within this time is searched for once. */
export const SEARCH_PAUSE_MS = 500;
