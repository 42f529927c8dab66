import { TYPES } from "../core/constants/public-types.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import type { ChatResponse, GroupProfile } from "../records.ts";
import type { ChatConversation } from "./chat-conversation.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";
import { getC2CMessageRemindTypes, getGroupMessageRemindTypes } from "./remind-type-requests.ts";

/** There only when the Group plug-in is installed. */
interface GroupOperations {
  getGroupProfile?(options: { groupID: string }): Promise<ChatResponse<{ group: GroupProfile }>>;
}

/**
 * Fetches what a first message doesn't tell of its conversation: who or what the other side is, and how the
 * user wants to be reminded. Nobody waits for it. All people who write while a request is under way share the next one.
 */
export class NewConversations {
  private readonly userIDs = new Set<string>();
  private isAsking = false;

  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  complete(conversations: readonly ChatConversation[]): void {
    const groupIDs = getPartnerIDs(conversations, TYPES.CONV_GROUP);
    if (groupIDs.length > 0) void takeGroupProfiles(this.core, this.list, groupIDs);

    for (const userID of getPartnerIDs(conversations, TYPES.CONV_C2C)) this.userIDs.add(userID);
    if (!this.isAsking) void this.askForUsers();
  }

  reset(): void {
    this.userIDs.clear();
  }

  private async askForUsers(): Promise<void> {
    this.isAsking = true;
    try {
      while (this.userIDs.size > 0) {
        const userIDs = [...this.userIDs];
        this.userIDs.clear();
        await Promise.all([
          takeUserProfiles(this.core, this.list, userIDs),
          getC2CMessageRemindTypes(this.core, this.list, userIDs),
        ]);
      }
    } finally {
      this.isAsking = false;
    }
  }
}

/** The profile of a group as the Group plug-in asks for it, or nothing without that plug-in. */
export async function fetchGroupProfile(
  { apiMap }: PluginCore,
  groupID: string,
): Promise<GroupProfile | undefined> {
  const answer = await (apiMap as GroupOperations).getGroupProfile?.({ groupID });
  return answer?.data.group;
}

/** What the user calls a friend; empty for everybody else. */
export function getFriendRemark({ appStore }: PluginCore, userID: string): string {
  const friend = appStore.userStore.getFriend(userID) as { readonly remark?: string } | undefined;
  return friend?.remark ?? "";
}

async function takeUserProfiles(
  core: PluginCore,
  list: ConversationDataHandler,
  userIDList: readonly string[],
): Promise<void> {
  let isAnyChanged = false;
  try {
    const { data: profiles } = await core.user.userProfile.getUserProfile({ userIDList });
    for (const userProfile of profiles) {
      const { userID } = userProfile;
      const conversation = list.getLocalConversation(`${TYPES.CONV_C2C}${userID}`);
      if (!conversation) continue;

      Object.assign(conversation, { userProfile, remark: getFriendRemark(core, userID) });
      isAnyChanged = true;
    }
  } catch (error) {
    core.ssoLog.debug("_updateC2CConversation", safeStringify(error));
  }
  if (isAnyChanged) list.emitConversationListUpdate();
}

async function takeGroupProfiles(
  core: PluginCore,
  list: ConversationDataHandler,
  groupIDs: readonly string[],
): Promise<void> {
  let isAnyChanged = false;
  const withoutRemindType = new Set(groupIDs);
  const takeProfile = async (groupID: string) => {
    const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
    const conversation = list.getLocalConversation(conversationID);
    if (!conversation) return;

    const known = core.appStore.groupStore.getGroup(groupID);
    if (known) {
      conversation.groupProfile = known;
      isAnyChanged = true;
    }
    // The Group plug-in puts what it fetches into the conversation by itself.
    if (conversation.getProfileCompleted()) return;

    const remindType = (await fetchGroupProfile(core, groupID))?.selfInfo.messageRemindType;
    if (!remindType) return;

    withoutRemindType.delete(groupID);
    list.patchMessageRemindType([conversationID], remindType);
  };

  try {
    await Promise.all(groupIDs.map(takeProfile));
  } catch (error) {
    core.ssoLog.debug("_updateGroupConversation", safeStringify(error));
    return;
  }
  void getGroupMessageRemindTypes(core, list, [...withoutRemindType]);
  if (isAnyChanged) list.emitConversationListUpdate();
}

function getPartnerIDs(
  conversations: readonly ChatConversation[],
  type: typeof TYPES.CONV_C2C | typeof TYPES.CONV_GROUP,
): string[] {
  return conversations
    .filter((conversation) => conversation.type === type)
    .map(({ conversationID }) => conversationID.slice(type.length));
}
