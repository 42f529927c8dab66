/** The real-time media client. */
export {};
