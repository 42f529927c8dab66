/*
 * Runs the account functions, the stored session and the route guard together, with only `fetch`
 * and the page's storage replaced. A test queues the service's answer, calls a function, and then
 * looks at the request that went out and at the session left in storage. Storage and queued
 * answers start afresh before each test, so no login carries over.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";

import { stubPageStorage } from "../testing/page-storage.ts";
import { AccountError } from "./account-client.ts";
import {
  canInteractWith,
  loginAccount,
  refreshUserSig,
  registerAccount,
  uploadAvatar,
} from "./account-service.ts";
import { guardRoute } from "./route-guard.ts";
import { clearSession, hasValidSession, readSession, saveSession } from "./session.ts";

const session = {
  userID: "alice",
  userSig: "signature",
  SDKAppID: 1600000001,
  expire: "2999-01-01T00:00:00Z",
  username: "alice",
  token: "token",
};

const fetch = vi.fn<typeof globalThis.fetch>();

beforeEach(() => {
  stubPageStorage();
  fetch.mockReset();
  vi.stubGlobal("fetch", fetch);
});

/**
 * Queues one answer for one request. A string goes out as it is, which allows a body that is not
 * JSON.
 */
function answer(body: unknown, status = 200): void {
  const text = typeof body === "string" ? body : JSON.stringify(body);
  fetch.mockResolvedValueOnce(new Response(text, { status }));
}

/**
 * Passing the headers through `Headers` turns their names into lower case, so expectations must
 * spell them that way.
 */
function lastRequest() {
  const [address, { headers, body, ...options } = {}] = fetch.mock.lastCall!;
  return { address, headers: Object.fromEntries(new Headers(headers)), body, ...options };
}

test("a new account's session is stored whole", async () => {
  answer({ ok: true, data: session });
  // The leading blank in the password has to reach the service unchanged, as the request body
  // below shows.
  expect(await registerAccount("alice", "Alice", " secret")).toEqual(session);
  expect(readSession()).toEqual(session);
  expect(JSON.parse(lastRequest().body as string)).toEqual({
    username: "alice",
    password: " secret",
    nickname: "Alice",
  });
});

// An answer is a refusal when its body is a readable envelope and the status is below 500. So the
// 200 without data counts as one, while the 500 does not, though its own text is still shown.
test.each([
  [
    "a refusal's own text",
    { ok: false, message: "用户名或密码错误" },
    401,
    "用户名或密码错误",
    true,
  ],
  ["a success without data", { ok: true, data: null }, 200, "请求失败", true],
  ["a gateway's page", "<html>", 502, "网络错误，请稍后重试", false],
  ["a fault of the service", { ok: false, message: "服务异常" }, 500, "服务异常", false],
])("%s is told and leaves the stored session alone", async (_, body, status, text, isRefusal) => {
  saveSession(session);
  answer(body, status);
  const error = await loginAccount("bob", "secret!").catch((thrown: unknown) => thrown);
  expect(error).toEqual(new AccountError(text, isRefusal));
  expect(error).toMatchObject({ isRefusal });
  expect(readSession()).toEqual(session);
});

test("a lost network is told without anything of the request", async () => {
  // The cause holds the password on purpose: the error that reaches the caller must be a new one
  // that doesn't pass it on.
  fetch.mockRejectedValueOnce(new TypeError("fetch failed", { cause: "secret!" }));
  const error = await loginAccount("bob", "secret!").catch((thrown: unknown) => thrown);
  expect(error).toEqual(new AccountError("网络错误，请稍后重试", false));
  expect((error as Error).cause).toBeUndefined();
});

describe("renewing the signature", () => {
  const renewed = { ...session, userSig: "newer" };

  test("stores the new session", async () => {
    saveSession(session);
    answer({ ok: true, data: renewed });
    await refreshUserSig();
    expect(readSession()).toEqual(renewed);
    // The comparison covers all headers, so it also proves that a request without a body names no
    // content type.
    expect(lastRequest().headers).toEqual({
      "accept-language": "zh-CN",
      authorization: "Bearer token",
    });
  });

  // The last case has the right user but another token: comparing user IDs alone would overwrite
  // the newer login.
  test.each([
    ["nobody", undefined],
    ["somebody else", { ...session, userID: "bob", token: "other" }],
    ["the same user in a new session", { ...session, token: "other" }],
  ])("does not bring a session back when %s is logged in by then", async (_, present) => {
    saveSession(session);
    // The session changes while the request is under way, after `refreshUserSig` has read the old
    // token and before it checks the storage again.
    fetch.mockImplementationOnce(async () => {
      clearSession();
      if (present) saveSession(present);
      return Response.json({ ok: true, data: renewed });
    });
    await expect(refreshUserSig()).rejects.toThrow("未登录");
    expect(readSession()).toEqual(present);
  });
});

test("a picture travels as a form whose header the browser writes", async () => {
  saveSession(session);
  answer({ ok: true, data: { avatar: "http://files.localhost/1.png" } });
  const picture = new File(["picture"], "me.png");
  expect(await uploadAvatar(picture)).toBe("http://files.localhost/1.png");
  const { headers, body } = lastRequest();
  // A content type set by hand would lack the boundary, and the service could not take the form
  // apart.
  expect(headers).not.toHaveProperty("content-type");
  expect((body as FormData).get("avatar")).toEqual(picture);
});

test("two people may talk only when the service says so", async () => {
  saveSession(session);
  // An empty ID is turned down before any request, so no answer is queued for it.
  expect(await canInteractWith("")).toBe(false);
  expect(fetch).not.toHaveBeenCalled();

  answer({ ok: true, data: { allowed: true } });
  // The slash must be escaped, or the ID would split into two parts of the path.
  expect(await canInteractWith("a/b c")).toBe(true);
  expect(lastRequest()).toMatchObject({
    address: "/api/permission/interact/a%2Fb%20c",
    method: "GET",
  });

  answer({ ok: true, data: { allowed: false } });
  expect(await canInteractWith("bob")).toBe(false);
  // A lost network is no refusal, so it has to be thrown instead of being taken for a "no".
  fetch.mockRejectedValueOnce(new TypeError());
  await expect(canInteractWith("bob")).rejects.toThrow("网络错误");
});

// The end itself no longer belongs to the session, and a missing end counts as over. The guard
// must agree both ways: a valid session is sent from login to home, any other from home to login.
test.each([
  ["a later text", "2026-01-01T00:00:01Z", true],
  ["later milliseconds", Date.parse("2026-01-01T00:00:01Z"), true],
  ["this very moment", "2026-01-01T00:00:00Z", false],
  ["no time", undefined, false],
])("a session that ends at %s", (_, expire, isValid) => {
  vi.useFakeTimers({ now: Date.parse("2026-01-01T00:00:00Z") });
  saveSession({ ...session, expire: expire as string });
  expect(hasValidSession()).toBe(isValid);
  expect(guardRoute("login")).toBe(isValid ? "home" : true);
  expect(guardRoute("home")).toBe(isValid ? true : "login");
  vi.useRealTimers();
});

test("a stored text that is no session counts as none", () => {
  // Written directly, since `saveSession` can only produce well-formed JSON.
  localStorage.setItem("zorvik_session", "{broken");
  expect(readSession()).toBeUndefined();
  expect(guardRoute("register")).toBe(true);
});
