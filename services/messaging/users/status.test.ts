/*
 * Checks that a client which was away learns of a status change that it missed. Fake timers let
 * the delays of the status service pass at once, and simple connections without a network collect
 * what is pushed.
 */
import { UserStatus, type PushItem } from "#messaging/protocol";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { OutgoingFrame } from "../frame.ts";
import { createTestMessaging, type TestMessaging } from "../../testing/test-messaging.ts";

let messaging: TestMessaging;
beforeEach(() => {
  vi.useFakeTimers();
  messaging = createTestMessaging("anna", "ben");
});
afterEach(() => {
  // Pending delays are fake timers, so they are cleared before the real ones return.
  messaging.status.stop();
  vi.useRealTimers();
});

/** A logged-in client that notes what it is told. */
function enter(userId: string) {
  const items: PushItem[] = [];
  const connection = {
    send: (frame: OutgoingFrame) => items.push(...JSON.parse(frame.asText()).body.EventArray),
    close: () => {},
  };
  const { instance } = messaging.logIns.create(
    { userId, clientId: userId, platform: 1, expiresAt: 4_000_000_000 },
    connection,
  );
  messaging.logIns.connect(instance, connection);
  return { instance, connection, items };
}

it("tells a client that is back who went away in the meantime", async () => {
  const anna = enter("anna");
  const ben = enter("ben");
  messaging.commands.run(
    "im_open_status.ws_status_subscribe",
    { To_Account: ["ben"] },
    anna.instance,
  );

  // Anna's own connection goes first, so the news that Ben is offline, due after five seconds,
  // finds her away.
  messaging.logIns.disconnect(anna.instance, anna.connection);
  messaging.logIns.disconnect(ben.instance, ben.connection);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(anna.items).toEqual([]);

  messaging.logIns.connect(anna.instance, anna.connection);
  messaging.status.handleLogIn(anna.instance);
  // Longer than the five seconds that handleLogIn waits before it tells anything.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(anna.items).toMatchObject([
    { UserStatusList: [{ To_Account: "ben", Status: UserStatus.USER_STATUS_OFFLINE }] },
  ]);
});
