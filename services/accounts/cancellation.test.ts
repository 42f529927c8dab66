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
  await database.saved();

  const services = { database, accounts, sessions, signatures, avatars, messaging, media };
  return { ...services, token, cancel: () => cancelAccount("anna", services) };
}

it.each([
  { step: "the second group is left", savedBefore: 1 },
  { step: "the account ends", savedBefore: 2 },
])("a disk that is full when $step keeps the account, to be cancelled again", async (failure) => {
  const { database, accounts, sessions, avatars, token, cancel } = await createAnna();
  const save = database.saved.bind(database);
  const saved = vi.spyOn(database, "saved");
  for (let count = 0; count < failure.savedBefore; count++) saved.mockImplementationOnce(save);
  saved.mockImplementationOnce(() => {
    database.execute("ROLLBACK");
    return Promise.reject(new Error("The disk is full"));
  });

  await expect(cancel()).rejects.toThrow("The disk is full");
  expect(accounts.isActive("anna")).toBe(true);
  expect(sessions.userOf(token)).toBe("anna");
  expect(avatars.removeAllOf).not.toHaveBeenCalled();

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
    const canComeBack = accounts.isActive("anna") || sessions.userOf(token) !== undefined;
    ends.push(`${what}, ${canComeBack ? "too early" : "for good"}`);
  };
  logIns.onEnd(() => handleEnd("client"));
  media.removeUser.mockImplementation(() => handleEnd("call"));
  await cancel();
  expect(ends).toEqual(["client, for good", "call, for good"]);
});
