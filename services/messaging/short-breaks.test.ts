/*
 * Checks what clients make of a line that breaks for a moment while others go on. Ben's first
 * device reaches the service through a line that a test can cut, slow down and mend, while Ann's
 * device and Ben's second one are connected directly. A test typically cuts the line, lets the
 * direct devices act, starts something on the cut one, mends, and then compares what is left with
 * the order in which things happened. Service, line and devices are shared, so a test has to undo
 * what would disturb the next.
 */
import { ErrorCode } from "#messaging/protocol";
import { delay } from "es-toolkit";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";

import { TestDevice, type Session } from "../testing/test-device.ts";
import { TestLine } from "../testing/test-line.ts";
import { TestService } from "../testing/test-service.ts";

const WHEN_BACK_MS = 4_000;
/**
 * Nobody waits for this minute: it is added to what `performance.now` returns, while real time
 * goes on as usual.
 */
const BREAK_MS = 60_000;
/** Until clients have seen how late it is. */
const TICK_MS = 1_500;

let service: TestService;
let annSession: Session;
let benSession: Session;
let ann: TestDevice;
/** Only Ben's line can be cut. */
let line: TestLine;
let ben: TestDevice;
let benToo: TestDevice;

beforeAll(async () => {
  service = await TestService.start();
  annSession = await service.register("annika");
  benSession = await service.register("benjamin");
  // The line needs the service's port, and Ben's first device needs the line's port, so the order
  // is fixed. `benToo` uses the same session on the direct port and therefore stays connected when
  // the line is cut.
  line = await TestLine.open(service.port);
  ann = await TestDevice.logIn(annSession, service.port);
  ben = await TestDevice.logIn(benSession, line.port);
  benToo = await TestDevice.logIn(benSession, service.port);
});

afterAll(async () => {
  // The devices log out while the line and the service still run.
  await Promise.all([ann, ben, benToo].map((device) => device.logOut()));
  line.close();
  await service.stop();
});

afterEach(async () => {
  // A test that failed halfway may have left the line cut or slow, so it is restored before Ben's
  // device is used again.
  line.mend();
  line.bytesPerSecond = Infinity;
  for (const device of [ann, ben]) await device.open("");
});

/** A new group of Ann's, with Ben in it. */
async function makeGroup(): Promise<{ groupID: string; group: string }> {
  const { data } = await ann.client.createGroup({
    name: "Team",
    type: "Public",
    memberList: [{ userID: ben.userID }],
  });
  const { groupID } = data.group;
  const group = `GROUP${groupID}`;
  // Ann's answer does not mean that Ben has heard of the group. A test that cut the line too early
  // would go on with a device that does not know it.
  await vi.waitFor(() => expect(ben.listed(group)).toBeDefined());
  return { groupID, group };
}

test("an attribute that somebody else has changed meanwhile can be set at the second try", async () => {
  const { groupID } = await makeGroup();
  const set = ({ client }: TestDevice, value: string) =>
    client.setGroupAttributes({ groupID, groupAttributes: { topic: value } });
  await set(ben, "tea");
  // Ann has to know "tea" before she replaces it, because setting over a value that one has not
  // seen is what is refused below.
  await vi.waitFor(async () => {
    const { data } = await ann.client.getGroupAttributes({ groupID, keyList: [] });
    expect(data.groupAttributes).toEqual({ topic: "tea" });
  });
  // Ben misses "coffee", so his device still takes "tea" for the present value. His first "milk"
  // is refused for that reason, and the same call goes through when it is made again.
  line.cut();
  await set(ann, "coffee");
  line.mend();
  await expect(set(ben, "milk")).rejects.toMatchObject({ code: ErrorCode.GROUP_VALUE_CHANGED });
  await set(ben, "milk");
}, 20_000);

test("whoever has cleared an open group chat reads there what others write while he is away", async () => {
  const { group } = await makeGroup();
  await ben.open(group);
  await ben.engine.QEPConversation.clearHistoryMessage(group);
  expect(ben.texts).toEqual([]);
  line.cut();
  await ann.say(group, "missed");
  // Not awaited yet, as it cannot finish without a line. "missed" is already with the service by
  // then, so it has to stand in front of "mine" in the end.
  const sending = ben.say(group, "mine");
  line.mend();
  await sending;
  await vi.waitFor(() => expect(ben.texts).toEqual(["missed", "mine"]), WHEN_BACK_MS);
}, 20_000);

test("what has arrived counts as sent, though its writer was blocked before he heard of it", async () => {
  const toAnn = `C2C${ann.userID}`;
  await ann.open(`C2C${ben.userID}`);
  await ben.open(toAnn);
  // At this speed the answer to Ben is still on its way when Ann already has the text. The short
  // interval below is there to catch that moment.
  line.bytesPerSecond = 1_000;
  const sending = ben.say(toAnn, "arrived");
  await vi.waitFor(() => expect(ann.texts).toContain("arrived"), { interval: 5, timeout: 5_000 });
  line.cut();
  // Ben's device has not heard that the text arrived. If the service judged it afresh after the
  // break, the blacklist would refuse it and the status would not be "success".
  await ann.client.addToBlacklist({ userIDList: [ben.userID] });
  line.bytesPerSecond = Infinity;
  line.mend();
  await sending;
  expect(ben.messages.at(-1)).toMatchObject({ status: "success" });
  // A later test has Ben write to Ann again, which a block left in place would prevent.
  await ann.client.removeFromBlacklist({ userIDList: [ben.userID] });
}, 20_000);

test("what is changed without a line is newer than what another device has done before", async () => {
  const rename = ({ client }: TestDevice, nick: string) => client.updateMyProfile({ nick });
  const blocked = { userIDList: [ann.userID] };
  await benToo.client.addToBlacklist(blocked);
  // Each device loads the code for it as long as its page is the last one, and while there is a line.
  await rename(benToo, "first");
  const phone = await TestDevice.logIn(benSession, line.port);
  await rename(phone, "second");
  await phone.client.removeFromBlacklist({ userIDList: ["nobody"] });

  line.cut();
  // These three are finished before the phone's changes begin. On their own they would leave the
  // nick "older" and Ann blocked.
  await rename(benToo, "older");
  await benToo.client.removeFromBlacklist(blocked);
  await benToo.client.addToBlacklist(blocked);
  // Both are started while the line is cut, so they reach the service last and were also made
  // last. They have to win: nick "newer" and an empty blacklist on both devices.
  const changes = [rename(phone, "newer"), phone.client.removeFromBlacklist(blocked)];
  line.mend();
  await Promise.all(changes);
  // Everything that was kept has come before this answer.
  await phone.client.unsubscribeUserStatus();
  for (const { client, engine } of [phone, benToo]) {
    await vi.waitFor(async () => expect((await client.getBlacklist()).data).toEqual([]));
    expect(engine.QEPStore.getData("user", "userProfile")).toMatchObject({ nick: "newer" });
  }
  await phone.logOut();
}, 20_000);

test("what another device has done after a change whose answer was lost is the newer one", async () => {
  const rename = ({ client }: TestDevice, nick: string) => client.updateMyProfile({ nick });
  const nickOf = ({ engine }: TestDevice) => engine.QEPStore.getData("user", "userProfile")?.nick;
  await rename(benToo, "first");
  const phone = await TestDevice.logIn(benSession, line.port);
  await rename(phone, "second");
  line.bytesPerSecond = 1_000;
  const changing = rename(phone, "arrived");
  // The other device sees "arrived", so the service has carried out the change, while its answer
  // is still creeping towards the phone.
  await vi.waitFor(() => expect(nickOf(benToo)).toBe("arrived"), { interval: 5, timeout: 5_000 });
  line.cut();
  // The phone does not know whether its change got through. Whatever it does about that after the
  // break, "arrived" must not replace "newest".
  await rename(benToo, "newest");
  line.bytesPerSecond = Infinity;
  line.mend();
  await changing;
  await vi.waitFor(() => expect(nickOf(phone)).toBe("newest"));
  await phone.logOut();
}, 20_000);

test("what is pressed in front of a longer break is done after it, and a new group is there once", async () => {
  const phone = await TestDevice.logIn(benSession, line.port);
  // No group ID is given, so carrying out the same request twice would found two groups.
  const found = () => phone.client.createGroup({ name: "Twins", type: "Public" });
  await found();
  const toAnn = `C2C${ann.userID}`;
  await ben.open(toAnn);
  await ben.say(toAnn, "wrong chat");
  await ann.open(`C2C${ben.userID}`);
  const countGroups = async () => (await benToo.client.getGroupList()).data.groupList.length;
  const count = await countGroups();

  line.bytesPerSecond = 1_000;
  const founding = found();
  // Counted on the direct device: one more group means that the founding is done, though the phone
  // still lacks the answer.
  await vi.waitFor(async () => expect(await countGroups()).toBe(count + 1), 5_000);
  line.cut();
  const revoking = ben.client.revokeMessage(ben.messages.at(-1)!.getMessage());
  await delay(TICK_MS);
  // Bound before the spy is set, since the replacement would otherwise call itself without end.
  const now = performance.now.bind(performance);
  const clock = vi.spyOn(performance, "now").mockImplementation(() => now() + BREAK_MS);
  // With the wait before the jump this makes 3 seconds of real time, in which the clients see a
  // break of more than 60.
  await delay(TICK_MS);
  line.bytesPerSecond = Infinity;
  line.mend();
  await Promise.all([founding, revoking]);
  clock.mockRestore();
  // With 2 groups before, 3 are right; a 4th would mean that the founding was carried out again
  // after the break.
  expect(await countGroups()).toBe(count + 1);
  await vi.waitFor(() => expect(ann.texts.at(-1)).toBe("(revoked)"));
  await phone.logOut();
}, 20_000);

test("a second break right after the first leaves no gap in front of an own text", async () => {
  const { group } = await makeGroup();
  await ben.open(group);
  await ben.engine.QEPConversation.clearHistoryMessage(group);
  line.cut();
  await ann.say(group, "missed");
  const sending = ben.say(group, "mine");
  // The slow line gives the second cut a chance to come before the device has caught up with the
  // first break.
  line.bytesPerSecond = 3_000;
  line.mend();
  await sending;
  line.cut();
  await ann.say(group, "later");
  line.bytesPerSecond = Infinity;
  line.mend();
  const all = ["missed", "mine", "later"];
  await vi.waitFor(() => expect(ben.texts).toEqual(all), WHEN_BACK_MS);
}, 20_000);

test("a group that was dissolved and founded anew meanwhile shows what is said in the new one", async () => {
  // A fixed ID, so that the second founding yields a group that only its content tells from the
  // first.
  const groupID = "club";
  const club = `GROUP${groupID}`;
  const found = () =>
    ann.client.createGroup({
      groupID,
      name: "Club",
      type: "Public",
      memberList: [{ userID: ben.userID }],
    });
  await found();
  await vi.waitFor(() => expect(ben.listed(club)).toBeDefined());
  await ben.open(club);
  await ben.say(club, "in the old one");
  line.cut();
  await ann.client.dismissGroup(groupID);
  await found();
  await ann.say(club, "in the new one");
  line.mend();
  // The list is compared as a whole, so "in the old one" has to be gone from the chat that Ben
  // kept open.
  const all = ["KOVCustomElem", "in the new one"];
  await vi.waitFor(() => expect(ben.texts).toEqual(all), WHEN_BACK_MS);
}, 20_000);
