/*
 * Checks what a conversation model shows, such as its picture, name, time, summary line and
 * mention tag, and what it asks for when muted. Two small helpers build models from sample
 * records, so a case names just the fields that matter to it. The engine and the store are shared
 * by the cases: before each test the user is "alice", and "bob" is a friend with the remark
 * "Bobby". The last test switches the shared engine to English and nothing here switches it back,
 * so it has to follow the cases that expect Chinese texts.
 */
import { TYPES, type ChatConversation, type ChatInstance } from "#messaging";
import { loadKitTexts } from "#texts";
import { beforeEach, describe, expect, test, vi } from "vitest";

import { ConversationModel, pictureAddresses, QEPChatEngine, QEPStore } from "../index.ts";
import { sampleConversation, sampleLastMessage, sampleProfile } from "../testing/index.ts";

const { CONV_GROUP, CONV_SYSTEM, MSG_REMIND_ACPT_NOT_NOTE } = TYPES;
const engine = QEPChatEngine.getInstance();

// The user ID decides which messages read as "我". The remark wins over a nick, so a message with
// the nick "Bob" is expected under "Bobby".
beforeEach(() => {
  engine.userID = "alice";
  QEPStore.getInstance().update("friend", "friendList", [friend("bob", "Bobby")]);
});

function friend(userID: string, remark: string) {
  const profile = sampleProfile(userID);
  const none = { source: "", wording: "", addTime: 0, groupList: [], friendCustomField: [] };
  return { userID, remark, profile, ...none };
}

function model(fields: Partial<ChatConversation>): ConversationModel {
  return new ConversationModel(sampleConversation(fields));
}

/**
 * The given fields are spread last, so a case can replace even the ID or the type.
 */
function group(fields: Partial<ChatConversation> = {}): ConversationModel {
  return model({ conversationID: "GROUPteam", type: CONV_GROUP, ...fields });
}

test("names and pictures come from the profile that the conversation has", () => {
  // Without a name or an avatar, this profile must lead to the group ID "team" and to the default
  // picture.
  const groupProfile = { groupID: "team", type: "Public", selfInfo: {}, lastMessage: {} };
  const picture = "https://files.example.com/bob.png";

  expect(model({ userProfile: { userID: "bob", avatar: picture } }).getAvatar()).toBe(picture);
  // An address of this form is turned down by the address check, so the default picture takes its
  // place.
  expect(model({ userProfile: { avatar: "http://1.2.3.4/a" } }).getAvatar()).toBe(
    pictureAddresses.defaultUser,
  );
  expect(group({ groupProfile }).getAvatar()).toBe(pictureAddresses.defaultGroup);
  expect(model({ type: CONV_SYSTEM }).getAvatar()).toBe(pictureAddresses.defaultSystem);

  expect(model({ remark: "Bobby" }).getShowName()).toBe("Bobby");
  // An empty nick counts as no nick, and the user ID is shown.
  expect(model({ userProfile: { userID: "bob", nick: "" } }).getShowName()).toBe("bob");
  expect(group({ groupProfile }).getShowName()).toBe("team");
  expect(model({ type: CONV_SYSTEM }).getShowName()).toBe("系统通知");
});

test("how old the last message is goes by the service's clock", () => {
  // The service's clock runs five minutes (300,000 ms) behind the local one. A message stamped
  // with the service's present second is new by that clock, but would look five minutes old by the
  // local one.
  const getServerTime = () => Date.now() - 300_000;
  engine.chat = { getServerTime } as ChatInstance;
  const lastMessage = sampleLastMessage({ lastTime: Math.floor(getServerTime() / 1000) });
  expect(model({ lastMessage }).getLastMessageTime()).toBe("刚刚");
  // The engine outlives this test, and later ones must not find a client that can only tell the
  // time.
  engine.chat = undefined;
});

describe("the last message reads", () => {
  const text = (message: string, fields = {}) =>
    sampleLastMessage({ payload: { text: message }, ...fields });
  // The payload is empty unless the fields bring their own, as they are spread after it.
  const other = (type: string, fields = {}) => sampleLastMessage({ type, payload: {}, ...fields });
  const call = { businessID: 1, actionType: 5, inviter: "alice", data: "{}" };

  // Each row holds a title, a model and the whole line expected. The count of 120 is above the
  // limit and reads "99+". The sender "constructor" shows that a lookup by user ID must not hit
  // what plain objects inherit. The first draft row also sets an operation type, which proves that
  // the draft wins.
  test.each<[string, ConversationModel, string]>([
    ["as it was written", model({ lastMessage: text("hi [QEPEmoji_Smile] [x]") }), "hi [微笑] [x]"],
    [
      "with its sender and the count of a muted group",
      group({
        unreadCount: 120,
        messageRemindType: MSG_REMIND_ACPT_NOT_NOTE,
        lastMessage: text("hi", { nick: "Bob" }),
      }),
      "[99+条]Bobby:hi",
    ],
    ["as mine", group({ lastMessage: text("hi", { fromAccount: "alice" }) }), "我:hi"],
    [
      "with the name card of a stranger named like a built-in",
      group({ lastMessage: text("hi", { fromAccount: "constructor", nameCard: "Con" }) }),
      "Con:hi",
    ],
    [
      "as the summary in the user's language",
      model({ lastMessage: other(TYPES.MSG_IMAGE, { messageForShow: "[Image]" }) }),
      "[图片]",
    ],
    [
      "as a call's record",
      model({ lastMessage: other(TYPES.MSG_CUSTOM, { payload: { data: JSON.stringify(call) } }) }),
      "对方无应答",
    ],
    [
      "as the notice that a group is new",
      group({
        lastMessage: other(TYPES.MSG_CUSTOM, {
          payload: { data: '{"businessID":"group_create","opUser":"bob","content":"创建群组"}' },
        }),
      }),
      "Bobby 创建群组",
    ],
    [
      "as a summary when custom data cannot be read",
      model({
        lastMessage: other(TYPES.MSG_CUSTOM, {
          payload: { data: "{" },
          messageForShow: "[Custom Messages]",
        }),
      }),
      "[自定义消息]",
    ],
    [
      "as the words of a robot",
      model({
        lastMessage: other(TYPES.MSG_CUSTOM, {
          payload: { data: '{"chatbotPlugin":2,"isFinished":0,"chunks":"Open the"}' },
          messageForShow: "[Custom Messages]",
        }),
      }),
      "Open the",
    ],
    [
      "as revoked, without a name for a group tip",
      group({ lastMessage: other(TYPES.MSG_GRP_TIP, { isRevoked: true }) }),
      "撤回了一条消息",
    ],
    [
      "as a draft first of all",
      Object.assign(group({ draftText: '{"abstract":"to do"}' }), { operationType: 5 }),
      "to do",
    ],
    ["as nothing for a broken draft", model({ draftText: "{" }), ""],
    [
      "as the reason a group is lost",
      Object.assign(group(), { operationType: 4 }),
      "您已被群管理员移出群聊",
    ],
  ])("%s", (_, conversation, expected) => {
    // Reading through the public key also checks how the opening and the words are joined.
    expect(conversation.getLastMessage("text")).toBe(expected);
  });
});

test("a mention shows while there are unread messages, the latest one first", () => {
  // The list runs from oldest to latest. The last entry, 0, is no mention and is passed over, so 3
  // decides: everyone and me.
  const mentions = [[1], [3], [0]].map((atTypeArray) => ({
    from: "bob",
    groupID: "team",
    messageSequence: 1,
    atTypeArray,
  }));
  expect(group({ unreadCount: 1, groupAtInfoList: mentions }).getGroupAtInfo()).toBe(
    "[@所有人][有人@我]",
  );
  // The same mentions give nothing once the unread count is 0.
  expect(group({ unreadCount: 0, groupAtInfoList: mentions }).getGroupAtInfo()).toBe("");
});

test("muting goes to the user or the group, and back again", () => {
  const mute = vi.spyOn(engine.QEPConversation, "muteConversation").mockResolvedValue({
    code: 0,
    data: {},
  });
  void model({}).muteConversation();
  void group({ messageRemindType: MSG_REMIND_ACPT_NOT_NOTE }).muteConversation();

  // The IDs arrive without their type prefix: "GROUPteam" becomes "team". The first model notified
  // and asks for silence, the second was silent and asks for notifications again.
  expect(mute.mock.calls).toEqual([
    [{ userIDList: ["bob"], messageRemindType: MSG_REMIND_ACPT_NOT_NOTE }],
    [{ groupID: "team", messageRemindType: TYPES.MSG_REMIND_ACPT_AND_NOTE }],
  ]);
});

test("in English, blanks part numbers and names from words", async () => {
  const { QEPTranslate } = engine;
  QEPTranslate.provideLanguages({ en: await loadKitTexts("en") });
  QEPTranslate.useI18n("en");
  const lastMessage = sampleLastMessage({ payload: { text: "again" }, fromAccount: "alice" });
  const muted = { unreadCount: 3, messageRemindType: MSG_REMIND_ACPT_NOT_NOTE };

  // The model joins the parts without blanks of its own, so those in "[3 new] me: again" must come
  // from the English texts.
  expect(group({ lastMessage, ...muted }).getLastMessageText()).toBe("[3 new] me: again");
});
