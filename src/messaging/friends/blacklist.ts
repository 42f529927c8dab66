import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { EVENT } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type { ChatResponse } from "../records.ts";

const MOST_USERS_PER_PAGE = 1000;
/** What is left after so many pages comes with the next synchronisation. */
const MOST_PAGES = 11;
const CANNOT_BLOCK_ONESELF = 2742;

interface UserList {
  readonly userIDList: readonly string[];
}

/** The users whom the current user has blocked. */
export class BlacklistHandler {
  private readonly blacklist = new Set<string>();
  /** Where the next synchronisation goes on. */
  private startIndex = 0;

  constructor(private readonly core: PluginCore) {
    const { helper } = core;
    const methodName = "getBlacklistFromCache";
    helper.registerApi({ apiName: "getBlacklist", context: this, methodName });
    helper.registerApi({ apiName: "addToBlacklist", context: this });
    helper.registerApi({ apiName: "removeFromBlacklist", context: this });
    helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_STEP.BLACKLIST_RECOVER,
      this.syncBlacklistFromServer,
      this,
    );
  }

  async getBlacklistFromCache(): Promise<ChatResponse<string[]>> {
    return this.answer();
  }

  /** Only adds. Who is blocked no more is told by a push. */
  async syncBlacklistFromServer(): Promise<ChatResponse<string[]>> {
    const { common } = this.core;
    for (let page = 0; page < MOST_PAGES; page++) {
      const { BlackListItem, StartIndex } = await common.buildAndSendPacket({
        servcmd: "sns.black_list_get",
        data: {
          From_Account: common.getCurrentUserID(),
          MaxLimited: MOST_USERS_PER_PAGE,
          StartIndex: this.startIndex,
        },
      });
      this.startIndex = StartIndex || 0;
      for (const item of BlackListItem ?? []) this.blacklist.add(item.To_Account);
      this.emitBlacklist();
      if (this.startIndex === 0) break;
    }
    return this.answer();
  }

  async addToBlacklist({ userIDList }: UserList): Promise<ChatResponse<string[]>> {
    const { common } = this.core;
    const ownID = common.getCurrentUserID();
    const others = userIDList.filter((userID) => userID !== ownID);
    try {
      if (others.length === 0) throw new ChatError({ code: CANNOT_BLOCK_ONESELF });

      const { ResultItem } = await common.buildAndSendPacket({
        servcmd: "sns.black_list_add",
        data: { From_Account: ownID, To_Account: others },
      });
      for (const item of ResultItem) this.blacklist.add(item.To_Account);
    } catch (error) {
      throw toChatError("addToBlacklist", error);
    }
    this.emitBlacklist();
    return this.answer();
  }

  async removeFromBlacklist({ userIDList }: UserList): Promise<ChatResponse<string[]>> {
    const { common } = this.core;
    try {
      const { ResultItem } = await common.buildAndSendPacket({
        servcmd: "sns.black_list_delete",
        data: { From_Account: common.getCurrentUserID(), To_Account: [...userIDList] },
      });
      for (const { To_Account } of ResultItem) this.blacklist.delete(To_Account);
    } catch (error) {
      throw toChatError("removeFromBlacklist", error);
    }
    this.emitBlacklist();
    return this.answer();
  }

  /** What a push says. */
  updateBlacklist({
    addedBlacklist,
    removedBlacklist,
  }: {
    readonly addedBlacklist: readonly string[];
    readonly removedBlacklist: readonly string[];
  }): void {
    const added = addedBlacklist.filter((userID) => !this.blacklist.has(userID));
    for (const userID of added) this.blacklist.add(userID);
    const removed = removedBlacklist.filter((userID) => this.blacklist.delete(userID));
    if (added.length + removed.length > 0) this.emitBlacklist();
  }

  reset(): void {
    this.blacklist.clear();
    this.startIndex = 0;
  }

  private answer(): ChatResponse<string[]> {
    return { code: 0, data: [...this.blacklist] };
  }

  private emitBlacklist(): void {
    const name = EVENT.BLACKLIST_UPDATED;
    const data = [...this.blacklist];
    this.core.notificationCenter.emitOuterEvent(name, { name, data });
  }
}
