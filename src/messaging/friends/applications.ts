/*
 * Keeps friend requests in memory, together with a count of the unread ones, and announces changes
 * with an event that carries the whole list. A synchronisation replaces the list with the
 * service's answer, while pushed additions are merged into it. A pushed deletion starts a new
 * synchronisation from the beginning. The calls that answer requests are registered here but
 * loaded on first use, and they work on this same object. Reading the list never asks the service.
 */
import { toChatError } from "../core/errors/operation-failure.ts";
import { EVENT } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import { FriendApplicationType } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";

const MOST_APPLICATIONS = 1000;

/** A friend request that waits for an answer. */
export interface FriendApplication {
  readonly userID: string;
  readonly nick: string;
  readonly avatar: string;
  readonly time: number;
  readonly source: string;
  readonly wording: string;
  /** Who asked whom: one of the public "SNS_APPLICATION_SENT_…" constants. */
  readonly type: string;
}

export interface FriendApplicationList {
  readonly friendApplicationList: FriendApplication[];
  readonly unreadCount: number;
}

/** The friend requests that others have sent to the user, and those that the user has sent. */
export class FriendApplicationHandler {
  /** By user and direction: two people may have asked each other. */
  private readonly applications = new Map<string, FriendApplication>();
  /**
   * Kept apart from the list, since an entry doesn't say whether it has been read. A
   * synchronisation takes the service's number, a push adds to it, and reading sets it to 0.
   */
  private unreadCount = 0;
  /**
   * The names are those of the request, into which the object is spread. The answer gives
   * `LastSequence` under another name, `CurrentSequence`.
   */
  private position = { StartTime: 0, LastSequence: 0 };

  constructor(private readonly core: PluginCore) {
    const { helper } = core;
    const methodName = "getFriendApplicationListFromCache";
    helper.registerApi({ apiName: "getFriendApplicationList", context: this, methodName });
    // These methods live in a module that is imported when one of them is needed. It gets this
    // handler, so that it can look up requests and clear the unread count.
    helper.registerLateApi({
      apiNames: [
        "acceptFriendApplication",
        "refuseFriendApplication",
        "deleteFriendApplication",
        "setFriendApplicationRead",
      ],
      load: async () => {
        const { FriendApplicationAnswers } = await import("./application-answers.ts");
        return new FriendApplicationAnswers(core, this);
      },
    });
    // The method is passed without being called, so `this` goes along as its context.
    helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_STEP.FRIEND_APPLICATION_LIST_RECOVER,
      this.syncFriendApplicationListFromServer,
      this,
    );
  }

  async getFriendApplicationListFromCache(): Promise<ChatResponse<FriendApplicationList>> {
    return { code: 0, data: this.describeList() };
  }

  async syncFriendApplicationListFromServer(): Promise<void> {
    const { common, ssoLog } = this.core;
    try {
      const answer = await common.buildAndSendPacket({
        servcmd: "sns.pendency_get",
        data: {
          From_Account: common.getCurrentUserID(),
          PendencyType: FriendApplicationType.SNS_APPLICATION_TYPE_BOTH,
          MaxLimited: MOST_APPLICATIONS,
          ...this.position,
        },
      });
      // State changes only from here on, once the answer has arrived. A failed request leaves the
      // list, the count and the position as they were.
      const { StartTime = 0, CurrentSequence = 0, UnreadPendencyCount } = answer;
      this.position = { StartTime, LastSequence: CurrentSequence };
      this.unreadCount = UnreadPendencyCount || 0;
      // The answer replaces the list, so requests that the service doesn't name any more
      // disappear.
      this.applications.clear();
      for (const item of answer.PendencyItem ?? []) {
        this.keep({
          userID: item.To_Account || "",
          nick: item.Nick || "",
          avatar: item.Image || "",
          time: item.AddTime || 0,
          source: item.AddSource || "",
          wording: item.AddWording || "",
          type: item.PendencyType || "",
        });
      }
    } catch (error) {
      // Logged here and then thrown on, so callers that ignore the failure lose nothing from the
      // log. The list event is skipped.
      const failure = toChatError("syncFriendApplicationListFromServer", error);
      ssoLog.error("syncFriendApplicationListFromServer", `friend ${failure.message}`);
      throw failure;
    }
    this.emitList();
  }

  has(userID: string, type: string): boolean {
    return this.applications.has(getKey(userID, type));
  }

  onApplicationAdded(added: readonly FriendApplication[]): void {
    for (const application of added) {
      // Has to be asked before `keep`, after which every request is known. If the same incoming
      // request is pushed twice, the first raises the count by 1 and the second only replaces the
      // entry. Requests sent by the user never count as unread.
      const isKnown = this.has(application.userID, application.type);
      const isIncoming = application.type === FriendApplicationType.SNS_APPLICATION_SENT_TO_ME;
      if (isIncoming && !isKnown) this.unreadCount++;
      this.keep(application);
    }
    this.emitList();
  }

  /** A push names only users: which of their requests are gone the service knows. */
  onApplicationDeleted(): void {
    // Goes back to the beginning, so that the following request doesn't continue from where the
    // last one ended.
    this.position = { StartTime: 0, LastSequence: 0 };
    // The failure is in the log already, and the next synchronisation mends it.
    this.syncFriendApplicationListFromServer().catch(() => {});
  }

  onApplicationRead(): void {
    // The entries stay on the list: read is not the same as answered.
    this.unreadCount = 0;
    this.emitList();
  }

  /**
   * Empties the state without an event, unlike the other changes.
   */
  reset(): void {
    this.applications.clear();
    this.unreadCount = 0;
    this.position = { StartTime: 0, LastSequence: 0 };
  }

  /** By the service's clock, which is known to the second only: whatever is on the list has been seen. */
  findReadTime(): number {
    // With a clock at 100 and a newest request at 101, the result is 101, so that request is
    // covered too. With an empty list the clock alone decides.
    const times = Array.from(this.applications.values(), ({ time }) => time);
    return Math.max(this.core.timeManager.getServerTimeSeconds(), ...times);
  }

  private keep(application: FriendApplication): void {
    this.applications.set(getKey(application.userID, application.type), application);
  }

  private describeList(): FriendApplicationList {
    // The array is a fresh copy, so a receiver that sorts or cuts it doesn't disturb the map. The
    // entries themselves are shared.
    return {
      friendApplicationList: [...this.applications.values()],
      unreadCount: this.unreadCount,
    };
  }

  private emitList(): void {
    const name = EVENT.FRIEND_APPLICATION_LIST_UPDATED;
    this.core.notificationCenter.emitOuterEvent(name, { name, data: this.describeList() });
  }
}

/**
 * Reading and writing must build the key in the same way, so both go through here. One user with
 * requests in both directions gets two keys.
 */
function getKey(userID: string, type: string): string {
  return `${userID}_${type}`;
}
