/*
 * Shapes the requests and answers for a user's own status text, for the statuses of others and for
 * subscriptions to them. Query and subscription answers share one error record, so accounts that
 * fail are listed one by one with their own code.
 */
import type { Flag } from "./connection.ts";
import type { UserStatus } from "./shared-values.ts";

export interface SetCustomStatusRequest {
  /** Plain text in requests, Base64 in everything that the service sends. */
  CustomStatus: string;
}

export interface UserStatusRequest {
  /** At most 500. */
  To_Account: string[];
}

export interface StatusError {
  To_Account: string;
  Invalid_Account?: string;
  ErrorCode: number;
  ErrorInfo: string;
}

export interface UserStatusAnswer {
  UserStatusList: {
    To_Account: string;
    Status: UserStatus;
    CustomStatus: string;
    Detail: { Platform: string; Status: "Online" }[];
  }[];
  ErrorList: StatusError[];
}

export interface SubscribeStatusRequest {
  /** At most 100. */
  To_Account: string[];
}

export interface UnsubscribeStatusRequest {
  To_Account?: string[];
  UnsubscribeAll?: Flag;
}

export interface SubscribeStatusAnswer {
  ErrorList: StatusError[];
}
