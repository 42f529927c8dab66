/*
 * Fetches remind types from the service and patches them into the conversation list, one
 * conversation for each entry of the answer. Errors are logged and not passed on, so the promises
 * resolve either way and a caller cannot tell a failure from an empty answer.
 */
import { TYPES } from "../core/constants/public-types.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { toRemindType } from "../core/shared/remind-types.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";

/** Brings the remind types of these users' conversations into the list. A failure leaves them as they are. */
export async function getC2CMessageRemindTypes(
  { common, ssoLog }: PluginCore,
  list: ConversationDataHandler,
  userIDs: readonly string[],
): Promise<void> {
  try {
    const { MuteNotificationsList: types } = await common.buildAndSendPacket({
      servcmd: "openim.get_c2c_peer_mute_notifications",
      data: { To_Account: common.getCurrentUserID(), Peer_Account: [...userIDs] },
    });
    // One-to-one types arrive as numbers and are translated first, whereas a group's `MsgFlag`
    // goes into the list as it comes.
    for (const { Peer_Account: userID, MuteNotifications: number } of types ?? []) {
      list.patchMessageRemindType([`${TYPES.CONV_C2C}${userID}`], toRemindType(number));
    }
  } catch (error) {
    ssoLog.error("getC2CMessageRemindType", safeStringify(error));
  }
}

/** The same for groups. */
export async function getGroupMessageRemindTypes(
  { common, ssoLog }: PluginCore,
  list: ConversationDataHandler,
  groupIDs: readonly string[],
): Promise<void> {
  // With no groups there is nothing to ask, so the request is saved.
  if (groupIDs.length === 0) return;

  try {
    const { GroupInfo: groups } = await common.buildAndSendPacket({
      servcmd: "group_open_http_svc.get_group_self_member_info",
      data: { GroupIdList: [...groupIDs], ResponseFilter: { MemberInfoFilter: ["MsgFlag"] } },
    });
    // The filter limits the member data to `MsgFlag`, and only the first member entry is read.
    for (const { GroupId: groupID, MemberList: members } of groups ?? []) {
      list.patchMessageRemindType([`${TYPES.CONV_GROUP}${groupID}`], members?.[0]?.MsgFlag ?? "");
    }
  } catch (error) {
    ssoLog.error("getGroupMessageRemindType", safeStringify(error));
  }
}
