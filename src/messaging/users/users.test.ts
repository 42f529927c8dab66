/*
 * Checks profiles and user statuses from the outside: a real client talks to a scripted server,
 * and the tests look at returned data, at the requests the server has noted and at the events
 * gathered in heard. Each test gets a fresh server and a client logged in as "ann". Pushes arrive
 * on their own time, so a test calls settle before it looks at what they caused.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { create, EVENT, type ChatInstance } from "../index.ts";
import { ScriptedServer } from "../testing/index.ts";

const GET_PROFILES = "profile.portrait_get_all";

let server: ScriptedServer;
let client: ChatInstance;
let heard: { name: string; data: readonly unknown[] }[];

beforeEach(async () => {
  // Timers that are not listed, such as setInterval and setImmediate, stay real. With Date faked,
  // a test can let cached data grow old through setSystemTime.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });
  server = await ScriptedServer.start();
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  heard = [];
  // Both events land in one array, so a test that expects an exact list also proves that nothing
  // else was told.
  for (const name of [EVENT.PROFILE_UPDATED, EVENT.USER_STATUS_UPDATED]) {
    client.on(name, (event) => heard.push(event));
  }
  // Must be set before login, which asks for it. The same text comes again when the client
  // reconnects, and the last test builds on that.
  server.answer("im_open_status.wslogin", {
    TinyId: "1441",
    A2Key: "key",
    InstId: 7,
    TimeStamp: 1_700_000_000,
    CustomStatus: encode("at the sea"),
  });
  await client.login({ userID: "ann", userSig: "signature" });
  await settle();
  // Drops what login and settle have sent, so that each test counts from zero.
  server.requests.length = 0;
});

afterEach(async () => {
  // Comes first so that timers set while the client is being destroyed run on real time.
  vi.useRealTimers();
  await client.destroy();
  ChatCore.notificationCenter.rest();
  await server.close();
});

function encode(text: string): string {
  return Buffer.from(text).toString("base64");
}

/** Everything that the service sent before has been handled after this. */
async function settle(): Promise<void> {
  // A full round trip to the server. The list of users can be left out because the rules for this
  // call do not require it.
  await client.unsubscribeUserStatus();
}

/**
 * One inner array for each request, in the order sent: the lengths show the batches, and flat()
 * gives all users asked for.
 */
const askedUsers = () =>
  server
    .requestsOf(GET_PROFILES)
    .map(({ body }) => (body.UserItem as { To_Account: string }[]).map((item) => item.To_Account));

/**
 * countTo(3) gives user0, user1 and user2.
 */
const countTo = (count: number) => Array.from({ length: count }, (_, index) => `user${index}`);

test("what comes in place of a text is read as one", async () => {
  server.answer(GET_PROFILES, {
    UserProfileItem: [
      { To_Account: "ben", ProfileItem: [{ Tag: "Tag_Profile_IM_Nick", Value: 123 }] },
    ],
  });
  const { data } = await client.getUserProfile({ userIDList: ["ben"] });
  expect(data[0].nick).toBe("123");
});

test("profiles of strangers are asked for a hundred at a time and kept for ten minutes", async () => {
  const userIDList = countTo(250);
  const { data } = await client.getUserProfile({ userIDList });
  expect(data.map(({ userID }) => userID)).toEqual(userIDList);
  expect(data[0]).toMatchObject({ nick: "user0's name", gender: "Gender_Type_Unknown" });
  expect(askedUsers().map(({ length }) => length)).toEqual([100, 100, 50]);

  // Nine minutes on, user1 is still kept and only zoe is asked for.
  vi.setSystemTime(Date.now() + 540_000);
  const { data: mixed } = await client.getUserProfile({ userIDList: ["user1", "zoe"] });
  // Newly fetched profiles come before kept ones, so the result does not follow the order of the
  // request.
  expect(mixed.map(({ userID }) => userID)).toEqual(["zoe", "user1"]);
  // Two more minutes make eleven, past the ten that a profile is kept, so user1 is asked for
  // again.
  vi.setSystemTime(Date.now() + 120_000);
  await client.getUserProfile({ userIDList: ["user1"] });
  // The first three requests are the batches of 100, 100 and 50 from above.
  expect(askedUsers().slice(3)).toEqual([["zoe"], ["user1"]]);

  server.requests.length = 0;
  // One call asks the service for a thousand users at most; the other 500 names are not sent.
  await client.getUserProfile({ userIDList: countTo(1500) });
  expect(askedUsers().flat()).toHaveLength(1000);
});

test("a failed request costs only its own profiles, and unknown users are left out", async () => {
  server.answer(GET_PROFILES, ({ body }) => {
    const users = body.UserItem as { To_Account: string }[];
    // 150 users make two requests, user0 to user99 and user100 to user149. The second one starts
    // with user100 and fails.
    if (users[0].To_Account === "user100") return { ErrorCode: 50, ErrorInfo: "not now" };
    return {
      UserProfileItem: [
        { To_Account: "@OXR#NOT_FOUND", ProfileItem: [{ Tag: "Tag_Profile_IM_Nick", Value: "" }] },
        { To_Account: "user2", ProfileItem: [] },
        { To_Account: "user1", ProfileItem: [{ Tag: "Tag_Profile_IM_Level", Value: 3 }] },
      ],
    };
  });
  const { data } = await client.getUserProfile({ userIDList: countTo(150) });
  // The not-found entry and user2, whose ProfileItem is empty, are both dropped. The missing nick
  // of user1 becomes an empty string.
  expect(data).toMatchObject([{ userID: "user1", level: 3, nick: "" }]);
  // Here no other request has succeeded, so the error reaches the caller.
  await expect(client.getUserProfile({ userIDList: ["user100"] })).rejects.toMatchObject({
    code: 50,
    errorMessage: "not now",
  });
});

test("the own profile is changed here and elsewhere, and only changes are told", async () => {
  const color = { key: "Tag_Profile_Custom_Color", value: "red" };
  // The userID is there to be ignored: the result is still ann's, and the request carries the nick
  // and the custom field alone.
  const changes = { nick: "Ann", profileCustomField: [color], userID: "bob" };
  const { data } = await client.updateMyProfile(changes);
  expect(data).toMatchObject({ userID: "ann", nick: "Ann", profileCustomField: [color] });
  expect(server.requestsOf("profile.portrait_set")[0].body.ProfileItem).toEqual([
    { tag: "Tag_Profile_IM_Nick", value: "Ann" },
    { tag: color.key, value: "red" },
  ]);
  // The same nick again changes nothing, so heard keeps its single event.
  await client.updateMyProfile({ nick: "Ann" });
  expect(heard).toEqual([{ name: EVENT.PROFILE_UPDATED, data: [data] }]);

  const push = (Profile_Account: string, ...tags: [string, string][]) =>
    server.pushItem({
      ProfileDataMod: [
        { Profile_Account, ProfileList: tags.map(([Tag, ValueBytes]) => ({ Tag, ValueBytes })) },
      ],
    });
  // Of these three pushes only the last may cause an event: the first repeats known values, and
  // the second is about somebody else.
  push("ann", [color.key, "red"], ["Tag_Profile_IM_Nick", "Ann"]);
  push("bob", ["Tag_Profile_IM_Nick", "Bob"]);
  push("ann", [color.key, "blue"], ["Tag_Profile_Custom_Size", "big"]);
  await settle();
  // The pushed fields are merged into the known profile: nick stays, the color is replaced and the
  // size is added.
  expect(heard.slice(1)).toMatchObject([
    {
      data: [
        {
          nick: "Ann",
          profileCustomField: [
            { key: color.key, value: "blue" },
            { key: "Tag_Profile_Custom_Size", value: "big" },
          ],
        },
      ],
    },
  ]);
});

test("a newer name takes the place of the one that was asked for before", async () => {
  const nameOf = async (userID: string) =>
    (await client.getUserProfile({ userIDList: [userID] })).data[0].nick;
  // Fills the cache with the names the server gives by default, so that the later checks can tell
  // an old name from a new one.
  expect([await nameOf("zoe"), await nameOf("ann")]).toEqual(["zoe's name", "ann's name"]);

  // The message brings the sender's nick along. The server would still answer "zoe's name", so
  // "Zoe" can only come from here.
  server.pushItem({
    Event: 9,
    C2cMsgArray: [
      { From_Account: "zoe", To_Account: "ann", From_AccountNick: "Zoe", From_AccountHeadurl: "" },
    ],
  });
  await settle();
  expect(await nameOf("zoe")).toBe("Zoe");

  // The service now knows the new name too. What must not come back is the kept "ann's name".
  server.answer(GET_PROFILES, {
    UserProfileItem: [
      { To_Account: "ann", ProfileItem: [{ Tag: "Tag_Profile_IM_Nick", Value: "Ann" }] },
    ],
  });
  await client.updateMyProfile({ nick: "Ann" });
  expect(await nameOf("ann")).toBe("Ann");
});

test("custom fields of another name are refused before anything is sent", () => {
  const wrong = { profileCustomField: [{ key: "color", value: "red" }] };
  // The error is thrown at once and not through a rejected promise, hence the wrapping function.
  expect(() => client.updateMyProfile(wrong)).toThrow(/must start with "Tag_Profile_Custom"/);
});

test("the own status needs no service, that of others is asked for and pushed", async () => {
  const own = { userID: "ann", statusType: 1, customStatus: "at the sea" };
  const { data } = await client.getUserStatus({ userIDList: ["ann"] });
  expect(data).toEqual({ successUserList: [own], failureUserList: [] });
  expect(server.requests).toHaveLength(0);

  server.answer("im_open_status.ws_get_user_status", {
    UserStatusList: [
      {
        To_Account: "bob",
        Status: 1,
        CustomStatus: encode("在路上").replace(/=+$/, ""),
        Detail: [
          { Platform: "Web", Status: "Online" },
          { Platform: "iPhone", Status: "PushOnline" },
        ],
      },
    ],
    ErrorList: [{ To_Account: "", Invalid_Account: "zoe", ErrorCode: 5, ErrorInfo: "unknown" }],
  });
  // 601 names go in and 500 are sent. Asked for together with others, ann gets no entry of her
  // own: the result holds what the service has answered.
  const answer = await client.getUserStatus({ userIDList: ["ann", ...countTo(600)] });
  expect(answer.data).toEqual({
    successUserList: [
      { userID: "bob", statusType: 1, customStatus: "在路上", onlineDevices: ["Web"] },
    ],
    failureUserList: [{ userID: "zoe", code: 5, message: "unknown" }],
  });
  const [query] = server.requestsOf("im_open_status.ws_get_user_status");
  expect(query.body.To_Account).toHaveLength(500);

  // A lone "x" is too short to hold a byte in base64, so it is read as an empty text.
  server.pushItem({ UserStatusList: [{ To_Account: "bob", Status: 2, CustomStatus: "x" }] });
  await settle();
  expect(heard).toEqual([
    {
      name: EVENT.USER_STATUS_UPDATED,
      data: [{ userID: "bob", statusType: 2, customStatus: "" }],
    },
  ]);
});

test("after a reconnection the own status is told only if another device has changed it", async () => {
  server.dropConnections();
  // The login of the setup was cleared from the list, so this one belongs to the reconnection.
  await vi.waitFor(() => expect(server.requestsOf("im_open_status.wslogin")).toHaveLength(1));
  await settle();
  expect(heard).toEqual([]);

  // The scripted login still says "at the sea", which after this looks like a change made on
  // another device.
  await client.setSelfStatus({ customStatus: "at home" });
  server.dropConnections();
  await vi.waitFor(() => expect(heard).toMatchObject([{ data: [{ customStatus: "at the sea" }] }]));
});
