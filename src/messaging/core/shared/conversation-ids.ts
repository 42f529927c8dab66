/*
 * Tells from the prefixes of an ID what kind of conversation or group it belongs to, without
 * asking the service or the store.
 */
import { TYPES } from "../constants/public-types.ts";

const { COMMUNITY, TOPIC } = TYPES.GROUP_ID_PREFIX;

/** What the service writes in place of a peer whose account is gone. */
const CONVERSATIONS_WITH_NOBODY: readonly unknown[] = [
  `${TYPES.CONV_C2C}@OXR#ERROR`,
  `${TYPES.CONV_C2C}${TYPES.USER_NOT_FOUND}`,
];

export function isC2CConv(conversationID: unknown): boolean {
  return typeof conversationID === "string" && conversationID.startsWith(TYPES.CONV_C2C);
}

export function isGroupConv(conversationID: unknown): boolean {
  return typeof conversationID === "string" && conversationID.startsWith(TYPES.CONV_GROUP);
}

export function isCommunity({ type, groupID = "" }: { type?: string; groupID?: string }): boolean {
  const id = String(groupID);
  // The type alone suffices. Without it, the ID must have the community prefix and no topic part,
  // since a topic's ID begins with the same prefix.
  return type === TYPES.GRP_COMMUNITY || (id.startsWith(COMMUNITY) && !id.includes(TOPIC));
}

/** Takes a topic's ID or its conversation ID. */
export function isTopic(id: unknown): boolean {
  if (typeof id !== "string") return false;

  // Cuts off the prefix of a group conversation, so that both forms of the ID meet the same test.
  const groupID = id.startsWith(TYPES.CONV_GROUP) ? id.slice(TYPES.CONV_GROUP.length) : id;
  return groupID.startsWith(COMMUNITY) && groupID.includes(TOPIC);
}

export function isConversationWithNobody(conversationID: unknown): boolean {
  return CONVERSATIONS_WITH_NOBODY.includes(conversationID);
}
