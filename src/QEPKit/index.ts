/** The chat, conversation, contact, search and group screens. */
export {};
