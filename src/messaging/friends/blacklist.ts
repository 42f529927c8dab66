/*
 * Keeps the IDs of blocked users in a set and announces each change with an event that carries the
 * full list. A synchronisation reads the service's list page by page and also finds out who has
 * been unblocked meanwhile. Pushes and the separately loaded blocking calls go through the same
 * `add` and `remove`. Reading the list is answered from memory.
 */
import { EVENT } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type { ChatResponse } from "../records.ts";

const MOST_USERS_PER_PAGE = 1000;
/** What is left after so many pages comes with the next synchronisation. */
const MOST_PAGES = 11;

/** The users whom the current user has blocked. */
export class BlacklistHandler {
  private readonly blacklist = new Set<string>();
  /** Where the next synchronisation goes on. */
  private startIndex = 0;

  constructor(private readonly core: PluginCore) {
    const { helper } = core;
    const methodName = "getBlacklistFromCache";
    helper.registerApi({ apiName: "getBlacklist", context: this, methodName });
    helper.registerLateApi({
      apiNames: ["addToBlacklist", "removeFromBlacklist"],
      load: async () => new (await import("./blacklist-changes.ts")).BlacklistChanges(core, this),
    });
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

  /** A push tells who is blocked no more, but not while the line is away: then the whole list does. */
  async syncBlacklistFromServer(): Promise<ChatResponse<string[]>> {
    const { common } = this.core;
    // Starts with everybody known, and each page strikes out those who are still blocked. That
    // works only for a run from the first page: one that goes on midway doesn't see the earlier
    // users, and would take them for unblocked.
    const gone = new Set(this.startIndex === 0 ? this.blacklist : []);
    for (let page = 0; page < MOST_PAGES; page++) {
      const { BlackListItem, StartIndex } = await common.buildAndSendPacket({
        servcmd: "sns.black_list_get",
        data: {
          From_Account: common.getCurrentUserID(),
          MaxLimited: MOST_USERS_PER_PAGE,
          StartIndex: this.startIndex,
        },
      });
      // Stored after each page, so a run that fails or stops at the page limit is continued by the
      // next one. 0 means that the end is reached.
      this.startIndex = StartIndex || 0;
      const userIDs = (BlackListItem ?? []).map(({ To_Account }) => To_Account);
      for (const userID of userIDs) gone.delete(userID);
      // Emits once for each page, so listeners see a long list grow.
      this.add(userIDs);
      if (this.startIndex === 0) break;
    }
    // Only a complete run may remove. With a, b and c known and pages that name a and c, b is left
    // and goes. If pages remain after the eleventh, nobody is removed.
    if (this.startIndex === 0 && gone.size > 0) this.remove([...gone]);
    return this.answer();
  }

  add(userIDs: readonly string[]): void {
    for (const userID of userIDs) this.blacklist.add(userID);
    this.emitBlacklist();
  }

  remove(userIDs: readonly string[]): void {
    for (const userID of userIDs) this.blacklist.delete(userID);
    this.emitBlacklist();
  }

  /** What a push says. */
  updateBlacklist({
    addedBlacklist,
    removedBlacklist,
  }: {
    readonly addedBlacklist: readonly string[];
    readonly removedBlacklist: readonly string[];
  }): void {
    // Without news no event goes out. One unknown user is enough to pass on the whole list, as the
    // set ignores those it already has.
    if (addedBlacklist.some((userID) => !this.blacklist.has(userID))) this.add(addedBlacklist);
    if (removedBlacklist.some((userID) => this.blacklist.has(userID)))
      this.remove(removedBlacklist);
  }

  /**
   * The index has to go back together with the set, or the next synchronisation would skip the
   * first pages. No event is emitted.
   */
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
