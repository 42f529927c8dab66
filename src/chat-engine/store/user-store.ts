import type { UserProfile } from "#messaging";

import { SubStore, type UpdateValue } from "./sub-store.ts";

/** The status type of a user whose online status is no longer followed. */
export const UNSUB_USER = -1;

export interface UserState {
  /** Empty until the own profile has been fetched. */
  userProfile: Partial<UserProfile>;
  displayOnlineStatus: boolean;
  displayMessageReadReceipt: boolean;
  userStatusList: Map<string, ShownUserStatus>;
  /** The type of the last kick-out. */
  kickedOut: string;
  netStateChange: string;
  userBlacklist: BlacklistEntry[];
  /** The language that messages are translated into. */
  targetLanguage: string;
}

export interface ShownUserStatus {
  readonly statusType: number;
  readonly customStatus: string;
}

export interface UserStatusChange {
  readonly userID: string;
  readonly statusType?: number;
  readonly customStatus?: string;
}

interface BlacklistEntry {
  readonly userID: string;
  readonly nick: string;
  readonly avatar: string;
}

/** An empty list of changes forgets everybody's status. */
export interface UserChanges {
  userStatusList: readonly UserStatusChange[];
}

export class UserStore extends SubStore<UserState, UserChanges> {
  constructor() {
    super(() => ({
      userProfile: {},
      displayOnlineStatus: false,
      displayMessageReadReceipt: true,
      userStatusList: new Map(),
      kickedOut: "",
      netStateChange: "",
      userBlacklist: [],
      targetLanguage: "zh",
    }));
  }

  override update<Key extends keyof UserState>(
    key: Key,
    value: UpdateValue<UserState, UserChanges, Key>,
  ): void {
    if (key === "userStatusList") this.mergeStatuses(value as readonly UserStatusChange[]);
    else super.update(key, value);
  }

  private mergeStatuses(changes: readonly UserStatusChange[]): void {
    const statuses = this.getData("userStatusList");
    if (changes.length === 0) statuses.clear();

    for (const { userID, statusType = 0, customStatus = "" } of changes) {
      if (statusType === UNSUB_USER) statuses.delete(userID);
      else statuses.set(userID, { statusType, customStatus });
    }
  }
}
