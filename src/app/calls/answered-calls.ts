import {
  isInvitation,
  payloadOf,
  QEPChatEngine,
  readCallSignaling,
  SignalingActionType,
  type ConversationModel,
} from "#chat-engine";

type Conversation = Pick<
  ConversationModel,
  "conversationID" | "type" | "unreadCount" | "lastMessage"
>;

const engine = QEPChatEngine.getInstance();

/** Whoever has talked or declined knows of the call: its lines don't wait to be read, as those of missed calls do. */
export function readAnsweredCalls(conversations: readonly Conversation[]): void {
  for (const conversation of conversations) {
    if (isAnsweredCallAllThatIsNew(conversation)) void read(conversation);
  }
}

/** A single unread message is then the invitation that was answered, or the last message itself. */
function isAnsweredCallAllThatIsNew({ type, unreadCount, lastMessage }: Conversation): boolean {
  if (unreadCount !== 1 || !lastMessage || lastMessage.isRevoked) return false;

  const isOwn = lastMessage.fromAccount === engine.getMyUserID();
  // A member could cover what somebody else has written with a call that doesn't count as unread.
  if (type === engine.TYPES.CONV_GROUP && !isOwn) return false;

  const signaling = readCallSignaling(payloadOf(lastMessage, engine.TYPES.MSG_CUSTOM)?.data);
  if (!signaling) return false;

  const { actionType, call } = signaling;
  switch (actionType) {
    case SignalingActionType.ACCEPT_INVITE:
      return true;
    case SignalingActionType.REJECT_INVITE:
      // Nobody is asked when the line is busy.
      return !call?.isBusy;
    default:
      // What people say only while they talk.
      return !isInvitation(call) && !isOwn;
  }
}

async function read({ conversationID }: Conversation): Promise<void> {
  try {
    await engine.QEPConversation.setMessageRead(conversationID, { isByItself: true });
  } catch (error) {
    console.warn("An answered call still counts as unread.", error);
  }
}
