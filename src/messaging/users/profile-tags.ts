/*
 * Translates between profile records and the tagged values of the service. One table serves both
 * directions: fieldEntries for writing, its reverse fieldsByTag for reading. Reading lays the
 * recognised tags over defaults or over an existing record and returns a new object, while custom
 * fields are picked out by their prefix and kept in a list of their own.
 */
import { CUSTOM_PROFILE_TAG_PREFIX, ProfileTag } from "../protocol/index.ts";
import type { ProfileCustomField, UserProfile } from "../records.ts";

/** One field of a profile or of a friend, as the service names it. */
export interface TagValue {
  readonly tag: string;
  readonly value: unknown;
}

const TAGS_BY_FIELD = {
  nick: ProfileTag.NICK,
  gender: ProfileTag.GENDER,
  birthday: ProfileTag.BIRTHDAY,
  location: ProfileTag.LOCATION,
  selfSignature: ProfileTag.SELF_SIGNATURE,
  allowType: ProfileTag.ALLOW_TYPE,
  language: ProfileTag.LANGUAGE,
  avatar: ProfileTag.AVATAR,
  messageSettings: ProfileTag.MESSAGE_SETTINGS,
  adminForbidType: ProfileTag.ADMIN_FORBID_TYPE,
  level: ProfileTag.LEVEL,
  role: ProfileTag.ROLE,
} as const satisfies Partial<Record<keyof UserProfile, string>>;

export const fieldEntries = Object.entries(TAGS_BY_FIELD) as [keyof typeof TAGS_BY_FIELD, string][];
/**
 * The reversal needs a different tag for each field; of two fields with the same tag, only the
 * later would be read.
 */
const fieldsByTag = new Map(fieldEntries.map(([field, tag]) => [tag, field]));

/** The service of other people's clients may not have checked what they wrote. */
const TEXT_FIELDS: ReadonlySet<string> = new Set([
  "nick",
  "avatar",
  "selfSignature",
  "location",
] satisfies (keyof UserProfile)[]);

export function createProfile(userID: string, tags: readonly TagValue[]): UserProfile {
  // The tags come after the defaults so that they win. The time stays 0 until the caller stamps
  // it.
  return {
    userID,
    nick: "",
    gender: "Gender_Type_Unknown",
    birthday: 0,
    location: "",
    selfSignature: "",
    allowType: "AllowType_Type_AllowAny",
    language: 0,
    avatar: "",
    messageSettings: 0,
    adminForbidType: "AdminForbid_Type_None",
    level: 0,
    role: 0,
    lastUpdatedTime: 0,
    ...readFields(tags),
    profileCustomField: readCustomFields(tags),
  };
}

/** The profile with the fields of the tags laid over it. */
export function applyTags(profile: UserProfile, tags: readonly TagValue[]): UserProfile {
  return {
    ...profile,
    ...readFields(tags),
    profileCustomField: mergeCustomFields(profile.profileCustomField, readCustomFields(tags)),
  };
}

/** New values take the places of the old ones; fields that nothing is said about stay. */
export function mergeCustomFields(
  known: readonly ProfileCustomField[],
  changed: readonly ProfileCustomField[],
): ProfileCustomField[] {
  // A map keeps a key at its first position but with its last value: a=1, b=2 changed by b=3, c=4
  // gives a=1, b=3, c=4.
  const values = new Map([...known, ...changed].map(({ key, value }) => [key, value]));
  return Array.from(values, ([key, value]) => ({ key, value }));
}

function readFields(tags: readonly TagValue[]): Partial<UserProfile> {
  const fields: Partial<Record<keyof UserProfile, unknown>> = {};
  for (const { tag, value } of tags) {
    const field = fieldsByTag.get(tag);
    // Null never overwrites a default or a known value, but 0 and an empty string do. Custom tags
    // have no field here and are left to readCustomFields.
    if (!field || value === undefined || value === null) continue;
    fields[field] = TEXT_FIELDS.has(field) ? String(value) : value;
  }
  return fields as Partial<UserProfile>;
}

function readCustomFields(tags: readonly TagValue[]): ProfileCustomField[] {
  // The whole tag becomes the key, prefix included, so a field that was read can be sent back
  // unchanged.
  return tags
    .filter(({ tag }) => String(tag).includes(CUSTOM_PROFILE_TAG_PREFIX))
    .map(({ tag, value }) => ({ key: tag, value }));
}
