/*
 * Plays out what several devices of two people see when messages, groups and calls change, some of
 * them while a device is cut off. One service is started for all tests; Ann has one device and Ben
 * two, the first of them behind a line that can be cut or slowed. A test acts on one device and
 * waits until the others show the result. Accounts and the one-to-one chat are shared from test to
 * test, so many checks look only at the newest messages or compare a count with an earlier one. A
 * device that logs in late shows what the service itself has kept.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";

import { TestDevice, textOf, type Session } from "../testing/test-device.ts";
import { TestLine } from "../testing/test-line.ts";
import { TestService } from "../testing/test-service.ts";

/**
 * For waits in which a device may have to connect again or load something; the others get the one
 * second that vi.waitFor allows by default. Tests with several such waits set a longer limit of
 * their own, as vitest would stop them after five seconds.
 */
const WHEN_BACK_MS = 4_000;
/** So many messages are there when a chat is opened. */
const PAGE_SIZE = 20;

/**
 * Set once in beforeAll and used by all tests. Further devices and lines belong to the test that
 * makes them, which also logs them out or closes them.
 */
let service: TestService;
let annSession: Session;
let benSession: Session;
let ann: TestDevice;
/** Ben's line can be cut, that of his second device can't. */
let line: TestLine;
let ben: TestDevice;
let benToo: TestDevice;

// The order matters: accounts need the running service, the line needs its port, and Ben's first
// device needs the port of the line. Both of his devices use the same session, so they are two
// devices of one user.
beforeAll(async () => {
  service = await TestService.start();
  annSession = await service.register("annika");
  benSession = await service.register("benjamin");
  line = await TestLine.open(service.port);
  ann = await TestDevice.logIn(annSession, service.port);
  ben = await TestDevice.logIn(benSession, line.port);
  benToo = await TestDevice.logIn(benSession, service.port);
});

// The devices log out while the line and the service that they are connected through still stand.
afterAll(async () => {
  await Promise.all([ann, ben, benToo].map((device) => device.logOut()));
  line.close();
  await service.stop();
});

// A test that fails halfway may leave the line cut or slow. Without this, the tests after it would
// fail as well.
afterEach(async () => {
  line.mend();
  line.bytesPerSecond = Infinity;
  for (const device of [ann, ben, benToo]) await device.open("");
});

/** A new group of Ann's, with Ben in it. Answers its conversation. */
async function makeGroup(): Promise<string> {
  const { data } = await ann.client.createGroup({
    name: "Team",
    type: "Public",
    joinOption: "FreeAccess",
    memberList: [{ userID: ben.userID }],
  });
  const conversationID = `GROUP${data.group.groupID}`;
  // Tests use ben.listed(group)! straight away, so the group has to be in the lists of both
  // devices before its ID is handed out.
  for (const device of [ben, benToo]) {
    await vi.waitFor(() => expect(device.listed(conversationID)).toBeDefined());
  }
  return conversationID;
}

async function addBenAgain(groupID: string): Promise<void> {
  await ann.client.addGroupMember({ groupID, userIDList: [ben.userID] });
}

/**
 * Compares only the fields that are given. A chat that isn't listed yet fails the check and is
 * looked up again until the time is over.
 */
function isListed(device: TestDevice, conversationID: string, expected: object): Promise<void> {
  return vi.waitFor(
    () => expect(device.listed(conversationID)).toMatchObject(expected),
    WHEN_BACK_MS,
  );
}

test("whoever comes back into a group whose chat was deleted can write there at once", async () => {
  const group = await makeGroup();
  const groupID = group.slice("GROUP".length);
  await ben.client.quitGroup(groupID);
  await isListed(ben, group, { operationType: 8 });
  await ben.engine.QEPConversation.deleteConversation(group);
  // The old entry has to be gone before Ben is added. Otherwise the last check could be met by
  // that entry being updated, and not by a new one.
  await vi.waitFor(() => expect(ben.listed(group)).toBeUndefined());
  await addBenAgain(groupID);
  await isListed(ben, group, { operationType: 0 });
});

test("a group that one has left is neither pinned nor muted when one comes back", async () => {
  const group = await makeGroup();
  const groupID = group.slice("GROUP".length);
  await ben.listed(group)!.pinConversation();
  await ben.listed(group)!.muteConversation();
  // Both marks must have arrived before Ben leaves, or the last check would also pass for a group
  // that was never pinned or muted.
  await isListed(ben, group, { isPinned: true, isMuted: true });
  await ben.client.quitGroup(groupID);
  await ben.client.joinGroup({ groupID });
  await isListed(ben, group, { isPinned: false, isMuted: false, operationType: 0 });
});

test("whoever is removed and added again while away is no admin any more", async () => {
  const group = await makeGroup();
  const groupID = group.slice("GROUP".length);
  // Looks the role up anew at each try, and gives undefined as long as the group or its profile is
  // missing.
  const roleOf = () => ben.listed(group)?.groupProfile?.selfInfo?.role;
  await ann.client.setGroupMemberRole({ groupID, userID: ben.userID, role: "Admin" });
  await vi.waitFor(() => expect(roleOf()).toBe("Admin"));
  // Removal and return both fall into the gap. Ben's device finds itself a member before and
  // after, and has to notice that the role it remembers is out of date.
  line.cut();
  await ann.client.deleteGroupMember({ groupID, userIDList: [ben.userID] });
  await addBenAgain(groupID);
  line.mend();
  await vi.waitFor(() => expect(roleOf()).toBe("Member"), WHEN_BACK_MS);
}, 20_000);

test("writing into a group without opening it leaves the others' messages unread", async () => {
  const group = await makeGroup();
  const showsLast = (device: TestDevice, text: string) =>
    vi.waitFor(() => expect(device.listed(group)?.getLastMessageText()).toMatch(text));
  await ann.say(group, "two");
  await showsLast(ben, "two");
  // Taken as it is found, since the making of the group may count besides "two". What matters is
  // that Ben's own message leaves it unchanged: a count of 2 has to stay 2.
  const { unreadCount } = ben.listed(group)!;
  expect(unreadCount).toBeGreaterThan(0);
  await ben.say(group, "forwarded");
  const fresh = await TestDevice.logIn(benSession, service.port);
  // The last text is awaited first, so that the count is read after "forwarded" has arrived. The
  // fresh device has its count from the service, the other two have followed the messages as they
  // came.
  for (const device of [ben, benToo, fresh]) {
    await showsLast(device, "forwarded");
    expect(device.listed(group)?.unreadCount).toBe(unreadCount);
  }
  await fresh.logOut();

  // The opposite case: with the chat open, "three" is read, and the second device has to learn
  // that nothing is unread although it hasn't opened the group.
  await ben.open(group);
  await ann.say(group, "three");
  await vi.waitFor(() => expect(ben.texts).toContain("three"));
  await ben.say(group, "answered at once");
  await isListed(benToo, group, { unreadCount: 0 });
});

test.each(["group", "one to one"])("a file stands where the others have it, %s", async (kind) => {
  const group = kind === "group" ? await makeGroup() : "";
  // A group has the same ID for everybody, while a one-to-one chat is named after the other side
  // and so has a different ID on each device.
  const toBen = group || `C2C${ben.userID}`;
  const toAnn = group || `C2C${ann.userID}`;
  await ann.open(toBen);
  await ben.open(toAnn);
  // The file is begun first, but its upload ends only when Ann has the text. Ann thus receives the
  // text before the file, and Ben's own screen has to show that order, not the order in which he
  // began.
  const upload = vi.waitFor(() => expect(ann.texts).toContain("text"));
  // Both must run together. Awaiting the file alone would get nowhere, as its upload waits for the
  // text.
  await Promise.all([ben.say(toAnn, "file", upload), ben.say(toAnn, "text")]);
  for (const device of [ann, ben]) {
    await vi.waitFor(() => expect(device.texts.slice(-2)).toEqual(["text", "file"]));
  }
});

test("a reaction to a message of the time without a connection is shown", async () => {
  await ben.open(`C2C${ann.userID}`);
  await ann.open(`C2C${ben.userID}`);
  // Message and reaction both fall into the gap, so Ben's device sees neither of them happen and
  // must get the reaction along with what it catches up on.
  line.cut();
  await ann.say(`C2C${ben.userID}`, "away?");
  await ann.engine.QEPChat.addMessageReaction(ann.messages.at(-1)!, "like");
  line.mend();
  await vi.waitFor(() => expect(ben.texts.at(-1)).toBe("away?"), WHEN_BACK_MS);
  await vi.waitFor(() =>
    expect(ben.messages.at(-1)!.reactionList).toMatchObject([
      { reactionID: "like", totalUserCount: 1 },
    ]),
  );
}, 20_000);

test("whoever is added to a group sees the greeting, and it counts once on each device", async () => {
  const session = await service.register("caroline");
  // Carl has a line of his own, so that slowing and cutting it leaves Ben's devices alone.
  const slowLine = await TestLine.open(service.port);
  const carl = await TestDevice.logIn(session, slowLine.port);
  const memberList = [{ userID: carl.userID }];
  const add = async () => {
    const { data } = await ann.client.createGroup({ name: "Team", type: "Public", memberList });
    return `GROUP${data.group.groupID}`;
  };
  // Stretches the time in which Carl's device learns of the group, so that the greeting and
  // "Welcome!" can arrive while it is still loading.
  slowLine.bytesPerSecond = 5_000;
  const greeted = await add();
  // Two are unread then: the greeting and this message. A greeting counted once from the loaded
  // list and once more on its arrival would make it three.
  await ann.say(greeted, "Welcome!");
  // The greeting comes first: who has come is told once the newcomer knows the group.
  await vi.waitFor(() => expect(carl.listed(greeted)?.unreadCount).toBe(2), WHEN_BACK_MS);
  expect(carl.listed(greeted)!.getLastMessageText()).toMatch("Welcome!");

  slowLine.bytesPerSecond = Infinity;
  // Now the group is made while Carl is away, so his device gets to know it, greeting included,
  // only after connecting again.
  slowLine.cut();
  const whileAway = await add();
  slowLine.mend();
  // Waits for the name before anything is said, so that "Welcome!" reaches a device that already
  // lists the group. The count must again be two.
  await vi.waitFor(() => expect(carl.listed(whileAway)?.getShowName()).toBe("Team"), WHEN_BACK_MS);
  await ann.say(whileAway, "Welcome!");
  await vi.waitFor(() => expect(carl.listed(whileAway)!.getLastMessageText()).toMatch("Welcome!"));
  expect(carl.listed(whileAway)!.unreadCount).toBe(2);
  await carl.logOut();
  slowLine.close();
}, 20_000);

test("what is written while a chat is cleared stays, and a cleared group names no sender", async () => {
  const group = await makeGroup();
  await ben.open(group);
  await ann.say(group, "old");
  await vi.waitFor(() => expect(ben.texts).toContain("old"));
  const clearing = ben.engine.QEPConversation.clearHistoryMessage(group);
  // Settles when the clearing is done. Passed to say, it holds "new" back until then, so that the
  // message is begun before the chat is empty and completed afterwards.
  const arrival = clearing.then(() => {});
  const sending = ben.say(group, "new", arrival);
  await clearing;
  // Checks two things at once: "old" is gone, and "new" has survived although it was begun before
  // the clearing ended. The same check after sending shows that it is neither lost nor doubled.
  expect(ben.texts).toEqual(["new"]);
  await sending;
  expect(ben.texts).toEqual(["new"]);

  await ben.engine.QEPConversation.clearHistoryMessage(group);
  const fresh = await TestDevice.logIn(benSession, service.port);
  await vi.waitFor(() => expect(fresh.listed(group)).toBeDefined());
  // One device has cleared the group itself, the other knows it only from the service. Elsewhere
  // toMatch leaves room for a sender's name before the text; toBe leaves none.
  for (const device of [ben, fresh]) expect(device.listed(group)!.getLastMessageText()).toBe("");
  await fresh.logOut();
});

test.each(["group", "one to one"])(
  "a message of the time without a connection that is recalled is unread no more, %s",
  async (kind) => {
    const group = kind === "group" ? await makeGroup() : "";
    const toBen = group || `C2C${ben.userID}`;
    const toAnn = group || `C2C${ann.userID}`;
    await ann.open(toBen);
    await ann.say(toBen, "first");
    // It holds no messages yet.
    const fresh = await TestDevice.logIn(benSession, line.port);
    await vi.waitFor(() => expect(fresh.listed(toAnn)).toBeDefined());
    line.cut();
    await ann.say(toBen, "recalled");
    // Must be picked up before "last" is said, since at(-1) would then give the wrong message.
    const recalled = ann.messages.at(-1)!;
    await ann.say(toBen, "last");
    line.mend();
    await vi.waitFor(
      () => expect(fresh.listed(toAnn)!.getLastMessageText()).toMatch("last"),
      WHEN_BACK_MS,
    );
    // The second device was connected all the time, so its count is the measure for the one that
    // was away. It is compared, not fixed, because the one-to-one chat may hold unread messages of
    // earlier tests.
    const { unreadCount } = benToo.listed(toAnn)!;
    await isListed(fresh, toAnn, { unreadCount });
    // "last" stays the last message, so the list can show the recall only by its count. If three
    // were unread, both devices have to come down to two.
    await recalled.revokeMessage();
    await isListed(benToo, toAnn, { unreadCount: unreadCount - 1 });
    await isListed(fresh, toAnn, { unreadCount: unreadCount - 1 });
    await fresh.logOut();
  },
  20_000,
);

test("a chat that was deleted elsewhere is back with its next message, though the line breaks twice", async () => {
  const group = await makeGroup();
  const toAnn = `C2C${ann.userID}`;
  await ann.say(`C2C${ben.userID}`, "old");
  // The chat must be in the list before the line is cut, so that Ben's device holds something that
  // the deletion has to remove.
  await vi.waitFor(() => expect(ben.listed(toAnn)?.getLastMessageText()).toMatch("old"));
  line.cut();
  line.bytesPerSecond = 1_500;
  line.mend();
  // A slow line takes its time, and a busy machine adds to it.
  await vi.waitFor(async () => {
    // An unfinished list shows that the device is connected again but still catching up. The
    // second cut has to fall into this very moment.
    const { data } = await ben.client.getConversationList();
    expect(data.isSyncCompleted).toBe(false);
  }, 4 * WHEN_BACK_MS);
  // The question for the list has not reached the service.
  line.cut();
  // Deletion and new message both happen in the second gap. Catching up on them in the wrong
  // order, or on the list alone, could remove "new" together with the old chat.
  await benToo.engine.QEPConversation.deleteConversation(toAnn);
  await ann.say(`C2C${ben.userID}`, "new");
  line.bytesPerSecond = Infinity;
  line.mend();
  const showsLast = (conversationID: string, text: string) =>
    vi.waitFor(
      () => expect(ben.listed(conversationID)?.getLastMessageText()).toMatch(text),
      WHEN_BACK_MS,
    );
  await showsLast(toAnn, "new");
  // What is said now comes behind the news of the deletion.
  await ann.say(group, "after");
  // Serves as a marker: once "after" is shown, the deletion has been dealt with too, and only then
  // does the second look at "new" prove that it stays.
  await showsLast(group, "after");
  await showsLast(toAnn, "new");
  // Just "new" counts. "old" went with the deleted chat, and a count of two would mean that it is
  // still included.
  await isListed(ben, toAnn, { unreadCount: 1 });
}, 40_000);

test("the owner of a live group finds it after a reload, enters it by opening it, and ends it", async () => {
  const { data } = await ann.client.createGroup({ name: "Concert", type: "AVChatRoom" });
  const { groupID } = data.group;
  // A second login with Ann's session stands for the reload: it starts without what her first
  // device remembers.
  const reloaded = await TestDevice.logIn(annSession, service.port);
  const groupIDs = () =>
    reloaded.engine.QEPStore.getData("group", "groupList").map((group) => group.groupID);
  await vi.waitFor(() => expect(groupIDs()).toContain(groupID));
  // Made on Ann's other device while this one is running, so it has to be added to a list that was
  // already loaded.
  const { groupID: newerID } = (
    await ann.client.createGroup({ name: "Encore", type: "AVChatRoom" })
  ).data.group;
  await vi.waitFor(() => expect(groupIDs()).toContain(newerID));

  const concert = `GROUP${groupID}`;
  // No joinGroup comes before this. That Ben's question arrives and the answer can be sent shows
  // that opening was enough to enter.
  await reloaded.open(concert);
  await ben.client.joinGroup({ groupID });
  await ben.say(concert, "When does it begin?");
  await vi.waitFor(() => expect(reloaded.texts).toContain("When does it begin?"));
  await reloaded.say(concert, "At eight");

  const other = await reloaded.client.createGroup({ name: "Rehearsal", type: "AVChatRoom" });
  await reloaded.client.joinGroup({ groupID: other.data.group.groupID });
  // Joining another live group must not push the first one out of the list, or its owner could no
  // longer find it to end it.
  await vi.waitFor(() => expect(groupIDs()).toContain(groupID));
  await reloaded.client.dismissGroup(groupID);
  await vi.waitFor(() => expect(groupIDs()).not.toContain(groupID));
  await reloaded.logOut();
}, 20_000);

test("the list tells what happens in a group with the words of its chat", async () => {
  const group = await makeGroup();
  const groupID = group.slice("GROUP".length);
  const { userID } = await service.register("ferdinand");
  await ben.open(group);
  // Functions and not promises, so that each change starts in its own turn, after the number of
  // messages has been noted.
  for (const change of [
    () => ann.client.updateGroupProfile({ groupID, name: "The Team" }),
    () => ann.client.updateGroupProfile({ groupID, notification: "At eight" }),
    () => ann.client.addGroupMember({ groupID, userIDList: [userID] }),
  ]) {
    const { length } = ben.messages;
    await change();
    // Each change has to bring exactly one message into the open chat; a second one for the same
    // change fails the check.
    await vi.waitFor(() => expect(ben.messages).toHaveLength(length + 1));
    const { text } = ben.messages.at(-1)!.getMessageContent();
    expect(text).toMatch(/annika|ferdinand/);
    const fresh = await TestDevice.logIn(benSession, service.port);
    // Ben's device has followed the change as it happened, the fresh one only loads its list. Both
    // must arrive at the very words of the chat, hence toBe.
    for (const device of [ben, fresh]) {
      await vi.waitFor(() => expect(device.listed(group)?.getLastMessageText()).toBe(text));
    }
    await fresh.logOut();
  }
}, 20_000);

test("whoever has declined a call reads the messages before it, too", async () => {
  const toAnn = `C2C${ann.userID}`;
  await ben.open(toAnn);
  await ben.open("");
  await ann.say(`C2C${ben.userID}`, "May I call you?");
  const inviteID = await ann.call(ben.userID);
  // An array in toMatchObject has to agree in length as well, so this is the only call that Ben's
  // device knows, and calls[0] is the right one to decline.
  await vi.waitFor(() => expect(ben.calls).toMatchObject([{ inviteID }]));
  await ben.settleCall("reject", ben.calls[0]);
  // Declining alone reads nothing: the question before the call is still unread. Opening the chat
  // has to read it, although the call came after it.
  expect(ben.listed(toAnn)!.unreadCount).toBeGreaterThan(0);

  await ben.open(toAnn);
  for (const device of [ben, benToo]) await isListed(device, toAnn, { unreadCount: 0 });
});

test.each(["group", "one to one"])(
  "all devices agree on what is unread after some of it is recalled and deleted, %s",
  async (kind) => {
    const chat = kind === "group" ? await makeGroup() : `C2C${ann.userID}`;
    const told = kind === "group" ? chat : `C2C${ben.userID}`;
    // Opening the chat once reads whatever earlier tests have left in it, before the five messages
    // are sent.
    await ben.open(chat);
    await ben.open("");
    const texts = ["one", "two", "three", "four", "five"];
    for (const text of texts) await ann.say(told, text);
    // It holds no messages of the chat yet.
    const fresh = await TestDevice.logIn(benSession, service.port);
    const devices = [ben, benToo, fresh];
    const agree = (count: number) =>
      Promise.all(devices.map((device) => isListed(device, chat, { unreadCount: count })));
    await vi.waitFor(() => expect(ben.listed(chat)?.getLastMessageText()).toMatch("five"));
    const { unreadCount } = ben.listed(chat)!;
    // All three devices must agree before anything is taken away, as the later counts are reckoned
    // from this one.
    await agree(unreadCount);

    await ann.open(told);
    const messageOf = (text: string) => ann.messages.find((model) => textOf(model) === text)!;
    await messageOf("two").revokeMessage();
    await agree(unreadCount - 1);
    const { data } = await ben.client.getMessageList({ conversationID: chat });
    // Removes "four" and "five". Starting from five unread messages, the recall of "two" leaves
    // four and this leaves two, "one" and "three", which is the first count less three.
    await ben.client.deleteMessage(data.messageList.slice(-2));
    await agree(unreadCount - 3);
    await fresh.logOut();
  },
  20_000,
);

test.each(["group", "one to one"])("a deleted message is gone everywhere, %s", async (kind) => {
  const chat = kind === "group" ? await makeGroup() : `C2C${ann.userID}`;
  const told = kind === "group" ? chat : `C2C${ben.userID}`;
  for (const text of ["kept", "gone", "gone, too"]) await ann.say(told, text);
  // One device has the chat open, the other has none of its messages.
  await ben.open(chat);
  const fresh = await TestDevice.logIn(benSession, service.port);
  await vi.waitFor(() => expect(ben.texts.slice(-2)).toEqual(["gone", "gone, too"]));
  await benToo.open(chat);
  // The second device deletes, and the first has to remove the messages from its open chat without
  // doing anything itself.
  await benToo.engine.QEPChat.deleteMessage(
    benToo.messages.slice(-2).map((message) => message.getMessage()),
  );
  await vi.waitFor(() => expect(ben.texts.at(-1)).toBe("kept"));
  // The list has to fall back to the message before the deleted ones, even on the fresh device,
  // which never had it loaded. The pattern is tied to the end because a sender's name may come
  // first.
  for (const device of [ben, benToo, fresh]) {
    await vi.waitFor(() => expect(device.listed(chat)?.getLastMessageText()).toMatch(/kept$/));
  }
  await fresh.logOut();
});

test("nobody waits to be let into a group any more once one of its admins has refused", async () => {
  const { data } = await ann.client.createGroup({
    name: "Club",
    type: "Public",
    joinOption: "NeedPermission",
    memberList: [{ userID: ben.userID }],
  });
  const { groupID } = data.group;
  // As an admin Ben is shown applications too, so there are three devices on which this one must
  // appear and vanish.
  await ann.client.setGroupMemberRole({ groupID, userID: ben.userID, role: "Admin" });
  const carl = await TestDevice.logIn(await service.register("christian"), service.port);
  const waiting = ({ engine }: TestDevice) =>
    engine.QEPStore.getData("group", "groupApplicationList");
  await carl.client.joinGroup({ groupID, applyMessage: "hi" });
  // Everybody must have the application before it is refused. Otherwise the empty lists at the end
  // would prove nothing.
  for (const device of [ann, ben, benToo]) {
    await vi.waitFor(() => expect(waiting(device)).toHaveLength(1));
  }
  const [application] = waiting(ann);
  await ann.engine.QEPGroup.handleGroupApplication({ handleAction: "Reject", application });
  for (const device of [ann, ben, benToo]) {
    await vi.waitFor(() => expect(waiting(device)).toHaveLength(0));
  }
  await carl.logOut();
});

test("a chat in which nobody has written stays as long as it is pinned", async () => {
  const { userID } = await service.register("dorothea");
  const chat = `C2C${userID}`;
  await ben.open(chat);
  await ben.listed(chat)!.pinConversation();
  const fresh = await TestDevice.logIn(benSession, service.port);
  // One device hears of the pinning while it is running, the other finds the chat in the list it
  // loads, though there is no message to list it for.
  for (const device of [benToo, fresh]) await isListed(device, chat, { isPinned: true });
  expect(fresh.listed(chat)!.getLastMessageText()).toBe(ben.listed(chat)!.getLastMessageText());
  expect(fresh.listed(chat)!.getShowName()).toBe(ben.listed(chat)!.getShowName());
  await fresh.logOut();
});

test.each([
  ["one to one", "cleared"],
  ["group", "deleted"],
])(
  "what was sent without an answer and is gone meanwhile doesn't come back, %s, %s",
  async (kind, ending) => {
    const chat = kind === "group" ? await makeGroup() : `C2C${ann.userID}`;
    const text = `to be ${ending}`;
    const find = (device: TestDevice) =>
      device.messages.findLast((model) => textOf(model) === text)!;
    await ben.open(chat);
    await benToo.open(chat);
    // Slow enough that the service can pass the message on to Ben's second device before its
    // answer is back on the first.
    line.bytesPerSecond = 1_000;
    const sending = ben.say(chat, text);
    // Looks every 5 ms instead of the usual 50, as the line has to be cut before the answer gets
    // through.
    await vi.waitFor(() => expect(benToo.texts).toContain(text), { interval: 5, timeout: 5_000 });
    line.cut();
    // Kept for sending it again later, when the message can no longer be found in the chat. The
    // status shows that this device doesn't know that the message has arrived.
    const sent = find(ben).getMessage();
    expect(sent.status).toBe("unSend");
    if (ending === "deleted") await find(benToo).deleteMessage();
    else await benToo.engine.QEPConversation.clearHistoryMessage(chat);
    line.bytesPerSecond = Infinity;
    line.mend();
    await sending;
    await vi.waitFor(() => expect(ben.texts).not.toContain(text));

    // After a long time without a connection it leaves only now.
    await ben.engine.QEPChat.resendMessage(sent);
    await vi.waitFor(() => expect(ben.texts).not.toContain(text));
    // The list must not bring the message back either. The second device, which was connected
    // throughout, tells what the last message has to be.
    await vi.waitFor(() =>
      expect(ben.listed(chat)!.getLastMessageText()).toBe(
        benToo.listed(chat)!.getLastMessageText(),
      ),
    );
  },
  20_000,
);

test.each(["group", "one to one"])(
  "whoever deletes all that is loaded sees what was said before it, %s",
  async (kind) => {
    const chat = kind === "group" ? await makeGroup() : `C2C${ann.userID}`;
    const told = kind === "group" ? chat : `C2C${ben.userID}`;
    await ann.say(told, "long ago");
    // Exactly one page, sent one after another, so that "long ago" lies just beyond what a device
    // loads when it opens the chat.
    for (let count = 0; count < PAGE_SIZE; count += 1) await ann.say(told, "gone");
    const fresh = await TestDevice.logIn(benSession, service.port);
    await fresh.open(chat);
    expect(fresh.texts).toEqual(Array(PAGE_SIZE).fill("gone"));
    await fresh.engine.QEPChat.deleteMessage(fresh.messages.map((message) => message.getMessage()));
    // The device that deleted never loaded "long ago" and has to get it from elsewhere; Ben's
    // first device has to follow without having deleted anything.
    for (const device of [fresh, ben]) {
      await vi.waitFor(() =>
        expect(device.listed(chat)?.getLastMessageText()).toMatch(/long ago$/),
      );
    }
    await fresh.logOut();
  },
);
