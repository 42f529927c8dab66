import { inspect } from "node:util";
import { QEPChatEngine, QEPLogin, QEPStore } from "#chat-engine";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

import { readSession, readSessionEnd, saveSession } from "../account/session.ts";
import { ChatInTest, makeSession, noNetwork } from "../testing/chat-in-test.ts";
import {
  ensureImReady,
  logInForHome,
  logOut,
  provideLoginScreen,
  requireImReady,
  startHome,
  watchKickOuts,
} from "./index.ts";
import { loginImShared, loginImWithRetry } from "./login.ts";
import { isImReady } from "./readiness.ts";
import { isRepeatLoginError } from "./repeat-login.ts";

const create = vi.hoisted(() => vi.fn());
vi.mock("#messaging", async (importOriginal) => ({ ...(await importOriginal()), create }));

const MINUTE = 60_000;
const alice = makeSession("alice");
const bob = makeSession("bob");
const refused = Object.assign(new Error("refused"), { code: 70100 });

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const openLoginScreen = vi.fn();
provideLoginScreen(openLoginScreen);

let chat: ChatInTest;

beforeEach(() => {
  chat = new ChatInTest(alice);
  create.mockReturnValue(chat.client.client);
  openLoginScreen.mockReset();
});

afterEach(async () => {
  await logOut();
  await vi.runAllTimersAsync();
  vi.useRealTimers();
});

/** How long the page's clock ran until the work ended. */
async function measure(work: Promise<unknown>): Promise<number> {
  const startTime = Date.now();
  let endTime: number | undefined;
  const end = () => (endTime = Date.now());
  work.then(end, end);
  while (endTime === undefined) await vi.advanceTimersByTimeAsync(10);
  return endTime - startTime;
}

describe("home opens", () => {
  test("at once when the login works", async () => {
    expect(await measure(logInForHome(alice))).toBeLessThanOrEqual(10);
    expect(isImReady()).toBe(true);
  });

  test("soon when the network is slow, and the login goes on", async () => {
    const logins = chat.holdLogins();
    expect(await measure(logInForHome(alice))).toBeLessThanOrEqual(700);
    void startHome();
    await vi.advanceTimersByTimeAsync(MINUTE);
    expect(logins).toHaveLength(1);
    expect(readSession()).toEqual(alice);
  });

  test("not when the login is refused", async () => {
    chat.client.fail("login", refused);
    await expect(logInForHome(alice)).rejects.toBe(refused);
  });
});

test("everybody who needs a login waits for the same one", async () => {
  const all = Promise.all([loginImShared(alice), ensureImReady(), requireImReady(), startHome()]);
  await measure(all);
  await all;
  expect(chat.logins).toEqual([alice.userSig]);
  expect(await measure(ensureImReady())).toBe(0);
});

test("a signature that has run out is renewed on the way", async () => {
  chat.client.fail("login", Object.assign(new Error(), { code: 70001 }));
  chat.accountService.mockImplementationOnce(async () => {
    chat.client.resume("login");
    return Response.json({
      ok: true,
      data: makeSession("alice", { userSig: "renewed signature" }),
    });
  });
  await measure(ensureImReady());
  expect(chat.logins).toEqual([alice.userSig, "renewed signature"]);
});

describe("trying again", () => {
  test("ends with the last failure", async () => {
    chat.client.fail("login", refused);
    const login = loginImWithRetry(alice);
    login.catch(() => {});
    expect(await measure(login)).toBe(5 * 1200);
    await expect(login).rejects.toBe(refused);
    expect(chat.logins).toHaveLength(6);
  });

  test("is no use when the client is logged in already", async () => {
    chat.client.fail("login", { data: { repeatLogin: true } });
    await measure(loginImWithRetry(alice));
    expect(chat.logins).toHaveLength(1);
  });
});

describe("a session", () => {
  test("outlives a night without a network", async () => {
    chat.client.fail("login", noNetwork);
    chat.accountService.mockRejectedValue(new TypeError("fetch failed"));
    const home = startHome();
    await vi.advanceTimersByTimeAsync(60 * MINUTE);
    expect(readSession()).toEqual(alice);
    expect(openLoginScreen).not.toHaveBeenCalled();

    chat.client.resume("login");
    expect(await measure(home)).toBeLessThan(3000);
    expect(isImReady()).toBe(true);
  });

  test("ends at once when the account service refuses to renew it", async () => {
    chat.client.fail("login", refused);
    chat.accountService.mockImplementation(async () =>
      Response.json({ ok: false, message: "登录已过期，请重新登录" }, { status: 401 }),
    );
    expect(await measure(startHome())).toBe(0);
    expect(readSession()).toBeUndefined();
    expect(readSessionEnd()).toBe("refused");
    expect(openLoginScreen).toHaveBeenCalledOnce();
  });

  test("ends when the messaging service keeps refusing it", async () => {
    chat.client.fail("login", refused);
    expect(await measure(startHome())).toBe(7 * 1500);
    expect(readSession()).toBeUndefined();
  });

  test("is left alone by work for the one before it", async () => {
    chat.client.fail("login", refused);
    const home = startHome();
    await vi.advanceTimersByTimeAsync(1000);
    saveSession(bob);
    await measure(home);
    expect(readSession()).toEqual(bob);
    expect(openLoginScreen).not.toHaveBeenCalled();
  });
});

describe("somebody else in the same page", () => {
  beforeEach(async () => {
    await measure(loginImShared(alice));
    store.update("conversation", "currentConversationID", "C2Ccarol");
  });

  test.each(["after a log-out", "after an expired session"])("sees nothing, %s", async (how) => {
    const heard = vi.fn();
    store.watch("conversation", { currentConversationID: heard });
    if (how === "after a log-out") await logOut();
    saveSession(bob);
    await measure(loginImShared(bob));
    expect(heard).toHaveBeenLastCalledWith("");
    expect(chat.client.callsOf("logout")).toHaveLength(1);
    expect(engine.getMyUserID()).toBe("bob");
    expect(isImReady("alice")).toBe(false);
    store.unwatch("conversation", { currentConversationID: heard });
  });

  test("need not wait for a log-out that gets no answer, nor see the chats meanwhile", async () => {
    const logouts = chat.client.hold("logout");
    void logOut();
    await vi.advanceTimersByTimeAsync(0);
    expect(openLoginScreen).toHaveBeenCalledOnce();
    expect(readSession()).toBeUndefined();
    expect(store.getData("conversation", "currentConversationID")).toBe("");

    saveSession(bob);
    expect(await measure(logInForHome(bob))).toBeLessThanOrEqual(700);
    expect(isImReady()).toBe(false);
    chat.client.resume("logout");
    for (const { resolve } of logouts) {
      chat.client.setReady(false);
      resolve();
    }
    await vi.advanceTimersByTimeAsync(1000);
    expect(isImReady("bob")).toBe(true);
  });
});

test("a login that is still under way ends with its session", async () => {
  chat.holdLogins();
  const home = startHome();
  await vi.advanceTimersByTimeAsync(1000);
  await logOut();
  await home;
  expect(chat.client.callsOf("destroy")).toHaveLength(1);

  saveSession(bob);
  loginImShared(bob).catch(() => {});
  await vi.advanceTimersByTimeAsync(0);
  expect(chat.logins).toEqual([alice.userSig, bob.userSig]);
});

describe("a kick-out", () => {
  beforeEach(async () => {
    watchKickOuts();
    await measure(loginImShared(alice));
  });

  test("is answered with a new signature, and the open chat goes on", async () => {
    store.update("conversation", "currentConversationID", "C2Ccarol");
    chat.kickOut("userSigExpired");
    await vi.advanceTimersByTimeAsync(1000);
    expect(chat.logins).toEqual([alice.userSig, "renewed signature"]);
    expect(store.getData("conversation", "currentConversationID")).toBe("C2Ccarol");
    expect(openLoginScreen).not.toHaveBeenCalled();
  });

  test.each([
    ["multipleDevice", 59, "multipleDevice", "gives way"],
    ["multipleDevice", 61, "multipleAccount", "logs in"],
    ["multipleDevice", 59, "REST_API_Kick", "logs in"],
    ["userSigExpired", 59, "multipleDevice", "logs in"],
  ])(
    "of type %s, and %i s later of type %s: the page %s",
    async (first, seconds, type, outcome) => {
      chat.kickOut(first);
      await vi.advanceTimersByTimeAsync(600);
      await vi.advanceTimersByTimeAsync(seconds * 1000);
      chat.kickOut(type);
      await vi.advanceTimersByTimeAsync(1000);
      expect(isImReady("alice")).toBe(outcome === "logs in");
      expect(openLoginScreen).toHaveBeenCalledTimes(outcome === "gives way" ? 1 : 0);
      expect(readSessionEnd()).toBe(outcome === "gives way" ? "replaced" : undefined);
    },
  );
});

test("a recovery that fails logs no secret", async () => {
  await measure(loginImShared(alice));
  chat.accountService.mockRejectedValue(new TypeError("fetch failed", { cause: alice }));
  watchKickOuts();
  chat.kickOut("userSigExpired");
  await vi.advanceTimersByTimeAsync(1000);
  expect(console.warn).toHaveBeenCalled();
  expect(inspect(vi.mocked(console.warn).mock.calls, { depth: 9 })).not.toContain(alice.token);
});

test("a wait for what nobody works on ends at once", async () => {
  chat.client.fail("login", refused);
  const required = requireImReady(25_000);
  required.catch(() => {});
  expect(await measure(required)).toBeLessThanOrEqual(100);
  await expect(required).rejects.toThrow();
});

test.each([
  ["nothing chosen", null, [[{ displayOnlineStatus: true }]]],
  ["switched off", "false", []],
])("the display of online states after a login, %s", async (_, stored, calls) => {
  if (stored) localStorage.setItem("chat_engine_displayOnlineStatus", stored);
  await measure(loginImShared(alice));
  expect(vi.mocked(engine.QEPUser.switchUserStatus).mock.calls).toEqual(calls);
});

test.each([
  [{ code: 2025 }, true],
  [{ errorCode: 2025 }, true],
  [{ code: 1, errorCode: 2025 }, false],
  [{ data: { repeatLogin: true } }, true],
  [new Error("RepeatedLogin: try later"), true],
  [new Error("login failed. error: {'code' : 2025}"), true],
  [new Error("repeat the login"), false],
  [undefined, false],
])("%o is a repeated login: %s", (error, expected) => {
  expect(isRepeatLoginError(error)).toBe(expected);
});

test.each(["logged in", "thrown out"])(
  "the bridge keeps no credentials of somebody who leaves while %s",
  async (state) => {
    await measure(loginImShared(alice));
    if (state === "thrown out") chat.client.setReady(false);
    chat.client.answer("getLoginUser", () => (state === "thrown out" ? "" : "alice"));
    await logOut();
    expect(QEPLogin.getInstance().getContext()).toMatchObject({ userID: "", userSig: "" });
  },
);
