/*
 * Fetches, keeps and announces user profiles. A request first looks for usable local records, asks
 * the service for the rest in batches and stores what comes back, friends in the shared user store
 * and others in a map with an expiry. Pushes and the user's own changes both go through
 * changeProfile, which updates the shared record in place and tells listeners and the conversation
 * list. Fetched profiles are stored without any announcement. Logout and destruction empty both
 * places, so init has to subscribe to these events before profiles gather.
 */
import { chunk } from "es-toolkit";

import { registerApi, registerValidateConfig } from "../core/api/api-registry.ts";
import { registerLateApi } from "../core/api/late-operations.ts";
import { answerWithLog } from "../core/api/logged-answer.ts";
import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { EVENT, InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import { buildAndSendPacket } from "../core/shared/service-requests.ts";
import { isEqualIgnoringKeys } from "../core/shared/equality.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import { readPositiveNumber } from "../core/utils/positive-number.ts";
import { isPlainObject, isString } from "../core/utils/value-kinds.ts";
import { registerWorkflowStep } from "../core/workflows/workflow-manager.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import {
  CUSTOM_PROFILE_TAG_PREFIX,
  MAX_ASKED_PROFILES,
  type ProfilePush,
} from "../protocol/index.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { ChatResponse, UserProfile } from "../records.ts";
import { applyTags, createProfile } from "./profile-tags.ts";

const MOST_REQUESTED_USERS = 1000;
/**
 * Applies where the cloud configuration sets no other time.
 */
const STRANGER_EXPIRY_MS = 600_000;

/**
 * The profiles of the current user and of friends stay up to date by pushes and live in the user store.
 * Nobody tells of changes to a stranger's profile: it is kept here for a while only.
 */
export class UserProfileModule {
  /**
   * Expired entries are not removed; findProfile passes them over until a new fetch replaces them.
   */
  private readonly strangerProfiles = new Map<string, UserProfile>();

  readonly createProfile = createProfile;

  init(): void {
    registerApi({ apiName: "getMyProfile", context: this });
    registerApi({ apiName: "getUserProfile", context: this });
    registerLateApi({
      apiNames: ["updateMyProfile"],
      // OwnProfile gets this very module, so its changes reach the same records and listeners.
      load: async () => new (await import("./own-profile.ts")).OwnProfile(this),
    });
    registerValidateConfig(PROFILE_RULES);
    // The method is handed over without its object, so the last argument has to supply it; the
    // subscriptions below do the same.
    registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN,
      WORKFLOW_STEP.USER_PROFILE_SYNC,
      this.syncMyProfile,
      this,
    );

    const { notificationCenter } = ChatCore;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.PROFILE_MODIFIED,
      this.handleProfilePush,
      this,
    );
    // The sync after login fetches only when the store has no record, so without this reset the
    // same user would keep the old profile after logging in again.
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.reset, this);
  }

  async getMyProfile(): Promise<ChatResponse<UserProfile | undefined>> {
    const userID = getCurrentUserID();
    try {
      const [profile] = await requestProfiles([userID]);
      // The service may leave the user out. Then the stored record stays untouched and the call
      // succeeds with undefined as its data.
      if (profile) ChatCore.appStore.userStore.getUserProfileMap().set(userID, profile);
      return { code: 0, data: profile };
    } catch (error) {
      throw toChatError("getMyProfile", error);
    }
  }

  /** Users whom the service doesn't know are missing from the answer. */
  async getUserProfile({
    userIDList,
  }: {
    userIDList: readonly string[];
  }): Promise<ChatResponse<UserProfile[]>> {
    // The map also removes duplicates: a, a, b is looked up as a and b. An undefined value marks a
    // user who has to be asked for.
    const known = new Map(userIDList.map((userID) => [userID, this.findProfile(userID)]));
    const cached = [...known.values()].filter((profile) => profile !== undefined);
    const unknownIDs = [...known.keys()].filter((userID) => !known.get(userID));
    if (unknownIDs.length > MOST_REQUESTED_USERS) {
      ChatCore.ssoLog.warn(
        "getUserProfile",
        `userIDListToRequest.length > ${MOST_REQUESTED_USERS}`,
      );
      // Shortening the array drops its tail: of 1200 unknown users the last 200 are not asked for,
      // and the log message below counts from 1000.
      unknownIDs.length = MOST_REQUESTED_USERS;
    }

    // One failed batch must not lose the others, hence allSettled. If a request may name 100
    // users, 250 become batches of 100, 100 and 50. Note that map also passes an index, which
    // requestProfiles would receive if it ever got a second parameter.
    const answers = await Promise.allSettled(
      chunk(unknownIDs, MAX_ASKED_PROFILES).map(requestProfiles),
    );
    const fetched = answers.flatMap((answer) =>
      answer.status === "fulfilled" ? answer.value : [],
    );
    const failure = answers.filter((answer) => answer.status === "rejected").at(-1);
    // The call fails only when there is nothing at all to show, and then with the reason of the
    // last failed batch. Otherwise a partial failure is visible just as missing profiles and in
    // the logged counts.
    if (failure && cached.length + fetched.length === 0) {
      throw toChatError("getUserProfile", failure.reason);
    }

    for (const profile of fetched) this.storeProfile(profile);
    const message =
      unknownIDs.length === 0
        ? `userIDList.length:${userIDList.length}`
        : `getUserProfile query:${unknownIDs.length} success:${fetched.length} fail:${unknownIDs.length - fetched.length} from cache:${cached.length}`;
    // Fetched profiles come before cached ones, not in the order of the request, so callers have
    // to match them by userID.
    return answerWithLog([...fetched, ...cached], message);
  }

  /** Nothing but their messages tells of a stranger's new name or picture. */
  handleSender({ from, nick, avatar }: Pick<ChatMessage, "from" | "nick" | "avatar">): void {
    const known = this.strangerProfiles.get(from ?? "");
    // A sender without an entry gets none, since a message carries too little for a whole profile.
    if (!known || (known.nick === nick && known.avatar === avatar)) return;
    // The time of the last update is kept, so a talkative stranger's profile still expires and is
    // fetched again in full.
    this.strangerProfiles.set(known.userID, { ...known, nick, avatar });
  }

  private async syncMyProfile(): Promise<void> {
    if (!ChatCore.appStore.userStore.getUserProfile(getCurrentUserID())) await this.getMyProfile();
  }

  /** Only the first entry of a push says something. */
  private handleProfilePush({ ProfileDataMod: [change] }: ProfilePush): void {
    const { userStore } = ChatCore.appStore;
    const userID = change.Profile_Account;
    const known = userStore.getUserProfile(userID);
    // A push carries only the changed fields, which cannot make up a record that is not there.
    // Strangers are left to their expiry.
    if (!known || (userID !== getCurrentUserID() && !userStore.getFriend(userID))) return;

    const tags = change.ProfileList.map(({ Tag, ValueBytes }) => ({ tag: Tag, value: ValueBytes }));
    this.changeProfile(applyTags(known, tags));
  }

  /** The known record stays the same object: friends and conversations hold it too. */
  changeProfile(changed: UserProfile): UserProfile {
    const profiles = ChatCore.appStore.userStore.getUserProfileMap();
    const known = profiles.get(changed.userID);
    // The comparison has to come before the assignment: that writes into the known record, after
    // which the two would no longer differ. The time is left out because it changes on each call.
    const isChanged = !isEqualIgnoringKeys(changed, known, ["lastUpdatedTime"]);
    // Without a known record the passed object itself becomes the stored one, so the caller should
    // not reuse it for something else.
    const profile = Object.assign(known ?? changed, changed, { lastUpdatedTime: Date.now() });
    profiles.set(profile.userID, profile);
    // Whoever asks for the current user among others gets the profile from there.
    this.strangerProfiles.delete(profile.userID);
    if (isChanged) announceProfile(profile);
    return profile;
  }

  private findProfile(userID: string): UserProfile | undefined {
    const { userStore } = ChatCore.appStore;
    // Profiles of friends have no expiry. The current user is normally not a friend, and is then
    // looked up among the strangers below.
    if (userStore.getFriend(userID)) return userStore.getUserProfile(userID);

    const profile = this.strangerProfiles.get(userID);
    const setting = ChatCore.store.get("cloudConfig")?.get("stranger_profile_expiration_time");
    const expiryMs = readPositiveNumber(setting, STRANGER_EXPIRY_MS);
    // With the default time, a profile fetched at 0 ms is still used at 599,999 ms and asked for
    // again at 600,000 ms.
    return profile && Date.now() - profile.lastUpdatedTime < expiryMs ? profile : undefined;
  }

  private storeProfile(profile: UserProfile): void {
    const { userStore } = ChatCore.appStore;
    // Friendship is checked when the answer arrives, so somebody who became a friend during the
    // request lands in the store, where findProfile will look.
    const isFriend = userStore.getFriend(profile.userID) !== undefined;
    const profiles = isFriend ? userStore.getUserProfileMap() : this.strangerProfiles;
    profiles.set(profile.userID, profile);
  }

  private reset(): void {
    ChatCore.appStore.userStore.getUserProfileMap().clear();
    this.strangerProfiles.clear();
  }
}

async function requestProfiles(userIDs: readonly string[]): Promise<UserProfile[]> {
  const answer = await buildAndSendPacket({
    servcmd: "profile.portrait_get_all",
    data: {
      From_Account: getCurrentUserID(),
      UserItem: userIDs.map((userID) => ({
        To_Account: userID,
        StandardSequence: 0,
        CustomSequence: 0,
      })),
    },
  });
  const lastUpdatedTime = Date.now();
  // Users marked as not found and entries without any items are dropped. The result can therefore
  // be shorter than the request, even empty.
  return answer.UserProfileItem.filter(
    ({ To_Account: userID, ProfileItem: items }) =>
      userID && userID !== TYPES.USER_NOT_FOUND && items?.length > 0,
  ).map(({ To_Account: userID, ProfileItem: items }) => {
    const tags = items.map(({ Tag, Value }) => ({ tag: Tag, value: Value }));
    // The time has to follow the spread, because createProfile sets it to 0 and findProfile would
    // take the profile for expired at once.
    return { ...createProfile(userID, tags), lastUpdatedTime };
  });
}

function announceProfile(profile: UserProfile): void {
  const { notificationCenter, appStore } = ChatCore;
  // Both events share this array and the live record in it, so a listener that alters the profile
  // alters the stored one.
  const data = [profile];
  notificationCenter.emitInnerEvent(InnerEvent.PROFILE_UPDATE, {
    name: InnerEvent.PROFILE_UPDATE,
    data,
  });
  notificationCenter.emitOuterEvent(EVENT.PROFILE_UPDATED, { name: EVENT.PROFILE_UPDATED, data });
  appStore.conversationStore.updateConversation(`${TYPES.CONV_C2C}${profile.userID}`, {
    userProfile: profile,
  });
}

const optionalText = { rules: ["string"], allowEmpty: true };
const optionalNumber = { rules: ["number"], allowEmpty: false };

/**
 * The entries under params are keyed by the API names that init registers, and their fields by the
 * names in the options object.
 */
const PROFILE_RULES = {
  auth: { getMyProfile: true, getUserProfile: true, updateMyProfile: true },
  params: {
    getUserProfile: { userIDList: { required: true, rules: ["array"], allowEmpty: false } },
    updateMyProfile: {
      nick: optionalText,
      avatar: optionalText,
      gender: optionalText,
      selfSignature: optionalText,
      allowType: optionalText,
      adminForbidType: optionalText,
      language: optionalText,
      messageSettings: optionalText,
      birthday: optionalNumber,
      level: optionalNumber,
      role: { rules: ["number"], allowEmpty: true },
      profileCustomField: {
        rules: ["array"],
        allowEmpty: true,
        customValidator: checkCustomFields,
      },
    },
  },
};

/** Answers true, or what is wrong with the first bad item. */
function checkCustomFields(items: readonly unknown[]): true | string {
  // An empty list passes, and checking ends at the first bad item.
  for (const item of items) {
    if (!isPlainObject(item)) return "Each item in profileCustomField must be an object";

    const { key } = item;
    if (!isString(key)) return "Each item.key in profileCustomField must be a string";
    // Profiles are read back by this prefix; a field without it would not be recognised as a
    // custom one.
    if (!key.startsWith(CUSTOM_PROFILE_TAG_PREFIX)) {
      return `Each item.key in profileCustomField must start with "${CUSTOM_PROFILE_TAG_PREFIX}"`;
    }
  }
  return true;
}
