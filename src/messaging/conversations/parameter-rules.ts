/*
 * Describes as data which conversation operations need a login and what their parameters must look
 * like; the plug-in registers it when it is installed. Validators answer true or the text of the
 * complaint, and those for conversation IDs share one test of the ID's form. None of them looks
 * into the list, so an ID can pass here and still belong to no known conversation.
 */
import type { ValidateConfig } from "../core/api/api-registry.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { isC2CConv, isGroupConv } from "../core/shared/conversation-ids.ts";
import { isPlainObject } from "../core/utils/value-kinds.ts";

const INVALID_ID = "conversationID is invalid.";

/**
 * Spread into the rules of several operations, so a change here reaches them all.
 */
const conversationID = {
  required: true,
  rules: ["string"],
  allowEmpty: false,
  // The test gives a boolean, and the "or" turns false into the complaint.
  customValidator: (id: string) => isConversationID(id) || INVALID_ID,
};
const optionalNumber = { rules: ["number"] };

/** Which operations need a login, and what they take. */
export const CONVERSATION_RULES: ValidateConfig = {
  auth: {
    getConversationList: true,
    getConversationProfile: true,
    setMessageRead: true,
    pinConversation: true,
    deleteConversation: true,
    setConversationDraft: true,
    setMessageRemindType: true,
    setAllReceiveMessageOpt: true,
    getAllReceiveMessageOpt: true,
  },
  params: {
    getConversationProfile: [{ key: "conversationID", ...conversationID }],
    setMessageRead: { conversationID, isPeerTold: { rules: ["boolean"] } },
    pinConversation: { conversationID, isPinned: { required: true, rules: ["boolean"] } },
    deleteConversation: [
      {
        key: "options",
        required: true,
        rules: ["string", "object"],
        allowEmpty: false,
        customValidator: checkDeletion,
      },
    ],
    setConversationDraft: {
      conversationID: {
        ...conversationID,
        // Placed after the spread to replace the common validator: the system conversation takes
        // no draft.
        customValidator: (id: string) => isC2CConv(id) || isGroupConv(id) || INVALID_ID,
      },
      draftText: { required: true, rules: ["string"] },
    },
    setAllReceiveMessageOpt: {
      messageRemindType: { rules: ["string"] },
      startHour: optionalNumber,
      startMinute: optionalNumber,
      startSecond: optionalNumber,
      duration: optionalNumber,
      isRepeated: { rules: ["boolean"] },
    },
  },
};

/**
 * Takes an unknown value because the members of a list to delete arrive here unchecked.
 */
function isConversationID(id: unknown): boolean {
  return isC2CConv(id) || isGroupConv(id) || id === TYPES.CONV_SYSTEM;
}

/** Answers true, or what is wrong. */
function checkDeletion(options: unknown): true | string {
  // A single conversation can be named by its ID alone; more than one needs the object form.
  if (typeof options === "string") return isConversationID(options) || INVALID_ID;
  if (!isPlainObject(options)) return "options is String or Object.";

  const { conversationIDList: ids, clearHistoryMessage } = options;
  if (!Array.isArray(ids)) return "conversationIDList is not Array.";
  // The empty list needs its own check, since every() is true for it and would let it pass.
  if (ids.length === 0) return "conversationIDList is empty.";
  if (!ids.every(isConversationID)) return "conversationIDList includes invalid conversationID.";
  // Leaving it out is the same as false; the text "true" is refused.
  if (clearHistoryMessage && clearHistoryMessage !== true) {
    return "clearHistoryMessage is not Boolean.";
  }
  return true;
}
