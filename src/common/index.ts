/** Small helpers that know nothing of chats or calls, each used by at least two rooms. */
export {};
