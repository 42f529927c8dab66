/** The `businessID` of custom message payloads. */
export const CustomBusinessID = {
  SERVICE: "consultion",
  EVALUATE: "evaluation",
  LINK: "text_link",
  CALL: 1,
  ORDER: "order",
} as const;

export const EmojiType = { BASIC: "basic", BIG: "big", CUSTOM: "CUSTOM" } as const;

export const ConversationOperation = {
  DELETE: "delete",
  ISPINNED: "ispinned",
  DISPINNED: "dispinned",
  MUTE: "mute",
  NOTMUTE: "notmute",
} as const;

export const CreateConversationType = {
  TYPEC2C: "isC2C",
  TYPEGROUP: "isGroup",
  JOINGROUP: "joinGroup",
} as const;

export const ToastType = {
  SUCCESS: "success",
  WARNING: "warning",
  ERROR: "error",
  NORMAL: "normal",
} as const;
export type ToastTypeWord = (typeof ToastType)[keyof typeof ToastType];

export const ContactInfoLabelPosition = { LEFT: "left", TOP: "top" } as const;
export const ContactInfoEditType = {
  INPUT: "input",
  TEXTAREA: "textarea",
  SWITCH: "switch",
} as const;
export const ContactInfoButtonType = { SUBMIT: "submit", CANCEL: "cancel" } as const;
