import { KickType } from "#messaging/protocol";
import type { Database } from "../database/database.ts";
import type { Media } from "../media/media.ts";
import { Call, NO_INSTANCE } from "../messaging/call.ts";
import type { Messaging } from "../messaging/messaging.ts";
import type { Accounts } from "./accounts.ts";
import type { Avatars } from "./avatars.ts";
import type { Sessions } from "./sessions.ts";
import type { UserSignatures } from "./user-signature.ts";

interface CancellationServices {
  readonly database: Database;
  readonly accounts: Accounts;
  readonly sessions: Sessions;
  readonly signatures: UserSignatures;
  readonly avatars: Pick<Avatars, "removeAllOf">;
  readonly messaging: Messaging;
  readonly media: Pick<Media, "removeUser">;
}

/** Ends an account everywhere. When something fails before that is on disk, its owner can still log in and repeat it. */
export async function cancelAccount(userId: string, services: CancellationServices): Promise<void> {
  const { database, accounts, sessions, signatures, avatars, messaging, media } = services;
  const { applications, departures, friendRequests, profiles, pushes, logIns, status } = messaging;
  // Takes a while and may be interrupted, so the account is still whole. From then on all happens in one go, and the
  // user gets into no new group.
  await departures.leaveAll(userId);

  const leaving = new Call({ userId, instanceId: NO_INSTANCE });
  database.change(() => {
    status.setCustomStatus("", leaving);
    friendRequests.withdrawAll(leaving);
    applications.withdrawAll(leaving);
    profiles.clear(leaving);
    accounts.cancel(userId);
  });
  pushes.send(leaving.pushes);

  // Clients that are thrown out may try to come back, which nothing allows any more.
  sessions.endAll(userId);
  signatures.expireAll(userId);
  logIns.kick(userId, KickType.ADMINISTRATION);
  media.removeUser(userId);

  // A full disk brings the profile back, and with it the address of its picture.
  await database.saved();
  await avatars.removeAllOf(userId);
}
