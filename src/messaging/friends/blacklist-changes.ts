/*
 * Sends blocking and unblocking to the service, then applies the users named in its answer to the
 * shared blacklist, which emits the change. Both methods return the whole list as it is
 * afterwards, not just the users they were called with. If the request fails, the local list is
 * untouched and the error names the operation.
 */
import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatResponse } from "../records.ts";
import type { BlacklistHandler } from "./blacklist.ts";
import type { UserList } from "./friend-list.ts";

const CANNOT_BLOCK_ONESELF = 2742;

/** Blocks people, and lets them in again. Loaded when the first one is blocked. */
export class BlacklistChanges {
  constructor(
    private readonly core: PluginCore,
    private readonly blacklist: BlacklistHandler,
  ) {}

  async addToBlacklist({ userIDList }: UserList): Promise<ChatResponse<string[]>> {
    const { common } = this.core;
    const ownID = common.getCurrentUserID();
    // For the user "me", ["me", "bob"] becomes ["bob"]: the own ID is dropped silently as long as
    // somebody else remains.
    const others = userIDList.filter((userID) => userID !== ownID);
    try {
      // Ends the call before anything is sent. It stands inside the try block so that this error
      // is wrapped like those of the request.
      if (others.length === 0) throw new ChatError({ code: CANNOT_BLOCK_ONESELF });

      const { ResultItem } = await common.buildAndSendPacket({
        servcmd: "sns.black_list_add",
        data: { From_Account: ownID, To_Account: others },
      });
      this.blacklist.add(ResultItem.map(({ To_Account }) => To_Account));
    } catch (error) {
      throw toChatError("addToBlacklist", error);
    }
    return this.blacklist.getBlacklistFromCache();
  }

  async removeFromBlacklist({ userIDList }: UserList): Promise<ChatResponse<string[]>> {
    const { common } = this.core;
    try {
      const { ResultItem } = await common.buildAndSendPacket({
        servcmd: "sns.black_list_delete",
        data: { From_Account: common.getCurrentUserID(), To_Account: [...userIDList] },
      });
      this.blacklist.remove(ResultItem.map(({ To_Account }) => To_Account));
    } catch (error) {
      throw toChatError("removeFromBlacklist", error);
    }
    return this.blacklist.getBlacklistFromCache();
  }
}
