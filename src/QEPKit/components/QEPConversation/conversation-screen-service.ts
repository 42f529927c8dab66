/*
 * Takes the wish for a new chat from two sides, calls through the core and clicks in the search
 * menu, and leads both to createConversation. The contact service lets the user pick friends and
 * answers by callback. One friend is then checked for friendship, while several go on to the group
 * service, which makes the group. Both paths end in generateConversation, which opens the chat by
 * an ID made of the prefix "C2C" or "GROUP" and the bare ID.
 */
import {
  KitConstants,
  QEPConversationService,
  QEPCore,
  QEPStore,
  type CallableService,
  type ExtensionItem,
  type ExtensionProvider,
  type ServiceCallback,
} from "#chat-engine";

import type { TransferCandidate } from "../../common/transfer-candidate.ts";
import { CreateConversationType } from "../../shared/constants.ts";
import { markTaskDone } from "../../shared/onboarding-tasks.ts";
import { translate } from "../../shared/translate.ts";
import { canChatWith } from "../QEPContact/contact-operations.ts";
import { listStartEntries, type MenuEntry } from "./conversation-menu.ts";

const { SERVICE } = KitConstants.QEPConversation;
const { QEPContact, QEPGroup, QEPSearch } = KitConstants;

const SEARCH_MENU_WEIGHT = 100;

/** Starts chats for every part of the app: with a friend, or with a new group. */
export class ConversationScreenService implements CallableService, ExtensionProvider {
  readonly constants = KitConstants;
  /** By method, what the last call of it brought. */
  readonly onCallParamsMap = new Map<string, unknown>();
  readonly onCallCallbackMap = new Map<string, ServiceCallback | undefined>();

  /**
   * Set before the body of the constructor runs, which already needs it.
   */
  private readonly core = QEPCore.getInstance();

  constructor() {
    this.core.registerService(SERVICE.NAME, this);
    this.core.registerExtension(QEPSearch.EXTENSION.SEARCH_MORE.EXT_ID, this);
  }

  /**
   * Params and callback are stored before the method is acted on, and also for methods that aren't
   * handled here. A later call of the same method replaces them. The callback is only kept for
   * getOnCallCallback.
   */
  onCall(method: string, params?: unknown, callback?: ServiceCallback): void {
    this.onCallParamsMap.set(method, params);
    this.onCallCallbackMap.set(method, callback);

    if (method === SERVICE.METHOD.CREATE_CONVERSATION) this.createConversation(params as MenuEntry);
    if (method === SERVICE.METHOD.HIDE_CONVERSATION_HEADER) this.hideConversationHeader();
  }

  getOnCallParams(method: string): unknown {
    return this.onCallParamsMap.get(method);
  }

  getOnCallCallback(method: string): ServiceCallback | undefined {
    return this.onCallCallbackMap.get(method);
  }

  /**
   * The entries are built anew at each request, so they follow the services registered by then. A
   * click on one goes straight to createConversation and leaves no trace in the two maps.
   */
  onGetExtension(extensionID: string): ExtensionItem[] {
    if (extensionID !== QEPSearch.EXTENSION.SEARCH_MORE.EXT_ID) return [];

    const entries = listStartEntries((entry) => this.createConversation(entry));
    return entries.map((entry) => ({ ...entry, weight: SEARCH_MENU_WEIGHT }) as ExtensionItem);
  }

  /** Lets the user choose friends, then opens the chat with them. */
  createConversation({ text, data }: MenuEntry): void {
    // Whatever isn't a group counts as a one-to-one chat.
    const isGroup = data.name === CreateConversationType.TYPEGROUP;
    // The text of the clicked entry becomes the picker's title, and isRadio limits the choice to
    // one friend unless a group is wanted.
    this.core.callService({
      serviceName: QEPContact.SERVICE.NAME,
      method: QEPContact.SERVICE.METHOD.SELECT_FRIEND,
      params: { title: text, isRadio: !isGroup, isNeedSearch: false },
      callback: (profiles: readonly TransferCandidate[] | undefined) => {
        // Undefined and an empty choice both mean that the user picked nobody, and no chat is
        // started.
        if (!profiles?.length) return;
        if (isGroup) this.createGroup(profiles);
        else void this.startChatWith(profiles[0].userID);
      },
    });
  }

  createGroup(memberList: readonly TransferCandidate[]): void {
    this.core.callService({
      serviceName: QEPGroup.SERVICE.NAME,
      method: QEPGroup.SERVICE.METHOD.CREATE_GROUP,
      params: { title: translate("QEPConversation.发起群聊"), memberList },
      // Without a group there is nothing to open. A group with the ID "team" opens as "GROUPteam".
      callback: (group: { readonly groupID: string } | undefined) => {
        if (group) this.generateConversation(`GROUP${group.groupID}`);
      },
    });
  }

  /**
   * Returns before the chat is open. A failure is logged and doesn't reach the caller.
   */
  generateConversation(conversationID: string): void {
    QEPConversationService.getInstance()
      .switchConversation(conversationID)
      .then(() => {
        // Counts only once the chat has really opened, and only for groups.
        if (conversationID.startsWith("GROUP")) markTaskDone("groupChat");
        console.log("打开会话成功");
      })
      .catch((error: unknown) => console.warn("打开会话失败", error));
  }

  /** For good: what takes its place has the same entries. */
  hideConversationHeader(): void {
    QEPStore.getInstance().update("custom", "isShowConversationHeader", false);
  }

  /** The list of friends may be old, so the friendship is asked for again. */
  private async startChatWith(userID: string): Promise<void> {
    // The kind is "stranger" although the user was picked from the friends: isFriend believes a
    // record of kind "friend" without asking the service.
    if (await canChatWith({ kind: "stranger", userID })) this.generateConversation(`C2C${userID}`);
  }
}

/**
 * Made when the module loads, so importing it is what registers the service and its search
 * entries.
 */
export const conversationScreenService = new ConversationScreenService();
