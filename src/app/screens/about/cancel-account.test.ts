/*
 * Checks which service is asked to delete an account, and what is left in the browser afterwards.
 * Every test starts with alice logged in and a demonstration user noted in the storage; requests
 * end in page.accountService, and the messaging client comes from the mocked create. The settings
 * object is shared, so each test sets the demonstration address itself before it cancels.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { readSession, readSessionEnd } from "../../account/session.ts";
import { ensureImReady, watchKickOuts } from "../../messaging-login/index.ts";
import { settings } from "../../settings.ts";
import { ChatInTest, makeSession } from "../../testing/chat-in-test.ts";
import { cancelOwnAccount } from "./cancel-account.ts";

/**
 * vi.mock is moved above the imports, and its factory needs create by then, so create has to be
 * hoisted too.
 */
const create = vi.hoisted(() => vi.fn());
vi.mock("#messaging", async (importOriginal) => ({ ...(await importOriginal()), create }));

const DEMO_USER = "QEPKit-userInfo";
const OWN_ADDRESS = "/api/auth/cancel";
const DEMO_PATH = "/prod/base/v1/auth_users/user_delete";

let page: ChatInTest;

beforeEach(() => {
  page = new ChatInTest(makeSession("alice"));
  create.mockReturnValue(page.client.client);
  localStorage.setItem(DEMO_USER, JSON.stringify({ userId: "demo", token: "secret" }));
});

// Plain http is accepted only within this machine: demo.example without https falls back to the
// app's own service, while localhost is asked directly.
test.each([
  ["", OWN_ADDRESS],
  ["http://demo.example", OWN_ADDRESS],
  ["https://demo.example", `https://demo.example${DEMO_PATH}`],
  ["http://localhost:9", `http://localhost:9${DEMO_PATH}`],
])(
  "with the demonstration service at %j, %j is asked to delete the account",
  async (url, asked) => {
    Object.assign(settings, { demoAccountServiceUrl: url });
    await cancelOwnAccount();

    expect(page.accountService).toHaveBeenCalledOnce();
    const [address, { body }] = page.accountService.mock.lastCall as unknown as [URL, RequestInit];
    expect(String(address)).toBe(asked);
    // The noted user has no phone, so that field is left out, not sent empty.
    if (asked !== OWN_ADDRESS) expect(String(body)).toBe("userId=demo&token=secret");
    expect(readSession()).toBeUndefined();
    expect(localStorage.getItem(DEMO_USER)).toBeNull();
  },
);

test("who is thrown out before the answer comes doesn't read that the login is over", async () => {
  Object.assign(settings, { demoAccountServiceUrl: "" });
  watchKickOuts();
  void ensureImReady();
  await vi.advanceTimersByTimeAsync(1000);
  const refusal = () => Response.json({ ok: false, message: "未登录" }, { status: 401 });
  const cancel = async () => {
    // The kick-out comes at 100 ms and the answer at 500 ms, so the login ends while
    // cancelOwnAccount still waits.
    setTimeout(() => page.kickOut("REST_API_Kick"), 100);
    await new Promise((resolve) => setTimeout(resolve, 500));
    return Response.json({ ok: true, data: {} });
  };
  // The first request gets the slow success; whatever is asked after it is refused with 401, as
  // for an account that is gone.
  page.accountService.mockImplementation(async () => refusal()).mockImplementationOnce(cancel);
  const cancelled = cancelOwnAccount();
  // The clock moves only here. Awaiting the cancellation first would wait for an answer that never
  // comes.
  await vi.advanceTimersByTimeAsync(1000);
  await cancelled;

  expect(readSession()).toBeUndefined();
  expect(readSessionEnd()).toBeUndefined();
});

test("who is refused stays logged in", async () => {
  Object.assign(settings, { demoAccountServiceUrl: "" });
  // Without a demonstration address the app's own service is awaited, and its failure is thrown
  // before the storage is cleared or logOut is called.
  page.accountService.mockResolvedValue(
    Response.json({ ok: false, message: "服务异常，请稍后重试" }, { status: 500 }),
  );
  await expect(cancelOwnAccount()).rejects.toThrow("服务异常，请稍后重试");
  expect(readSession()).toBeDefined();
});
