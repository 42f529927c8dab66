import { QEPChatEngine } from "#chat-engine";
import type { TextIn } from "#texts";

const { GRP_AVCHATROOM, GRP_MBR_ROLE_ADMIN, GRP_MBR_ROLE_OWNER, GRP_WORK } =
  QEPChatEngine.getInstance().TYPES;

/** The panel has one row for members: pictures, and tiles to add and to remove some. */
const TILES_IN_ROW = 5;

/** What a member can do with the group and its other members. */
export interface GroupRights {
  readonly canEditProfile: boolean;
  /** Administrators, and who may write. */
  readonly canManage: boolean;
  readonly canAdd: boolean;
  readonly canRemove: boolean;
  /** One by one, in the list of all members. */
  readonly canRemoveListed: boolean;
  readonly canDismiss: boolean;
  readonly canTransfer: boolean;
  /** How many members have their picture in the panel. */
  readonly shownMemberCount: number;
}

export function readRights(
  type: string | undefined,
  role: string | undefined,
  listedMemberCount = 0,
): GroupRights {
  const isOwner = role === GRP_MBR_ROLE_OWNER;
  const isInCharge = isOwner || role === GRP_MBR_ROLE_ADMIN;
  const isWork = type === GRP_WORK;
  const isLive = type === GRP_AVCHATROOM;
  const canAdd = Boolean(type) && !isLive && (isWork || isInCharge);
  const tileCount = Number(canAdd) + Number(isInCharge);

  return {
    canEditProfile: isInCharge || isWork,
    canManage: isInCharge && !isWork,
    canAdd,
    canRemove: isInCharge,
    canRemoveListed: isInCharge && !isLive,
    canDismiss: isOwner && !isWork,
    canTransfer: isOwner && listedMemberCount > 1,
    shownMemberCount: TILES_IN_ROW - tileCount,
  };
}

/** The name of a role beside a member, as a key of the "QEPGroup" namespace. Most members have none. */
export function roleNameOf(role: string): TextIn<"QEPGroup"> | undefined {
  if (role === GRP_MBR_ROLE_OWNER) return "群主";
  return role === GRP_MBR_ROLE_ADMIN ? "管理员" : undefined;
}
