/*
 * Registers the reaction methods with their parameter checks, and turns pushes about reactions
 * into events for the application. The request methods sit behind a dynamic import, while the
 * Reactions object is made at once, so that it hears pushes before they are loaded. Both sides
 * share this object, whose map holds the user's own mark and the latest summary for a reaction to
 * a message. Requests, lookups and news from the user's other devices set the mark, and summaries
 * read it. Logging out empties the map.
 */
import { EVENT, InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import {
  MAX_USERS_IN_SUMMARY,
  type ReactionPush,
  type ReactionRecord,
  type ReactionSummaryPush,
} from "../protocol/index.ts";
import type { MessageReaction, UserProfile } from "../records.ts";
import { messageIDOf } from "./message-addresses.ts";
import { ANY_NUMBER, REQUIRED_LIST, REQUIRED_RECORD, REQUIRED_TEXT } from "./parameter-rules.ts";

export function installReactions(core: PluginCore): void {
  const reactions = new Reactions(core);
  core.helper.registerLateApi({
    apiNames: [
      "addMessageReaction",
      "removeMessageReaction",
      "getMessageReactions",
      "getAllUserListOfMessageReaction",
    ],
    load: async () =>
      new (await import("./reaction-requests.ts")).ReactionRequests(core, reactions),
  });

  const reactionOfMessage = [
    { key: "message", ...REQUIRED_RECORD },
    { key: "reactionID", ...REQUIRED_TEXT },
  ];
  core.helper.registerValidateConfig({
    auth: {
      addMessageReaction: true,
      removeMessageReaction: true,
      getMessageReactions: true,
      getAllUserListOfMessageReaction: true,
    },
    params: {
      addMessageReaction: reactionOfMessage,
      removeMessageReaction: reactionOfMessage,
      getMessageReactions: {
        messageList: REQUIRED_LIST,
        maxUserCountPerReaction: { ...ANY_NUMBER, customValidator: checkUserCount },
      },
      getAllUserListOfMessageReaction: {
        message: {
          ...REQUIRED_RECORD,
          // Gives true for a sent message and the error text for any other status.
          customValidator: ({ status }: { status?: unknown }) =>
            status === "success" || "message is invalid.",
        },
        reactionID: REQUIRED_TEXT,
        nextSeq: ANY_NUMBER,
        count: ANY_NUMBER,
      },
    },
  });
}

/**
 * Either field can come first: a request may set the mark before any summary, and a summary may
 * come while the mark is unknown.
 */
interface KnownReaction {
  /** Undefined until this client has heard of it. */
  isOwn?: boolean;
  /**
   * Kept so that a change made on another device can be told without a new summary.
   */
  latest?: MessageReaction;
}

/** Hears how others react, and remembers which reactions are the user's own: the summaries don't say. */
export class Reactions {
  /**
   * The key joins message and reaction, such as 1442-1001-1-heart.
   */
  private readonly known = new Map<string, KnownReaction>();
  /** Ends when the application has heard of all summaries so far. */
  private told: Promise<void> = Promise.resolve();

  constructor(private readonly core: PluginCore) {
    const { notificationCenter } = core;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.MESSAGE_REACTION_UPDATED,
      this.handleSummaries,
      this,
    );
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.MESSAGE_REACTION_UPDATED_SYNC,
      this.handleOwnReaction,
      this,
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, () => this.known.clear());
  }

  /** Answers what was known before. */
  markOwn(messageID: string, reactionID: string, isOwn?: boolean): boolean | undefined {
    const reaction = this.find(messageID, reactionID);
    const before = reaction.isOwn;
    // Undefined is a proper value here: a failed request uses it to restore a reaction that was
    // unknown before.
    reaction.isOwn = isOwn;
    return before;
  }

  /** Makes records of what the service says, with the names and pictures of the users. */
  async describe(
    records: readonly Omit<ReactionRecord, "ReactedByMe">[],
  ): Promise<Omit<MessageReaction, "reactedByMyself">[]> {
    const userIDs = records.flatMap(({ Reaction_Account }) => Reaction_Account ?? []);
    const profiles = await this.fetchProfiles(userIDs);
    const users = new Map(
      profiles.map(({ userID, nick, avatar }) => [userID, { userID, nick, avatar }]),
    );
    // One record comes out for each that goes in, at the same index, and both callers rely on
    // that. A user without a profile drops out of partialUserList but still counts in the total.
    return records.map(({ Reaction, Count, Reaction_Account }) => ({
      reactionID: Reaction,
      totalUserCount: Count,
      partialUserList: (Reaction_Account ?? []).flatMap((userID) => users.get(userID) ?? []),
    }));
  }

  /** Reactions are shown without names rather than not at all. */
  async fetchProfiles(userIDList: readonly string[]): Promise<UserProfile[]> {
    if (userIDList.length === 0) return [];
    // A rejected lookup becomes an empty list, so it cannot break the chain of summaries that
    // waits for it.
    return this.core.apiMap.getUserProfile({ userIDList }).then(
      ({ data }) => data,
      () => [],
    );
  }

  private handleSummaries({ MsgReactionNotifyList: messages }: ReactionSummaryPush): void {
    for (const { C2CMsgInfo, GroupMsgInfo, MsgReactionSummary: summary } of messages) {
      // A push names the message by its one-to-one or its group details; spreading the missing one
      // adds nothing.
      const messageID = messageIDOf({ ...C2CMsgInfo, ...GroupMsgInfo });
      // Started outside the chain, so the lookups of several summaries overlap and only the
      // telling waits its turn.
      const described = this.describe(summary);
      // Names that have to be fetched must not let an older summary come last.
      this.told = this.told.then(async () => this.tell(messageID, summary, await described));
    }
  }

  private tell(
    messageID: string,
    summary: ReactionSummaryPush["MsgReactionNotifyList"][0]["MsgReactionSummary"],
    described: readonly Omit<MessageReaction, "reactedByMyself">[],
  ): void {
    const myID = this.core.common.getCurrentUserID();
    const reactionList = described.map((reaction, index) => {
      // The raw record is needed because describe turns a missing user list into an empty one, and
      // only a missing list sets the total to 0.
      const { Reaction_Account: userIDs } = summary[index];
      const known = this.find(messageID, reaction.reactionID);
      // The mark is read when the summary is told, so a change during the profile lookup still
      // counts. A mark of true is enough by itself; otherwise the service must name the user.
      known.latest = {
        ...reaction,
        totalUserCount: userIDs ? reaction.totalUserCount : 0,
        reactedByMyself: known.isOwn === true || userIDs?.includes(myID) === true,
      };
      return known.latest;
    });
    this.emit(messageID, reactionList);
  }

  /** The user has reacted on another device. */
  private handleOwnReaction({ MsgReactionNotify: change }: ReactionPush): void {
    const { C2CMsgInfo, GroupMsgInfo, Reaction, OperateType } = change;
    const messageID = messageIDOf({ ...C2CMsgInfo, ...GroupMsgInfo });
    const known = this.find(messageID, Reaction);
    known.isOwn = OperateType === 1;
    // Without a summary there is no count or user list to tell, so the mark just waits for the
    // next one.
    if (!known.latest) return;

    // A new object, because the application already holds the earlier one from its event.
    known.latest = { ...known.latest, reactedByMyself: known.isOwn };
    this.emit(messageID, [known.latest]);
  }

  private emit(messageID: string, reactionList: readonly MessageReaction[]): void {
    const name = EVENT.MESSAGE_REACTIONS_UPDATED;
    this.core.notificationCenter.emitOuterEvent(name, { name, data: { messageID, reactionList } });
  }

  private find(messageID: string, reactionID: string): KnownReaction {
    const key = `${messageID}-${reactionID}`;
    // A first look creates the entry, so callers can write to it directly.
    const known = this.known.get(key) ?? {};
    this.known.set(key, known);
    return known;
  }
}

/** Answers true, or what is wrong. */
function checkUserCount(count: number) {
  // NaN would fail both comparisons below and get the message about the range. 0 and 10 pass, 11
  // does not.
  if (Number.isNaN(count)) return "maxUserCountPerReaction is invalid.";
  return (
    (count >= 0 && count <= MAX_USERS_IN_SUMMARY) ||
    `maxUserCountPerReaction should between [0, ${MAX_USERS_IN_SUMMARY}].`
  );
}
