import { vi } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { type ChatConversation, type ChatInstance, Conversation, create, EVENT } from "../index.ts";
import { ScriptedServer } from "./index.ts";

type Fields = Record<string, unknown>;

interface ListEvent {
  readonly data: readonly ChatConversation[];
  readonly isSyncCompleted: boolean;
}

/** "ann" with her client, her conversation list at the service and what her application has heard. */
export class TestAccount {
  static async logIn(listedConversations: readonly Fields[] = []): Promise<TestAccount> {
    const server = await ScriptedServer.start();
    const client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
    client.setLogLevel(4);
    client.use(Conversation);
    const account = new TestAccount(server, client);
    account.list(listedConversations);
    await account.logIn();
    return account;
  }

  readonly lists: ListEvent[] = [];
  readonly unreadTotals: number[] = [];
  private sequence = 0;

  private constructor(
    readonly server: ScriptedServer,
    readonly client: ChatInstance,
  ) {
    client.on(EVENT.CONVERSATION_LIST_UPDATED, ({ data, isSyncCompleted }) =>
      this.lists.push({ data, isSyncCompleted }),
    );
    client.on(EVENT.TOTAL_UNREAD_MESSAGE_COUNT_UPDATED, ({ data }) => this.unreadTotals.push(data));
  }

  async logIn(userID = "ann"): Promise<void> {
    await this.client.login({ userID, userSig: "signature" });
    await vi.waitFor(async () => {
      if (!(await this.client.getConversationList()).data.isSyncCompleted) throw new Error("wait");
    });
  }

  /** What the service answers when it is asked for the conversation list. */
  list(items: readonly Fields[]): void {
    this.server.answer("recentcontact.page_get", {
      CompleteFlag: 1,
      TimeStamp: 7,
      SessionItem: items,
    });
  }

  /** Pushes an item and waits until the client has handled it. */
  async push(item: Fields): Promise<void> {
    this.server.pushItem(item);
    await this.settle();
  }

  /** A message of "bob" to ann, unless the fields say otherwise. */
  async receive(fields: Fields = {}): Promise<void> {
    this.sequence += 1;
    const record = {
      From_Account: "bob",
      To_Account: "ann",
      TinyId: "1442",
      MsgSeq: this.sequence,
      MsgRandom: this.sequence,
      MsgClientTime: 1000 + this.sequence,
      MsgTimeStamp: 1000 + this.sequence,
      MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `text ${this.sequence}` } }],
      From_AccountNick: "",
      From_AccountHeadurl: "",
      ...fields,
    };
    await this.push(
      "ToGroupId" in fields ? { GroupMsgArray: [record] } : { C2cMsgArray: [record] },
    );
  }

  /** Answers come in the order of the frames, so everything pushed before has been handled after one. */
  async settle(): Promise<void> {
    await this.client.unsubscribeUserStatus();
  }

  conversation(conversationID: string): ChatConversation {
    return ChatCore.appStore.conversationStore.getConversation(conversationID)!;
  }

  async shownIDs(): Promise<string[]> {
    const { data } = await this.client.getConversationList();
    return data.conversationList.map(({ conversationID }) => conversationID);
  }

  async end(): Promise<void> {
    await this.client.destroy();
    ChatCore.notificationCenter.rest();
    await this.server.close();
  }
}

/** An entry of the service's list: one-to-one with "bob", unless the fields say otherwise. */
export function listedPeer(fields: Fields = {}): Fields {
  return {
    Type: 1,
    To_Account: "bob",
    C2cNick: "Bob",
    MsgTimeStamp: 100,
    MsgSeq: 1,
    TopFlags: 0,
    MsgRecvOption: 0,
    LastC2cMsgFrom_Account: "bob",
    LastMsg: { MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "hello" } }] },
    ...fields,
  };
}

/** The same for the group "club". */
export function listedGroup(fields: Fields = {}): Fields {
  return {
    Type: 2,
    ToAccount: "club",
    GroupNick: "The club",
    GroupType: "Public",
    GroupNextMsgSeq: 10,
    UnreadMsgCount: 0,
    MsgTimeStamp: 90,
    MsgSeq: 9,
    TopFlags: 0,
    MsgRecvOption: 0,
    MsgGroupFrom_Account: "cem",
    LastMsg: { MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "hi all" } }] },
    ...fields,
  };
}
