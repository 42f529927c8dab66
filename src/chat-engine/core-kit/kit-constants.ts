/**
 * Groups strings by part of the chat UI, among them events with their sub-keys, services with
 * their methods, and extension IDs. Caller and provider must use the same entry, because an
 * unregistered name raises no error: a service call answers undefined, an event reaches nobody and
 * an extension list is empty. The chat type, the language and the theme share one sub-key without
 * getting mixed up, since listeners are kept under the event name. The const assertion makes the
 * entries readonly literals for the compiler only; nothing is frozen at run time.
 */
const CHANGE_SUCCESS = "changeSuccess";

/** The names under which the parts of the chat UI find each other in the core kit. */
export const KitConstants = {
  QEPLogin: {
    EVENT: { LOGIN_STATE_CHANGED: "loginStateChanged" },
    EVENT_SUB_KEY: {
      USER_LOGIN_SUCCESS: "userLoginSuccess",
      USER_LOGOUT_SUCCESS: "userLogoutSuccess",
      USER_KICKED_OFFLINE: "userKickedOffline",
      USER_SIG_EXPIRED: "userSigExpired",
    },
  },
  QEPConversation: {
    SERVICE: {
      NAME: "QEPConversationService",
      METHOD: {
        CREATE_CONVERSATION: "createConversation",
        HIDE_CONVERSATION_HEADER: "hideConversationHeader",
      },
    },
    EXTENSION: {
      CONV_POP_MENU: { EXT_ID: "conversationPopMenu" },
      CONV_GROUP: { EXT_ID: "conversationGroup" },
    },
  },
  QEPChat: {
    SERVICE: {
      NAME: "QEPChatService",
      METHOD: {
        UPDATE_MESSAGE_LIST: "updateMessageList",
        CLOSE_MESSAGE_POP_MENU: "closeMessagePopMenu",
        SEND_CUSTOM_MESSAGE: "sendCustomMessage",
        SEND_TEXT_MESSAGE: "sendTextMessage",
        SET_CHAT_TYPE: "setChatType",
        UPDATE_MESSAGE_INFO: "updateMessageInfo",
      },
    },
    EXTENSION: {
      INPUT_MORE: { EXT_ID: "inputToolBarMore" },
      MSG_POP_MENU: { EXT_ID: "messagePopMenu" },
      CHAT_HEADER: { EXT_ID: "chatHeader" },
    },
    EVENT: { CHAT_STATE_CHANGED: "chatStateChanged", CHAT_TYPE_CHANGED: "chatTypeChanged" },
    EVENT_SUB_KEY: { CHAT_OPENED: "chatOpened", CHANGE_SUCCESS },
    /** The first two also begin the conversation IDs. */
    TYPE: {
      C2C: "C2C",
      GROUP: "GROUP",
      CUSTOMER_SERVICE: "customerService",
      ROOM: "room",
    },
    FEATURE: {
      DownloadFile: "DownloadFile",
      CopyMessage: "CopyMessage",
      DeleteMessage: "DeleteMessage",
      RevokeMessage: "RevokeMessage",
      QuoteMessage: "QuoteMessage",
      ForwardMessage: "ForwardMessage",
      TranslateMessage: "TranslateMessage",
      VoiceToText: "VoiceToText",
      MultiSelection: "MultiSelection",
      EmojiReaction: "EmojiReaction",
      InputEmoji: "InputEmoji",
      InputStickers: "InputStickers",
      InputImage: "InputImage",
      InputVoice: "InputVoice",
      InputVideo: "InputVideo",
      InputFile: "InputFile",
      InputEvaluation: "InputEvaluation",
      InputQuickReplies: "InputQuickReplies",
      InputMention: "InputMention",
      MessageSearch: "MessageSearch",
      ReadStatus: "ReadStatus",
    },
  },
  QEPGroup: {
    SERVICE: {
      NAME: "QEPGroupService",
      METHOD: {
        CREATE_GROUP: "createGroup",
        OPEN_GROUP_MANAGEMENT: "openGroupManagement",
        SELECT_GROUP_MEMBER: "selectGroupMember",
      },
    },
  },
  QEPContact: {
    SERVICE: { NAME: "QEPContactService", METHOD: { SELECT_FRIEND: "selectFriend" } },
    EXTENSION: { CONTACT_LIST: { EXT_ID: "contactList" } },
  },
  QEPSearch: {
    SERVICE: {
      NAME: "QEPSearchService",
      METHOD: {
        SEARCH_GROUP: "searchGroup",
        SEARCH_USER: "searchUser",
        SEARCH_FRIEND: "searchFriend",
        SEARCH_GROUP_MEMBER: "searchGroupMember",
      },
    },
    EXTENSION: { SEARCH_MORE: { EXT_ID: "searchMore" } },
  },
  QEPCalling: { SERVICE: { NAME: "QEPCallingService", METHOD: { START_CALL: "startCall" } } },
  QEPRoom: { SERVICE: { NAME: "QEPRoomService" } },
  QEPEmojiPlugin: {
    SERVICE: { NAME: "QEPEmojiPluginService", METHOD: { CLOSE_EMOJI_DETAIL: "closeEmojiDetail" } },
  },
  QEPTranslate: {
    EVENT: { LANGUAGE_CHANGED: "languageChanged" },
    EVENT_SUB_KEY: { CHANGE_SUCCESS },
  },
  QEPTranslatePlugin: { SERVICE: { NAME: "QEPTranslatePluginService" } },
  QEPVoiceToTextPlugin: { SERVICE: { NAME: "QEPVoiceToTextPluginService" } },
  QEPCustomerServicePlugin: {
    SERVICE: {
      /** Without "Service" at its end, unlike the other plug-ins. */
      NAME: "QEPCustomerServicePlugin",
      METHOD: { ACTIVE_CONVERSATION: "activeConversation", FILTER_MESSAGE: "filterMessage" },
    },
    EXTENSION: {},
  },
  QEPPushPlugin: { SERVICE: { NAME: "QEPPushPluginService" } },
  QEPChatbotPlugin: { SERVICE: { NAME: "QEPChatbotPluginService" } },
  QEPTheme: {
    EVENT: { THEME_CHANGED: "themeChanged" },
    EVENT_SUB_KEY: { CHANGE_SUCCESS },
  },
} as const;
