/*
 * Checks cancelAccount against an in-memory database and a messaging service built on it, while
 * avatars and media are mocks that record their calls. createAnna builds the state that each test
 * starts from, and its cancel closure hands the same services to cancelAccount, so a test can spy
 * on them first and cancel afterwards. The tests cover saves that fail halfway, the order in which
 * clients and calls end, and the withdrawal of open requests.
 */
import { AllowType } from "#messaging/protocol";
import { expect, it, vi } from "vitest";
import { openDatabaseInMemory } from "../database/open.ts";
import { createMessagingOn } from "../testing/test-messaging.ts";
import { Accounts } from "./accounts.ts";
import { cancelAccount } from "./cancellation.ts";
import { Sessions } from "./sessions.ts";
import { UserSignatures } from "./user-signature.ts";

const LIFETIME_MS = 60_000;

/** Anna, who has an account and two groups. */
async function createAnna() {
  const database = openDatabaseInMemory();
  const messaging = createMessagingOn(database);
  const accounts = new Accounts(database);
  const sessions = new Sessions(database, LIFETIME_MS);
  const signatures = new UserSignatures(new Uint8Array(32), LIFETIME_MS);
  const avatars = { removeAllOf: vi.fn(() => Promise.resolve()) };
  const media = { removeUser: vi.fn() };

  const registration = { username: "anna", password: "secret!", nickname: "Anna" };
  await accounts.register(registration, (id, nick) => messaging.profiles.create(id, nick));
  const { token } = sessions.start("anna");
  for (const Name of ["Friends", "Family"]) {
    messaging.ask("anna", "group_open_http_svc.create_group", { Name, Type: "Public" });
  }
  // The registration and both groups must be saved before a test makes a save fail: the rollback
  // there would otherwise take them back too.
  await database.saved();

  const services = { database, accounts, sessions, signatures, avatars, messaging, media };
  return { ...services, token, cancel: () => cancelAccount("anna", services) };
}

it.each([
  { step: "the second group is left", savedBefore: 1 },
  { step: "the account ends", savedBefore: 2 },
])("a disk that is full when $step keeps the account, to be cancelled again", async (failure) => {
  const { database, accounts, sessions, avatars, token, cancel } = await createAnna();
  // Bound before the spy replaces the method, so that the real save can still be called with its
  // own database.
  const save = database.saved.bind(database);
  const saved = vi.spyOn(database, "saved");
  // The first savedBefore saves go through and the next one fails. Leaving a group saves once:
  // with 1, the save for the second group fails, and with 2, the one that cancelAccount itself
  // awaits after its change.
  for (let count = 0; count < failure.savedBefore; count++) saved.mockImplementationOnce(save);
  saved.mockImplementationOnce(() => {
    database.execute("ROLLBACK");
    return Promise.reject(new Error("The disk is full"));
  });

  await expect(cancel()).rejects.toThrow("The disk is full");
  expect(accounts.isActive("anna")).toBe(true);
  // When the last save fails, endAll has already run. The token works again only because the
  // rollback brings back sessions together with the account.
  expect(sessions.userOf(token)).toBe("anna");
  expect(avatars.removeAllOf).not.toHaveBeenCalled();

  // The one-time replacements are used up by now, so the spy calls the real method again.
  await cancel();
  expect(accounts.isActive("anna")).toBe(false);
  expect(avatars.removeAllOf).toHaveBeenCalledOnce();
});

it("clients and calls end when nothing lets anybody back in", async () => {
  const { accounts, sessions, messaging, media, token, cancel } = await createAnna();
  const { logIns } = messaging;
  const client = { userId: "anna", clientId: "page", platform: 1, expiresAt: Date.now() };
  logIns.create(client, { send: () => {}, close: () => {} });

  const ends: string[] = [];
  const handleEnd = (what: string) => {
    // Asked at the moment of each end, not afterwards: a kick before accounts.cancel or
    // sessions.endAll would be noted as "too early".
    const canComeBack = accounts.isActive("anna") || sessions.userOf(token) !== undefined;
    ends.push(`${what}, ${canComeBack ? "too early" : "for good"}`);
  };
  logIns.onEnd(() => handleEnd("client"));
  media.removeUser.mockImplementation(() => handleEnd("call"));
  await cancel();
  expect(ends).toEqual(["client, for good", "call, for good"]);
});

it("takes back what was asked for, and tells those who see it", async () => {
  const { database, messaging, cancel } = await createAnna();
  const { ask, profiles, pushes } = messaging;
  database.change(() => {
    // Profiles that need confirmation keep Anna's friend request open instead of making a
    // friendship at once.
    for (const id of ["ben", "carl"]) profiles.create(id, id, AllowType.ALLOW_TYPE_NEED_CONFIRM);
  });
  const befriend = (From_Account: string, To_Account: string) =>
    ask(From_Account, "sns.friend_add", {
      From_Account,
      AddFriendItem: [{ To_Account, AddSource: "AddSource_Type_Web" }],
    });
  befriend("anna", "ben");
  befriend("carl", "anna");
  const { GroupId } = ask("ben", "group_open_http_svc.create_group", {
    Name: "Club",
    Type: "Public",
    ApplyJoinOption: "NeedPermission",
  }).answer;
  ask("anna", "group_open_http_svc.apply_join_group", { GroupId });
  const openRequests = () =>
    ["ben", "carl"].map(
      (userId) =>
        ask(userId, "sns.pendency_get", {} as never).answer.PendencyItem.length +
        ask(userId, "group_open_http_svc.get_pendency", { StartTime: 0 } as never).answer
          .PendencyList.length,
    );
  // Ben has Anna's friend request and her application to his group, Carl the request that he sent
  // to Anna.
  expect(openRequests()).toEqual([2, 1]);

  const send = vi.spyOn(pushes, "send");
  await cancel();
  expect(openRequests()).toEqual([0, 0]);
  // Each call has one argument, a list of pushes, so two levels are flattened. The order below is
  // that of cancelAccount: friend requests are withdrawn before applications.
  const told = send.mock.calls.flat(2).filter(({ userId }) => userId !== "anna");
  expect(told).toMatchObject([
    { userId: "ben", item: { FriendListMod: [{ FrienPencydDel_Account: ["anna"] }] } },
    { userId: "carl", item: { FriendListMod: [{ FrienPencydDel_Account: ["anna"] }] } },
    { userId: "ben", item: { GroupTips: [{ ToGroupId: GroupId }] } },
  ]);
});
