/*
 * Drives the bridge through the callbacks that the call core would use, with a hand-made messaging
 * client in place of a real one. Before each test the client, the engine module and the bridge are
 * made anew, and the client is there before the engine unless a test starts the module without it.
 * `ask` sends one operation and returns what its callback was told, and `tell` plays an event of
 * the client. The tests settle who may log the client in and out, the form of answers and
 * failures, and which events reach the core.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { type ChatInstance, EVENT, QSignaling, TYPES } from "#messaging";

import { startEngineModule } from "../testing/engine-module.ts";
import { JSKov } from "./chat-bridge.ts";

type Listener = (event: { name: string; data?: unknown }) => void;

/** A messaging client that remembers who listens. */
function createClient() {
  // Messaging and signaling listeners share this map, with one listener a name: a second one for
  // the same name replaces the first.
  const listeners = new Map<string, (event: { name: string; data?: unknown }) => void>();
  // The bridge hands over its methods unbound with itself as the context. Without the bind they
  // would lose `this`.
  const listen = (name: string, listener: Listener, context: unknown) =>
    void listeners.set(name, listener.bind(context));
  const forget = (name: string) => void listeners.delete(name);
  // The client starts out logged in as anna. An empty name means logged out, which also makes it
  // not ready.
  let user = "anna";
  const client = {
    use: vi.fn(),
    on: listen,
    off: forget,
    addSignalingListener: listen,
    removeSignalingListener: forget,
    getLoginUser: () => user,
    isReady: () => user !== "",
    login: vi.fn(async ({ userID }: { userID: string }) => {
      user = userID;
      return { code: 0, data: {} };
    }),
    logout: vi.fn(async () => {
      user = "";
    }),
    updateMyProfile: vi.fn(async () => ({ code: 0, data: {} })),
    getUserStatus: vi.fn(async () => ({ code: 0, data: { successUserList: [] } })),
    invite: vi.fn(async () => ({
      data: { message: { payload: { data: "the signal" } } },
      inviteID: "1",
    })),
    reject: vi.fn(async () => {
      // The code is the client's own and has to reach the callback unchanged.
      throw Object.assign(new Error("no such invitation"), { code: 8010 });
    }),
    // Truthy only for messages marked as signals, which is all that the bridge looks at.
    getSignalingInfo: ({ isSignal }: { isSignal?: boolean }) => isSignal && {},
  };
  const tell = (name: string, data?: unknown) => listeners.get(name)?.({ name, data });
  return { client, kov: client as unknown as ChatInstance, tell };
}

let messaging: ReturnType<typeof createClient>;
let engine: ReturnType<typeof startEngineModule>;
let bridge: JSKov;

beforeEach(() => {
  messaging = createClient();
  engine = startEngineModule(messaging.kov);
  // Comes after the module, because a new bridge reads the logger from it at once.
  bridge = new JSKov();
});

/**
 * Returns the success value, or the code and message as a list if there is none. A success of
 * null, as log-in gives, falls through to the absent failure and comes out as undefined. Either
 * way the callback must have been deleted exactly once.
 */
async function ask(name: string, parameters: unknown): Promise<unknown> {
  const callback = { onSuccess: vi.fn(), onError: vi.fn(), delete: vi.fn() };
  await bridge.callJS(name, JSON.stringify(parameters), callback);
  expect(callback.delete).toHaveBeenCalledOnce();
  return callback.onSuccess.mock.calls[0]?.[0] ?? callback.onError.mock.calls[0];
}

function logIn(userId = "anna"): Promise<unknown> {
  return ask("login", { sdkAppId: 1, userId, userSig: "secret signature", testEnv: false });
}

test("a client of the engine's own is logged in as the user who is wanted", async () => {
  // Started without a client, so the bridge has to create one and counts as its owner.
  engine = startEngineModule();
  engine.module.KOV.create = () => messaging.kov;
  await logIn("ben");
  await logIn("ben");

  expect(messaging.client.login).toHaveBeenCalledOnce();
  // The client began as anna, hence the one log-out. The second log-in as ben finds him there
  // already and adds nothing.
  expect(messaging.client.logout).toHaveBeenCalledOnce();
  expect(bridge.getLoginUser()).toBe("ben");
  // Log-in parameters are written to the debug log, so the signature must have been taken out
  // before.
  expect(JSON.stringify(engine.logger.debug.mock.calls)).not.toContain("secret signature");
});

test("who had the client before the engine alone logs it in and out", async () => {
  vi.useFakeTimers();
  await logIn();
  // Not awaited yet: it settles only once the fake clock has moved on by 2000 ms.
  const login = logIn("ben");
  await vi.advanceTimersByTimeAsync(2000);
  // The client still belongs to anna, and the bridge may not change that for a client it didn't
  // create, so the wait for ben runs out.
  expect(await login).toEqual([-1, "login timeout"]);
  await ask("logout", {});

  expect(messaging.client.login).not.toHaveBeenCalled();
  expect(messaging.client.logout).not.toHaveBeenCalled();
  // Logging out clears the engine module's client, so the operation is refused before it gets to
  // one.
  expect(await ask("getUserStatus", {})).toEqual([2024, "please login firstly"]);
  vi.useRealTimers();
});

test("a log-in ends without an answer when the client doesn't get ready", async () => {
  vi.useFakeTimers();
  messaging.client.isReady = () => false;
  const login = logIn();
  await vi.advanceTimersByTimeAsync(2000);

  expect(await login).toEqual([-1, "login timeout"]);
  vi.useRealTimers();
});

test("what others have answered to an invitation that has waited is heard too", async () => {
  const observer = { onJSEvent: vi.fn(), delete: vi.fn() };
  bridge.bindObserver(observer);
  // Wrapped so that two events arrive while the bridge is still adding its listeners. The
  // acceptance is heard only if its listener was added before the one for new invitations.
  const listen = messaging.client.addSignalingListener;
  messaging.client.addSignalingListener = (name, listener, context) => {
    listen(name, listener, context);
    if (name !== QSignaling.NEW_INVITATION_RECEIVED) return;

    messaging.tell(name, {});
    messaging.tell(QSignaling.INVITEE_ACCEPTED, {});
  };
  await logIn();

  const heard = observer.onJSEvent.mock.calls.map(([name]) => name);
  expect(heard).toEqual(["onNewInvitationReceived", "onInviteeAccepted"]);
});

test("operations get their parameters, and answer in the core's form", async () => {
  await logIn();

  // The list is a JSON text within the JSON parameters and must arrive at the client as a real
  // list.
  const status = await ask("getUserStatus", { userIDList: '["ben"]' });
  expect(messaging.client.getUserStatus).toHaveBeenCalledWith({ userIDList: ["ben"] });
  expect(status).toEqual({ response: '{"successUserList":[]}' });
  // An invitation answers with the bare text of its signal, whereas the status above is an object
  // and is written as JSON.
  expect(await ask("invite", { userID: "ben" })).toEqual({ response: "the signal" });
  expect(await ask("reject", { inviteID: "1" })).toEqual([8010, "no such invitation"]);
});

test("a new name leaves everything else in the profile alone", async () => {
  await logIn();
  await ask("updateMyProfile", { nick: "Anna" });

  expect(messaging.client.updateMyProfile).toHaveBeenCalledWith({ nick: "Anna" });
});

// Each row holds the client's event, its data, and the name and data expected at the core. An
// undefined name means that nothing is told: "connecting" has no counterpart there, and a plain
// text message is no signal.
test.each([
  [EVENT.KICKED_OUT, { type: TYPES.KICKED_OUT_MULT_DEVICE }, "onKickedOffline", {}],
  [EVENT.KICKED_OUT, { type: TYPES.KICKED_OUT_USERSIG_EXPIRED }, "onUserSigExpired", {}],
  [EVENT.NET_STATE_CHANGE, { state: TYPES.NET_STATE_CONNECTED }, "onConnectSuccess", {}],
  [EVENT.NET_STATE_CHANGE, { state: "connecting" }, undefined, undefined],
  [EVENT.MESSAGE_RECEIVED, [{ isSignal: true }], "onNewMessageReceived", '[{"isSignal":true}]'],
  [EVENT.MESSAGE_RECEIVED, [{ text: "Hello" }], undefined, undefined],
  [QSignaling.INVITEE_ACCEPTED, { invitee: "ben" }, "onInviteeAccepted", { invitee: "ben" }],
])("%s with %o reaches the core as %s", async (event, data, name, told) => {
  const observer = { onJSEvent: vi.fn(), delete: vi.fn() };
  bridge.bindObserver(observer);
  // The listeners are added during log-in, so an event played earlier would go unheard.
  await logIn();
  messaging.tell(event, data);

  // Compares the whole list of calls, so an additional event fails the test as well.
  expect(observer.onJSEvent.mock.calls).toEqual(name ? [[name, told]] : []);
});
