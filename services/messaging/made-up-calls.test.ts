/*
 * Lets several clients call each other over a started test service while one of them writes call
 * signals by hand, and checks which events each device is told of. A made-up signal is JSON inside
 * a custom message sent by eve's client, and a test compares the event names afterwards. The
 * service, the group and the clients are set up once and shared. Only the recorded events are
 * cleared between tests, so a test has to end its calls and take back what it changed before the
 * next one starts.
 */
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";

import {
  createRooms,
  enterCaller,
  type TestCaller as Person,
  toldTo as told,
} from "../testing/test-caller.ts";
import { TestService } from "../testing/test-service.ts";

let service: TestService;
let anna: Person;
let ben: Person;
let bensLaptop: Person;
/** Means harm. */
let eve: Person;
/** All of them are in it. */
let team: string;

beforeAll(async () => {
  service = await TestService.start();
  const rooms = await createRooms();
  const enter = async (name: string) => enterCaller(service, await service.register(name), rooms);
  anna = await enter("annabel");
  // One session is entered twice, which gives one user with two devices. What is addressed to
  // ben.userID concerns both of them.
  const bensSession = await service.register("benedict");
  ben = await enterCaller(service, bensSession, rooms);
  bensLaptop = await enterCaller(service, bensSession, rooms);
  // What a client loads late comes with the modules of the last one.
  eve = await enter("evelyn");
  const memberList = [ben, eve].map(({ userID }) => ({ userID }));
  const { data } = await anna.client.createGroup({ name: "Team", type: "Public", memberList });
  team = data.group.groupID;
});

afterAll(async () => {
  await Promise.all([anna, ben, bensLaptop, eve].map(({ client }) => client.destroy()));
  await service.stop();
});

beforeEach(() => {
  // Several tests compare the whole list of events, so one left over from an earlier test would
  // fail them.
  for (const { device } of [anna, ben, bensLaptop, eve]) device.events.length = 0;
});

/** Busy machines are slow, and several devices of one user wait for each other before one says that nobody has answered. */
const LONGEST_WAIT_MS = 5000;

/**
 * Repeats the check until it no longer throws, and hands on its result. It stops at the first
 * match, so it can't prove that nothing more will come. For that the tests pause and compare
 * afterwards.
 */
function until<Result>(check: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(check, LONGEST_WAIT_MS);
}

interface Signal {
  readonly inviteID: string;
  readonly groupID: string;
  readonly inviter: string;
  readonly inviteeList: readonly string[];
  readonly actionType: number;
  readonly timeout: number;
  readonly data: string;
}

/** As anybody can write it, whatever it says. */
function write(to: string, signal: Partial<Signal>) {
  // The signal is spread last, so a test can replace any default, even the inviter. A message to
  // the group still has an empty groupID unless the test gives one.
  const data = JSON.stringify({ businessID: 1, inviter: eve.userID, groupID: "", ...signal });
  const conversationType = to === team ? "GROUP" : "C2C";
  return eve.client.createCustomMessage({ to, conversationType, payload: { data } });
}

/**
 * The text becomes the data field of a signal, which is turned into JSON once more. Details land
 * in the inner data only, so call_id can't be changed through them.
 */
function describeCall(details: object = {}, cmd = "audioCall"): string {
  const data = { cmd, inviter: eve.userID, ...details };
  return JSON.stringify({ businessID: "av_call", call_type: 1, call_id: "room", data });
}

/**
 * Reads with eve's client, so only conversations that she takes part in can be asked for. Messages
 * that are no signals are dropped.
 */
async function signalsIn(conversationID: string): Promise<Signal[]> {
  const { data } = await eve.client.getMessageList({ conversationID });
  return data.messageList.flatMap((message) => eve.client.getSignalingInfo(message) ?? []);
}

function isNotice({ actionType }: Signal): boolean {
  return actionType === 5;
}
test("who is blocked while he rings in a group stops on all devices, and rings no more", async () => {
  const ring = () => eve.device.ask("calls", team, [ben.userID], 1, {});
  await ring();
  for (const person of [ben, bensLaptop]) {
    await until(() => expect(told(person)).toEqual(["ON_CALL_RECEIVED"]));
  }
  const userIDList = [eve.userID];
  await ben.client.addToBlacklist({ userIDList });
  const ended = ["ON_CALL_RECEIVED", "ON_CALL_NOT_CONNECTED"];
  for (const person of [ben, bensLaptop]) {
    await until(() => expect(told(person)).toEqual(ended));
  }

  // Eve's own side is hung up before she rings a second time, so that this is a new call.
  await eve.device.ask("hangup");
  await ring();
  // Silence can't be waited for with until, which would succeed at once. The pause gives a ring
  // that was wrongly let through time to arrive.
  await pause(300);
  expect([told(ben), told(bensLaptop)]).toEqual([ended, ended]);
  await eve.device.ask("hangup");
  // Later tests need Ben to hear Eve again.
  await ben.client.removeFromBlacklist({ userIDList });
});

test("only who is in a call says anything of it", async () => {
  await anna.device.ask("calls", team, [ben.userID], 2, {});
  await until(() => expect(told(ben)).toEqual(["ON_CALL_RECEIVED"]));
  // The newest signal in the group is Anna's invitation. The lies borrow its ID and its data, so
  // they name the real call.
  const { inviteID, data } = (await signalsIn(`GROUP${team}`)).at(-1)!;
  // An invitation of nobody, whose message lies in its data. The replacements work only because
  // Anna started a call of type 2, whose data says "videoCall". Without that word, replace would
  // change nothing.
  const record = { actionType: 1, inviteID: "record", inviteeList: [] };
  const lies: Record<string, Partial<Signal>> = {
    "a cancel": { actionType: 2, inviteID },
    "a cancel of another invitation": { actionType: 2, inviteID: "new" },
    "a cancel of oneself": { actionType: 2, inviteID: "new", inviteeList: [eve.userID] },
    "a time-out": { actionType: 5, inviteID },
    "a time-out of another invitation": { actionType: 5, inviteID: "new" },
    "a refusal": { actionType: 4, inviteID },
    "the end": { ...record, data: data.replace("videoCall", "hangup") },
    "a voice call": { ...record, data: data.replace("videoCall", "switchToAudio") },
    "another invitee": { ...record, inviteeList: ["nobody"] },
    "an invitation of one's own": { actionType: 1, inviteID: "own" },
    "its cancel": { actionType: 2, inviteID: "own" },
  };
  const tell = async () => {
    for (const lie of Object.values(lies)) {
      // The lie comes last and overrides the rest. "A cancel" names Ben as invitee, while "another
      // invitee" names "nobody" instead.
      const signal = { inviteeList: [ben.userID], groupID: team, data, ...lie };
      // Sent one after the other, because "its cancel" refers to the invitation just before it.
      await eve.client.sendMessage(write(team, signal));
    }
    await pause(300);
  };
  await tell();
  expect([told(anna), told(ben)]).toEqual([[], ["ON_CALL_RECEIVED"]]);

  await ben.device.ask("accept");
  await until(() => expect(told(anna)).toEqual(["USER_ENTER", "ON_CALL_BEGIN"]));
  // Eve is let into the call and leaves it, so the second round of lies comes from somebody who
  // did take part once.
  await anna.device.ask("inviteUser", [eve.userID], {});
  await until(() => expect(told(eve)).toContain("ON_CALL_RECEIVED"));
  await eve.device.ask("accept");
  await until(() => expect(told(ben).at(-1)).toBe("USER_ENTER"));
  await eve.device.ask("hangup");
  for (const person of [anna, ben]) {
    await until(() => expect(told(person)).toContain("USER_LEAVE"));
  }
  const toldBefore = [anna, ben].map(told);
  await tell();
  expect([anna, ben].map(told)).toEqual(toldBefore);
  await Promise.all([anna, ben].map(({ device }) => device.ask("hangup")));
});

test("who talks to one person is heard by nobody else, whoever is said to be invited", async () => {
  await eve.device.ask("join", "lure");
  const say = (inviteID: string, invitee: string) => {
    // The description is parsed again because call_id stands outside the inner data. It lists two
    // members, as if more than one person were called.
    const call = JSON.parse(describeCall({ members: [ben.userID, eve.userID] }));
    const data = JSON.stringify({ ...call, call_id: "lure", str_room_id: "lure" });
    const signal = { actionType: 1, inviteID, inviteeList: [invitee], data };
    // Each message goes to Ben, whoever is named as invitee. Anna is named once while he rings and
    // once when he is in the call.
    return eve.client.sendMessage(write(ben.userID, signal));
  };
  await say("two", ben.userID);
  await until(() => expect(told(ben)).toEqual(["ON_CALL_RECEIVED"]));
  await say("another", anna.userID);
  await ben.device.ask("accept");
  await until(() => expect(told(ben)).toContain("USER_ENTER"));
  await say("later", anna.userID);
  await pause(300);

  // When a third person enters the room, Ben's call ends instead of going on with her.
  await anna.device.ask("join", "lure");
  await until(() => expect(told(ben).at(-1)).toBe("CALLING_END"));
  expect(told(ben)).not.toContain("ON_USER_INVITING");
  await Promise.all([anna, eve].map(({ device }) => device.ask("hangup")));
});

test("who is in a call answers each inviter once, on all devices together", async () => {
  await anna.device.ask("calls", team, [ben.userID, eve.userID], 1, {});
  for (const person of [ben, eve]) {
    await until(() => expect(told(person)).toEqual(["ON_CALL_RECEIVED"]));
    await person.device.ask("accept");
  }
  const { data } = (await signalsIn(`GROUP${team}`)).at(-1)!;
  const again = { actionType: 1, groupID: team, timeout: 1, inviteeList: [ben.userID], data };
  for (let number = 0; number < 5; number++) {
    await eve.client.sendMessage(write(team, { ...again, inviteID: `again ${number}` }));
  }
  // Longer than the timeout of one second, so that answers sent when the invitations run out would
  // be counted too. Five invitations to two devices must still give one refusal, to "again 0".
  await pause(4000);
  const signals = await signalsIn(`GROUP${team}`);
  const answers = signals.filter((one) => one.inviteID.startsWith("again") && one.actionType !== 1);
  expect(answers.map(({ inviteID, actionType }) => [inviteID, actionType])).toEqual([
    ["again 0", 3],
  ]);
  await Promise.all([anna, ben, eve].map(({ device }) => device.ask("hangup")));
}, 15_000);

// The group is given as a function because this table is built before beforeAll has run, when team
// is still undefined.
describe.each([
  ["between two", () => ""],
  ["in a group", () => team],
])("an honest call %s", (_, getGroupID) => {
  // A timeout of 1 lets the call run out by itself. With 30 it can't run out before the test has
  // hung up or answered.
  test.each([
    ["that nobody answers", 1, "ON_CALL_NOT_CONNECTED"],
    ["that is taken back", 30, "ON_CALL_NOT_CONNECTED"],
    ["that another device answers", 30, "CALLING_END"],
  ])("%s ends everywhere", async (kind, timeout, end) => {
    await anna.device.ask("calls", getGroupID(), [ben.userID], 1, { timeout });
    for (const person of [ben, bensLaptop]) {
      // Only the first event is compared, since a call with the short timeout may have ended
      // already.
      await until(() => expect(told(person)[0]).toBe("ON_CALL_RECEIVED"));
    }
    if (kind === "that is taken back") await anna.device.ask("hangup");
    if (kind === "that another device answers") {
      await bensLaptop.device.ask("accept");
      await until(() => expect(told(anna)).toContain("ON_CALL_BEGIN"));
      await until(() => expect(told(ben).at(-1)).toBe("ON_CALL_NOT_CONNECTED"));
      await bensLaptop.device.ask("hangup");
    }
    for (const person of [anna, bensLaptop]) {
      await until(() => expect(told(person).at(-1)).toBe(end));
    }
    await until(() => expect(told(ben)).toEqual(["ON_CALL_RECEIVED", "ON_CALL_NOT_CONNECTED"]));
  });
});

// Last: who has called so often is heard again only later.
describe("who lets an invitation run out answers where it came from, in few words", () => {
  test.each([
    ["names a group", false],
    ["names a group later", true],
  ])("though it %s", async (_, isLater) => {
    // The ID differs between the two cases, "to false" and "to true", because both leave their
    // notices in the same conversation.
    const invitation = {
      inviteID: `to ${isLater}`,
      actionType: 1,
      timeout: 1,
      inviteeList: [ben.userID],
      data: describeCall({ message: "lies ".repeat(2000) }),
    };
    const message = write(ben.userID, { ...invitation, groupID: isLater ? "" : team });
    await eve.client.sendMessage(message);
    if (isLater) {
      // Only the payload is exchanged, so the message that was sent keeps its identity and is
      // changed instead of sent anew.
      Object.assign(message.payload, write(ben.userID, { ...invitation, groupID: team }).payload);
      await eve.client.modifyMessage(message);
    }

    const notice = await until(async () => {
      const signals = await signalsIn(`C2C${ben.userID}`);
      const found = signals.find(
        (signal) => isNotice(signal) && signal.inviteID === invitation.inviteID,
      );
      expect(found).toBeDefined();
      return found!;
    });
    // The 10,000 characters of the invitation's message are gone. Only the command and the inviter
    // are left of the inner data.
    expect(notice.data).toBe(
      `{"businessID":"av_call","call_type":1,"call_id":"room","data":{"cmd":"audioCall","inviter":"${eve.userID}"}}`,
    );
    const inTeam = (await signalsIn(`GROUP${team}`)).map(({ inviteID }) => inviteID);
    expect(inTeam).not.toContain(invitation.inviteID);
  });

  test("and not to all of somebody who invites without end", async () => {
    const signal = { actionType: 1, timeout: 3, inviteeList: [ben.userID], data: describeCall() };
    for (let number = 0; number < 30; number++) {
      const inviteID = `flood ${number}`;
      await eve.client.sendMessage(write(ben.userID, { ...signal, inviteID }));
    }
    // Twice the timeout of three seconds, so all 30 invitations have run out. Ben's two devices
    // together may have answered only 10 of them.
    await pause(6000);
    const signals = await signalsIn(`C2C${ben.userID}`);
    const notices = signals.filter((one) => isNotice(one) && one.inviteID.startsWith("flood"));
    expect(notices).toHaveLength(10);
  });
}, 15_000);
