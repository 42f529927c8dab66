/*
 * Lets two users with two logged-in clients each call one another over one running service, and
 * checks which device hears what. Every device gathers its signaling events in `heard`, as the
 * event's name and the text sent with it. Devices and chat last for the whole file: `heard` is
 * emptied before each test, but the messages pile up, so the second test counts on those of the
 * first.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";

import { TestService } from "../testing/test-service.ts";

/** How many seconds the clock of whoever logs in within this is ahead of the service's. */
const deviceClock = new AsyncLocalStorage<number>();

let service: TestService;
/** Ann and Ben, each at two devices. */
let annsPhone: Device;
let annsLaptop: Device;
let bensPhone: Device;
let bensLaptop: Device;

beforeAll(async () => {
  service = await TestService.start();
  const ann = await service.register("annika");
  const ben = await service.register("benjamin");
  annsPhone = await logIn(ann);
  annsLaptop = await logIn(ann);
  bensPhone = await logIn(ben);
  bensLaptop = await logIn(ben);
});

afterAll(async () => {
  await Promise.all(devices().map(({ client }) => client.destroy()));
  await service.stop();
});

beforeEach(() => {
  // Emptied in place, since the listeners keep writing to this very array.
  for (const { heard } of devices()) heard.length = 0;
});

type Device = Awaited<ReturnType<typeof logIn>>;

function devices(): Device[] {
  return [annsPhone, annsLaptop, bensPhone, bensLaptop];
}

/** Logs in with the real client, which gets modules of its own as on another device. */
async function logIn(session: Record<string, string>) {
  // Without this, `import` would give the cached modules again, and all devices would share one
  // state.
  vi.resetModules();
  // oxlint-disable-next-line no-restricted-imports -- Here the service meets its real client.
  const { Conversation, create, QSignaling, Signaling } = await import("#messaging");
  const client = create({
    SDKAppID: 1600000001,
    proxyServer: `ws://ws.localhost:${service.port}`,
  })!;
  client.setLogLevel(4);
  client.use([Conversation, Signaling]);
  const heard: string[] = [];
  // Listening starts before the login, so that a call which is already ringing is heard as well.
  for (const name of Object.values(QSignaling)) {
    client.addSignalingListener(name, ({ data }) => {
      if ("data" in data) heard.push(`${name} ${data.data}`);
    });
  }
  const { userID } = session;
  await client.login({ userID, userSig: session.userSig });
  await vi.waitFor(() => expect(client.isReady()).toBe(true));
  return { client, heard, session, userID };
}

/** The steps of calls that the chat between the two holds, with the callers' texts. */
async function callsInChat({ client }: Device, other: Device) {
  const { data } = await client.getMessageList({ conversationID: `C2C${other.userID}` });
  return data.messageList.map((message) => {
    const { actionType, data: text } = client.getSignalingInfo(message)!;
    return `${actionType} ${text}`;
  });
}

test("a call rings at both devices; one accepts, and the other hears of it", async () => {
  const { inviteID } = await annsPhone.client.invite({
    userID: bensPhone.userID,
    data: "call",
    timeout: 30,
  });
  for (const { heard } of [bensPhone, bensLaptop]) {
    await vi.waitFor(() => expect(heard).toEqual(["newInvitationReceived call"]));
  }

  await bensLaptop.client.accept({ inviteID, data: "yes" });
  await vi.waitFor(() => expect(annsPhone.heard).toEqual(["qs_invitee_accepted yes"]));
  // The phone has heard the ring before, so only its last entry counts here.
  await vi.waitFor(() => expect(bensPhone.heard.at(-1)).toBe("qs_invitee_accepted yes"));
  // The laptop has settled the call, so an answer from the phone comes too late.
  await expect(bensPhone.client.accept({ inviteID })).rejects.toMatchObject({ code: 8010 });
  expect(await callsInChat(bensPhone, annsPhone)).toEqual(["1 call", "3 yes"]);
});

test("nobody answers: all four hear it, and the chat holds one notice", async () => {
  await annsPhone.client.invite({ userID: bensPhone.userID, data: "second call", timeout: 1 });
  for (const { heard } of devices()) {
    await vi.waitFor(() => expect(heard).toContain("qs_invitation_timeout "), 5000);
  }

  // The caller's own time would be up by then.
  await new Promise((resolve) => setTimeout(resolve, 5500));
  const calls = await callsInChat(annsLaptop, bensPhone);
  // The first two entries are the call and the answer of the test before. After the new call just
  // one notice may follow, although several clients saw the time run out.
  expect(calls.slice(2)).toEqual(["1 second call", "5 "]);
  for (const { heard } of devices()) {
    expect(heard.filter((news) => news.startsWith("qs_invitation_timeout"))).toHaveLength(1);
  }
}, 15_000);

test("whoever loads the page anew while it rings hears the call again, until it is answered", async () => {
  const { inviteID } = await annsPhone.client.invite({
    userID: bensPhone.userID,
    data: "third call",
    timeout: 30,
  });
  await vi.waitFor(() => expect(bensPhone.heard).toContain("newInvitationReceived third call"));
  const reloaded = await logIn(bensPhone.session);
  await vi.waitFor(() => expect(reloaded.heard).toEqual(["newInvitationReceived third call"]));
  await reloaded.client.reject({ inviteID });
  await vi.waitFor(() => expect(annsPhone.heard).toEqual(["qs_invitee_rejected "]));

  // Logs in after the rejection: if the third call still rang, it would stand before the fourth in
  // the list below.
  const later = await logIn(bensPhone.session);
  await annsPhone.client.invite({ userID: later.userID, data: "fourth call" });
  await vi.waitFor(() => expect(later.heard).toEqual(["newInvitationReceived fourth call"]));
  await Promise.all([reloaded, later].map(({ client }) => client.destroy()));
});

test("which calls ring goes by the service's clock, whatever the device's says", async () => {
  // Taken before the spy is set, or the mock would call itself.
  const now = Date.now;
  // Only what runs within `deviceClock.run`, or was started there, sees a shifted time; everything
  // else finds no store and adds 0.
  vi.spyOn(Date, "now").mockImplementation(() => now() + 1000 * (deviceClock.getStore() ?? 0));
  const session = await service.register("dorothea");
  const { userID } = session;
  const caller = await logIn(await service.register("carleton"));
  await caller.client.invite({ userID, data: "over", timeout: 1 });
  // Whoever calls would tell that nobody has answered.
  await caller.client.destroy();
  // By then the one second of the first call is over, so "rings" is the only call left to hear.
  await new Promise((resolve) => setTimeout(resolve, 2100));
  await annsPhone.client.invite({ userID, data: "rings", timeout: 30 });

  // Each clock would mislead in its own way. A minute ahead, the call of 30 seconds would look
  // finished; five minutes behind, the one that ended after a second would look open.
  for (const seconds of [60, -300]) {
    const { client, heard } = await deviceClock.run(seconds, () => logIn(session));
    await vi.waitFor(() => expect(heard).toEqual(["newInvitationReceived rings"]));
    await client.destroy();
  }
  vi.restoreAllMocks();
});
