import type { ChatResponse, UserProfile } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { notBuiltYet } from "../engine/not-built-yet.ts";
import type { UserStatusChange } from "../store/user-store.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;

export interface UsersOption {
  readonly userIDList: readonly string[];
}

/** Keeps the own profile, the blacklist, the peers' online status and the connection's state in the store. */
export class QEPUserService extends EngineServiceBase {
  private static instance: QEPUserService | undefined;

  readonly serv = "QEPUserService";

  static getInstance(): QEPUserService {
    return (this.instance ??= new QEPUserService());
  }

  init(): void {
    throw notBuiltYet("QEPUserService.init");
  }

  /** Shows or hides the peers' online status, and keeps the choice. */
  switchUserStatus(_options: { readonly displayOnlineStatus?: boolean }): void {
    throw notBuiltYet("QEPUserService.switchUserStatus");
  }

  switchMessageReadStatus(_isShown: boolean): void {
    throw notBuiltYet("QEPUserService.switchMessageReadStatus");
  }

  /** Without options the own profile, which is also written to the store. */
  getUserProfile(): Answer<UserProfile>;
  getUserProfile(options: UsersOption): Answer<UserProfile[]>;
  getUserProfile(_options?: UsersOption): Answer<UserProfile> | Answer<UserProfile[]> {
    throw notBuiltYet("QEPUserService.getUserProfile");
  }

  updateMyProfile(_profile: Partial<UserProfile>): Answer<UserProfile> {
    throw notBuiltYet("QEPUserService.updateMyProfile");
  }

  addToBlacklist(_options: UsersOption): Answer<unknown> {
    throw notBuiltYet("QEPUserService.addToBlacklist");
  }

  removeFromBlacklist(_options: UsersOption): Answer<unknown> {
    throw notBuiltYet("QEPUserService.removeFromBlacklist");
  }

  getUserStatus(_options: UsersOption): Answer<{ successUserList: UserStatusChange[] }> {
    throw notBuiltYet("QEPUserService.getUserStatus");
  }

  subscribeUserStatus(_options: UsersOption): Promise<ChatResponse<unknown> | undefined> {
    throw notBuiltYet("QEPUserService.subscribeUserStatus");
  }

  /** Without options everybody. */
  unsubscribeUserStatus(_options?: UsersOption): Answer<unknown> {
    throw notBuiltYet("QEPUserService.unsubscribeUserStatus");
  }
}
