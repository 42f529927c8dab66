/** The local service: accounts, messaging, file storage and media on one machine. */
export {};
