/*
 * Reads lists of polled records and sorts them by their event. Texts, tips and notices become
 * messages, which are checked for repeats, held locally and emitted; revocations, custom data,
 * attributes and counters go out as events or to their own handlers. A farewell cuts the reading
 * short and ends in LiveGroups.reset, which in turn clears the keys remembered here. Those keys
 * are shared by all followed groups, and announcements have a set of their own.
 */
import { RecentKeys } from "#common";
import { TYPES } from "../../core/constants/public-types.ts";
import { EVENT } from "../../core/events/event-names.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import { createGroupMessage, readRecords } from "../../messages/receiving/received-message.ts";
import { emitMessages, emitReceived } from "../../messages/receiving/received-news.ts";
import {
  type GroupMessageRecord,
  type GroupTipEntry,
  type PolledItem,
  PolledEvent,
  PushEvent,
  type PushedGroupCounters,
} from "../../protocol/index.ts";
import type { GroupPlugin } from "../index.ts";
import { createNoticeMessage } from "../notices/notice-message.ts";
import { readPollingSetting } from "./cloud-settings.ts";
import type { LiveGroups } from "./live-groups.ts";
import { expandSimplifiedMessage } from "./simplified-messages.ts";

const KNOWN_SEQUENCES = 200;
const KNOWN_MESSAGES = 100;
const KNOWN_BROADCASTS = 1000;

/** What was said last stays for whoever opens the chat again. */
const HELD_MESSAGES = 200;

/** So many messages in one answer mean that the page can't keep up. It is reported a few times. */
const STACKED_MESSAGES = 100;
/**
 * Counted over all groups together; reset starts the count again.
 */
const MAX_STACKED_REPORTS = 5;

const DEFAULT_EXPIRE_TIME = 60;

/** Turns what is fetched for live groups into messages and news for the application, each once. */
export class LiveMessageParser {
  private sequences = new RecentKeys(KNOWN_SEQUENCES);
  private messageIDs = new RecentKeys(KNOWN_MESSAGES);
  private broadcastIDs = new RecentKeys(KNOWN_BROADCASTS);
  private stackedReports = 0;

  constructor(
    private readonly core: PluginCore,
    private readonly plugin: GroupPlugin,
    private readonly liveGroups: LiveGroups,
  ) {}

  onMessageReceived(groupID: string, list: readonly PolledItem[], isHistory: boolean): void {
    const messages: ChatMessage[] = [];
    let hasLeft = false;
    const items = list.map((item) => this.expand(item));
    // The order of the sequences is needed twice: to tell what came after a farewell, and to take
    // the last message as the newest.
    readRecords(
      items.toSorted((one, other) => one.MsgSeq - other.MsgSeq),
      (item) => {
        // Whoever was sent away hears nothing of what came after.
        hasLeft ||= this.isFarewell(item);
        // The farewell itself yields no message either, since hasLeft is set before it is read. If
        // the sequences are 4, 5 and 6 and 5 is the farewell, only 4 is read.
        const message = hasLeft ? undefined : this.readItem(groupID, item, isHistory);
        if (message) messages.push(message);
      },
    );

    // Held before they are emitted, so that a listener that looks into the conversation finds them
    // there.
    this.hold(groupID, messages, isHistory);
    if (!isHistory && !hasLeft) this.showLastMessage(groupID, messages.at(-1));
    this.reportStacked(groupID, messages.length);
    emitMessages(messages);
    // Comes last, so that the messages from before the farewell are still told. The reset deletes
    // the conversation and clears this parser.
    if (hasLeft) this.liveGroups.reset(groupID);
  }

  /** Announcements to all groups. They come with the messages of one of them. */
  onBroadcastMessageReceived(list: readonly PolledItem[]): void {
    const messages: ChatMessage[] = [];
    readRecords(list, (record) => {
      const message = createGroupMessage(this.expand(record) as GroupMessageRecord);
      message.isBroadcastMessage = true;
      // Announcements are compared by message ID alone, with a memory of their own, so they don't
      // crowd out the keys of group messages.
      if (this.broadcastIDs.add(message.ID)) messages.push(message);
    });
    emitReceived(messages);
  }

  reset(): void {
    this.sequences = new RecentKeys(KNOWN_SEQUENCES);
    this.messageIDs = new RecentKeys(KNOWN_MESSAGES);
    this.broadcastIDs = new RecentKeys(KNOWN_BROADCASTS);
    this.stackedReports = 0;
  }

  /**
   * Has to agree with the DownsizeFlag in LiveGroups.getRequest: both take any setting other than
   * 0 as simplified. If they differed, records would be read in a form that wasn't asked for.
   */
  private expand(item: PolledItem): PolledItem {
    const isSimplified = readPollingSetting(this.core, "polling_simplified_msg") !== 0;
    return isSimplified ? expandSimplifiedMessage(item) : item;
  }

  private isFarewell(item: PolledItem): boolean {
    if (item.Event !== PolledEvent.NOTICE) return false;
    return this.liveGroups.endsStay(item.MsgBody.ReportType);
  }

  /** Nobody can ask the service for them later. */
  private hold(groupID: string, messages: readonly ChatMessage[], isHistory: boolean): void {
    const { messageDataHandler } = this.core.message;
    const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
    // A message that belongs to another conversation is still emitted, but isn't held here.
    const messageList = messages.filter((message) => message.conversationID === conversationID);
    // The history is older than anything polled and so goes to the front.
    if (isHistory) messageDataHandler.prependLocalMessageList({ conversationID, messageList });
    else for (const message of messageList) messageDataHandler.storeConversationMessage(message);

    const held = messageDataHandler.getLocalMessageList(conversationID);
    // The slice takes all but the last 200: of 203 held messages the first three are deleted, and
    // with 200 or fewer it is empty. It is a copy, so deleting doesn't disturb the loop.
    for (const message of held.slice(0, -HELD_MESSAGES)) {
      messageDataHandler.deleteConversationMessage(message);
    }
  }

  private readItem(groupID: string, item: PolledItem, isHistory: boolean): ChatMessage | undefined {
    switch (item.Event) {
      case PolledEvent.MESSAGE:
      case PolledEvent.BROADCAST:
        return this.takeNew(groupID, createLiveMessage({ ...item, Event: undefined }), isHistory);
      case PolledEvent.TIP:
      case PolledEvent.ONLINE_TIP:
        return this.readTip(groupID, item);
      case PolledEvent.NOTICE:
        return this.takeNew(groupID, createNoticeMessage(this.core, item));
      case PolledEvent.REVOKED:
        this.tellRevoked(item);
        return undefined;
      case PolledEvent.CUSTOM_DATA:
        this.tellCustomData(item);
        return undefined;
      // Passed over on purpose; without a case of its own it would be logged as unknown.
      case PolledEvent.REACTION:
        return undefined;
      default:
        this.core.ssoLog.warn("onMessageReceived", `unknown event:${(item as PolledItem).Event}`);
        return undefined;
    }
  }

  /** Changed attributes and counters come the same way and are no messages. */
  private readTip(groupID: string, tip: GroupTipEntry): ChatMessage | undefined {
    // Attributes are looked at before counters, so a tip with both is treated as a change of
    // attributes alone.
    const { MsgGroupNewInfo: changes, GroupCounterInfo: counters } = tip.MsgBody;
    const attributes = changes?.GroupAttrOption;
    if (attributes) {
      void this.plugin.groupAttribute.handleGroupAttributesUpdated(groupID, attributes);
      return undefined;
    }
    if (counters) {
      const pushed = counters as PushedGroupCounters[];
      this.plugin.groupCounter.handleGroupCounterUpdated(groupID, pushed);
      return undefined;
    }

    const record = { ...tip, Event: PushEvent.GROUP_TIP } as unknown as GroupMessageRecord;
    const message = this.takeNew(groupID, createLiveMessage(record));
    // Only a tip that is new may change the count. A repeated one would bring back an older
    // number.
    if (message) this.updateOnlineCount(groupID, tip);
    return message;
  }

  /** The numbers of one group never repeat, those of several groups do. */
  private takeNew(
    groupID: string,
    message: ChatMessage,
    isHistory = false,
  ): ChatMessage | undefined {
    const isUnlimited = this.core.common.isUnlimitedAVChatRoom();
    // Adding a key also tests it: the answer is false if the key was seen before. Sequence 12 of
    // the group show has the key "12 show". With several groups allowed this step is skipped, and
    // the message ID alone decides.
    if (!isUnlimited && !this.sequences.add(`${message.sequence} ${groupID}`)) return undefined;
    if (!this.messageIDs.add(message.ID)) return undefined;

    // Whoever comes back finds the own words of before, too.
    const { messageDataHandler } = this.core.message;
    // The fetched copy of a message that this instance sent itself is dropped, though its keys
    // stay remembered. History is exempt from this.
    const isHeld = !isHistory && messageDataHandler.isMessageSentByCurrentInstance(message);
    return isHeld ? undefined : message;
  }

  private updateOnlineCount(
    groupID: string,
    { MsgBody: { OnlineMemberInfo } }: GroupTipEntry,
  ): void {
    if (!OnlineMemberInfo) return;

    const { OnlineMemberNum: memberCount = 0, ExpireTime } = OnlineMemberInfo;
    const known = this.liveGroups.getLocalOnlineMemberCount(groupID);
    // A tip is heard and not asked for, so only heardAt moves on, while the expiry and the time of
    // asking stay those of the last request. If no count was known, askedAt is 0, and
    // getGroupOnlineMemberCount asks the service as soon as the tip is more than 10 seconds old.
    this.liveGroups.updateLocalOnlineMemberCount(groupID, {
      memberCount,
      expireTime: known?.expireTime ?? ExpireTime ?? DEFAULT_EXPIRE_TIME,
      askedAt: known?.askedAt ?? 0,
      heardAt: Date.now(),
    });
  }

  private tellRevoked(item: Extract<PolledItem, { Event: typeof PolledEvent.REVOKED }>): void {
    const { RevokeMsgList: revoked = [], RevokerInfo } = item.MsgBody;
    const revoker = RevokerInfo?.Revoker_Account ?? "";
    const revokeReason = RevokerInfo?.Reason ?? "";
    const conversationID = `${TYPES.CONV_GROUP}${item.ToGroupId}`;
    const revokerInfo = { userID: revoker, nick: "", avatar: "" };
    const data = revoked.map(({ TinyId, MsgClientTime, Random, MsgSeq: sequence }) => {
      const { messageDataHandler } = this.core.message;
      const held = messageDataHandler.revokeMessage({ conversationID, sequence, revoker });
      // The held message itself is extended and handed on, so the event may mix full messages with
      // the bare records built below.
      if (held) return Object.assign(held, { revokeReason, revokerInfo });

      // For a message that isn't held, the ID is put together from its parts: 13, 1 and 7 give
      // 13-1-7.
      const ID = `${TinyId}-${MsgClientTime}-${Random}`;
      return { conversationID, ID, revoker, revokeReason, revokerInfo, sequence };
    });
    const name = EVENT.MESSAGE_REVOKED;
    if (data.length > 0) this.core.notificationCenter.emitOuterEvent(name, { name, data });
  }

  private tellCustomData(
    item: Extract<PolledItem, { Event: typeof PolledEvent.CUSTOM_DATA }>,
  ): void {
    const name = EVENT.ROOM_CUSTOM_DATA_RECEIVED;
    const body = item.MsgBody as { Content?: string; MsgContent?: string };
    // An empty Content is kept, since ?? passes over only null and undefined.
    const data = body.Content ?? body.MsgContent ?? "";
    this.core.notificationCenter.emitOuterEvent(name, { name, data });
  }

  private showLastMessage(groupID: string, message: ChatMessage | undefined): void {
    if (!message) return;
    const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
    this.core.appStore.conversationStore.showLastMessage(conversationID, message);
  }

  private reportStacked(groupID: string, count: number): void {
    // The count is that of the messages left after repeats were dropped: 99 are not reported, 100
    // are.
    if (count < STACKED_MESSAGES || this.stackedReports >= MAX_STACKED_REPORTS) return;

    this.stackedReports++;
    this.core.ssoLog.info("MessageStacked", `count:${count} groupID:${groupID}`);
  }
}

/** Only here a message tells the level that its sender has reached. */
function createLiveMessage(record: GroupMessageRecord): ChatMessage {
  const { From_AccountLevel: level } = record.GroupInfo;
  // Without a level the second argument is false, which Object.assign ignores, so the message gets
  // no level property at all. A level of 0 is kept.
  return Object.assign(createGroupMessage(record), level !== undefined && { level });
}
