/*
 * Holds a message and derives from its fields what the rest of the client looks it up by: its
 * conversation, its ID and its client sequence. The constructor first fills the fields from the
 * options, then has `reInitialize` work out what depends on the logged-in user, and last lets the
 * group's record overwrite the sender's names. Content comes separately through `setElement`, and
 * the checks and the wire form rest on it. Client sequences are counted per user in a map that all
 * messages of the page share.
 */
import { TYPES } from "../core/constants/public-types.ts";
import type {
  ConversationType,
  MessageFlow,
  MessagePriority,
  MessageStatus,
  QuoteInfo,
  ReadReceiptInfo,
  RevokerInfo,
} from "../records.ts";
import type { ElementCheck, MessageElement, WireElement } from "./elements/message-element.ts";

/** What a message is built from: by the caller for an own one, by the wire parsers for a received one. */
export interface MessageOptions {
  conversationType?: ConversationType;
  conversationSubType?: string;
  from?: string | null;
  to?: string;
  flow?: MessageFlow;
  senderTinyID?: string;
  tinyID?: string;
  nick?: string;
  avatar?: string;
  nameCard?: string;
  time?: number;
  clientTime?: number;
  sequence?: number;
  clientSequence?: number;
  random?: number;
  priority?: MessagePriority;
  cloudCustomData?: string;
  protocol?: string;
  quoteInfo?: QuoteInfo;
  atUserList?: string[];
  receiverList?: string[];
  status?: MessageStatus;
  isRead?: boolean;
  isPlaceMessage?: number;
  messageFlagBits?: number;
  revokerInfo?: RevokerInfo;
  revokeReason?: string;
  messageVersion?: number;
  checkResult?: number;
  isSystemMessage?: boolean;
  messageLifeTime?: number;
  onlineOnlyFlag?: boolean;
  messageControlInfo?: { excludedFromLastMessage?: boolean; excludedFromUnreadCount?: boolean };
  customModerationConfigurationID?: string;
  /**
   * Of the numbers only 1 means yes, as `isOn` reads it. The same holds for `isSupportExtension`.
   */
  needReadReceipt?: boolean | number;
  readReceiptInfo?: ReadReceiptInfo;
  isSupportExtension?: boolean | number;
  /** The logged-in user, by whom the message tells whether it is an own one. */
  currentUser?: string;
  groupProfile?: WireGroupInfo;
  readReceiptSentByPeer?: number;
  timestamp?: number;
  /**
   * The constructor does not read `payload` or `elements`; a message gets its content when
   * `setElement` is called.
   */
  payload?: unknown;
  elements?: readonly (MessageElement | null)[] | null;
}

/** What a group message on the wire tells of its group and sender. */
export interface WireGroupInfo {
  /**
   * The values typed `unknown` are taken over only after a check that they are strings.
   */
  readonly GroupType?: string;
  readonly From_AccountNick?: unknown;
  readonly From_AccountHeadurl?: unknown;
  readonly MsgFrom_AccountExtraInfo?: { readonly NameCard?: unknown };
}

/**
 * Replaces the sender's number in the ID whenever the message comes from the system conversation.
 */
const SYSTEM_TINY_ID = "144115198244471703";
const MAX_RANDOM = 99_999_999;
const PLACE_OF_REVOKED_MESSAGE = 2;
const REVOKED_FLAG_BITS = 8;

/**
 * A message, sent or received. The local lists, the events and the caller all hold the same object;
 * later changes (read, revoked, modified) are made on it.
 */
export class ChatMessage {
  ID = "";
  conversationID: string | null = null;
  conversationType: ConversationType;
  conversationSubType?: string;
  from: string | null;
  to?: string;
  flow?: MessageFlow;
  senderTinyID?: string;
  nick: string;
  avatar: string;
  nameCard: string;
  time: number;
  clientTime: number;
  sequence: number;
  clientSequence: number;
  random: number;
  priority: MessagePriority;
  type = "";
  payload: object = {};
  cloudCustomData: string;
  protocol: string;
  quoteInfo?: QuoteInfo;
  atUserList: string[];
  status: MessageStatus;
  isRead: boolean;
  isPeerRead = false;
  isDeleted = false;
  isResend = false;
  isRevoked: boolean;
  revokerInfo: RevokerInfo;
  revoker: string;
  revokeReason: string;
  version: number;
  isModified: boolean;
  hasRiskContent: boolean;
  isPlaceMessage: number;
  isSystemMessage: boolean;
  isBroadcastMessage = false;
  messageLifeTime?: number;
  needReadReceipt: boolean;
  readReceiptInfo: ReadReceiptInfo;
  isSupportExtension: boolean;
  _elements?: (MessageElement | null)[];
  _groupAtInfoList: object[] = [];
  _receiverList?: string[];
  _onlineOnlyFlag: boolean;
  _isExcludedFromLastMessage: boolean;
  _isExcludedFromUnreadCount: boolean;
  _relayFlag = false;
  _cmConfigID?: string;

  /**
   * `reInitialize` reads the sender, the receiver, both sequences, the client time and the random
   * number, so it must run after they are set.
   */
  constructor(options: MessageOptions) {
    this.conversationType = options.conversationType ?? TYPES.CONV_C2C;
    this.conversationSubType = options.conversationSubType;
    this.from = options.from ?? null;
    this.to = options.to;
    this.flow = options.flow;
    this.senderTinyID = options.senderTinyID ?? options.tinyID;
    this.nick = options.nick ?? "";
    this.avatar = options.avatar ?? "";
    this.nameCard = options.nameCard ?? "";
    // In whole seconds, rounded up: 5,200 ms on the clock become 6.
    this.time = options.time ?? Math.ceil(Date.now() / 1000);
    this.clientTime = options.clientTime ?? 0;
    this.sequence = options.sequence ?? 0;
    // Falls back to the sequence, so a message that has one keeps it and `reInitialize` draws no
    // new number.
    this.clientSequence = options.clientSequence ?? this.sequence;
    this.random = options.random ?? Math.round(Math.random() * MAX_RANDOM);
    this.priority = options.priority ?? "Normal";
    this.cloudCustomData = options.cloudCustomData ?? "";
    this.protocol = options.protocol ?? "JSON";
    this.quoteInfo = options.quoteInfo;
    this.atUserList = options.atUserList ?? [];
    this._receiverList = options.receiverList;
    this.status = options.status ?? "success";
    this.isRead = options.isRead ?? false;
    this.isPlaceMessage = options.isPlaceMessage ?? 0;
    // Either sign is enough: the place value 2 or the flag value 8.
    this.isRevoked =
      this.isPlaceMessage === PLACE_OF_REVOKED_MESSAGE ||
      options.messageFlagBits === REVOKED_FLAG_BITS;
    this.revokerInfo = options.revokerInfo ?? { userID: "", nick: "", avatar: "" };
    this.revoker = this.revokerInfo.revoker ?? "";
    this.revokeReason = options.revokeReason ?? "";
    this.version = options.messageVersion ?? 0;
    this.isModified = this.version !== 0;
    // Results 0 and 1 count as harmless, and the risk starts at 2.
    this.hasRiskContent = (options.checkResult ?? 0) > 1;
    this.isSystemMessage = options.isSystemMessage ?? false;
    this.messageLifeTime = options.messageLifeTime;
    this._onlineOnlyFlag = options.onlineOnlyFlag ?? false;
    this._isExcludedFromLastMessage = options.messageControlInfo?.excludedFromLastMessage === true;
    this._isExcludedFromUnreadCount = options.messageControlInfo?.excludedFromUnreadCount === true;
    this._cmConfigID = options.customModerationConfigurationID;
    this.needReadReceipt = isOn(options.needReadReceipt);
    // The default is a new object for each message because the lines below write into it. A record
    // from the options is kept as it is, so those writes show in the caller's object too.
    this.readReceiptInfo = options.readReceiptInfo ?? { timestamp: 0 };
    this.isSupportExtension = isOn(options.isSupportExtension);

    this.reInitialize(options.currentUser);
    if (this.conversationType === TYPES.CONV_C2C && this.needReadReceipt) {
      this.readReceiptInfo.isPeerRead = options.readReceiptSentByPeer === 1;
      this.readReceiptInfo.timestamp = options.timestamp ?? 0;
    }
    // Comes last so that the names in the group's record win over those in the options.
    if (options.groupProfile) this.takeGroupInfo(options.groupProfile);
  }

  getElements(): (MessageElement | null)[] | undefined {
    return this._elements;
  }

  /** The first element is what the screens show as the message's type and payload. */
  setElement(element: MessageElement | readonly (MessageElement | null)[]): void {
    // A list is copied, so later changes to the caller's list do not reach the message.
    this._elements = Array.isArray(element) ? [...element] : [element as MessageElement];
    const [first] = this._elements;
    // With an empty list or a null in front, the type and payload keep their former values.
    if (!first) return;

    this.type = first.type;
    this.payload = first.content;
  }

  transformElementsToServerFormat(): WireElement[] | null {
    // Null elements are left out of the result. The answer is null, not an empty list, as long as
    // no element has been set.
    return this._elements?.flatMap((element) => element?.transformToServerFormat() ?? []) ?? null;
  }

  setRelayFlag(flag: boolean): void {
    this._relayFlag = flag;
  }

  validateBeforeSend(): ElementCheck {
    // A relayed message passes without its elements being asked.
    if (this._relayFlag) return { isValid: true, error: null };

    // Only the first element is asked. Without one the message is invalid, and there is no error
    // text to show.
    return this._elements?.[0]?.validateBeforeSend() ?? { isValid: false, error: null };
  }

  isOnlineMessage(): boolean {
    return this.messageLifeTime === 0;
  }

  /** Derives everything that depends on who is logged in. */
  reInitialize(currentUser?: string): void {
    // Without a logged-in user no message counts as an own one.
    const isOwn = currentUser !== undefined && currentUser === this.from;
    if (isOwn) this.isRead = true;
    // A number is drawn only while there is none, so a second call keeps the first. One-to-one
    // messages also take it as their sequence; in other conversations a sequence of 0 stays.
    if (this.clientSequence === 0 && currentUser) {
      this.clientSequence = autoIncrementIndex(currentUser);
      if (this.sequence === 0 && this.conversationType === TYPES.CONV_C2C) {
        this.sequence = this.clientSequence;
      }
    }

    if (this.conversationType === TYPES.CONV_SYSTEM) {
      this.conversationID = TYPES.CONV_SYSTEM;
    } else {
      // A one-to-one conversation is named after the other side. For a message from Ann to Ben
      // that is Ben on Ann's page and Ann on Ben's. Groups are named by the receiver in both
      // cases.
      const peer = this.conversationType === TYPES.CONV_C2C && !isOwn ? this.from : this.to;
      this.conversationID = peer ? this.conversationType + peer : null;
    }
    this.generateMessageID();
  }

  /**
   * The ID is a stored text, so this must run again after a change to the sender's number, the
   * client time or the random number.
   */
  generateMessageID(): void {
    if (this.from === TYPES.CONV_SYSTEM) this.senderTinyID = SYSTEM_TINY_ID;
    this.ID = `${this.senderTinyID}-${this.clientTime}-${this.random}`;
  }

  setIsRead(flag: boolean): void {
    this.isRead = flag;
  }

  private takeGroupInfo(group: WireGroupInfo): void {
    const nameCard = group.MsgFrom_AccountExtraInfo?.NameCard;
    if (typeof group.From_AccountNick === "string") this.nick = group.From_AccountNick;
    if (typeof group.From_AccountHeadurl === "string") this.avatar = group.From_AccountHeadurl;
    if (typeof nameCard === "string") this.nameCard = nameCard;
    // Unlike the names above, this is overwritten even when the record has no group type.
    this.conversationSubType = group.GroupType;
  }
}

/**
 * Lives as long as the page, and a reload starts it anew from the clock.
 */
const lastIndexByUser = new Map<string, number>();

/** The next client sequence of a user. It starts at a number made of the clock, so that a reload does not repeat it. */
export function autoIncrementIndex(userID: string): number {
  if (!userID) return 0;

  const last = lastIndexByUser.get(userID);
  const next = last === undefined ? startIndex(new Date()) : last + 1;
  lastIndexByUser.set(userID, next);
  return next;
}

function startIndex(now: Date): number {
  // A 3 goes before an hour of one digit, which keeps the number at ten digits without a leading
  // zero: 9:05:07 gives 3905070001, and 14:05:07 gives 1405070001. The last four digits leave room
  // to count up.
  const hour = `3${now.getHours()}`.slice(-2);
  const minutes = String(now.getMinutes()).padStart(2, "0");
  const seconds = String(now.getSeconds()).padStart(2, "0");
  return Number(`${hour}${minutes}${seconds}0001`);
}

function isOn(flag: boolean | number | undefined): boolean {
  return flag === true || flag === 1;
}
