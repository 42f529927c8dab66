/*
 * Pins and unpins messages of a group and lists the pinned ones. For the list, the service's
 * answer supplies sequences and pinners; the messages come from the local lists where possible and
 * otherwise from the history. The pinners' profiles are looked up meanwhile and joined to the
 * messages at the end. No pins are kept between calls, so each listing asks the service again.
 */
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatResponse, UserProfile } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import { refuseUnstored } from "./unstored-messages.ts";

/** Fetches exactly the messages that are named. */
const GET_BY_SEQUENCES = 3;

/** The messages that members have put above the chat of a group. The service alone knows which. */
export class PinnedMessages {
  constructor(private readonly core: PluginCore) {}

  async pinGroupMessage({
    groupID: GroupId,
    message,
    isPinned,
  }: {
    readonly groupID: string;
    readonly message: ChatMessage;
    readonly isPinned: boolean;
  }): Promise<ChatResponse<object>> {
    const { buildAndSendPacket, getCurrentUserID } = this.core.common;
    const userID = getCurrentUserID();
    const { sequence: MsgSeq } = message;
    try {
      // Inside the try, so that what this throws reaches the caller as an error of pinGroupMessage
      // too, and nothing is sent.
      refuseUnstored(message);
      await (isPinned
        ? buildAndSendPacket({
            servcmd: "group_open_http_svc.pin_message",
            data: { GroupId, MsgSeq, Pinner_Account: userID },
          })
        : buildAndSendPacket({
            servcmd: "group_open_http_svc.unpin_message",
            data: { GroupId, MsgSeq, UnPinner_Account: userID },
          }));
    } catch (error) {
      throw toChatError("pinGroupMessage", error);
    }
    return { code: 0, data: {} };
  }

  /** Oldest first, each with who has pinned it. */
  async getPinnedGroupMessageList(
    groupID: string,
  ): Promise<ChatResponse<{ messageList: ChatMessage[] }>> {
    const { PinnedMsgList: pins = [] } = await this.core.common.buildAndSendPacket({
      servcmd: "group_open_http_svc.get_pinned_messages",
      data: { GroupId: groupID },
    });
    if (pins.length === 0) return { code: 0, data: { messageList: [] } };

    // Keyed by sequence, so a sequence that is listed twice is looked up once, with its last
    // pinner.
    const pinners = new Map(pins.map((pin) => [pin.MsgSeq, pin.Pinner_Account]));
    // Neither lookup needs the other's result, so they run side by side; if one fails, the whole
    // call fails.
    const [messageList, { data: profiles }] = await Promise.all([
      this.findMessages(`${TYPES.CONV_GROUP}${groupID}`, [...pinners.keys()]),
      this.core.user.userProfile.getUserProfile({ userIDList: [...new Set(pinners.values())] }),
    ]);
    for (const message of messageList) {
      message.pinnerInfo = describe(pinners.get(message.sequence) ?? "", profiles);
    }
    messageList.sort((one, other) => one.sequence - other.sequence);
    return { code: 0, data: { messageList } };
  }

  private async findMessages(
    conversationID: string,
    sequences: readonly number[],
  ): Promise<ChatMessage[]> {
    const { messageDataHandler, messageHistory } = this.core.message;
    const local = [
      ...messageDataHandler.getLocalMessageList(conversationID),
      ...messageDataHandler.getSparseMessageList(conversationID),
    ];
    // A sequence without a match adds an empty array, which flatMap drops. Where both local lists
    // hold a sequence, the first list wins.
    const held = sequences.flatMap(
      (wanted) =>
        local.find((message) => message.sequence === wanted && !message._onlineOnlyFlag) ?? [],
    );
    const heldSequences = new Set(held.map(({ sequence }) => sequence));
    // With 5, 7 and 9 wanted and 5 and 9 held, only 7 is requested.
    const messageSequenceList = sequences.filter((sequence) => !heldSequences.has(sequence));
    if (messageSequenceList.length === 0) return held;

    const page = await messageHistory.getGroupRoamingMessagesByAnchor({
      conversationID,
      count: messageSequenceList.length,
      messageSequenceList,
      getType: GET_BY_SEQUENCES,
    });
    // Held messages come before fetched ones, such as 5, 9, 7, which is why the caller sorts.
    return [...held, ...(page?.messageList ?? [])];
  }
}

function describe(userID: string, profiles: readonly UserProfile[]) {
  const { nick = "", avatar = "" } = profiles.find((profile) => profile.userID === userID) ?? {};
  return { userID, nick, avatar };
}
