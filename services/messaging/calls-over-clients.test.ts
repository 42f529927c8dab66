/*
 * Plays whole calls between people at one service, and checks which events each of them is told,
 * in which order. `press` starts a call between two, `device.ask` gives the engine a command by
 * name, and `told` lists the names of the events so far. News comes some time after the command
 * that caused it, so most expectations wait for it. The people are shared by the tests, so each
 * test has to end its calls, or the next would begin with somebody still busy.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";

import {
  createRooms,
  enterCaller,
  enterWithoutClient,
  type TestCaller as Person,
  toldTo as told,
} from "../testing/test-caller.ts";
import { TestService } from "../testing/test-service.ts";

let service: TestService;
let anna: Person;
let ben: Person;
let carl: Person;
let rooms: Awaited<ReturnType<typeof createRooms>>;

beforeAll(async () => {
  service = await TestService.start();
  rooms = await createRooms();
  anna = await enterCaller(service, await service.register("annabel"), rooms);
  ben = await enterCaller(service, await service.register("benedict"), rooms);
  carl = await enterCaller(service, await service.register("carleton"), rooms);
});

afterAll(async () => {
  await Promise.all([anna, ben, carl].map(({ client }) => client.destroy()));
  await service.stop();
});

beforeEach(() => {
  // Emptied in place, so `told` goes back no further than the start of the running test.
  for (const { device } of [anna, ben, carl]) device.events.length = 0;
});

function press(caller: Person, callee: Person): Promise<unknown> {
  return caller.device.ask("calls", "", [callee.userID], 1, {});
}

test("a call rings, is answered and ends, and the chat shows each step", async () => {
  await press(anna, ben);
  await vi.waitFor(() => expect(told(ben)).toEqual(["ON_CALL_RECEIVED"]));
  await ben.device.ask("accept");
  await vi.waitFor(() => expect(told(anna)).toEqual(["USER_ENTER", "ON_CALL_BEGIN"]));
  await anna.device.ask("hangup");
  await vi.waitFor(() => expect(told(ben).at(-1)).toBe("CALLING_END"));

  const messages = anna.device.events.filter(({ name }) => name === "CALL_MESSAGE");
  await vi.waitFor(() => expect(messages.length).toBeGreaterThan(0));
  expect(messages[0].contents).toMatchObject({ ID: expect.any(String), from: anna.userID });
});

test("two who call each other at the same moment talk with each other", async () => {
  // Neither waits for the other's ring. The exact lists below also show that nobody hears
  // `ON_CALL_RECEIVED`: the crossing calls become one without an accept.
  await Promise.all([press(anna, ben), press(ben, anna)]);
  for (const person of [anna, ben]) {
    await vi.waitFor(() => expect(told(person)).toEqual(["USER_ENTER", "ON_CALL_BEGIN"]));
  }
  await ben.device.ask("hangup");
  await vi.waitFor(() => expect(told(anna).at(-1)).toBe("CALLING_END"));
});

test("an answer that crosses the hang-up leaves nobody in the call", async () => {
  await press(anna, ben);
  await vi.waitFor(() => expect(told(ben)).toEqual(["ON_CALL_RECEIVED"]));
  // Not awaited before the hang-up goes out, so the two can cross. The accept may succeed or be
  // refused, depending on which comes first, and the `catch` lets the test go on in both cases.
  const answer = ben.device.ask("accept").catch(() => {});
  await anna.device.ask("hangup");
  await answer;
  await vi.waitFor(() => expect(told(ben).at(-1)).toMatch(/CALLING_END|ON_CALL_NOT_CONNECTED/));
  // Whichever way it ended for Ben, Anna must not hear that he entered or that the call began.
  expect(told(anna)).toEqual(["ON_CALL_NOT_CONNECTED"]);

  // A new call the other way round shows that neither of them is still held by the first.
  await press(ben, anna);
  await vi.waitFor(() => expect(told(anna).at(-1)).toBe("ON_CALL_RECEIVED"));
  await anna.device.ask("reject");
  await vi.waitFor(() => expect(told(ben).slice(-2)).toEqual(["REJECT", "ON_CALL_NOT_CONNECTED"]));
});

test("people of a group hear who else is invited, and the last one out ends the call", async () => {
  const memberList = [ben, carl].map(({ userID }) => ({ userID }));
  const created = await anna.client.createGroup({ name: "Team", type: "Private", memberList });
  const { groupID } = created.data.group;
  // Only Ben is called at first; Carl is in the group too, but hears nothing until Ben invites
  // him.
  await anna.device.ask("calls", groupID, [ben.userID], 2, {});
  await vi.waitFor(() => expect(told(ben)).toEqual(["ON_CALL_RECEIVED"]));
  await ben.device.ask("accept");
  await vi.waitFor(() => expect(told(anna)).toContain("ON_CALL_BEGIN"));

  await ben.device.ask("inviteUser", [carl.userID], {});
  await vi.waitFor(() => expect(told(carl)).toEqual(["ON_CALL_RECEIVED"]));
  await vi.waitFor(() => expect(told(anna)).toContain("ON_USER_INVITING"));
  await anna.device.ask("hangup");
  await vi.waitFor(() => expect(told(ben)).toContain("USER_LEAVE"));
  // Anna began the call, yet her leaving doesn't end it: Ben is still in it, so Carl's device goes
  // on ringing.
  expect(told(carl)).toEqual(["ON_CALL_RECEIVED"]);

  // Now the last one leaves, which also ends the ringing for Carl, who never answered.
  await ben.device.ask("hangup");
  await vi.waitFor(() => expect(told(carl)).toContain("ON_CALL_NOT_CONNECTED"));
});

test("who is removed from a group leaves its call, and all do when it is dissolved", async () => {
  const memberList = [ben, carl].map(({ userID }) => ({ userID }));
  const created = await anna.client.createGroup({ name: "Band", type: "Public", memberList });
  const { groupID } = created.data.group;
  await anna.device.ask("calls", groupID, [ben.userID, carl.userID], 1, {});
  for (const person of [ben, carl]) {
    await vi.waitFor(() => expect(told(person)).toEqual(["ON_CALL_RECEIVED"]));
    await person.device.ask("accept");
  }

  // The change is made to the group by the messaging client, not by a command to the call engine.
  // Carl's call ends, while Ben just hears somebody leave and stays in the call with Anna until
  // the group is dissolved.
  await anna.client.deleteGroupMember({ groupID, userIDList: [carl.userID] });
  await vi.waitFor(() => expect(told(carl).at(-1)).toBe("CALLING_END"));
  await vi.waitFor(() => expect(told(ben)).toContain("USER_LEAVE"));
  await anna.client.dismissGroup(groupID);
  for (const person of [anna, ben]) {
    await vi.waitFor(() => expect(told(person).at(-1)).toBe("CALLING_END"));
  }
});

test("whoever may not write still answers a call and ends it, and nothing else", async () => {
  const memberList = [ben, carl].map(({ userID }) => ({ userID }));
  const created = await anna.client.createGroup({ name: "Class", type: "Public", memberList });
  const { groupID } = created.data.group;
  // From here on Ben and Carl may not write, while Anna, who created the group, can still start
  // the call below.
  await anna.client.updateGroupProfile({ groupID, muteAllMembers: true });
  await expect(ben.device.ask("calls", groupID, [carl.userID], 1, {})).rejects.toMatchObject({
    code: 10017,
  });

  await anna.device.ask("calls", groupID, [ben.userID, carl.userID], 1, {});
  for (const person of [ben, carl]) {
    await vi.waitFor(() => expect(told(person).at(-1)).toBe("ON_CALL_RECEIVED"));
  }
  await ben.device.ask("accept");
  await vi.waitFor(() => expect(told(anna)).toContain("ON_CALL_BEGIN"));
  await anna.device.ask("hangup");
  await vi.waitFor(() => expect(told(ben)).toContain("USER_LEAVE"));
  // Hanging up is open to a muted member as well, and as Ben is the last one in, it ends the
  // ringing for Carl.
  await ben.device.ask("hangup");
  await vi.waitFor(() => expect(told(carl).at(-1)).toBe("ON_CALL_NOT_CONNECTED"));
});

test("whoever is blocked by the caller answers the call", async () => {
  // The block works in one direction: Ben's call to Anna is refused, but hers reaches him and he
  // can answer it.
  await anna.client.addToBlacklist({ userIDList: [ben.userID] });
  await expect(press(ben, anna)).rejects.toMatchObject({ code: 20007 });
  // The rejection comes first because it leaves both free for the second round; the accepted call
  // is ended after the loop.
  for (const answer of ["reject", "accept"] as const) {
    await press(anna, ben);
    await vi.waitFor(() => expect(told(ben).at(-1)).toBe("ON_CALL_RECEIVED"));
    await ben.device.ask(answer);
    const news = answer === "accept" ? "ON_CALL_BEGIN" : "REJECT";
    await vi.waitFor(() => expect(told(anna)).toContain(news));
  }
  await anna.device.ask("hangup");
  // The block would otherwise outlast this test, since Anna and Ben are shared.
  await anna.client.removeFromBlacklist({ userIDList: [ben.userID] });
});

test("who has no messaging client but the call engine's own calls and is called", async () => {
  const dora = await enterWithoutClient(service, await service.register("dorothea"), rooms);
  // Both directions are tried, and each round ends with a rejection, so that the next can begin.
  for (const [caller, callee] of [
    [dora, ben],
    [ben, dora],
  ]) {
    await press(caller, callee);
    await vi.waitFor(() => expect(told(callee).at(-1)).toBe("ON_CALL_RECEIVED"));
    await callee.device.ask("reject");
    await vi.waitFor(() => expect(told(caller).at(-1)).toBe("ON_CALL_NOT_CONNECTED"));
  }
  // Dora isn't among the people that `afterAll` takes care of.
  await dora.client.destroy();
});
