import type { Choosable } from "#common";

const SYSTEM_CONVERSATION = "@KOV#SYSTEM";

/** One entry that the two-list picker offers: a person, or a conversation whose ID stands in `userID`. */
export interface TransferCandidate extends Choosable {
  readonly nick?: string;
  /** The user's own name for the person, shown in place of the other. */
  readonly remark?: string;
  readonly avatar?: string;
  readonly conversationID?: string;
}

export function candidateName({ remark, nick, userID }: TransferCandidate): string {
  return remark || nick || userID;
}

export function withoutSystemConversation(
  list: readonly TransferCandidate[],
): readonly TransferCandidate[] {
  return list.filter(({ conversationID }) => !conversationID?.includes(SYSTEM_CONVERSATION));
}
