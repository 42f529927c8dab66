import { UploadFileType } from "./uploads.ts";

/*
 * What the service takes at most. Clients keep to it by themselves, so that nobody waits for a refusal.
 */

export const MEGABYTE = 1024 * 1024;

/** Whoever sends a longer one loses the connection. */
export const MAX_FRAME_BYTES = MEGABYTE;

/** A message's elements as JSON. Readers get hundreds at once: files and long forwards travel beside them. */
export const MAX_MESSAGE_BYTES = 12 * 1024;

export const MAX_FILE_BYTES = {
  [UploadFileType.IMAGE]: 20 * MEGABYTE,
  [UploadFileType.VIDEO]: 100 * MEGABYTE,
  [UploadFileType.AUDIO]: 20 * MEGABYTE,
  [UploadFileType.FILE]: 100 * MEGABYTE,
} as const satisfies Record<UploadFileType, number>;

/** Whoever creates a group may ask for fewer. */
export const MAX_GROUP_MEMBERS = 6000;
export const MAX_COMMUNITY_MEMBERS = 100_000;
/** A group message may be meant for so many members alone. */
export const MAX_CHOSEN_RECEIVERS = 50;
export const MAX_DELETED_MESSAGES = 30;
/** Whose reactions are asked for at once. */
export const MAX_MESSAGES_WITH_REACTIONS = 100;
/** A summary names the first of those who reacted; whoever wants all of them asks page by page. */
export const MAX_USERS_IN_SUMMARY = 10;
/** Of those who reacted to a message or have read it. */
export const MAX_USERS_PER_PAGE = 100;

export const MAX_DELETED_CONVERSATIONS = 100;
export const MAX_MUTED_PEERS = 30;

export const MAX_NAMED_MEMBERS = 50;
export const MAX_REMOVED_MEMBERS = 20;

export const MAX_ASKED_PROFILES = 100;
export const MAX_ASKED_STATUSES = 500;
export const MAX_SUBSCRIBED_USERS = 100;

/** In a search, whatever for. It names at most as many senders. */
export const MAX_KEYWORDS = 5;
export const MAX_FOUND_PER_PAGE = 100;
