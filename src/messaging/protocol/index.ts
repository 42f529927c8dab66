/** What the messaging client and the messaging service say to each other: typed wire records and shared values. */
export {};
