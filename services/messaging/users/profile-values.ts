import { findPresetFile, MAX_NICKNAME_LENGTH } from "#common";
import { Gender, ProfileTag, type ProfileValue } from "#messaging/protocol";
import { isAvatarOf } from "../../accounts/avatars.ts";

/** Other people's clients work with them as texts. */
const TEXT_TAGS: ReadonlySet<string> = new Set([
  ProfileTag.NICK,
  ProfileTag.AVATAR,
  ProfileTag.SELF_SIGNATURE,
  ProfileTag.LOCATION,
]);

/** Tells whether users may write this into their profile. */
export function isAllowedValue(userId: string, tag: string, value: ProfileValue): boolean {
  if (TEXT_TAGS.has(tag) && typeof value !== "string") return false;
  if (tag === ProfileTag.NICK) return String(value).length <= MAX_NICKNAME_LENGTH;
  return tag !== ProfileTag.AVATAR || isAllowedAvatar(userId, String(value));
}

/** What a field holds that nobody has filled in. */
export function blankValue(tag: string, value: ProfileValue): ProfileValue {
  if (tag === ProfileTag.GENDER) return Gender.GENDER_UNKNOWN;
  return typeof value === "string" ? "" : 0;
}

/** Everybody who sees the user loads the picture: from elsewhere it would tell a stranger who that is, and when. */
function isAllowedAvatar(userId: string, address: string): boolean {
  return address === "" || findPresetFile(address) !== undefined || isAvatarOf(userId, address);
}
