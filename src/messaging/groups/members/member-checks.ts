import { TYPES } from "../../core/constants/public-types.ts";
import { ChatError } from "../../core/errors/chat-error.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import type { GroupProfile } from "../../records.ts";
import { GROUP_ERROR_CODE } from "../error-codes.ts";

/** People come and go in live groups, and nothing is kept about them. */
export function refuseLiveGroup(functionName: string, group: GroupProfile | undefined): void {
  if (group?.type !== TYPES.GRP_AVCHATROOM) return;

  const code = GROUP_ERROR_CODE.LIVE_GROUP_HAS_NO_MEMBER_PROFILES;
  throw new ChatError({ functionName, code, replacement1: functionName });
}

/** Shortens the caller's own list, which then says whom the operation was about. */
export function cutList(
  { ssoLog }: PluginCore,
  functionName: string,
  userIDList: readonly string[],
  limit: number,
): void {
  const { length } = userIDList;
  if (length <= limit) return;

  ssoLog.warn(functionName, `userIDList length:${length} exceeds limit ${limit}`);
  (userIDList as string[]).length = limit;
}
