import type { ChatResponse } from "#messaging";

/** What the client offers once it knows live groups. */
export interface LiveGroupOperations {
  markGroupMemberList(options: {
    readonly groupID: string;
    readonly userIDList: readonly string[];
    readonly markType: number;
    readonly enableMark: boolean;
  }): Promise<ChatResponse<object>>;
}
