/*
 * Drives the login bridge against a fake messaging client and checks when a login or log-out ends,
 * who hears of it and which credentials remain. Each test gets a new client, core and bridge, and
 * one listener collects the sub-keys it is told in `notices`. Time is faked, so a login that has
 * to wait for the client ends only when the test advances the clock.
 */
import { EVENT } from "#messaging";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

import { FakeChatClient } from "../testing/index.ts";
import { QEPCore } from "./core.ts";
import { KitConstants } from "./kit-constants.ts";
import { QEPLogin } from "./login-bridge.ts";

/**
 * The mock factory below runs before the imports, so the function it hands out has to be hoisted
 * with it.
 */
const create = vi.hoisted(() => vi.fn());
// Only `create` is replaced; `EVENT` and the other exports stay real.
vi.mock("#messaging", async (importOriginal) => ({ ...(await importOriginal()), create }));

const { LOGIN_STATE_CHANGED } = KitConstants.QEPLogin.EVENT;
const { USER_LOGIN_SUCCESS } = KitConstants.QEPLogin.EVENT_SUB_KEY;
const alice = { SDKAppID: 1, userID: "alice", userSig: "signature" };

let fake: FakeChatClient;
let core: QEPCore;
let login: QEPLogin;
let notices: string[];

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "log").mockReturnValue();
  fake = new FakeChatClient("", false);
  create.mockReset().mockReturnValue(fake.client);
  core = new QEPCore();
  login = new QEPLogin(core);
  notices = [];
  // Registered for the log-in alone, it still collects log-outs and kicks, because listeners with
  // any sub-key share one entry per event.
  core.registerEvent(LOGIN_STATE_CHANGED, USER_LOGIN_SUCCESS, {
    onNotifyEvent: (_event, subKey) => notices.push(subKey),
  });
});

afterEach(() => vi.useRealTimers());

describe("a login", () => {
  test("ends half a second after everybody has heard of it, also when a listener fails", async () => {
    const error = vi.spyOn(console, "error").mockReturnValue();
    const fault = new Error("fault");
    const failing = {
      onNotifyEvent: () => {
        throw fault;
      },
    };
    const last = { onNotifyEvent: vi.fn() };
    // The failing listener goes first, since listeners are called in the order of registration:
    // only then does the call of `last` prove that the loop survives the fault.
    core.registerEvent(LOGIN_STATE_CHANGED, USER_LOGIN_SUCCESS, failing);
    core.registerEvent(LOGIN_STATE_CHANGED, USER_LOGIN_SUCCESS, last);

    const caller = vi.fn();
    // Awaiting here would hang, because the 500 ms timer runs only when the clock is advanced
    // below.
    void login.login(alice).then(caller);
    await vi.advanceTimersByTimeAsync(1);
    expect(notices).toEqual([USER_LOGIN_SUCCESS]);
    expect(last.onNotifyEvent).toHaveBeenCalledOnce();
    expect(error).toHaveBeenCalledWith(expect.any(String), fault);

    // That makes 1 + 499 = 500 ms since the call. The wait is counted from the moment the client
    // is ready, so it takes one more millisecond to end.
    await vi.advanceTimersByTimeAsync(499);
    expect(caller).not.toHaveBeenCalled();
    expect(login.isLoggingIn()).toBe(true);
    await vi.advanceTimersByTimeAsync(1);
    expect(caller).toHaveBeenCalledOnce();
    expect(login.isLoggingIn()).toBe(false);
  });

  test("of a user who is logged in ends at once and is no news", async () => {
    fake.setReady(true);
    expect(await login.login(alice)).toMatchObject({ data: { repeatLogin: true } });
    expect(notices).toEqual([]);
  });

  test("fails with the client, or when the client is lost before it is ready", async () => {
    const refusal = new Error("refused");
    fake.fail("login", refusal);
    await expect(login.login(alice)).rejects.toBe(refusal);

    // The login is now answered, but without `repeatLogin`, so the bridge goes on to wait for the
    // client.
    fake.answer("login", {});
    const lost = login.login(alice);
    // Advancing by nothing still runs the pending promise steps. Until they have stored the
    // waiting login, a lost client would have nothing to reject.
    await vi.advanceTimersByTimeAsync(0);
    fake.emit(EVENT.SDK_NOT_READY);
    await expect(lost).rejects.toThrow("sdk not ready");
    expect(login.isLoggingIn()).toBe(false);
  });

  test("leaves one listener of each kind on the client, however often it runs", async () => {
    fake.setReady(true);
    await login.login(alice);
    await login.login(alice);
    expect(fake.listenerCount(EVENT.KICKED_OUT)).toBe(1);

    // Two kicks must give exactly two notices; a handler attached twice would give four. Any type
    // other than the expired signature counts as kicked offline.
    fake.emit(EVENT.KICKED_OUT, { type: "userSigExpired" });
    fake.emit(EVENT.KICKED_OUT, { type: "multipleDevice" });
    expect(notices).toEqual(["userSigExpired", "userKickedOffline"]);
  });

  test("reports the add-ons of the page", async () => {
    core.registerService("QEPTranslatePluginService", 1);
    core.registerService("QEPVoiceToTextPluginService", 1);
    fake.setReady(true);
    // The refused report must not fail the login, which does not wait for it.
    fake.fail("callExperimentalAPI", new Error("unknown"));
    await login.login(alice);
    // Two of the six add-ons are registered, so two reports go out, in the order of the bridge's
    // table. The bits are powers because a shift works on 32 bits: `1 << 38` would give 64.
    expect(fake.callsOf("callExperimentalAPI")).toEqual([
      ["isFeatureEnabledForStat", 2 ** 38],
      ["isFeatureEnabledForStat", 2 ** 39],
    ]);
  });
});

test("a slow log-out does not take the next user's credentials away", async () => {
  fake.setReady(true);
  await login.login(alice);
  const ending = fake.hold("logout");
  const loggedOut = login.logout();
  // The new credentials are stored before the login first waits, thus while the log-out of alice
  // is still unanswered.
  void login.login({ ...alice, userID: "bob" });
  ending[0].resolve();
  await loggedOut;
  expect(notices).toEqual(["userLogoutSuccess"]);
  expect(login.getContext().userID).toBe("bob");

  const bobLoggedOut = login.logout();
  ending[1].resolve();
  await bobLoggedOut;
  // A log-out clears the user but keeps the client, unlike `destroy`.
  expect(login.getContext()).toMatchObject({ userID: "", userSig: "", chat: fake.client });
});

test("everybody hears of a log-out at once and once, whatever the service says", async () => {
  fake.setReady(true);
  await login.login(alice);
  fake.fail("logout", new Error("no network"));
  const loggedOut = login.logout();
  // Checked without awaiting: the notice goes out before the service has answered, so its refusal
  // cannot hold it back.
  expect(notices).toEqual(["userLogoutSuccess"]);
  await expect(loggedOut).rejects.toThrow("no network");

  login.forgetUser();
  expect(notices).toHaveLength(1);
});

test.each([
  ["vue3", undefined, "30"],
  ["vue3", {}, "32"],
  ["native", {}, "38"],
  ["native", undefined, "38"],
  ["other", {}, "other"],
  [undefined, undefined, undefined],
])("the framework %s with the host %o is the scene %s", (framework, host, scene) => {
  // An empty object is enough, as only the presence of the global is tested, not its content.
  if (host) vi.stubGlobal("uni", host);
  expect(login.getStatScene(framework)).toBe(scene);
});
