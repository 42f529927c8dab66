/** One entry of the contact screens. Its kind tells what else it has, and what can be done with it. */
export type ContactRecord =
  | Friend
  | Stranger
  | BlockedUser
  | FriendApplicant
  | CustomerServiceAccount
  | Group;

export interface Friend extends Entry {
  readonly kind: "friend";
  readonly userID: string;
  /** The user's own name for the friend. */
  readonly remark?: string;
  readonly profile?: {
    readonly nick?: string;
    readonly avatar?: string;
    readonly selfSignature?: string;
  };
}

/** Somebody whom a search has found. */
export interface Stranger extends Person {
  readonly kind: "stranger";
}

export interface BlockedUser extends Person {
  readonly kind: "blocked";
}

/** The other side of a friend request. */
export interface FriendApplicant extends Person {
  readonly kind: "applicant";
  /** Who has asked whom: one of the engine's "SNS_APPLICATION_SENT_…" types. */
  readonly type: string;
  readonly wording?: string;
}

/** An add-on says what its accounts show. */
export interface CustomerServiceAccount extends Person {
  readonly kind: "customerService";
  readonly infoKeyList: readonly string[];
  readonly btnKeyList: readonly string[];
}

export interface Group extends Entry {
  readonly kind: "group";
  readonly groupID: string;
  readonly type?: string;
  readonly name?: string;
  readonly avatar?: string;
  /** The user as a member; without an ID for somebody who is none. */
  readonly selfInfo?: { readonly userID?: string; readonly role?: string };
}

interface Person extends Entry {
  readonly userID: string;
  readonly nick?: string;
  readonly avatar?: string;
}

interface Entry {
  /** Only entries of the own lists have one: somebody may stand there twice. */
  readonly renderKey?: string;
}

/** Turns records of the engine, which don't say what they are, into entries. */
export function toContacts<Source extends object, Kind extends ContactRecord["kind"]>(
  kind: Kind,
  records: readonly Source[],
): (Source & { readonly kind: Kind })[] {
  return records.map((record) => ({ ...record, kind }));
}

/** Unique among people, and among groups. */
export function getContactID(contact: ContactRecord): string {
  return contact.kind === "group" ? contact.groupID : contact.userID;
}

export function isSameContact(left: ContactRecord, right: ContactRecord): boolean {
  const areAlike = (left.kind === "group") === (right.kind === "group");
  return areAlike && getContactID(left) === getContactID(right);
}
