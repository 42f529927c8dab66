/** One entry that the two-list picker offers: a person, or a conversation whose ID stands in `userID`. */
export interface TransferCandidate {
  readonly userID: string;
  readonly nick?: string;
  /** The user's own name for the person, shown in place of the other. */
  readonly remark?: string;
  readonly avatar?: string;
  /** Already there, and so not to be chosen. */
  readonly isDisabled?: boolean;
  readonly conversationID?: string;
}
