/** What the messaging client and the messaging service say to each other: typed wire records and shared values. */
export * from "./commands.ts";
export * from "./configuration.ts";
export * from "./connection.ts";
export * from "./conversations.ts";
export * from "./error-codes.ts";
export * from "./friends.ts";
export * from "./history.ts";
export * from "./log-in.ts";
export * from "./message-records.ts";
export * from "./online-status.ts";
export * from "./profiles.ts";
export * from "./pushes.ts";
export * from "./remind-types.ts";
export * from "./sending.ts";
export * from "./shared-values.ts";
