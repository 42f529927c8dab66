/*
 * Sends the current user's profile changes to the service and, once they are accepted, lays the
 * same changes over the local record. One list of tags serves both the request and applyTags, and
 * the profile module then stores and announces the result. A failed request throws before anything
 * local has changed.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { ChatCore } from "../core/client-hub.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import { buildAndSendPacket } from "../core/shared/service-requests.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import type { ProfileValue } from "../protocol/index.ts";
import type { ChatResponse, UserProfile } from "../records.ts";
import { applyTags, createProfile, fieldEntries, type TagValue } from "./profile-tags.ts";
import type { UserProfileModule } from "./user-profiles.ts";

/** What users say about themselves. Loaded when they change it. */
export class OwnProfile {
  constructor(private readonly profiles: UserProfileModule) {}

  async updateMyProfile(options: Partial<UserProfile>): Promise<ChatResponse<UserProfile>> {
    const userID = getCurrentUserID();
    const tags = toTags(options);
    try {
      await buildAndSendPacket({
        servcmd: "profile.portrait_set",
        data: {
          From_Account: userID,
          ProfileItem: tags.map(({ tag, value }) => ({ tag, value: value as ProfileValue })),
        },
      });
    } catch (error) {
      const moreMessage = `params: ${safeStringify(options)}`;
      throw toChatError("updateMyProfile", error, { moreMessage });
    }

    // Without a known record the changes are laid over the defaults of createProfile, so the
    // user's other fields show those defaults.
    const known = ChatCore.appStore.userStore.getUserProfile(userID);
    const profile = this.profiles.changeProfile({
      ...applyTags(known ?? createProfile(userID, []), tags),
      ...(options.profileCustomField && { profileCustomField: options.profileCustomField }),
    });
    return answerWithLog(profile, `profileArray: ${safeStringify(tags)}`);
  }
}

/** What the service calls the fields that a user changes. Other fields of a profile are nobody's to change. */
function toTags({ profileCustomField, ...fields }: Partial<UserProfile>): TagValue[] {
  // Only undefined means "leave alone": { nick: "", level: 0 } gives two tags, { nick: undefined }
  // none. The fields userID and lastUpdatedTime have no tag and drop out here.
  const tags = fieldEntries
    .filter(([field]) => fields[field] !== undefined)
    .map(([field, tag]): TagValue => ({ tag, value: fields[field] }));
  // The key of a custom field already is the service's tag, so it needs no table.
  const customTags = profileCustomField?.map(({ key, value }): TagValue => ({ tag: key, value }));
  return [...tags, ...(customTags ?? [])];
}
