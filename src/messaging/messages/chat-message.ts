import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import type { GroupMessageGroupInfo, Mention } from "../protocol/index.ts";
import type {
  ConversationType,
  MessageFlow,
  MessagePriority,
  MessageStatus,
  QuoteInfo,
  ReadReceiptInfo,
  RevokerInfo,
  UserProfile,
} from "../records.ts";
import { type ElementList, toWireElements } from "./parsing/elements.ts";
import { readSharedText } from "./parsing/wire-values.ts";
import type { ElementCheck, MessageElement, WireElement } from "./elements/message-element.ts";

export interface MessageControlInfo {
  readonly excludedFromLastMessage?: boolean;
  readonly excludedFromUnreadCount?: boolean;
  readonly excludedFromContentModeration?: boolean;
}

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
  order?: number;
  clientTime?: number;
  sequence?: number;
  clientSequence?: number;
  random?: number;
  priority?: MessagePriority;
  cloudCustomData?: string;
  protocol?: string;
  quoteInfo?: QuoteInfo;
  atUserList?: readonly string[];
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
  messageControlInfo?: MessageControlInfo;
  customModerationConfigurationID?: string;
  needReadReceipt?: boolean | number;
  readReceiptInfo?: ReadReceiptInfo;
  isSupportExtension?: boolean | number;
  /** The logged-in user, by whom the message tells whether it is an own one. */
  currentUser?: string;
  groupProfile?: Partial<GroupMessageGroupInfo>;
  readReceiptSentByPeer?: number;
  timestamp?: number;
  payload?: unknown;
  elements?: ElementList | MessageElement | null;
}

const SYSTEM_TINY_ID = "144115198244471703";
const MAX_RANDOM = 99_999_999;
const PLACE_OF_REVOKED_MESSAGE = 2;
const REVOKED_FLAG_BITS = 8;
const HIGHEST_HARMLESS_CHECK_RESULT = 1;
const NO_PAYLOAD = Object.freeze({});

/**
 * A message, sent or received. The local lists, the events and the caller all hold the same object;
 * later changes (read, revoked, modified) are made on it.
 *
 * A client keeps many thousands of these. So only what differs from message to message is a field of its
 * own; everything declared behind these fields has its usual value on the prototype, below the class. Both
 * kinds are read and written alike, and `for … in` finds both.
 */
export class ChatMessage {
  conversationID: string | null = null;
  conversationType: ConversationType;
  conversationSubType: string | undefined;
  from: string | null;
  to: string | undefined;
  flow: MessageFlow | undefined;
  senderTinyID: string | undefined;
  nick: string;
  avatar: string;
  time: number;
  clientTime: number;
  sequence: number;
  clientSequence: number;
  random: number;
  type = "";
  payload: object = NO_PAYLOAD;
  status: MessageStatus;
  isRead: boolean;
  isPeerRead = false;
  /** Nearly all messages have a single element, which needs no list around it. */
  private _content: ElementList | MessageElement | undefined = undefined;
  /** Tells the one-to-one messages of one second apart. */
  _order: number;

  declare nameCard: string;
  declare cloudCustomData: string;
  declare priority: MessagePriority;
  declare protocol: string;
  declare quoteInfo?: QuoteInfo;
  declare atUserList: readonly string[];
  declare isDeleted: boolean;
  declare isResend: boolean;
  declare isRevoked: boolean;
  /** Messages share the record of defaults: give a message a new record instead of changing its fields. */
  declare revokerInfo: Readonly<RevokerInfo>;
  declare revoker: string;
  declare revokeReason: string;
  /** Of a message that stands above the chat of its group. */
  declare pinnerInfo?: Pick<UserProfile, "userID" | "nick" | "avatar">;
  declare version: number;
  declare isModified: boolean;
  declare hasRiskContent: boolean;
  declare isPlaceMessage: number;
  declare isSystemMessage: boolean;
  declare isBroadcastMessage: boolean;
  /** Of the sender, in live groups whose service keeps levels. */
  declare level?: number;
  declare messageLifeTime?: number;
  declare needReadReceipt: boolean;
  /** Shared like `revokerInfo`. */
  declare readReceiptInfo: Readonly<ReadReceiptInfo>;
  declare isSupportExtension: boolean;
  declare _groupAtInfoList: readonly Mention[];
  declare _receiverList?: string[];
  declare _onlineOnlyFlag: boolean;
  declare _isExcludedFromLastMessage: boolean;
  declare _isExcludedFromUnreadCount: boolean;
  declare _relayFlag: boolean;
  declare _cmConfigID?: string;

  constructor(options: MessageOptions) {
    this.conversationType = options.conversationType ?? TYPES.CONV_C2C;
    this.conversationSubType = options.conversationSubType;
    this.from = options.from ?? null;
    this.to = options.to;
    this.flow = options.flow;
    this.senderTinyID = options.senderTinyID ?? options.tinyID;
    this.nick = options.nick ?? "";
    this.avatar = options.avatar ?? "";
    this.time = options.time ?? Math.ceil(Date.now() / 1000);
    this._order = options.order ?? 0;
    this.clientTime = options.clientTime ?? ChatCore.timeManager.getServerTimeSeconds();
    this.sequence = options.sequence ?? 0;
    this.clientSequence = options.clientSequence ?? this.sequence;
    this.random = options.random ?? Math.round(Math.random() * MAX_RANDOM);
    this.status = options.status ?? "success";
    this.isRead = options.isRead ?? false;
    this.takeRareOptions(options);

    this.reInitialize(options.currentUser);
    if (options.groupProfile) this.takeGroupInfo(options.groupProfile);
  }

  /** The sender's number, the time on the sender's clock and the random number tell a message from all others. */
  get ID(): string {
    return `${this.senderTinyID}-${this.clientTime}-${this.random}`;
  }

  get _elements(): ElementList | undefined {
    const { _content: content } = this;
    return !content || Array.isArray(content) ? content : [content];
  }

  set _elements(elements: ElementList | undefined) {
    this._content = (elements?.length === 1 && elements[0]) || elements;
  }

  getElements(): ElementList | undefined {
    return this._elements;
  }

  /** The first element is what the screens show as the message's type and payload. */
  setElement(element: MessageElement | ElementList): void {
    const elements = Array.isArray(element) ? element : [element];
    const first = elements[0];
    this._elements = elements;
    if (!first) return;

    this.type = first.type;
    this.payload = first.content;
  }

  transformElementsToServerFormat(): WireElement[] | null {
    return this._elements ? toWireElements(this._elements) : null;
  }

  setRelayFlag(flag: boolean): void {
    this._relayFlag = flag;
  }

  validateBeforeSend(): ElementCheck {
    if (this._relayFlag) return { isValid: true, error: null };

    return this._elements?.[0]?.validateBeforeSend() ?? { isValid: false, error: null };
  }

  isOnlineMessage(): boolean {
    return this.messageLifeTime === 0;
  }

  /** Derives everything that depends on who is logged in. */
  reInitialize(currentUser?: string): void {
    const isOwn = currentUser !== undefined && currentUser === this.from;
    if (isOwn) this.isRead = true;
    if (this.clientSequence === 0 && currentUser) {
      this.clientSequence = autoIncrementIndex(currentUser);
      if (this.sequence === 0 && this.conversationType === TYPES.CONV_C2C) {
        this.sequence = this.clientSequence;
      }
    }

    const peer = this.conversationType === TYPES.CONV_C2C && !isOwn ? this.from : this.to;
    if (this.conversationType === TYPES.CONV_SYSTEM) this.conversationID = TYPES.CONV_SYSTEM;
    else this.conversationID = peer ? readSharedText(this.conversationType + peer) : null;
    this.generateMessageID();
  }

  /** The ID follows the fields that it is made of; only the system has no number of its own to bring. */
  generateMessageID(): void {
    if (this.from === TYPES.CONV_SYSTEM) this.senderTinyID = SYSTEM_TINY_ID;
  }

  setIsRead(flag: boolean): void {
    this.isRead = flag;
  }

  /** Whether the conversation counts it among its unread messages. */
  isUnread(): boolean {
    return !(
      this.isRead ||
      this.isDeleted ||
      this.isRevoked ||
      this._onlineOnlyFlag ||
      this._isExcludedFromUnreadCount
    );
  }

  /** Every public field, also those that are at their usual value. */
  toJSON(): Record<string, unknown> {
    const fields: Record<string, unknown> = { ID: this.ID };
    for (const name in this) {
      if (!name.startsWith("_")) fields[name] = this[name];
    }
    return fields;
  }

  /** Writes only what is not at its usual value, so that an ordinary message stays small. */
  private takeRareOptions(options: MessageOptions): void {
    if (options.nameCard) this.nameCard = options.nameCard;
    if (options.cloudCustomData) this.cloudCustomData = options.cloudCustomData;
    if (options.priority && options.priority !== this.priority) this.priority = options.priority;
    if (options.protocol) this.protocol = options.protocol;
    if (options.quoteInfo) this.quoteInfo = options.quoteInfo;
    if (options.atUserList?.length) this.atUserList = options.atUserList;
    if (options.receiverList) this._receiverList = options.receiverList;
    if (options.isPlaceMessage) this.isPlaceMessage = options.isPlaceMessage;
    if (
      options.isPlaceMessage === PLACE_OF_REVOKED_MESSAGE ||
      options.messageFlagBits === REVOKED_FLAG_BITS
    ) {
      this.isRevoked = true;
    }
    if (options.revokerInfo) {
      this.revokerInfo = options.revokerInfo;
      this.revoker = options.revokerInfo.revoker ?? "";
    }
    if (options.revokeReason) this.revokeReason = options.revokeReason;
    if (options.messageVersion) {
      this.version = options.messageVersion;
      this.isModified = true;
    }
    if ((options.checkResult ?? 0) > HIGHEST_HARMLESS_CHECK_RESULT) this.hasRiskContent = true;
    if (options.isSystemMessage) this.isSystemMessage = true;
    if (options.messageLifeTime !== undefined) this.messageLifeTime = options.messageLifeTime;
    if (options.onlineOnlyFlag) this._onlineOnlyFlag = true;
    if (options.messageControlInfo) this.takeControlInfo(options.messageControlInfo);
    if (options.customModerationConfigurationID) {
      this._cmConfigID = options.customModerationConfigurationID;
    }
    if (isOn(options.isSupportExtension)) this.isSupportExtension = true;
    if (options.readReceiptInfo) this.readReceiptInfo = options.readReceiptInfo;
    if (isOn(options.needReadReceipt)) this.expectReadReceipt(options);
  }

  private takeControlInfo(control: MessageControlInfo): void {
    if (control.excludedFromLastMessage === true) this._isExcludedFromLastMessage = true;
    if (control.excludedFromUnreadCount === true) this._isExcludedFromUnreadCount = true;
  }

  private expectReadReceipt(options: MessageOptions): void {
    this.needReadReceipt = true;
    this.readReceiptInfo =
      this.conversationType === TYPES.CONV_C2C
        ? {
            ...this.readReceiptInfo,
            isPeerRead: options.readReceiptSentByPeer === 1,
            timestamp: options.timestamp ?? 0,
          }
        : { ...this.readReceiptInfo };
  }

  private takeGroupInfo(group: Partial<GroupMessageGroupInfo>): void {
    const nameCard = group.MsgFrom_AccountExtraInfo?.NameCard;
    if (typeof group.From_AccountNick === "string") {
      this.nick = readSharedText(group.From_AccountNick);
    }
    if (typeof group.From_AccountHeadurl === "string") {
      this.avatar = readSharedText(group.From_AccountHeadurl);
    }
    if (typeof nameCard === "string" && nameCard !== this.nameCard) {
      this.nameCard = readSharedText(nameCard);
    }
    this.conversationSubType = readSharedText(group.GroupType);
  }
}

const USUAL_VALUES: Partial<ChatMessage> = {
  nameCard: "",
  cloudCustomData: "",
  priority: "Normal",
  protocol: "JSON",
  quoteInfo: undefined,
  atUserList: Object.freeze([]),
  isDeleted: false,
  isResend: false,
  isRevoked: false,
  revokerInfo: Object.freeze({ userID: "", nick: "", avatar: "" }),
  revoker: "",
  revokeReason: "",
  pinnerInfo: undefined,
  version: 0,
  isModified: false,
  hasRiskContent: false,
  isPlaceMessage: 0,
  isSystemMessage: false,
  isBroadcastMessage: false,
  messageLifeTime: undefined,
  needReadReceipt: false,
  readReceiptInfo: Object.freeze({
    readCount: undefined,
    unreadCount: undefined,
    isPeerRead: undefined,
    timestamp: 0,
  }),
  isSupportExtension: false,
  _groupAtInfoList: Object.freeze([]),
  _receiverList: undefined,
  _onlineOnlyFlag: false,
  _isExcludedFromLastMessage: false,
  _isExcludedFromUnreadCount: false,
  _relayFlag: false,
  _cmConfigID: undefined,
};
Object.assign(ChatMessage.prototype, USUAL_VALUES);
Object.defineProperty(ChatMessage.prototype, "ID", { enumerable: true });

const lastIndexByUser = new Map<string, number>();

/** The next client sequence of a user. It starts at a number made of the clock, so that a reload does not repeat it. */
export function autoIncrementIndex(userID: string): number {
  if (!userID) return 0;

  const last = lastIndexByUser.get(userID);
  const next = last === undefined ? startIndex(new Date()) : last + 1;
  lastIndexByUser.set(userID, next);
  if (last === undefined) console.log(`autoIncrementIndex start index:${next}`);
  return next;
}

function startIndex(now: Date): number {
  const hour = `3${now.getHours()}`.slice(-2);
  const minutes = String(now.getMinutes()).padStart(2, "0");
  const seconds = String(now.getSeconds()).padStart(2, "0");
  return Number(`${hour}${minutes}${seconds}0001`);
}

function isOn(flag: boolean | number | undefined): boolean {
  return flag === true || flag === 1;
}
