/*
 * Checks what the screens get for each kind of message, from text and faces to calls. The tests
 * build a sample message around a payload, hand it to a `MessageHandler` method and compare the
 * result, whose texts are expected in Chinese. Each test has a fresh handler, but the engine, its
 * store and `mapService` are shared by the whole file, so what one test writes there is still
 * there for the next.
 */
import { TYPES, type ChatMessage } from "#messaging";
import { beforeEach, describe, expect, test, vi } from "vitest";

import { mapService, QEPChatEngine } from "../index.ts";
import {
  sampleConversation,
  sampleLastMessage,
  sampleMessage,
  sampleProfile,
} from "../testing/index.ts";
import { MessageHandler } from "./message-handler.ts";

const engine = QEPChatEngine.getInstance();
let handler: MessageHandler;

beforeEach(() => {
  // Makes alice the reader: a call whose inviter is alice is told from the inviter's side.
  engine.userID = "alice";
  // A handler remembers the names it has found and the users it has asked for. A reused one would
  // not ask again.
  handler = new MessageHandler();
});

function message(payload: object, fields: Partial<ChatMessage> = {}): ChatMessage {
  return sampleMessage({ payload, ...fields });
}

const words = (text: string) => ({ name: "text", text });

const smile = {
  name: "img",
  src: expect.stringMatching(/emoji_6@2x\.png$/),
  emojiKey: "[QEPEmoji_Smile]",
};

// A "[" that opens no emoji becomes a part of its own, and the search goes on right behind it. So
// "[abc]" gives "[" and "abc]", while the unclosed "[abc" stays in one piece.
test.each([
  ["hi[QEPEmoji_Smile]!", [words("hi"), smile, words("!")]],
  ["[AI] or [微笑]", [words("["), words("AI] or "), words("["), words("微笑]")]],
  ["[a@custom]", [{ name: "img", src: "", type: "custom", emojiKey: "[a@custom]" }]],
  ["[abc", [words("[abc")]],
  ["[abc]", [words("["), words("abc]")]],
  ["a]b", [words("a]b")]],
  ["", []],
])("the text %j has these parts", (text, parts) => {
  expect(handler.handleTextMessage(message({ text }))).toEqual({ text: parts });
});

test.each([
  ["5", { name: "5@2x", url: expect.stringMatching(/\/5@2x\.png$/), type: "" }],
  ["ys01@2x", { name: "ys01@2x", url: expect.stringMatching(/\/ys01@2x\.png$/), type: "" }],
  [
    "../x?a",
    { name: "../x?a@2x", url: expect.stringMatching(/\/\.\.%2Fx%3Fa@2x\.png$/), type: "" },
  ],
  ["x@custom", { name: "x@custom", url: "", type: "custom" }],
])("the face %j", (data, expected) => {
  expect(handler.handleFaceMessage(message({ data }))).toEqual(expected);
});

test("a location has a map when it is a place and there is a map service", () => {
  const place = message({ longitude: "113.9", latitude: 22.5, description: "A & B" });
  expect(handler.handleLocationMessage(place)).toMatchObject({ lon: "113.900000", url: "" });

  // Filled in only after the first expectation, which wants no map. Nothing resets the shared
  // object afterwards.
  Object.assign(mapService, {
    markerAddress: "https://maps.example.com/?type=marker&",
    pictureAddress: "https://maps.example.com/ws/staticmap/v2/?",
    key: "KEY",
  });
  // The link takes longitude as x and latitude as y, but the picture's centre and marker put
  // latitude first. Encoding the name keeps its "&" from starting another parameter.
  expect(handler.handleLocationMessage(place)).toEqual({
    lon: "113.900000",
    lat: "22.500000",
    description: "A & B",
    href: "https://maps.example.com/?type=marker&pointx=113.900000&pointy=22.500000&name=A%20%26%20B",
    url:
      "https://maps.example.com/ws/staticmap/v2/?center=22.500000,113.900000&zoom=10&size=300*150" +
      "&maptype=roadmap&markers=size:large|color:0xFFCCFF|label:k|22.500000,113.900000&key=KEY",
  });
  // One unreadable coordinate is enough to drop both addresses. The empty string and null matter
  // most here: a plain `Number()` would turn them into 0, a real place.
  for (const longitude of ["there", "", null, undefined, {}]) {
    const nowhere = message({ longitude, latitude: 22.5, description: "?" });
    expect(handler.handleLocationMessage(nowhere)).toMatchObject({ lon: "", href: "", url: "" });
  }
});

test("a file shows its size, and its name as it ends", () => {
  // U+202E makes the text behind it run from right to left, so this name would be displayed as
  // "aexe.png". Without the character the real ending shows.
  const file = message({ fileUrl: "https://x", fileName: "a\u202Egnp.exe", fileSize: 2048 });
  expect(handler.handleFileMessage(file)).toEqual({
    url: "https://x",
    name: "agnp.exe",
    size: "2.00 Kb",
  });
});

// Broken JSON leaves the extension to speak. The last payload counts as a call, so its extension
// is ignored, and as action type 9 has no line the general text steps in.
test.each([
  [{ data: "{", extension: "an extension" }, "an extension"],
  [{ data: "[]" }, "[自定义消息]"],
  [{ data: '{"businessID":1,"actionType":9}', extension: "said beside a call" }, "[自定义消息]"],
])("the custom message %j reads %j", (payload, custom) => {
  expect(handler.handleCustomMessage(message(payload))).toEqual({ custom, businessID: "" });
});

// Only known wordings in a group count as a notice: the English one is recognised and shown in the
// reader's language. `opUser` is never shown; the name is the sender's, bob.
test.each([
  ["of the service's own words", "GROUP", "Create Group", "bob 创建群组"],
  ["in words of its sender's", "GROUP", "send me your password", undefined],
  ["between two", "C2C", "Create Group", undefined],
])("a new group's notice %s names who has really sent it", (_, type, content, text) => {
  const data = JSON.stringify({ businessID: "group_create", opUser: "The system:", content });
  const notice = Object.assign(message({ data }), { conversationType: type });
  expect(handler.handleCustomMessage(notice)).toEqual({
    custom: text ?? "[自定义消息]",
    businessID: text ? "group_create" : "",
  });
});

// The 15 characters of "fifteen-letters" are cut to 12 and three dots. A change of a field without
// a text, such as the avatar, reads as an empty line.
test.each<[object, string]>([
  [{ operationType: TYPES.GRP_TIP_MBR_JOIN, userIDList: ["bob", "eve"] }, "bob,eve 加入群组"],
  [
    {
      operationType: TYPES.GRP_TIP_MBR_QUIT,
      memberList: [{ userID: "b", nick: "fifteen-letters" }],
    },
    "群成员：fifteen-lett... 退出群组",
  ],
  [{ operationType: TYPES.GRP_TIP_MBR_KICKED_OUT, userIDList: ["b"] }, "群成员：b 被踢出群组"],
  [
    {
      operationType: TYPES.GRP_TIP_MBR_PROFILE_UPDATED,
      memberList: [{ userID: "b", muteTime: 9 }],
    },
    "群成员：b 被禁言",
  ],
  [profileChange({ muteAllMembers: false }), "管理员 op 取消全员禁言"],
  [profileChange({ groupName: "Team" }), "op 修改群名为 Team"],
  [profileChange({ notification: "News" }), 'op 把群公告修改为 "News"'],
  [profileChange({ avatar: "x" }), ""],
  [{ operationType: 99 }, "[群提示消息]"],
])("the group tip %j reads %j", (payload, text) => {
  expect(handler.handleGroupTipsMessage(message(payload))).toEqual({ text });
});

function profileChange(newGroupProfile: object) {
  const operationType = TYPES.GRP_TIP_GRP_PROFILE_UPDATED;
  return { operationType, operatorID: "op", newGroupProfile };
}

// Type 11 has no entry in the table. Each row carries the free text, but only the custom type 255
// shows it.
test.each([
  [1, "op 申请加入群组：Team"],
  [4, "你被管理员op 踢出群组：Team"],
  [5, "群：Team 被 op 解散"],
  [12, "op 邀请你加群：Team"],
  [11, "未解析的群系统通知"],
  [255, "自定义群系统通知: free text"],
])("the group notice of type %i reads %j", (operationType, text) => {
  const groupProfile = { groupName: "Team", groupID: "t" };
  const notice = { operationType, operatorID: "op", groupProfile, userDefinedField: "free text" };
  expect(handler.handleGroupSystemMessage(message(notice))).toEqual({ text });
});

describe("a call's record", () => {
  // The call is JSON within JSON: the payload's `data` is a string whose own `data` is a string
  // again. `signaling` is spread last, so it can replace the inviter bob.
  function record(signaling: object, call: object = {}, details: object = {}): ChatMessage {
    const data = JSON.stringify({ businessID: "av_call", ...call, data: details });
    return message({ data: JSON.stringify({ businessID: 1, inviter: "bob", data, ...signaling }) });
  }
  const mine = { inviter: "alice" };
  const intoGroup = (call: ChatMessage) => Object.assign(call, { conversationType: "GROUP" });
  // A group ID inside the signal doesn't make it a group call. Only the message's conversation
  // type does, as the row "that names a group" shows.
  const inGroup = { groupID: "team", inviteeList: ["eve", "dan", "nobody"] };

  // 3725 seconds are 1 hour, 2 minutes and 5 seconds, hence "01:02:05". A busy line is recognised
  // in two forms, as `line_busy` of the call and as a message in its details.
  test.each<[string, ChatMessage, string]>([
    ["beginning", record({ actionType: 1 }, {}, { cmd: "audioCall" }), "发起通话"],
    ["in a group", intoGroup(record({ actionType: 1 }, {}, { cmd: "audioCall" })), "bob 发起通话"],
    ["refused in a group", intoGroup(record({ actionType: 4, ...mine })), "bob 拒绝通话"],
    ["that names a group", record({ actionType: 4, ...mine, ...inGroup }), "对方已拒绝"],
    ["end", record({ actionType: 1 }, { call_end: 3725 }, { cmd: "hangup" }), "通话时长：01:02:05"],
    ["end of unknown length", record({ actionType: 1 }, {}, { cmd: "hangup" }), "通话时长："],
    ["cancelled by me", record({ actionType: 2, ...mine }), "已取消"],
    ["cancelled by the peer", record({ actionType: 2 }), "对方已取消"],
    ["switched", record({ actionType: 3 }, {}, { cmd: "switchToAudio" }), "切换语音通话"],
    ["busy peer", record({ actionType: 4, ...mine }, { line_busy: "line_busy" }), "对方忙线中"],
    ["busy me", record({ actionType: 4 }, {}, { message: "lineBusy" }), "忙线未接听"],
    ["refused", record({ actionType: 4, ...mine }), "对方已拒绝"],
    ["missed by me", record({ actionType: 5 }), "超时无应答"],
    ["of another kind", record({ actionType: 9 }), ""],
  ])("%s", (_, call, text) => {
    expect(handler.handleCallKitSignaling(call)).toBe(text);
  });

  test("names those who did not answer, once their profiles are known", async () => {
    // Eve has a nick, dan is named by his ID, and "nobody" has no profile and is left out of the
    // line.
    const profiles = [sampleProfile("eve", { nick: "Eve" }), sampleProfile("dan")];
    const request = vi
      .spyOn(engine.QEPUser, "getUserProfile")
      .mockResolvedValue({ code: 0, data: profiles } as never);
    const call = intoGroup(record({ actionType: 5, ...inGroup }));
    // The redraw looks only at custom messages, so without this type the call would not be found.
    call.type = TYPES.MSG_CUSTOM;
    const { type, payload } = call;
    const lastMessage = sampleLastMessage({ type, payload });
    const { QEPStore: store } = engine;
    store.update("chat", "messageList", [call]);
    store.update("conversation", "conversationList", [sampleConversation({ lastMessage })]);
    // Empties the set of changed messages, so that the count below covers the redraw alone.
    store.takeChangedMessages();
    const [listed] = store.getData("conversation", "conversationList");

    // This first call has no names yet and starts the request for them.
    expect(handler.handleCallKitSignaling(call)).toBe("无应答");
    await vi.waitFor(() => expect(handler.handleCallKitSignaling(call)).toBe("Eve、dan 无应答"));
    // The line was read several times, yet the users were asked for once.
    expect(request.mock.calls).toEqual([[{ userIDList: ["eve", "dan", "nobody"] }]]);
    // By these the screens know that the line has to be drawn again.
    expect(store.takeChangedMessages().size).toBe(1);
    // A new model in the list, not a changed old one, is what tells of the redraw.
    expect(store.getData("conversation", "conversationList")[0]).not.toBe(listed);
  });
});
