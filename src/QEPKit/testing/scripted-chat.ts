/*
 * Plays the messaging service for a chat screen, from a history made up in the constructor. The
 * engine's requests for conversations and messages are answered out of that one array, while
 * `receive` and `change` alter it and emit the events that a real client would send. Since answers
 * and events hand out the records of the array itself, not copies, what a page loads later agrees
 * with what it was told before.
 */
import { QEPChatEngine, QEPStore } from "#chat-engine";
import { FakeChatClient, sampleConversation, sampleMessage } from "#chat-engine/testing";

type ChatMessage = ReturnType<typeof sampleMessage>;

export interface ScriptedChatOptions {
  readonly isGroup?: boolean;
  readonly messageCount?: number;
  readonly pageSize?: number;
}

const { EVENT, TYPES } = QEPChatEngine.getInstance();
const MINUTE_S = 60;
const WORDS = [
  "明天下午三点，老地方见？",
  "Sounds good. I'll bring the drawings and the two samples that arrived on Monday.",
  "好的 👍",
  "路上有点堵，大概晚十分钟。你们先点，不用等我，我要一杯热拿铁就行，谢谢！",
  "ok",
  "The new layout is up: https://example.com/a/very/long/address/that/has/no/place/to/break/at/all?query=0123456789",
  "哈哈哈[QEPEmoji_Haha]",
  "One\nTwo\nThree",
];

/** A conversation with a history of its own, which the page can load, scroll and jump in. */
export class ScriptedChat extends FakeChatClient {
  readonly conversationID: string;
  readonly history: ChatMessage[] = [];

  private readonly isGroup: boolean;

  constructor({ isGroup = false, messageCount = 60, pageSize = 20 }: ScriptedChatOptions = {}) {
    super();
    this.isGroup = isGroup;
    this.conversationID = isGroup ? "GROUPteam" : "C2Cbob";
    const now = Math.floor(Date.now() / 1000);
    for (let index = 0; index < messageCount; index += 1) {
      // Messages lie three minutes apart and end just before now: of 60, the first is 180 minutes
      // old and the last 3.
      const time = now - (messageCount - index) * 3 * MINUTE_S;
      this.history.push(this.write(`${index + 1}. ${WORDS[index % WORDS.length]}`, { time }));
    }

    const conversation = sampleConversation({
      conversationID: this.conversationID,
      ...(isGroup
        ? { type: TYPES.CONV_GROUP, groupProfile: { groupID: "team", name: "周末徒步 Hiking" } }
        : { userProfile: { userID: "bob", nick: "陈一鸣 Bob", avatar: "" } }),
    } as Parameters<typeof sampleConversation>[0]);
    this.answer("getConversationList", {
      conversationList: [conversation],
      isSyncCompleted: true,
    });
    // Pages run backwards from the end, and the ID handed back is that of the oldest message sent,
    // which the next page excludes. With 60 messages and pages of 20, the first request finds no
    // ID and gets indexes 40 to 59; the next one, naming message 40, gets 20 to 39. An empty
    // history gives an empty, completed page.
    this.answer("getMessageList", ({ nextReqMessageID }: { nextReqMessageID?: string }) => {
      const next = this.history.findIndex(({ ID }) => ID === nextReqMessageID);
      const end = next < 0 ? this.history.length : next;
      const start = Math.max(end - pageSize, 0);
      return {
        messageList: this.history.slice(start, end),
        nextReqMessageID: this.history[start]?.ID ?? "",
        isCompleted: start === 0,
      };
    });
    // Unlike above, the message that is jumped to belongs to the page in both directions. Found at
    // index 30 with pages of 20, older messages are 11 to 30 and go on at 10; newer ones are 30 to
    // 49 and go on at 50. At the start of the history, index -1 yields no next message, which
    // completes the list.
    this.answer("getMessageListHopping", (options: { sequence: number; direction?: 0 | 1 }) => {
      const isNewer = options.direction === 1;
      const found = this.history.findIndex(({ sequence }) => sequence >= options.sequence);
      const start = isNewer ? found : Math.max(found + 1 - pageSize, 0);
      const end = isNewer ? start + pageSize : found + 1;
      const next = this.history[isNewer ? end : start - 1];
      const messageList = this.history.slice(start, end);
      return { messageList, isCompleted: !next, nextMessageSeq: next?.sequence ?? "" };
    });
    this.answer("findMessage", (ID: string) => this.history.find((message) => message.ID === ID));
  }

  /**
   * The message is in the history before the event goes out, so a listener that asks for the list
   * at once finds it there.
   */
  receive(text: string): ChatMessage {
    const message = this.write(text, { flow: "in", from: "bob", nick: "Bob" });
    this.history.push(message);
    this.emit(EVENT.MESSAGE_RECEIVED, [message]);
    return message;
  }

  send(text: string): Promise<unknown> {
    return QEPChatEngine.getInstance().QEPChat.sendTextMessage({ payload: { text } });
  }

  /** As when a search result is chosen. */
  jumpTo(message: ChatMessage): void {
    QEPStore.getInstance().update("chat", "messageSource", message);
  }

  /**
   * Changes the record in place, so the history holds the new fields too and the event carries the
   * same object as before.
   */
  change(message: ChatMessage, fields: Partial<ChatMessage>): void {
    this.emit(EVENT.MESSAGE_MODIFIED, [Object.assign(message, fields)]);
  }

  private write(text: string, fields: Partial<ChatMessage>): ChatMessage {
    // The history's length is the index of the message about to be added, so indexes 1, 4, 7 and
    // so on are Alice's. The given fields are spread last and win, which is how `receive` stays
    // incoming whatever the index.
    const isOwn = this.history.length % 3 === 1;
    return sampleMessage({
      conversationID: this.conversationID,
      conversationType: this.isGroup ? TYPES.CONV_GROUP : TYPES.CONV_C2C,
      payload: { text },
      flow: isOwn ? "out" : "in",
      from: isOwn ? "alice" : "bob",
      nick: isOwn ? "Alice" : "Bob",
      to: this.isGroup ? "team" : isOwn ? "bob" : "alice",
      time: Math.floor(Date.now() / 1000),
      needReadReceipt: true,
      ...fields,
    } as Partial<ChatMessage>);
  }
}
