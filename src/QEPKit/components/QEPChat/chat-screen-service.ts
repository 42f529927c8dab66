import {
  KitConstants,
  QEPChatService,
  QEPCore,
  QEPStore,
  type CallableService,
  type KitEventListener,
  type MessageModel,
  type SenderInfo,
  type ServiceCallback,
} from "#chat-engine";

import { ChatFeatureConfig } from "../../shared/feature-switches.ts";

const { SERVICE, EVENT, EVENT_SUB_KEY } = KitConstants.QEPChat;
const { THEME_CHANGED } = KitConstants.QEPTheme.EVENT;
const { METHOD } = SERVICE;

/** What other kits say with a call. Each method reads what it needs. */
interface CallParams {
  readonly message?: MessageModel;
  readonly chatType?: string;
  readonly userInfo?: Readonly<Record<string, SenderInfo>>;
}

interface ChangeParams {
  readonly theme?: string;
  readonly chatType?: string;
}

/** Through this object other kits put messages into the open chat, send some, and say what kind of chat it is. */
class ChatScreenService implements CallableService, KitEventListener {
  constructor() {
    const core = QEPCore.getInstance();
    core.registerService(SERVICE.NAME, this);
    core.registerEvent(THEME_CHANGED, EVENT_SUB_KEY.CHANGE_SUCCESS, this);
    core.registerEvent(EVENT.CHAT_TYPE_CHANGED, EVENT_SUB_KEY.CHANGE_SUCCESS, this);
  }

  onCall(method: string, params: unknown, callback?: ServiceCallback): unknown {
    const chat = QEPChatService.getInstance();
    const { message, chatType, userInfo } = (params ?? {}) as CallParams;
    switch (method) {
      case METHOD.UPDATE_MESSAGE_LIST:
        return message && this.addMessage(message);
      case METHOD.SEND_CUSTOM_MESSAGE:
        return answer(chat.sendCustomMessage(params as never), callback);
      case METHOD.SEND_TEXT_MESSAGE:
        return answer(chat.sendTextMessage(params as never), callback);
      case METHOD.SET_CHAT_TYPE:
        return chatType && ChatFeatureConfig.getInstance().setChatType(chatType);
      case METHOD.CLOSE_MESSAGE_POP_MENU:
        return QEPStore.getInstance().update("custom", "isShowMessagePopMenu", false);
      case METHOD.UPDATE_MESSAGE_INFO:
        return userInfo && chat.updateMessageInfo(userInfo);
      default:
        return undefined;
    }
  }

  onNotifyEvent(eventName: string, subKey: string, params: unknown): void {
    // The core kit delivers every sub-key of the event.
    if (subKey !== EVENT_SUB_KEY.CHANGE_SUCCESS) return;

    const { theme, chatType } = (params ?? {}) as ChangeParams;
    const features = ChatFeatureConfig.getInstance();
    if (eventName === THEME_CHANGED && theme) features.setTheme(theme.toLowerCase());
    if (eventName === EVENT.CHAT_TYPE_CHANGED && chatType) features.setChatType(chatType);
  }

  private addMessage(message: MessageModel): void {
    const openID = QEPStore.getInstance().getData("conversation", "currentConversationID");
    if (message.conversationID !== openID) return;
    QEPChatService.getInstance().updateMessageList([message], "push");
  }
}

/** A message that could not be sent is the caller's to answer; there is no result to call back with. */
async function answer<Result>(
  sending: Promise<Result>,
  callback: ServiceCallback | undefined,
): Promise<void> {
  const result = await sending;
  callback?.(result as never);
}

new ChatScreenService();
