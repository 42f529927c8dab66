/*
 * Answers with a conversation whose profile is filled in, asking for the profile only if it has
 * not been completed before. One-to-one conversations and groups take separate paths to their
 * data, and both end in the same step, which looks at the list again after the wait and decides
 * whether to update, append or merely return. Remind types are asked for last, and only for a
 * conversation that was not on the list at the start.
 */
import { TYPES } from "../core/constants/public-types.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isC2CConv } from "../core/shared/conversation-ids.ts";
import type { ChatResponse } from "../records.ts";
import { ChatConversation } from "./chat-conversation.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";
import { fetchGroupProfile, getFriendRemark } from "./new-conversations.ts";
import { CONVERSATION_ERROR } from "./plugin-errors.ts";
import { getC2CMessageRemindTypes, getGroupMessageRemindTypes } from "./remind-type-requests.ts";

/**
 * Gives one conversation with its user's or group's profile. One that is not on the list yet comes onto it. Loaded when
 * somebody begins a chat.
 */
export class GetConversationProfile {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  async getConversationProfile(
    conversationID: string,
  ): Promise<ChatResponse<{ conversation: ChatConversation }>> {
    const known = this.list.getLocalConversation(conversationID);
    // The system conversation has no user or group to look up, so it is returned as the list has
    // it, which may be undefined.
    if (conversationID === TYPES.CONV_SYSTEM || known?.getProfileCompleted()) {
      return { code: 0, data: { conversation: known as ChatConversation } };
    }

    const conversation = isC2CConv(conversationID)
      ? await this.completeOneToOne(conversationID, known)
      : await this.completeGroup(conversationID, known);
    return { code: 0, data: { conversation } };
  }

  private async completeOneToOne(
    conversationID: string,
    known: ChatConversation | undefined,
  ): Promise<ChatConversation> {
    const userID = conversationID.slice(TYPES.CONV_C2C.length);
    const { data } = await this.core.user.userProfile.getUserProfile({ userIDList: [userID] });
    const [userProfile] = data;
    // An unknown user ends the call here, before anything has been put on the list.
    if (!userProfile) {
      const functionName = "getConversationProfile";
      const code = CONVERSATION_ERROR.USER_OR_GRP_NOT_FOUND;
      throw new this.core.common.ChatError({ functionName, code });
    }

    const remark = getFriendRemark(this.core, userID);
    // The remark is left out rather than set to undefined, because these fields are assigned over
    // a conversation that may already hold one.
    const fields = remark ? { userProfile, remark } : { userProfile };
    const conversation =
      known ?? new ChatConversation({ conversationID, type: TYPES.CONV_C2C, ...fields });
    const kept = this.keep(conversation, fields, !known);
    if (!known) await getC2CMessageRemindTypes(this.core, this.list, [userID]);
    return kept;
  }

  /** A group that the user is no member of gives a bare conversation, which does not come onto the list. */
  private async completeGroup(
    conversationID: string,
    known: ChatConversation | undefined,
  ): Promise<ChatConversation> {
    const conversation = known ?? new ChatConversation({ conversationID, type: TYPES.CONV_GROUP });
    const groupID = conversationID.slice(TYPES.CONV_GROUP.length);
    const joinedGroup = this.core.appStore.groupStore.getGroup(groupID);
    // Returns before the profile is marked as completed, so a later call looks again, for instance
    // after the user has joined.
    if (!joinedGroup) return conversation;

    // The joined group's own record stands in when the fetch gives nothing.
    const groupProfile = (await fetchGroupProfile(this.core, groupID)) ?? joinedGroup;
    const kept = this.keep(conversation, { groupProfile }, !known);
    if (!known && groupProfile.type !== TYPES.GRP_AVCHATROOM) {
      await getGroupMessageRemindTypes(this.core, this.list, [groupID]);
    }
    return kept;
  }

  /** While the profile was on its way a message may have brought the conversation onto the list. */
  private keep(
    conversation: ChatConversation,
    fields: Partial<ChatConversation>,
    isNew: boolean,
  ): ChatConversation {
    const { conversationID } = conversation;
    // The list has to be read again here, since the callers looked before their wait. A
    // conversation found now wins over the one built by the caller and gets the fields through the
    // store. One that was known but has left the list meanwhile is completed and returned, yet not
    // put back.
    const listed = this.list.getLocalConversation(conversationID);
    const kept = listed ?? Object.assign(conversation, fields);
    kept.setProfileCompleted();
    if (listed) this.core.appStore.conversationStore.updateConversation(conversationID, fields);
    else if (isNew) this.list.appendToPinnedConversation(kept);
    return kept;
  }
}
