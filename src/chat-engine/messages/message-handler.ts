import { parseRecord, readFileName, readNumber, readText } from "#common";
import {
  payloadOf,
  TYPES,
  type AudioContent,
  type ChatMessage,
  type CustomContent,
  type FaceContent,
  type FileContent,
  type GroupNoticeContent,
  type GroupTipContent,
  type ImageContent,
  type LastMessage,
  type LocationContent,
  type TextContent,
  type VideoContent,
} from "#messaging";
import type { TextIn, TextKey } from "#texts";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { ConversationModel } from "../models/conversation-model.ts";
import type { MessageModel } from "../models/message-model.ts";
import { pictureAddresses } from "../models/picture-addresses.ts";
import { emojiByKey } from "../translation/emoji-table.ts";
import { callRecordText } from "./call-record-texts.ts";
import { readCallSignaling } from "./call-signaling.ts";
import { fileSizeText } from "./file-size-text.ts";
import { groupNoticeText } from "./group-notice-texts.ts";
import { groupProfileText, groupTipText } from "./group-tip-texts.ts";
import { mapService } from "./map-service.ts";
import { shorten } from "./shorten.ts";

/** What a screen needs to draw one message. Which fields there are depends on the message's type. */
export interface MessageContent {
  /** The sender's name: friend remark, name card in the group, nick or user ID. */
  readonly showName?: string;
  readonly text?: string | readonly TextPart[];
  readonly [field: string]: unknown;
}

/** A piece of a text message: words, or an emoji with its picture. */
export type TextPart =
  | { readonly name: "text"; readonly text: string }
  | {
      readonly name: "img";
      readonly src: string;
      readonly emojiKey: string;
      readonly type?: "custom";
    };

/** Marks emoji and faces that a user has added. Their pictures come from elsewhere. */
const CUSTOM_MARK = "@custom";
/** No emoji has a longer key. It bounds the search in texts that are full of brackets. */
const LONGEST_EMOJI_KEY = 128;
const GROUP_CREATED = "group_create";
const MOST_NAMED_INVITEES = 20;

/** What clients write into the notice of a new group, in the language of their site, and its key. */
const creationTextKeys: ReadonlyMap<string, TextIn<"message.tip">> = new Map([
  ["创建群组", "创建群组"],
  ["Create Group", "创建群组"],
  ["创建社群", "创建社群"],
  ["Create Community", "创建社群"],
]);

/**
 * Turns messages into what the screens show. `message-kinds.ts` says which method reads which kind. The payloads are
 * written by other clients: any field may be missing.
 */
export class MessageHandler extends EngineServiceBase {
  private readonly userShowNameMap = new Map<string, string>();
  /** Everybody is asked for once, unless that fails. */
  private readonly requestedUsers = new Set<string>();

  handleTextMessage(message: ChatMessage): MessageContent {
    return { text: this.decodeText(message.payload) };
  }

  decodeText(payload: Partial<TextContent>): TextPart[] {
    const text = readText(payload.text);
    const parts: TextPart[] = [];
    let position = 0;
    while (position < text.length) {
      const open = text.indexOf("[", position);
      if (open !== position) {
        const end = open < 0 ? text.length : open;
        parts.push({ name: "text", text: text.slice(position, end) });
        position = end;
        continue;
      }
      const close = text.indexOf("]", open);
      if (close < 0) {
        parts.push({ name: "text", text: text.slice(position) });
        break;
      }
      const emoji = close - open < LONGEST_EMOJI_KEY && emojiPart(text.slice(open, close + 1));
      parts.push(emoji || { name: "text", text: "[" });
      position = emoji ? close + 1 : open + 1;
    }
    return parts;
  }

  handleFaceMessage(message: Pick<ChatMessage, "payload">): MessageContent {
    const payload: Partial<FaceContent> = message.payload;
    const data = readText(payload.data);
    if (data.includes(CUSTOM_MARK)) return { name: data, url: "", type: "custom" };

    const name = data.includes("@2x") ? data : `${data}@2x`;
    const file = encodeURIComponent(name).replaceAll("%40", "@");
    return { name, url: `${pictureAddresses.stickers}${file}.png`, type: "" };
  }

  /** Without numbers for the place, or without a map service, there is no map to show. */
  handleLocationMessage(message: ChatMessage): MessageContent {
    const payload: Partial<LocationContent> = message.payload;
    const description = readText(payload.description);
    const lon = coordinateText(payload.longitude);
    const lat = coordinateText(payload.latitude);
    if (!lon || !lat) return { lon, lat, href: "", url: "", description };

    const { markerAddress, pictureAddress, key } = mapService;
    const name = encodeURIComponent(description);
    const picture =
      `center=${lat},${lon}&zoom=10&size=300*150&maptype=roadmap` +
      `&markers=size:large|color:0xFFCCFF|label:k|${lat},${lon}&key=${key}`;
    return {
      lon,
      lat,
      href: markerAddress && `${markerAddress}pointx=${lon}&pointy=${lat}&name=${name}`,
      url: pictureAddress && pictureAddress + picture,
      description,
    };
  }

  handleImageMessage(message: ChatMessage): MessageContent {
    const { imageInfoArray }: Partial<ImageContent> = message.payload;
    const picture = imageInfoArray?.[0];
    return { url: picture?.url, width: picture?.width, height: picture?.height };
  }

  handleAudioMessage(message: ChatMessage): MessageContent {
    const { url, second }: Partial<AudioContent> = message.payload;
    return { url, second };
  }

  handleVideoMessage(message: ChatMessage): MessageContent {
    const payload: Partial<VideoContent> = message.payload;
    const { videoUrl, snapshotUrl, snapshotWidth, snapshotHeight } = payload;
    return { url: videoUrl, snapshotUrl, snapshotWidth, snapshotHeight };
  }

  handleFileMessage(message: Pick<ChatMessage, "payload">): MessageContent {
    const { fileUrl, fileName, fileSize }: Partial<FileContent> = message.payload;
    return {
      url: fileUrl,
      name: readFileName(fileName),
      size: fileSizeText(Number(fileSize) || 0),
    };
  }

  handleCustomMessage(message: ChatMessage): MessageContent {
    const createdText = this.handleCreateGroupCustomMessage(message);
    const { data, extension }: Partial<CustomContent> = message.payload;
    // A call's line stands outside the bubbles: it says nothing in its sender's own words.
    const ownText = readCallSignaling(data)
      ? this.handleCallKitSignaling(message)
      : createdText || readText(extension);
    return {
      custom: ownText || this.t("QEPChat.[自定义消息]"),
      businessID: createdText ? GROUP_CREATED : "",
    };
  }

  /**
   * The notice that opens a new group's chat; none for other messages. It looks like the system's own lines, so it has
   * none of the sender's words, and names him, whomever he names.
   */
  handleCreateGroupCustomMessage(
    message: ChatMessage | LastMessage,
    isGroup = isInGroup(message),
  ): string | undefined {
    const payload: Partial<CustomContent> = message.payload ?? {};
    const data = parseRecord(payload.data);
    if (data?.businessID !== GROUP_CREATED || !isGroup) return undefined;

    const content = readText(data.content);
    const textKey = creationTextKeys.get(content);
    if (!textKey) return undefined;

    const { t, has } = this.textsBelow("message.tip");
    return `${this.getSenderName(message)} ${has(textKey) ? t(textKey) : content}`;
  }

  handleMergeMessage(message: ChatMessage): MessageContent {
    return { ...message.payload };
  }

  handleGroupTipsMessage(message: ChatMessage): MessageContent {
    return { text: this.describeGroupTip(message.payload, message.nick) };
  }

  /** The list of conversations has the same sentence as the chat. */
  describeGroupTip(tip: Partial<GroupTipContent>, senderNick = tip.operatorInfo?.nick): string {
    return groupTipText(tip, senderNick ?? "", this.textsBelow("message.tip"));
  }

  handleGroupProfileUpdated(message: ChatMessage): string {
    const tip: Partial<GroupTipContent> = message.payload;
    return groupProfileText(tip, message.nick, this.textsBelow("message.tip"));
  }

  handleGroupSystemMessage(message: ChatMessage): MessageContent {
    const notice: Partial<GroupNoticeContent> = message.payload;
    return { text: groupNoticeText(notice, this.textsBelow("message.tip").t) };
  }

  /** The line of a call's record; empty when the message is none. */
  handleCallKitSignaling(message: ChatMessage | LastMessage, isGroup = isInGroup(message)): string {
    const payload: Partial<CustomContent> = message.payload ?? {};
    const call = readCallSignaling(payload.data);
    if (!call) return "";

    const sender = senderOf(message);
    const people = {
      isGroup,
      senderName: shorten(this.getSenderName(message)),
      isSenderInviter: sender === call.inviter,
      isInviterMe: call.inviter === this.getEngine().getMyUserID(),
      getInviteeNames: () => this.getInviteeNames(call.inviteeList),
    };
    return callRecordText(call, people, this.textsBelow("message.custom"));
  }

  /** Looks for the names of people who did not answer. */
  handleCallkitTimeoutSignaling(userIDs: readonly string[]): void {
    const unknownUsers = userIDs.filter(
      (userID) => !this.getFriendRemark(userID) && !this.requestedUsers.has(userID),
    );
    if (unknownUsers.length > 0) void this.requestNames(unknownUsers);
  }

  substringByLength(text: string, length?: number): string {
    return shorten(text, length);
  }

  /** Whether the language tables lack a key, as older ones do. */
  isOldUIKit(key: TextKey): boolean {
    const namespace = key.slice(0, key.lastIndexOf(".") + 1);
    return this.t(key).startsWith(namespace);
  }

  t(key: TextKey): string {
    return this.getEngine().QEPTranslate.t(key);
  }

  private textsBelow<Namespace extends "message.tip" | "message.custom">(namespace: Namespace) {
    const keyOf = (text: TextIn<Namespace>) => `${namespace}.${text}` as TextKey;
    return {
      t: (text: TextIn<Namespace>) => this.t(keyOf(text)),
      has: (text: TextIn<Namespace>) => !this.isOldUIKit(keyOf(text)),
    };
  }

  private getSenderName(message: ChatMessage | LastMessage): string {
    const sender = senderOf(message);
    return this.getFriendRemark(sender) || message.nameCard || message.nick || sender;
  }

  private getFriendRemark(userID: string): string | undefined {
    return this.getEngine().QEPFriend.getFriendRemark([userID])[userID];
  }

  /** The caller's message lists them: only people whom the service knows are named. */
  private getInviteeNames(inviteeList: readonly string[]): string {
    const userIDs = inviteeList.slice(0, MOST_NAMED_INVITEES);
    this.handleCallkitTimeoutSignaling(userIDs);
    return userIDs
      .map((userID) => this.getFriendRemark(userID) || this.userShowNameMap.get(userID))
      .filter((name) => name !== undefined)
      .map((name) => shorten(name))
      .join("、");
  }

  private async requestNames(userIDList: readonly string[]): Promise<void> {
    for (const userID of userIDList) this.requestedUsers.add(userID);
    try {
      const { data } = await this.getEngine().QEPUser.getUserProfile({ userIDList });
      for (const { userID, nick } of data) this.userShowNameMap.set(userID, nick || userID);
    } catch {
      for (const userID of userIDList) this.requestedUsers.delete(userID);
      return;
    }
    this.drawCallsAgain(userIDList);
  }

  /** Those that name any of these people, in the open chat and in the list. */
  private drawCallsAgain(userIDs: readonly string[]): void {
    const isConcerned = (message: ChatMessage | MessageModel | LastMessage) => {
      const { data } = payloadOf(message, TYPES.MSG_CUSTOM) ?? {};
      return readCallSignaling(data)?.inviteeList.some((userID) => userIDs.includes(userID));
    };
    const { QEPStore: store } = this.getEngine();
    store.refreshMessages(store.getData("chat", "messageList").filter(isConcerned));
    const list = store
      .getData("conversation", "conversationList")
      .map((model) =>
        isConcerned(model.lastMessage) ? new ConversationModel(model.getConversation()) : model,
      );
    store.update("conversation", "conversationList", list);
  }
}

/** The last message of a conversation doesn't say where it stands. */
function isInGroup(message: ChatMessage | LastMessage): boolean {
  return "conversationType" in message && message.conversationType === TYPES.CONV_GROUP;
}

function senderOf(message: ChatMessage | LastMessage): string {
  return ("fromAccount" in message ? message.fromAccount : message.from) ?? "";
}

function emojiPart(token: string): TextPart | undefined {
  if (token.includes(CUSTOM_MARK)) return { name: "img", src: "", type: "custom", emojiKey: token };

  // Who types the name of an emoji sends its key; other words in brackets are meant as they stand.
  const emoji = emojiByKey.get(token);
  if (!emoji) return undefined;
  return { name: "img", src: pictureAddresses.emoji + emoji.pictureFile, emojiKey: emoji.key };
}

/** With six decimals; empty for what is no number. */
function coordinateText(value: unknown): string {
  return readNumber(value)?.toFixed(6) ?? "";
}
