import { QEPChatEngine, QEPStore } from "#chat-engine";

import { getAppServices } from "../../../shared/app-services.ts";
import { isFriend } from "../../QEPContact/friendship.ts";

const { GRP_MBR_ROLE_ADMIN, GRP_MBR_ROLE_OWNER } = QEPChatEngine.getInstance().TYPES;

/**
 * Whether the user can write to a member of the group alone. Friends can when one of them leads the group;
 * for others the account service decides.
 */
export async function canChatWithMember(
  userID: string,
  roles: readonly string[],
): Promise<boolean> {
  if (userID === QEPStore.getInstance().getData("user", "userProfile").userID) return false;

  const areFriends = await isFriend({ kind: "stranger", userID }).catch(() => false);
  if (!areFriends) return false;
  if (roles.some((role) => role === GRP_MBR_ROLE_OWNER || role === GRP_MBR_ROLE_ADMIN)) return true;
  return getAppServices()
    .canInteractWith(userID)
    .catch(() => false);
}
