import type { PluginCore } from "../core/plugin-services.ts";
import type { RevokedMessage } from "../core/stores/conversation-store.ts";
import { safeStringify } from "../core/utils/safe-json.ts";

interface Revocation {
  readonly conversationID: string;
  readonly sequence: number;
  readonly random: number;
  readonly revoker: string;
  readonly reason?: string;
  readonly from?: string;
  readonly time?: number;
  readonly tinyID?: string;
  readonly clientTime?: number;
  /** Whether it was unread, if the service says so. False as well when it has counted the unread messages since. */
  readonly isUnread?: boolean;
}

/** Marks a message as revoked wherever it is held. When it isn't, the answer is what is known of it. */
export function revokeLocally(core: PluginCore, revocation: Revocation): RevokedMessage {
  const { isUnread, revoker, reason = "" } = revocation;
  const { messageDataHandler } = core.message;
  // A message that is held knows by itself whether it was unread.
  const updateUnreadCount = isUnread !== false;
  const held = messageDataHandler.revokeMessage({ ...revocation, updateUnreadCount });
  const revoked: RevokedMessage = Object.assign(held ?? describe(revocation), {
    revoker,
    revokeReason: reason,
    revokerInfo: { userID: revoker, nick: "", avatar: "" },
  });
  // The store of messages tells only of those that it has, and the last one of a conversation may be another.
  if (!held || !messageDataHandler.isInMessageList(held)) {
    core.appStore.conversationStore.showRevokedMessage(revoked, { isUnread });
  }
  return revoked;
}

/** Adds what the revokers are called. Without an answer the messages stay as they are. */
export async function nameRevokers(
  { user, ssoLog }: PluginCore,
  messages: readonly RevokedMessage[],
): Promise<void> {
  const userIDList = [...new Set(messages.map(({ revoker = "" }) => revoker))].filter(Boolean);
  if (userIDList.length === 0) return;

  try {
    const { data: profiles } = await user.userProfile.getUserProfile({ userIDList });
    for (const message of messages) {
      const profile = profiles.find(({ userID }) => userID === message.revoker);
      if (!profile) continue;

      const { userID, nick, avatar } = profile;
      message.revokerInfo = { userID, nick, avatar };
    }
  } catch (error) {
    ssoLog.debug("nameRevokers", safeStringify(error));
  }
}

function describe({
  conversationID,
  sequence,
  from,
  time,
  tinyID,
  clientTime,
  random,
}: Revocation): RevokedMessage {
  const message = { conversationID, sequence, ...(from && { from }), ...(time && { time }) };
  return tinyID && clientTime && random
    ? { ...message, ID: `${tinyID}-${clientTime}-${random}` }
    : message;
}
