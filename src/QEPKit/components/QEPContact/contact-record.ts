/**
 * Whatever the contact screens hold for one entry: a friend, a stranger, a group, a friend request or
 * a blocked user. Which fields there are tells what it is.
 */
export interface ContactRecord {
  readonly userID?: string;
  /** Only groups have one. */
  readonly groupID?: string;
  /** Only friends have one: when the friendship was made. */
  readonly addTime?: number;
  readonly remark?: string;
  readonly name?: string;
  readonly nick?: string;
  readonly avatar?: string;
  readonly profile?: {
    readonly userID?: string;
    readonly nick?: string;
    readonly avatar?: string;
    readonly selfSignature?: string;
  };
  /** The type of a group, or the direction of a friend request. */
  readonly type?: string;
  /** What the sender of a friend request wrote. */
  readonly wording?: string;
  readonly selfInfo?: { readonly userID?: string; readonly role?: string };
  readonly infoKeyList?: readonly string[];
  readonly btnKeyList?: readonly string[];
  readonly renderKey?: string;
}
