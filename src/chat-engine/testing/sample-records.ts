/*
 * Builds whole messaging records for tests from fixed defaults, with the caller's fields spread
 * last so that they win. The defaults fit together: the message, the conversation and its last
 * message all belong to the chat with "bob". Messages draw on one shared counter, so successive
 * ones differ in ID, time and sequence.
 */
import { TYPES, type ChatConversation, type ChatMessage, type UserProfile } from "#messaging";

/**
 * Nothing sets this back, so the numbers go on from one test to the next. A test that needs a
 * definite ID or time passes it in.
 */
let messageCount = 0;

/** A received text message between "alice", who is logged in, and "bob", unless the fields say otherwise. */
export function sampleMessage(fields: Partial<ChatMessage> = {}): ChatMessage {
  // Counting comes first: the first message is "message-1" at time 1700000001, one later than the
  // default lastTime of a conversation's last message.
  messageCount += 1;
  return {
    ID: `message-${messageCount}`,
    conversationID: "C2Cbob",
    conversationType: TYPES.CONV_C2C,
    type: TYPES.MSG_TEXT,
    payload: { text: "hello" },
    from: "bob",
    to: "alice",
    flow: "in",
    status: "success",
    time: 1_700_000_000 + messageCount,
    sequence: messageCount,
    random: messageCount,
    nick: "",
    nameCard: "",
    avatar: "",
    cloudCustomData: "",
    isRevoked: false,
    isDeleted: false,
    ...fields,
  } as ChatMessage;
}

/** A one-to-one conversation with "bob", unless the fields say otherwise. */
export function sampleConversation(fields: Partial<ChatConversation> = {}): ChatConversation {
  // The spread is shallow: a userProfile or lastMessage in the fields replaces the whole default
  // object, so partial ones must be completed by the caller.
  return {
    conversationID: "C2Cbob",
    type: TYPES.CONV_C2C,
    subType: "",
    unreadCount: 0,
    lastMessage: sampleLastMessage(),
    peerReadTime: 0,
    groupAtInfoList: [],
    remark: "",
    isPinned: false,
    messageRemindType: TYPES.MSG_REMIND_ACPT_AND_NOTE,
    markList: [],
    customData: "",
    conversationGroupList: [],
    draftText: "",
    userProfile: { userID: "bob", nick: "Bob", avatar: "" },
    ...fields,
  } as ChatConversation;
}

/**
 * Does not touch the message counter, so repeated calls give equal records.
 */
export function sampleLastMessage(
  fields: Partial<ChatConversation["lastMessage"]> = {},
): ChatConversation["lastMessage"] {
  return {
    lastTime: 1_700_000_000,
    lastSequence: 1,
    fromAccount: "bob",
    messageForShow: "hello",
    payload: { text: "hello" },
    type: TYPES.MSG_TEXT,
    isRevoked: false,
    cloudCustomData: "",
    onlineOnlyFlag: false,
    nick: "",
    nameCard: "",
    version: 0,
    isPeerRead: false,
    revoker: null,
    ...fields,
  };
}

/**
 * A userID among the fields would win over the first argument, since the fields are spread after
 * it.
 */
export function sampleProfile(userID: string, fields: Partial<UserProfile> = {}): UserProfile {
  return {
    userID,
    nick: "",
    gender: "",
    birthday: 0,
    location: "",
    selfSignature: "",
    allowType: "",
    language: 0,
    avatar: "",
    messageSettings: 0,
    adminForbidType: "",
    level: 0,
    role: 0,
    lastUpdatedTime: 0,
    profileCustomField: [],
    ...fields,
  };
}
