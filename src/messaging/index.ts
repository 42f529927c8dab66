/** The messaging client: connects, logs in, sends and receives, and keeps conversations, groups and friends. */
export {};
