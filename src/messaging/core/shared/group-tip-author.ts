import { TYPES } from "../constants/public-types.ts";
import { isEmpty } from "../utils/is-empty.ts";

const { JOINED, KICKED, ADMIN_SET, ADMIN_CANCELED } = TYPES.GROUP_TIPS_OPERATION_TYPE;
const OPERATIONS_ON_MEMBERS: readonly (number | undefined)[] = [
  JOINED,
  KICKED,
  ADMIN_SET,
  ADMIN_CANCELED,
];

interface TipUser {
  readonly nick?: string;
  readonly avatar?: string;
}

interface GroupTipUsers {
  readonly operationType?: number;
  readonly memberInfoList?: readonly TipUser[];
  readonly operatorInfo?: TipUser;
}

/** Gives a group tip the name and picture of whom it is about: the first member, or who did it. */
export function setGroupTipsUserInfo(
  { operationType, memberInfoList, operatorInfo }: GroupTipUsers,
  target: { nick?: string; avatar?: string },
): void {
  let user: TipUser | undefined;
  if (!memberInfoList?.length) user = operatorInfo;
  else if (OPERATIONS_ON_MEMBERS.includes(operationType)) user = memberInfoList[0];
  if (!user || isEmpty(user)) return;

  target.nick = user.nick || "";
  target.avatar = user.avatar || "";
}
