import { EVENT, type ChatInstance, type ChatResponse, type UserProfile } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { getStorageItem, setStorageItem } from "../engine/display-switch-storage.ts";
import { QEPUserProfileHandler } from "./user-profile-handler.ts";
import { UserStatusHandler } from "./user-status-handler.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;

export interface UsersOption {
  readonly userIDList: readonly string[];
}

/** The stored name of the user's switch for read receipts. */
const DISPLAY_READ_RECEIPT = "displayMessageReadReceipt";

/** Keeps the own profile, the blacklist, the peers' online status and the connection's state in the store. */
export class QEPUserService extends ClientAccess {
  private static instance: QEPUserService | undefined;

  readonly serv = "QEPUserService";

  private readonly userProfileHandler = new QEPUserProfileHandler();
  private readonly userStatusHandler = new UserStatusHandler();

  static getInstance(): QEPUserService {
    return (this.instance ??= new QEPUserService());
  }

  /** At every login of the engine. */
  init(): void {
    const { eventCenter } = this.getEngine();
    eventCenter.addEvent(EVENT.KICKED_OUT, ({ type }) =>
      this.store.update("user", "kickedOut", type),
    );
    eventCenter.addEvent(EVENT.NET_STATE_CHANGE, ({ state }) =>
      this.store.update("user", "netStateChange", state),
    );
    this.userProfileHandler.init();
    this.userStatusHandler.init();

    const isShown = getStorageItem(DISPLAY_READ_RECEIPT) !== false;
    this.store.update("user", "displayMessageReadReceipt", isShown);
  }

  /** Shows or hides the peers' online status, and keeps the choice. */
  switchUserStatus(options: { readonly displayOnlineStatus?: boolean }): void {
    this.userStatusHandler.switchUserStatus(options);
  }

  /** Shows or hides who has read a message, and keeps the choice. */
  switchMessageReadStatus(isShown: boolean): void {
    this.store.update("user", "displayMessageReadReceipt", isShown);
    setStorageItem(DISPLAY_READ_RECEIPT, isShown);
  }

  /** Without options the own profile, which is also written to the store. */
  getUserProfile(): Answer<UserProfile | undefined>;
  getUserProfile(options: UsersOption): Answer<UserProfile[]>;
  async getUserProfile(options?: UsersOption): Answer<UserProfile | UserProfile[] | undefined> {
    return options ? this.client.getUserProfile(options) : this.userProfileHandler.getMyProfile();
  }

  readonly updateMyProfile: ChatInstance["updateMyProfile"] = async (profile) =>
    this.client.updateMyProfile(profile);

  readonly addToBlacklist: ChatInstance["addToBlacklist"] = async (options) =>
    this.client.addToBlacklist(options);

  readonly removeFromBlacklist: ChatInstance["removeFromBlacklist"] = async (options) =>
    this.client.removeFromBlacklist(options);

  getUserStatus(options: UsersOption): ReturnType<ChatInstance["getUserStatus"]> {
    return this.userStatusHandler.getUserStatus(options);
  }

  subscribeUserStatus(options: UsersOption): Promise<ChatResponse<unknown> | undefined> {
    return this.userStatusHandler.subscribeUserStatus(options);
  }

  /** Without options everybody. */
  unsubscribeUserStatus(options?: UsersOption): Answer<unknown> {
    return this.userStatusHandler.unsubscribeUserStatus(options);
  }
}
