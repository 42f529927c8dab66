/** Codes of failures that only conversations have. */
export const CONVERSATION_ERROR = {
  CONV_NOT_FOUND: 2500,
  USER_OR_GRP_NOT_FOUND: 2501,
} as const;
