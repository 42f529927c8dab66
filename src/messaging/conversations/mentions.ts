import type { GroupMention } from "../core/shared/group-mentions.ts";
import type { MentionRecord } from "../protocol/index.ts";

/**
 * A notice that the user is mentioned. A push has it under one name, the sync of offline messages under
 * another, and the list of groups has it in the client's own form.
 */
export interface MentionNotice extends Partial<GroupMention> {
  readonly GroupAtTips?: MentionRecord;
  readonly MsgBody?: MentionRecord & { readonly TopicId?: string };
  /** These two name the notice when it is cleared. */
  readonly MsgRandom?: number;
  readonly ClientSeq?: number;
}

export function parseMention(notice: MentionNotice): GroupMention | undefined {
  const record = notice.GroupAtTips ?? notice.MsgBody;
  if (!record) return notice.groupAtType ? (notice as GroupMention) : undefined;

  return {
    from: record.From_Account,
    groupID: record.GroupId,
    sequence: record.MsgSeq,
    groupAtType: record.GroupAtType ?? [],
    __random: notice.MsgRandom,
    __sequence: notice.ClientSeq,
  };
}
