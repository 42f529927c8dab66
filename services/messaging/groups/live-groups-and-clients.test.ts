/*
 * Plays three people with messaging clients against one running service and checks live groups
 * from outside: who may enter and speak, what people hear, and how a visit outlasts a cut
 * connection. Service, clients and faked clock are set up once and shared, while each test creates
 * its own group. What a person has received piles up from test to test, so exact lists of texts
 * fit only the first test; later ones look for a text among the others. Carl's traffic runs
 * through a line that the last test cuts and mends.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { TestClient } from "../../testing/test-client.ts";
import { TestLine } from "../../testing/test-line.ts";
import { enterPerson, type Person } from "../../testing/test-person.ts";
import { TestService } from "../../testing/test-service.ts";
import { LiveRooms } from "./live-rooms.ts";

let service: TestService;
let anna: Person;
let ben: Person;
/** His connection can be cut. */
let carl: Person;
let line: TestLine;

beforeAll(async () => {
  // Minutes pass at once for the service. Everything else goes on as usual.
  const toFake = ["setInterval", "clearInterval", "Date"] as const;
  // With shouldAdvanceTime the faked clock keeps pace with the real one, so intervals come due
  // unaided, and a test can still push it forward. setTimeout and performance are not on the list
  // and stay real.
  vi.useFakeTimers({ toFake: [...toFake], shouldAdvanceTime: true });
  service = await TestService.start();
  anna = await enterListener("annika");
  ben = await enterListener("benjamin");
  // Carl connects to this line's port, so it has to be open before he enters.
  line = await TestLine.open(service.port);
  carl = await enterListener("carlotta", line.port);
});

afterAll(async () => {
  // The clients go first, while the line and the service they talk to still stand.
  await Promise.all([anna, ben, carl].map(({ client }) => client.destroy()));
  line.close();
  await service.stop();
  vi.useRealTimers();
});

/** The late code of live groups has to come while the modules are still this person's. */
async function enterListener(name: string, port?: number): Promise<Person> {
  const person = await enterPerson(service, name, port);
  await person.client.getGroupOnlineMemberCount("none");
  return person;
}

/**
 * Asks again until the list is empty, as a client may learn that its stay has ended later than the
 * owner's call returns.
 */
function hasNoGroups({ client }: Person): Promise<void> {
  return vi.waitFor(async () => {
    const { data } = await client.getGroupList();
    expect(data.groupList).toEqual([]);
  });
}

function say(person: Person, to: string, text: string) {
  const message = { to, conversationType: "GROUP", payload: { text } };
  return person.client.sendMessage(person.client.createTextMessage(message));
}

/**
 * Keeps the order of arrival and skips whatever carries no text, such as tips and notices. It
 * doesn't look at the group.
 */
function textsHeardBy({ received }: Person): unknown[] {
  return received.flatMap(({ payload }) => (payload && "text" in payload ? [payload.text] : []));
}

function isNoticeOf(groupID: string) {
  return ({ type, to }: Person["received"][0]) =>
    type === "KOVGroupSystemNoticeElem" && to === groupID;
}

describe("a live group", () => {
  it("lets people look in, hear what is said, and keeps out whom its owner sends away", async () => {
    const { data } = await anna.client.createGroup({ name: "Concert", type: "AVChatRoom" });
    const { groupID } = data.group;
    await expect(say(ben, groupID, "Too early")).rejects.toMatchObject({ code: 2101 });
    await anna.client.joinGroup({ groupID });
    await say(anna, groupID, "Welcome");
    await ben.client.joinGroup({ groupID });
    await carl.client.joinGroup({ groupID });
    // Ben came after this was said: he has it from the history that joining hands out.
    expect(textsHeardBy(ben)).toEqual(["Welcome"]);

    const { data: sent } = await say(ben, groupID, "Hello");
    await vi.waitFor(() => expect(textsHeardBy(carl)).toEqual(["Welcome", "Hello"]));
    await vi.waitFor(() => expect(textsHeardBy(anna)).toEqual(["Hello"]));
    // One's own words don't come back as received. This is looked at after the others have heard
    // "Hello", when an echo would have had time to arrive.
    expect(textsHeardBy(ben)).toEqual(["Welcome"]);

    const revoked = vi.fn();
    carl.client.on("onMessageRevoked", revoked);
    await ben.client.revokeMessage(sent.message);
    await vi.waitFor(() =>
      expect(revoked.mock.calls[0]?.[0]).toMatchObject({ data: [{ ID: sent.message.ID }] }),
    );

    const members = await anna.client.getGroupMemberList({ groupID });
    expect(members.data.memberList.map(({ nick }) => nick)).toEqual([
      "annika",
      "benjamin",
      "carlotta",
    ]);
    const count = await anna.client.getGroupOnlineMemberCount(groupID);
    expect(count.data.memberCount).toBe(3);

    const removal = { groupID, userIDList: [carl.userID], duration: 60 };
    await anna.client.deleteGroupMember(removal);
    await hasNoGroups(carl);
    // The ban of 60 seconds is still running, so joining is refused. Speaking fails as it did for
    // Ben before he had joined.
    await expect(carl.client.joinGroup({ groupID })).rejects.toMatchObject({ code: 70117 });
    await expect(say(carl, groupID, "Let me in")).rejects.toMatchObject({ code: 2101 });
    // Ben is a visitor but no manager, and the refusal has the same code as the one for a banned
    // person.
    await expect(
      ben.client.deleteGroupMember({ groupID, userIDList: [anna.userID], duration: 60 } as never),
    ).rejects.toMatchObject({ code: 70117 });

    await anna.client.dismissGroup(groupID);
    await hasNoGroups(ben);
  });

  it("tells its owner who is muted, also of those who come back", async () => {
    const { data } = await anna.client.createGroup({ name: "Concert", type: "AVChatRoom" });
    const { groupID } = data.group;
    await anna.client.joinGroup({ groupID });
    await ben.client.joinGroup({ groupID });
    await anna.client.setGroupMemberMuteTime({ groupID, userID: ben.userID, muteTime: 3600 });

    const { data: page } = await anna.client.getGroupMemberList({ groupID });
    // muteUntil counts seconds and Date.now() milliseconds: 1,700,003,600 has to become
    // 1,700,003,600,000 before the two compare.
    const isLasting = ({ muteUntil }: { muteUntil: number }) => muteUntil * 1000 > Date.now();
    expect(page.memberList.filter(isLasting).map(({ userID }) => userID)).toEqual([ben.userID]);

    // Leaving must not wipe out the mute. The tip about his return has to name Ben alone and carry
    // a muteTime.
    await ben.client.quitGroup(groupID);
    await ben.client.joinGroup({ groupID });
    const muted = [expect.objectContaining({ userID: ben.userID, muteTime: expect.any(Number) })];
    await vi.waitFor(() =>
      expect(anna.received).toContainEqual(
        expect.objectContaining({
          payload: expect.objectContaining({ operationType: 1, memberList: muted }),
        }),
      ),
    );
  });

  it("tells each message as soon as it is said", async () => {
    const { data } = await anna.client.createGroup({ name: "Concert", type: "AVChatRoom" });
    const { groupID } = data.group;
    await anna.client.joinGroup({ groupID });
    await ben.client.joinGroup({ groupID });
    // Eight messages in 1500 ms leave less than 190 ms for each, sending included. A client that
    // paused a second between its questions would need about eight seconds.
    const start = performance.now();
    for (const text of ["One", "Two", "Three", "Four", "Five", "Six", "Seven", "Eight"]) {
      await say(anna, groupID, text);
      // The short interval keeps the waiting itself from adding to the measured time.
      await vi.waitFor(() => expect(textsHeardBy(ben)).toContain(text), { interval: 5 });
    }
    expect(performance.now() - start).toBeLessThan(1500);
  });

  it("is asked for its news once at a time, though two joinings have crossed", async () => {
    const { data } = await anna.client.createGroup({ name: "Concert", type: "AVChatRoom" });
    const { groupID } = data.group;
    let open = 0;
    const mostOpen: number[] = [];
    const { poll } = LiveRooms.prototype;
    const polls = vi.spyOn(LiveRooms.prototype, "poll");
    polls.mockImplementation(function (this: LiveRooms, key, start, caller, answer) {
      // Ben may still be listening to groups of earlier tests, so only polls for this group count.
      const isBens = caller.userId === ben.userID && key.endsWith(groupID);
      if (isBens) mostOpen.push((open += 1));
      poll.call(this, key, start, caller, (...page) => {
        // Counted down before the answer goes out, since the answer is what sets off the client's
        // next poll.
        if (isBens) open -= 1;
        answer(...page);
      });
    });

    const join = () => ben.client.joinGroup({ groupID });
    await Promise.all([join(), join()]);
    // The second message shows that the polls that follow an answer don't double either.
    for (const text of ["Once", "Twice"]) {
      await say(anna, groupID, text);
      await vi.waitFor(() => expect(textsHeardBy(ben)).toContain(text));
    }
    // This also fails if no poll was counted, because the maximum of nothing is -Infinity.
    expect(Math.max(...mostOpen)).toBe(1);
    // The next test spies on the same method and needs the real one beneath.
    polls.mockRestore();
    await ben.client.quitGroup(groupID);
  });

  it("goes on for whoever was away for minutes, and for who has left on another device", async () => {
    const { data } = await anna.client.createGroup({ name: "Concert", type: "AVChatRoom" });
    const { groupID } = data.group;
    await anna.client.joinGroup({ groupID });
    await ben.client.joinGroup({ groupID });
    await carl.client.joinGroup({ groupID });

    line.cut();
    const polls = vi.spyOn(LiveRooms.prototype, "poll");
    await say(anna, groupID, "Still there?");
    await vi.waitFor(() => expect(textsHeardBy(ben)).toContain("Still there?"));
    // Anna and Ben have to be asking again before the clock jumps, so that Carl alone is silent. A
    // poll of his since the cut would fail this as well.
    const listeners = new Set([anna.userID, ben.userID]);
    await vi.waitFor(() =>
      expect(new Set(polls.mock.calls.map(([, , { userId }]) => userId))).toEqual(listeners),
    );
    // Three minutes are twelve sweeps of 15 seconds, enough for the service to end Carl's visit.
    vi.advanceTimersByTime(3 * 60_000);
    const { data: page } = await anna.client.getGroupMemberList({ groupID });
    expect(page.memberList.map(({ userID }) => userID)).toEqual([...listeners]);

    line.mend();
    // Carl hasn't joined again by himself: his client polls with its old key, and the service lets
    // him back in and hands him what he missed.
    await vi.waitFor(() => expect(textsHeardBy(carl)).toContain("Still there?"), 10_000);
    await say(carl, groupID, "Yes");
    await vi.waitFor(() => expect(textsHeardBy(anna)).toContain("Yes"), 10_000);
    expect((await carl.client.joinGroup({ groupID })).data.status).toBe("AlreadyInGroup");

    const { data: session } = await service.post("/api/auth/login", {
      username: "carlotta",
      password: "secret!",
    });
    const other = await TestClient.connect(service.port);
    await other.logIn(session as { userID: string; userSig: string });
    // This second device of Carl's enters and leaves by itself. Only its own visit may end, not
    // the one of his first client.
    await other.ask("group_open_http_svc.apply_join_group", { GroupId: groupID });
    await other.ask("group_open_http_svc.quit_group", { GroupId: groupID });
    other.close();
    await say(ben, groupID, "And now?");
    await vi.waitFor(() => expect(textsHeardBy(carl)).toContain("And now?"), 10_000);
    await say(carl, groupID, "Of course");
    // Neither the silence nor the other device's farewell may have reached Carl as a notice about
    // this group.
    expect(carl.received.filter(isNoticeOf(groupID))).toEqual([]);

    await carl.client.quitGroup(groupID);
    await vi.waitFor(async () =>
      expect((await anna.client.getGroupOnlineMemberCount(groupID)).data.memberCount).toBe(2),
    );
  }, 20_000);
});
