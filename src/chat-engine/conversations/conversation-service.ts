import { LatestCall } from "#common";
import {
  EVENT,
  TYPES,
  type ChatConversation,
  type ChatInstance,
  type ChatMessage,
  type ChatResponse,
} from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { EngineErrorCode, type EngineError } from "../engine/error-codes.ts";
import { ConversationModel } from "../models/conversation-model.ts";
import { Attention } from "./attention.ts";
import { KeptDrafts } from "./kept-drafts.ts";
import { LostGroups } from "./lost-groups.ts";
import { OncePerFrame } from "./once-per-frame.ts";
import { ReadReports } from "./read-reports.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;

type DeletedConversations =
  | string
  | { readonly conversationIDList: readonly string[]; readonly clearHistoryMessage?: boolean };

/** Keeps the conversation list and the open conversation in the store. */
export class QEPConversationService extends ClientAccess {
  private static instance: QEPConversationService | undefined;

  readonly serv = "QEPConversationService";

  private readonly lostGroups = new LostGroups();
  private readonly drafts = new KeptDrafts((conversationID) => {
    void this.showDraft(conversationID, "");
  });
  private readonly listUpdates = new OncePerFrame();
  private readonly readReports = new ReadReports();
  private readonly attention = new Attention(
    () => this.store,
    () => this.markCurrentRead(),
  );
  /** The conversation that was asked for last may still be on its way when the next one is. */
  private readonly switches = new LatestCall();

  static getInstance(): QEPConversationService {
    return (this.instance ??= new QEPConversationService());
  }

  /** At every login of the engine: what was under way belongs to the user before. */
  init(): void {
    this.listUpdates.cancel();
    this.switches.cancel();

    const { eventCenter, userID } = this.getEngine();
    this.drafts.open(userID);
    eventCenter.addEvent(EVENT.CONVERSATION_LIST_UPDATED, (event) =>
      // The client makes the list when it is read: that is worth doing for a frame, not for each message.
      this.listUpdates.run(() => {
        // The user may have left while the update waited.
        if (!this.getEngine().isReady()) return;
        this.onConversationListUpdated(event.data);
        this.handleSync(event.isSyncCompleted);
      }),
    );
    eventCenter.addEvent(EVENT.TOTAL_UNREAD_MESSAGE_COUNT_UPDATED, (count) =>
      this.onTotalUnreadCountUpdated(count),
    );
    eventCenter.addEvent(EVENT.MESSAGE_RECEIVED, (messages) => this.onMessageReceived(messages));
    this.attention.update();
    void this.loadList();
  }

  /** Whoever draws the messages says whether the newest is in view: only then it counts as read. */
  handleEndInView(isInView: boolean): void {
    this.attention.handleEndInView(isInView);
  }

  /**
   * Opens a conversation; the empty ID closes the open one. Answers the model, an empty record after
   * closing, or `EngineErrorCode.CONV_ID_SAME` when the conversation is open already. Of several calls only the latest
   * takes effect.
   */
  async switchConversation(
    conversationID: string,
  ): Promise<ConversationModel | EngineError | Record<string, never>> {
    const step = `${this.serv}.switchConversation`;
    if (!conversationID) {
      this.switches.cancel();
      this.resetMessages();
      this.closeConversation();
      console.log(`${step} conversationID is empty, conversationID:${conversationID}`);
      return {};
    }
    if (![TYPES.CONV_C2C, TYPES.CONV_GROUP].some((type) => conversationID.startsWith(type))) {
      console.warn(`${step} conversationID is invalid, conversationID:${conversationID}`);
      throw EngineErrorCode.INVALID_CONV_ID;
    }

    const isLatest = this.switches.begin();
    if (conversationID === this.currentID) {
      this.markCurrentRead();
      this.store.update("conversation", "openedConversationID", conversationID);
      console.warn(`${step} please check conversationID, conversationID:${conversationID}`);
      return EngineErrorCode.CONV_ID_SAME;
    }

    const groupID = this.findLiveGroupToEnter(conversationID);
    if (groupID) await this.client.joinGroup({ groupID });
    const model = await this.getConversationModel(conversationID);
    if (!model) {
      console.warn(`${step} target conversation is not exist, conversationID:${conversationID}`);
      throw EngineErrorCode.CONV_NOT_EXIST;
    }
    // The user may have chosen another one meanwhile, or have logged out.
    if (!isLatest() || !this.getEngine().isInited) return model;

    this.markCurrentRead();
    this.resetMessages();
    this.store.update("conversation", "currentConversationID", conversationID);
    this.store.update("conversation", "currentConversation", model);
    this.store.update("conversation", "openedConversationID", conversationID);
    this.markCurrentRead();
    return model;
  }

  /** A live group is a chat for those who have entered it. Its owner has it among the groups all the same. */
  private findLiveGroupToEnter(conversationID: string): string | undefined {
    if (this.findConversation(conversationID)) return undefined;

    return this.store
      .getData("group", "groupList")
      .find(
        ({ groupID, type }) =>
          type === TYPES.GRP_AVCHATROOM && conversationID === `${TYPES.CONV_GROUP}${groupID}`,
      )?.groupID;
  }

  /** Asks the service for a conversation that is not in the list. */
  async getConversationModel(conversationID: string): Promise<ConversationModel | undefined> {
    const listed = this.findConversation(conversationID);
    if (listed) return listed;

    try {
      const { data } = await this.untilAnswered(() =>
        this.client.getConversationProfile(conversationID),
      );
      // The answer may have brought it onto the list.
      const nowListed = this.findConversation(conversationID);
      return nowListed ?? (data.conversation && new ConversationModel(data.conversation));
    } catch (error) {
      console.warn(`${this.serv}.getConversationModel ${conversationID} failed.`, error);
      return undefined;
    }
  }

  /** Looks in the list only. */
  findConversation(conversationID: string): ConversationModel | undefined {
    return this.store.getConversationModel(conversationID);
  }

  /** Shows what the list now says about the open conversation. */
  updateCurrentConversation(): void {
    const model = this.findConversation(this.currentID);
    if (!model) return;

    const shown = this.store.getData("conversation", "currentConversation");
    this.store.update("conversation", "currentConversation", model);
    // After a new login the client learns only now what has come in the meantime. Around the target of a jump
    // the user does not see it yet.
    const hasNews = model !== shown && model.unreadCount > 0;
    if (hasNews && !this.store.getData("chat", "hasNewer")) this.markCurrentRead();
  }

  /** For all that comes into the open conversation, unless the app has chosen to say itself what is read. */
  markCurrentRead(): void {
    if (this.store.getData("application", "enableAutoMessageRead")) this.reportCurrentRead();
  }

  /** Nobody waits for the report. What the user does not see yet is reported when that changes. */
  reportCurrentRead(): void {
    const isSeen = this.store.getData("application", "isOpenChatSeen");
    if (this.currentID && isSeen) void this.readReports.report(this.currentID);
  }

  async getConversationList(): ReturnType<ChatInstance["getConversationList"]> {
    return this.client.getConversationList();
  }

  async getConversationProfile(conversationID: string): Answer<{ conversation: ChatConversation }> {
    return this.client.getConversationProfile(conversationID);
  }

  /** Closes the open conversation when it is the first of those that are deleted. */
  async deleteConversation(target: DeletedConversations): Answer<unknown> {
    const isSingle = typeof target === "string";
    const answer = isSingle
      ? await this.client.deleteConversation(target)
      : await this.client.deleteConversation(target);

    const deletedIDs = isSingle ? [target] : target.conversationIDList;
    for (const conversationID of deletedIDs) {
      this.drafts.set(conversationID, "");
      this.getEngine().QEPChat.dropFailedMessages(conversationID);
    }
    this.getEngine().QEPChat.handleLostChats(deletedIDs);
    const [firstID] = deletedIDs;
    const step = `${this.serv}.deleteConversation`;
    console.log(`${step} conversationID:${firstID} currentConversationID:${this.currentID}`);
    if (firstID === this.currentID) this.closeConversation();
    return answer;
  }

  async pinConversation(options: {
    readonly conversationID: string;
    readonly isPinned: boolean;
  }): Answer<unknown> {
    return this.client.pinConversation(options);
  }

  async muteConversation(options: {
    readonly userIDList?: readonly string[];
    readonly groupID?: string;
    readonly messageRemindType: string;
  }): Answer<unknown> {
    return this.client.setMessageRemindType(options);
  }

  async clearHistoryMessage(conversationID: string): Answer<object> {
    // The client would say so itself, to the peer as well.
    await this.setMessageRead(conversationID);
    const answer = await this.getEngine().QEPChat.clearHistoryMessage(conversationID);
    if (conversationID === this.currentID) this.store.update("chat", "isCompleted", true);
    return answer;
  }

  /** The peer hears of it only while the user shares read states, and never of what the page does by itself. */
  async setMessageRead(conversationID: string, { isByItself = false } = {}): Answer<unknown> {
    const isPeerTold = !isByItself && this.store.getData("user", "displayMessageReadReceipt");
    return this.client.setMessageRead({ conversationID, isPeerTold });
  }

  /** What the user has written there and not sent; the empty text without any. */
  getConversationDraft(conversationID: string): string {
    return this.drafts.get(conversationID);
  }

  /** Without a text and a record the draft is removed. It is kept before this returns. */
  async setConversationDraft({
    conversationID,
    draftInfo,
    draftText = "",
  }: {
    readonly conversationID: string;
    /** Its `abstract` is what the list shows. */
    readonly draftInfo?: object;
    readonly draftText?: string;
  }): Promise<void> {
    const text = draftText || (draftInfo ? JSON.stringify(draftInfo) : "");
    this.drafts.set(conversationID, text);
    await this.showDraft(conversationID, text);
  }

  /** When users log out themselves, nothing of what they have written stays in the browser. */
  forgetDrafts(userID: string): void {
    this.drafts.forget(userID);
  }

  /** One that is not on the list is left out. */
  updateConversation(conversation: ChatConversation): void {
    const { conversationID } = conversation;
    if (!this.findConversation(conversationID)) return;

    const list = this.store
      .getData("conversation", "conversationList")
      .map((model) => (model.conversationID === conversationID ? conversation : model));
    this.store.update("conversation", "conversationList", list);
  }

  filterSystemConversation(conversations: readonly ChatConversation[]): ChatConversation[] {
    return conversations.filter(({ type }) => type !== TYPES.CONV_SYSTEM);
  }

  onConversationListUpdated(conversations: readonly ChatConversation[]): void {
    const list = this.filterSystemConversation(conversations);
    this.store.update("conversation", "conversationList", list);
    this.updateCurrentConversation();
    void this.showKeptDrafts();
  }

  onTotalUnreadCountUpdated(count: number): void {
    this.store.update("conversation", "totalUnreadCount", count);
  }

  onMessageReceived(messages: readonly ChatMessage[]): void {
    // A group may be lost in the same frame in which it came onto the list.
    if (messages.some(({ type }) => type === TYPES.MSG_GRP_SYS_NOTICE)) this.listUpdates.flush();
    if (this.lostGroups.takeNotices(messages)) this.updateCurrentConversation();
  }

  private get currentID(): string {
    return this.store.getData("conversation", "currentConversationID");
  }

  /** The client knows drafts of its listed conversations, and only for as long as a login lasts. */
  private async showKeptDrafts(): Promise<void> {
    for (const [conversationID, draftText] of this.drafts.getAll()) {
      const model = this.findConversation(conversationID);
      if (model?.draftText !== draftText) await this.showDraft(conversationID, draftText);
    }
  }

  /** The open conversation shows its last message: what is being written stands in the editor. */
  private async showDraft(conversationID: string, draftText: string): Promise<void> {
    const isOpen = conversationID === this.currentID;
    if (!this.findConversation(conversationID) || (isOpen && draftText)) return;

    try {
      const { data } = await this.client.setConversationDraft({ conversationID, draftText });
      this.updateConversation(data.conversation);
    } catch (error) {
      console.warn(`${this.serv} cannot show the draft of ${conversationID}.`, error);
    }
  }

  /** What is still missing comes with the client's events. */
  private async loadList(): Promise<void> {
    const { client } = this;
    if (!client.isReady()) return;

    try {
      const { data } = await client.getConversationList();
      const { conversationList, isSyncCompleted } = data;
      const counted = `count:${conversationList.length} isSyncCompleted:${isSyncCompleted}`;
      console.log(`${this.serv}.init, getConversationList ${counted}`);
      if (conversationList.length > 0) {
        this.onConversationListUpdated(conversationList);
        this.onTotalUnreadCountUpdated(client.getTotalUnreadMessageCount());
      }
      this.handleSync(isSyncCompleted);
    } catch (error) {
      console.warn(`${this.serv}.init could not load the conversation list.`, error);
    }
  }

  /** Whoever has no conversations is told so by the end of the sync alone. */
  private handleSync(isCompleted: boolean): void {
    const isListed = this.store.getData("conversation", "conversationList").length > 0;
    if (isCompleted || isListed) this.store.update("conversation", "isListKnown", true);
  }

  private closeConversation(): void {
    this.store.update("conversation", "currentConversationID", "");
    this.store.update("conversation", "currentConversation", null);
  }

  private resetMessages(): void {
    const keys = ["messageList", "isCompleted", "nextReqMessageID"] as const;
    this.store.reset("chat", keys);
  }
}
