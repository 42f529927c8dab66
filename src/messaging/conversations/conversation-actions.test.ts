/*
 * Tests what users do with conversations, through the public client and a scripted server. Each
 * test starts with an account that lists the user bob and the group club. It then calls the
 * client, or pushes what another device has done, and checks three sides: the requests sent, the
 * list shown and the events heard. Names such as eve or fay belong to users who are not listed at
 * first.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { createGroupProfile } from "../groups/group-profile.ts";
import { type ChatInstance, EVENT, TYPES } from "../index.ts";
import { ConvModifyPushType } from "../protocol/index.ts";
import { listedGroup, listedPeer, TestAccount } from "../testing/test-account.ts";

/**
 * Names of requests, used both to script the server's answer and to look up what the client has
 * sent.
 */
const PIN = "recentcontact.top";
const DELETE = "recentcontact.batch_delete";
const SET_REMIND_TYPE = "openim.set_c2c_peer_mute_notifications";
const SET_QUIET_TIME = "im_msg_db_logic.ws_set_do_not_disturb";

let ann: TestAccount;

beforeEach(async () => {
  ann = await TestAccount.logIn([listedPeer(), listedGroup()]);
  // Makes club a group the client knows of. The deletion test depends on the difference: club is
  // deleted through the service, the group "left", which is missing here, is not.
  ChatCore.appStore.groupStore
    .getGroupMap()
    .set("club", createGroupProfile({ groupID: "club", type: "Public" }));
});

afterEach(async () => {
  vi.useRealTimers();
  // The map is reached through the shared `ChatCore` and not through the test account, so it is
  // emptied separately.
  ChatCore.appStore.groupStore.getGroupMap().clear();
  await ann.end();
});

test("pins conversations here and follows the pins of other devices", async () => {
  const pinClub = { conversationID: "GROUPclub", isPinned: true };
  expect(await ann.client.pinConversation(pinClub)).toEqual({
    code: 0,
    data: { conversationID: "GROUPclub" },
  });
  // Pinning what is already pinned succeeds without asking the service, so the list of requests
  // below holds just one.
  await ann.client.pinConversation(pinClub);
  expect(ann.server.requestsOf(PIN).map(({ body }) => body)).toEqual([
    { From_Account: "ann", OperationType: 1, RecentContactItem: [{ Type: 2, GroupId: "club" }] },
  ]);
  // Eve is not listed yet: pinning adds her conversation, and it stands among the pinned ones,
  // above bob.
  await ann.client.pinConversation({ conversationID: "C2Ceve", isPinned: true });
  expect(await ann.shownIDs()).toEqual(["GROUPclub", "C2Ceve", "C2Cbob"]);

  const RecentContactTopItem = { RecentContactList: [{ Type: 2, GroupId: "club" }] };
  // An unpinning from another device: club loses its place at the top and falls behind bob.
  await ann.push({ RecentContactMod: [{ PushType: 3, RecentContactTopItem }] });
  expect(await ann.shownIDs()).toEqual(["C2Ceve", "C2Cbob", "GROUPclub"]);

  // Deleted here at the same moment.
  const unlisted = { RecentContactList: [{ Type: 1, Peer_Account: "fay" }] };
  // Unpinning a conversation that is not listed has to pass without harm, while the pinning that
  // follows puts it on the list. The two pinned ones are sorted before comparing, as their order
  // is not the point here.
  await ann.push({ RecentContactMod: [{ PushType: 3, RecentContactTopItem: unlisted }] });
  await ann.push({ RecentContactMod: [{ PushType: 2, RecentContactTopItem: unlisted }] });
  expect((await ann.shownIDs()).slice(0, 2).toSorted()).toEqual(["C2Ceve", "C2Cfay"]);
  // The push brings only the user's ID; the name arrives later, so it has to be waited for.
  await vi.waitFor(() => expect(ann.conversation("C2Cfay").userProfile?.nick).toBe("fay's name"));

  // When the service refuses, its code reaches the caller and the conversation must not be left
  // looking pinned.
  ann.server.answer(PIN, { ErrorCode: 50002, ErrorInfo: "too many" });
  const pinBob = { conversationID: "C2Cbob", isPinned: true };
  await expect(ann.client.pinConversation(pinBob)).rejects.toMatchObject({ code: 50002 });
  expect(ann.conversation("C2Cbob").isPinned).toBe(false);
});

test("deletes what the service deletes, and by itself what the service does not keep", async () => {
  // The service answers for each conversation separately, so the script sends back every requested
  // item with a result of 0.
  ann.server.answer(DELETE, ({ body }) => ({
    ResultItem: (body.ContactItem as object[]).map((item) => ({ ...item, ResultCode: 0 })),
  }));
  await ann.receive();
  await ann.receive({ ToGroupId: "left", GroupInfo: { GroupId: "left", GroupType: "Public" } });
  expect(await ann.client.deleteConversation("GROUPleft")).toMatchObject({
    data: { conversationID: "GROUPleft" },
  });
  // The group "left" was removed from the list without a request. Deleting it a second time is
  // rejected, because it is no longer listed.
  expect(ann.server.requestsOf(DELETE)).toHaveLength(0);
  await expect(ann.client.deleteConversation("GROUPleft")).rejects.toMatchObject({ code: 2500 });

  // "C2Cnobody" is not listed: it is left out of the request and of the result, and does not make
  // the call fail.
  const conversationIDList = ["C2Cbob", "GROUPclub", "C2Cnobody"];
  const options = { conversationIDList, clearHistoryMessage: false };
  expect(await ann.client.deleteConversation(options)).toMatchObject({
    data: { conversationIDList: ["C2Cbob", "GROUPclub"] },
  });
  expect(ann.server.requestsOf(DELETE)[0].body).toMatchObject({
    ClearRamble: 0,
    ContactItem: [
      { Type: 1, To_Account: "bob" },
      { Type: 2, ToGroupid: "club" },
    ],
  });
  expect(await ann.shownIDs()).toEqual([]);
  // The messages held locally go too, even with `clearHistoryMessage` set to false, which only
  // reaches the service as `ClearRamble: 0`.
  expect(ChatCore.message.messageDataHandler.getLocalMessageList("C2Cbob")).toEqual([]);
});

test("forgets what another device has cleared or deleted, and tells of it", async () => {
  const heard: unknown[] = [];
  ann.client.on(EVENT.HISTORY_CLEARED, ({ data }) => heard.push(data));
  await ann.receive();
  const bob = { RecentContactList: [{ Type: 1, Peer_Account: "bob" }] };
  // `StaysListed` is all that tells clearing from deleting. With it the entry remains, with
  // nothing unread and an empty last message; the same push without it takes the entry off the
  // list. Both are announced by the same event.
  const cleared = { ...bob, StaysListed: 1 };
  await ann.push({ RecentContactMod: [{ PushType: 1, RecentContactDeleteItem: cleared }] });
  expect(ann.conversation("C2Cbob")).toMatchObject({ unreadCount: 0, lastMessage: { type: "" } });
  expect(ChatCore.message.messageDataHandler.getLocalMessageList("C2Cbob")).toEqual([]);

  await ann.push({ RecentContactMod: [{ PushType: 1, RecentContactDeleteItem: bob }] });
  expect(await ann.shownIDs()).toEqual(["GROUPclub"]);
  expect(heard).toEqual([["C2Cbob"], ["C2Cbob"]]);
});

test("takes off what another device has deleted, and nothing that comes at that moment", async () => {
  const heard: unknown[] = [];
  ann.client.on(EVENT.MESSAGES_DELETED, ({ data }) => heard.push(data));
  // The message ID is made of these fields: sender's `TinyId` 1442, client time 200 and random 2
  // give "1442-200-2", which is what the event reports.
  const deleted = { TinyId: "1442", MsgClientTime: 200, MsgRandom: 2, MsgTimeStamp: 200 };
  const deletion = {
    PushType: ConvModifyPushType.MESSAGES_DELETED,
    DeletedMessages: [deleted],
    SessionItem: [listedPeer()],
  };
  const shownText = () => ann.conversation("C2Cbob").lastMessage.messageForShow;
  await ann.receive({ ...deleted, MsgSeq: 2 });
  await ann.push({ RecentContactMod: [deletion] });
  // The deleted message was the last one shown, so the last message from the pushed record takes
  // its place.
  expect(shownText()).toBe("hello");
  expect(heard).toEqual([["1442-200-2"]]);

  await ann.receive({ MsgSeq: 3, MsgTimeStamp: 200 });
  expect(shownText()).toBe("text 2");
  // Pushed without waiting, so that the next message follows directly behind. That one has the
  // same time, 200, as the deleted message and must still end up as the last one shown.
  ann.server.pushItem({ RecentContactMod: [deletion] });
  await ann.receive({ MsgSeq: 4, MsgTimeStamp: 200 });
  expect(shownText()).toBe("text 3");
});

test("opening a conversation puts it below the pinned ones and asks for its profile once", async () => {
  // Drops the requests made while logging in, so that the count below covers this test alone.
  ann.server.requests.length = 0;
  const { data } = await ann.client.getConversationProfile("C2Ceve");
  expect(data.conversation).toMatchObject({ userProfile: { nick: "eve's name" } });
  // The second call answers from what is known: same data, and still a single profile request.
  expect(await ann.client.getConversationProfile("C2Ceve")).toEqual({ code: 0, data });
  expect(ann.server.requestsOf("profile.portrait_get_all")).toHaveLength(1);
  expect(await ann.shownIDs()).toEqual(["C2Ceve", "C2Cbob", "GROUPclub"]);

  // Two calls at once for a conversation that is new to both must share one object. Otherwise fay
  // would be listed twice, and there would be five entries instead of four.
  const both = await Promise.all(
    ["C2Cfay", "C2Cfay"].map((id) => ann.client.getConversationProfile(id)),
  );
  expect(both[0].data.conversation).toBe(both[1].data.conversation);
  expect(await ann.shownIDs()).toHaveLength(4);

  // With no profile for a user the call is rejected, while an unknown group resolves with a bare
  // profile. Neither is added, so the list stays at four.
  ann.server.answer("profile.portrait_get_all", { UserProfileItem: [] });
  const unknown = ann.client.getConversationProfile("C2Cghost");
  await expect(unknown).rejects.toMatchObject({ code: 2501 });
  expect(await ann.client.getConversationProfile("GROUPforeign")).toMatchObject({
    data: { conversation: { groupProfile: { groupID: "foreign", type: "" } } },
  });
  expect(await ann.shownIDs()).toHaveLength(4);
});

// Without a selection the whole list comes back. IDs only select: the result keeps the order of
// the list and names a duplicate once. A mark of 0 and an empty group name do not filter, whereas
// `false` does: `hasUnreadCount: false` leaves the conversations without unread messages. A bare
// string selects nothing.
test.each([
  [undefined, ["C2Cbob", "GROUPclub"]],
  [[], []],
  [
    ["GROUPclub", "C2Cbob", "C2Cbob"],
    ["C2Cbob", "GROUPclub"],
  ],
  [{ type: "GROUP" }, ["GROUPclub"]],
  [{ type: "@KOV#SYSTEM" }, ["C2Cbob", "GROUPclub"]],
  [{ markType: 0, groupName: "" }, ["C2Cbob", "GROUPclub"]],
  [{ markType: 4 }, []],
  [{ hasUnreadCount: true }, ["C2Cbob"]],
  [{ hasUnreadCount: false, hasGroupAtInfo: false }, ["GROUPclub"]],
  ["C2Cbob", []],
])("the selection %o gives %o", async (selection, expected) => {
  // Gives bob one unread message, which the `hasUnreadCount` cases need to tell him from club.
  await ann.receive();
  const { data } = await ann.client.getConversationList(selection as string[]);
  expect(data.conversationList.map(({ conversationID }) => conversationID)).toEqual(expected);
});

test("sets how to be reminded, for users one by one", async () => {
  await ann.receive();
  ann.server.answer(SET_REMIND_TYPE, { ErrorList: [{ Peer_Account: "user1", ErrorCode: 7 }] });
  // Bob and 30 more make 31 users. One fails and 29 succeed, which accounts for 30: the one beyond
  // that is left out.
  const userIDList = ["bob", ...Array.from({ length: 30 }, (_, index) => `user${index}`)];
  const messageRemindType = TYPES.MSG_REMIND_ACPT_NOT_NOTE;
  const { data } = await ann.client.setMessageRemindType({ userIDList, messageRemindType });
  expect(data).toMatchObject({ failureUserIDList: [{ userID: "user1", code: 7 }] });
  expect(data).toHaveProperty("successUserIDList.length", 29);
  expect(ann.server.requestsOf(SET_REMIND_TYPE)[0].body).toMatchObject({ Mute_Notifications: 2 });
  expect(ann.conversation("C2Cbob").messageRemindType).toBe(messageRemindType);
  // The total falls from 1 to 0 although nothing was read, because conversations with this setting
  // do not count towards it.
  expect(ann.unreadTotals).toEqual([1, 0]);

  // Another device turns the reminders on again, and bob's unread message counts once more.
  const MuteNotificationsSync = { To_Account: ["bob"], MuteNotifications: 0 };
  await ann.push({ C2cNotifyMsgArray: [{ MuteNotificationsSync }] });
  expect(ann.unreadTotals).toEqual([1, 0, 1]);

  await ann.client.setMessageRemindType({ groupID: "club", messageRemindType });
  expect(ann.conversation("GROUPclub").messageRemindType).toBe(messageRemindType);
  await expect(ann.client.setMessageRemindType({ messageRemindType })).rejects.toThrow(
    "userIDList or groupID is required",
  );
});

// Without options the quiet time starts at midnight, lasts a day of 86,400 seconds and repeats.
// Hour 22 gives 22 × 3,600 = 79,200. A repeated time is cut to one day, so 100,000 becomes 86,400,
// while one that does not repeat keeps its full length.
test.each([
  [{}, 0, 0, 1, 2],
  [{ startHour: 22, duration: 100_000 }, 79_200, 86_400, 1, 2],
  [{ duration: 100_000, isRepeated: false, messageRemindType: "DoNotReceive" }, 0, 100_000, 0, 1],
])(
  "a quiet time with %o begins at %i and lasts %i",
  async (options, start, length, repeats, level) => {
    await ann.client.setAllReceiveMessageOpt(options);
    // `setHours` accepts more than 59 seconds and carries them over, so 79,200 means 22:00 today
    // in local time. The division turns milliseconds into the seconds that the request uses.
    const StartTime = new Date().setHours(0, 0, start, 0) / 1000;
    expect(ann.server.requestsOf(SET_QUIET_TIME)[0].body).toEqual({
      StartTime,
      EndTime: StartTime + length,
      IsRepeated: repeats,
      Level: level,
    });
  },
);

test("tells of the quiet time, also when another device has changed it", async () => {
  const heard: unknown[] = [];
  ann.client.on(EVENT.ALL_RECEIVE_MESSAGE_OPT_UPDATED, ({ data }: { data: unknown }) =>
    heard.push(data),
  );
  // The numbers of the service become the words of the public interface: level 1 is
  // "DoNotReceive", and a repetition of 1 is `true`.
  await ann.push({ Event: 24, Level: 1, StartTime: 5, EndTime: 9, IsRepeated: 1 });
  expect(heard).toEqual([
    { messageRemindType: "DoNotReceive", startTime: 5, endTime: 9, isRepeated: true },
  ]);
  // Level and repetition are missing from this answer, so the result shows what the client assumes
  // without them.
  ann.server.answer("im_msg_db_logic.ws_get_do_not_disturb", { StartTime: 5, EndTime: 9 });
  expect(await ann.client.getAllReceiveMessageOpt()).toMatchObject({
    data: { messageRemindType: "ReceiveAndNotify", isRepeated: false },
  });
});

// Each case names a method, a faulty argument and part of the expected message.
// `deleteConversation` takes an ID or an options object, so even an array of valid IDs is refused.
test.each<[keyof ChatInstance, unknown, string]>([
  ["getConversationProfile", "bob", "conversationID is invalid."],
  ["setMessageRead", { conversationID: "" }, "can not be empty"],
  ["pinConversation", { conversationID: "C2Cbob" }, "isPinned"],
  ["setConversationDraft", { conversationID: "@KOV#SYSTEM", draftText: "" }, "is invalid."],
  ["deleteConversation", 5, "must be type of String/Object"],
  ["deleteConversation", ["C2Cbob"], "must be type of String/Object"],
  ["deleteConversation", "bob", "conversationID is invalid."],
  ["deleteConversation", { conversationIDList: "C2Cbob" }, "conversationIDList is not Array."],
  ["deleteConversation", { conversationIDList: [] }, "conversationIDList is empty."],
  [
    "deleteConversation",
    { conversationIDList: ["C2Cbob", "eve"] },
    "conversationIDList includes invalid conversationID.",
  ],
  [
    "deleteConversation",
    { conversationIDList: ["C2Cbob"], clearHistoryMessage: 1 },
    "clearHistoryMessage is not Boolean.",
  ],
])("%s refuses %o", (operation, options, text) => {
  // Taking the method off the client loses `this`, so the operations have to work without it.
  const call = ann.client[operation] as (options: unknown) => unknown;
  // The error must be thrown at the call and not come as a rejection. That holds even for
  // operations whose code is loaded late, so their arguments are checked before loading.
  expect(() => call(options)).toThrow(text);
});
