/** Constants that the client's own modules and plug-ins share. */
export const PUSH = {
  IOS_OFFLINE_PUSH_NO_SOUND: "push.no_sound",
  IOS_OFFLINE_PUSH_DEFAULT_SOUND: "default",
} as const;

export const QUALITY_METRICS = { MESSAGE_SEND_SUCCESS_RATE: "messageSendSuccessRate" } as const;

export const SEND_MESSAGE_STAT = {
  TOTAL_COUNT: "sendMessageTotalCount",
  SUCCESS_COUNT: "sendMessageSuccessCount",
  FAILED_COUNT: "sendMessageFailedCount",
  SEND_COST: "sendMessageCost",
} as const;

/** The protocol version and the kind of client that every packet names. */
export const SDK_INFO = { VERSION: "1.7.3", APPID: 537048168 } as const;

/** The client's own version, in the connection address and in reports. */
export const VERSION = "1.6.18";

export const WEB_PUSH_ACCOUNT_TYPE = 1;
