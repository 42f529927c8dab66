/** What the media client and the media service say to each other: commands, numbers, codes and records. */
export * from "./abilities.ts";
export * from "./answer-codes.ts";
export * from "./commands.ts";
export * from "./frames.ts";
export * from "./limits.ts";
export * from "./publishing.ts";
export * from "./pushes.ts";
export * from "./rooms.ts";
export * from "./schedule.ts";
export * from "./shared-values.ts";
export * from "./subscribing.ts";
