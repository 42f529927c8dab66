/*
 * Runs real clients against a started service and checks that groups look the same to everybody in
 * them, whether they were connected at the time or not. One service and three people are shared by
 * the tests, which run in order; createGroup gives each scenario fresh groups and clears what was
 * heard before. Annika creates the groups, and Evelyn's connection runs through a line that can be
 * cut and mended. News arrives some time after the call that caused it, so expectations about
 * others are mostly wrapped in vi.waitFor.
 */
import { ErrorCode } from "#messaging/protocol";
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { TestLine } from "../../testing/test-line.ts";
import { enterPerson, type Person } from "../../testing/test-person.ts";
import { TestService } from "../../testing/test-service.ts";

let service: TestService;
let line: TestLine;
let ann: Person;
let ben: Person;
let eve: Person;

beforeAll(async () => {
  service = await TestService.start();
  line = await TestLine.open(service.port);
  ann = await enterPerson(service, "annika");
  ben = await enterPerson(service, "benjamin");
  // Only she connects through the line, so cutting it takes her away while the others go on
  // working.
  eve = await enterPerson(service, "evelyn", line.port);
});

afterAll(async () => {
  // Clients go before the line and the service that they are connected to.
  await Promise.all([ann, ben, eve].map(({ client }) => client.destroy()));
  line.close();
  await service.stop();
});

/** What somebody has heard of groups, as "tip 1" or "notice 7". */
function newsOf({ received }: Person): string[] {
  // Keeps the order of arrival and drops whatever is neither a tip nor a notice, so tests can
  // compare whole sequences.
  return received.flatMap(({ type, payload }) => {
    const { operationType } = payload as { operationType?: number };
    if (type === "KOVGroupTipElem") return [`tip ${operationType}`];
    return type === "KOVGroupSystemNoticeElem" ? [`notice ${operationType}`] : [];
  });
}

/**
 * Gives undefined if the person isn't in the group, which is how the tests see that somebody was
 * removed or a group dismissed.
 */
async function findGroup({ client }: Person, groupID: string) {
  const { groupList } = (await client.getGroupList()).data;
  return groupList.find((group) => group.groupID === groupID);
}

/**
 * Ann is the owner without being named, so createGroup(ben) makes a group of two. Resolves only
 * when each member's client knows the group.
 */
async function createGroup(...members: Person[]): Promise<string> {
  const memberList = members.map(({ userID }) => ({ userID }));
  const { group } = (await ann.client.createGroup({ name: "Choir", type: "Public", memberList }))
    .data;
  for (const person of members) {
    await vi.waitFor(async () =>
      expect(await findGroup(person, group.groupID)).toMatchObject({ name: "Choir" }),
    );
  }
  // She hears of her own group after the answer, and maybe after the others.
  await vi.waitFor(() => expect(newsOf(ann)).toContain("notice 6"));
  // Empties the arrays in place, so the people keep the same ones and later checks see only what
  // happens after the creation.
  for (const { received } of [ann, ben, eve]) received.length = 0;
  return group.groupID;
}

test("everybody in a group sees who comes, goes and decides, without asking", async () => {
  const groupID = await createGroup(ben);
  // Ben is already in, so one call shows both outcomes: Eve is added and Ben is reported as
  // existing.
  const added = await ann.client.addGroupMember({ groupID, userIDList: [eve.userID, ben.userID] });
  expect(added.data).toMatchObject({
    successUserIDList: [eve.userID],
    existedUserIDList: [ben.userID],
  });
  // Ann, Ben and Eve make 3.
  await vi.waitFor(async () =>
    expect(await findGroup(eve, groupID)).toMatchObject({ name: "Choir", memberCount: 3 }),
  );
  expect(newsOf(eve)).toContain("notice 7");
  await vi.waitFor(async () => expect((await findGroup(ben, groupID))?.memberCount).toBe(3));

  // The wait below matters for the next steps, which Ben takes as an admin: he renames the group
  // and mutes Eve.
  await ann.client.setGroupMemberRole({ groupID, userID: ben.userID, role: "Admin" });
  await vi.waitFor(async () =>
    expect((await findGroup(ben, groupID))?.selfInfo.role).toBe("Admin"),
  );
  await ben.client.updateGroupProfile({ groupID, name: "Big choir" });
  await vi.waitFor(async () => expect((await findGroup(eve, groupID))?.name).toBe("Big choir"));

  await ben.client.setGroupMemberMuteTime({ groupID, userID: eve.userID, muteTime: 60 });
  // A muted member may still set her own name card, since modify() asks for rights only when it
  // concerns somebody else.
  await eve.client.setGroupMemberNameCard({ groupID, nameCard: "Evi" });
  const { memberList } = (await ann.client.getGroupMemberList({ groupID })).data;
  expect(memberList.map(({ nick, role, nameCard }) => [nick, role, nameCard])).toEqual([
    ["annika", "Owner", ""],
    ["benjamin", "Admin", ""],
    ["evelyn", "Member", "Evi"],
  ]);
  // Both sides are in seconds; with a mute of 60 seconds the end still lies ahead.
  expect(memberList[2].muteUntil).toBeGreaterThan(Date.now() / 1000);

  await ann.client.changeGroupOwner({ groupID, newOwnerID: ben.userID });
  for (const person of [ann, ben, eve]) {
    await vi.waitFor(async () =>
      expect((await findGroup(person, groupID))?.ownerID).toBe(ben.userID),
    );
  }
  // Handing the group over leaves the former owner as an ordinary member. Ben needs to be the
  // owner or an admin for the removal that follows.
  expect((await findGroup(ann, groupID))?.selfInfo.role).toBe("Member");

  await ben.client.deleteGroupMember({ groupID, userIDList: [eve.userID] });
  await vi.waitFor(async () => expect(await findGroup(eve, groupID)).toBeUndefined());
  await vi.waitFor(async () => expect((await findGroup(ann, groupID))?.memberCount).toBe(2));
  // In order: Eve added, Ben made admin, group renamed, Eve muted, owner changed, Eve removed. The
  // name card is missing because changing it tells nobody. The comparison is exact, so an extra
  // tip or notice would fail too.
  await vi.waitFor(() =>
    expect(newsOf(ann)).toEqual(["tip 1", "tip 4", "tip 6", "tip 7", "tip 6", "tip 3"]),
  );

  const { messageList } = (await ann.client.getMessageList({ conversationID: `GROUP${groupID}` }))
    .data;
  // Two tips carry the number 6, the renaming and the change of owner; find takes the first in the
  // list, which is expected to be the renaming.
  const renaming = messageList.find(
    ({ payload }) => "operationType" in payload && payload.operationType === 6,
  );
  expect(renaming).toMatchObject({
    nick: "benjamin",
    payload: { newGroupProfile: { groupName: "Big choir" }, groupProfile: { groupID } },
  });
}, 20_000);

test("members set and count together, and strangers don't", async () => {
  const groupID = await createGroup(ben);
  const everything = { groupID, keyList: [] };
  const heard: unknown[] = [];
  // Both kinds of events go into one array, so their order is checked as well.
  ben.client.on("groupAttributesUpdated", ({ data }) => heard.push(data.groupAttributes));
  ben.client.on("onGroupCounterUpdated", ({ data }) => heard.push([data.key, data.value]));

  // The key "constructor" also exists on every plain object by inheritance, so this shows that
  // attributes are treated as data and not looked up on a prototype.
  await ann.client.setGroupAttributes({
    groupID,
    groupAttributes: { call: "on", constructor: "x" },
  });
  await vi.waitFor(() => expect(heard).toEqual([{ call: "on", constructor: "x" }]));
  const change = { groupID, groupAttributes: { call: "off" } };
  // Both changes start at the same time from different clients. allSettled lets either call reject
  // without ending the test; what counts is the state read afterwards, which must show both
  // changes.
  await Promise.allSettled([
    ben.client.setGroupAttributes(change),
    ann.client.deleteGroupAttributes({ groupID, keyList: ["constructor"] }),
  ]);
  const read = async ({ client }: Person) =>
    (await client.getGroupAttributes(everything)).data.groupAttributes;
  await vi.waitFor(async () => {
    expect(await read(ann)).toEqual({ call: "off" });
    expect(await read(ben)).toEqual({ call: "off" });
  });

  const step = { groupID, key: "likes", value: 2 };
  // Two increases by 2 at once and then a decrease by 1 give 3. A lost increase would give 1.
  await Promise.all([ann, ben].map(({ client }) => client.increaseGroupCounter(step)));
  await ann.client.decreaseGroupCounter({ ...step, value: 1 });
  await vi.waitFor(() => expect(heard.at(-1)).toEqual(["likes", 3]));
  expect((await ben.client.getGroupCounters({ groupID })).data.counters).toEqual({ likes: 3 });

  // Eve isn't in this group. She gets the same code as for a group that doesn't exist, so the
  // answer doesn't tell her that there is one.
  const unknown = { code: ErrorCode.UNKNOWN_GROUP };
  await expect(eve.client.getGroupAttributes(everything)).rejects.toMatchObject(unknown);
  await expect(eve.client.increaseGroupCounter(step)).rejects.toMatchObject(unknown);
  await expect(eve.client.getGroupMemberList({ groupID })).rejects.toMatchObject(unknown);
});

test("news of more groups than can be asked for one by one reach everybody too", async () => {
  const memberList = [{ userID: eve.userID }];
  const numbers = Array.from({ length: 25 }, (_, index) => index);
  // Joins name and member count, so one comparison covers both: "Club 3 of 2" is the club with Ann
  // and Eve.
  const namesFor = async () => {
    const { groupList } = (await eve.client.getGroupList()).data;
    return new Set(groupList.map(({ name, memberCount }) => `${name} of ${memberCount}`));
  };
  const groupIDs = await Promise.all(
    numbers.map(async (number) => {
      const options = { name: `Club ${number}`, type: "Public", memberList };
      return (await ann.client.createGroup(options)).data.group.groupID;
    }),
  );
  const clubs = numbers.map((number) => `Club ${number} of 2`);
  // arrayContaining ignores the order and any other groups that Eve may be in.
  await vi.waitFor(
    async () => expect([...(await namesFor())]).toEqual(expect.arrayContaining(clubs)),
    10_000,
  );

  const states: string[] = [];
  eve.client.on("netStateChange", ({ data }) => states.push(data.state));
  line.cut();
  // The renaming must not start before her client has noticed the cut, or she could still hear of
  // some of it directly.
  await vi.waitFor(() => expect(states.at(-1)).toBe("disconnected"));
  for (const [number, groupID] of groupIDs.entries()) {
    const renaming = { groupID, name: `Team ${number}` };
    // The client changes only so many groups in a second.
    await vi.waitFor(() => ann.client.updateGroupProfile(renaming), 5000);
  }
  // Back online, she has 25 changed groups to catch up with and must end up with every new name.
  line.mend();
  const teams = numbers.map((number) => `Team ${number} of 2`);
  await vi.waitFor(
    async () => expect([...(await namesFor())]).toEqual(expect.arrayContaining(teams)),
    10_000,
  );
}, 30_000);

test("whoever was away learns what has become of the groups", async () => {
  // Three cases: one group that Eve has opened, one that is dismissed while she is away, and one
  // whose messages she never asked for.
  const kept = await createGroup(ben, eve);
  const lost = await createGroup(ben, eve);
  const unopened = await createGroup(ben, eve);
  await eve.client.getMessageList({ conversationID: `GROUP${kept}` });
  const attributes = { groupID: kept, groupAttributes: { call: "on" } };
  await ann.client.setGroupAttributes(attributes);
  // Eve reads the attributes once before the cut, so her client has seen "on" and must not go on
  // answering with it later.
  await eve.client.getGroupAttributes({ groupID: kept, keyList: [] });

  const states: string[] = [];
  eve.client.on("netStateChange", ({ data }) => states.push(data.state));
  line.cut();
  await vi.waitFor(() => expect(states.at(-1)).toBe("disconnected"));
  await ann.client.updateGroupProfile({ groupID: kept, name: "Band" });
  // Ben's removal takes the count from 3 to 2, which Eve can only learn after coming back.
  await ann.client.deleteGroupMember({ groupID: kept, userIDList: [ben.userID] });
  await ann.client.setGroupAttributes({ groupID: kept, groupAttributes: { call: "off" } });
  await ann.client.dismissGroup(lost);
  await ann.client.updateGroupProfile({ groupID: unopened, name: "Duet" });
  await ann.client.deleteGroupMember({ groupID: unopened, userIDList: [ben.userID] });
  const call = ann.client.createCustomMessage({
    to: unopened,
    conversationType: "GROUP",
    payload: { data: "call" },
  });
  // The message counts neither as the last one nor as unread, so the conversation's summary can't
  // hint at it; it has to be delivered for itself.
  const hidden = { excludedFromLastMessage: true, excludedFromUnreadCount: true };
  await ann.client.sendMessage(call, { messageControlInfo: hidden });
  line.mend();

  // The checks share one wait and are repeated together until all hold at the same time.
  await vi.waitFor(async () => {
    expect(await findGroup(eve, lost)).toBeUndefined();
    expect(await findGroup(eve, kept)).toMatchObject({ name: "Band", memberCount: 2 });
    expect(await findGroup(eve, unopened)).toMatchObject({ name: "Duet", memberCount: 2 });
    expect(eve.received.map(({ payload }) => payload)).toContainEqual(
      expect.objectContaining({ data: "call" }),
    );
  }, 10_000);
  // Asked only after the catching up is done; the answer must be the value set during her absence.
  const { data } = await eve.client.getGroupAttributes({ groupID: kept, keyList: [] });
  expect(data.groupAttributes).toEqual({ call: "off" });
}, 20_000);
