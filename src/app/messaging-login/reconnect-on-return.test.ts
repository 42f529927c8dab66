// @vitest-environment happy-dom
import { QEPChatEngine } from "#chat-engine";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { clearSession, saveSession } from "../account/session.ts";
import { makeSession } from "../testing/chat-in-test.ts";
import { provideLoginScreen } from "./log-out.ts";
import { installImReconnect } from "./reconnect-on-return.ts";
import { ensureImReady } from "./recovery.ts";

vi.mock("./recovery.ts", () => ({ ensureImReady: vi.fn(() => Promise.resolve()) }));

beforeEach(() => {
  vi.useFakeTimers();
  installImReconnect();
  installImReconnect();
  saveSession(makeSession("alice"));
});

afterEach(() => {
  vi.mocked(ensureImReady).mockClear();
  clearSession();
  vi.useRealTimers();
});

function comeBack(): void {
  document.dispatchEvent(new Event("visibilitychange"));
  window.dispatchEvent(new Event("pageshow"));
}

test("several events of one return lead to one attempt, after the last", async () => {
  comeBack();
  await vi.advanceTimersByTimeAsync(700);
  window.dispatchEvent(new Event("online"));
  await vi.advanceTimersByTimeAsync(700);
  expect(ensureImReady).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  expect(ensureImReady).toHaveBeenCalledOnce();
});

test("a failed attempt is told in the log, and the next return tries again", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const failure = new Error("no network");
  vi.mocked(ensureImReady).mockRejectedValueOnce(failure);
  comeBack();
  await vi.advanceTimersByTimeAsync(800);
  expect(warn).toHaveBeenCalledWith("IM reconnect failed (pageshow)", failure);
  comeBack();
  await vi.advanceTimersByTimeAsync(800);
  expect(ensureImReady).toHaveBeenCalledTimes(2);
});

test("a user who has logged out in another tab is logged out here too", async () => {
  const openLoginScreen = vi.fn();
  provideLoginScreen(openLoginScreen);
  clearSession();
  comeBack();
  await vi.advanceTimersByTimeAsync(800);
  expect(openLoginScreen).not.toHaveBeenCalled();

  QEPChatEngine.getInstance().userID = "alice";
  comeBack();
  await vi.advanceTimersByTimeAsync(800);
  expect(openLoginScreen).toHaveBeenCalledOnce();
  expect(QEPChatEngine.getInstance().getMyUserID()).toBe("");
  expect(ensureImReady).not.toHaveBeenCalled();
});
