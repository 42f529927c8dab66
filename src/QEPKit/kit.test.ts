/*
 * Checks how the kit answers login news and how it registers components and plug-ins. QEPChatKit
 * and the global object are shared by the tests, so each uses names of its own or removes what it
 * added.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { KitConstants, QEPChatEngine, QEPLogin } from "#chat-engine";

import { QEPChatKit } from "./kit.ts";
import { QEPGlobal } from "./page/global.ts";

const { EVENT, EVENT_SUB_KEY } = KitConstants.QEPLogin;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

test("every login of the user logs the engine in, and no other news does", () => {
  const context = { SDKAppID: 1, userID: "lin", userSig: "sig", chat: undefined };
  vi.spyOn(QEPLogin.getInstance(), "getContext").mockReturnValue(context);
  const login = vi.spyOn(QEPChatEngine.getInstance(), "login").mockResolvedValue({});
  const { USER_LOGIN_SUCCESS, USER_KICKED_OFFLINE } = EVENT_SUB_KEY;
  // Two of the three notices are logins, so exactly two calls with the context are expected; being
  // kicked offline adds none.
  for (const subKey of [USER_LOGIN_SUCCESS, USER_KICKED_OFFLINE, USER_LOGIN_SUCCESS]) {
    QEPChatKit.onNotifyEvent(EVENT.LOGIN_STATE_CHANGED, subKey);
  }
  expect(login.mock.calls).toEqual([[context], [context]]);
});

test("add-ons find the app on the global object, where the page's element has the same name", () => {
  // Browsers expose elements with an ID through the prototype chain of the window, so an inherited
  // "app" imitates one. The kit must still set its own.
  const page = Object.getPrototypeOf(globalThis) as object;
  Object.defineProperty(page, "app", { value: "element", configurable: true, writable: true });
  const app = { component: vi.fn() };
  QEPChatKit.component("AppScreen", {}, app as never);
  expect(QEPGlobal.app).toBe(app);
  Reflect.deleteProperty(page, "app");
  Reflect.deleteProperty(QEPGlobal, "app");
});

test("a name is taken once, for components and for plug-ins", () => {
  const first = { name: "first" };
  const plugIn = vi.fn();

  QEPChatKit.component("Screen", first);
  QEPChatKit.component("Screen", { name: "second" });
  QEPChatKit.use("add-on", plugIn);
  QEPChatKit.use("add-on", plugIn);
  // An object that is no function is not kept as a plug-in.
  QEPChatKit.use("broken", {} as never);

  // The first component keeps its name, and the repeated plug-in has run once.
  expect(QEPChatKit.QEPComponents.Screen).toBe(first);
  expect(plugIn).toHaveBeenCalledTimes(1);
  expect(QEPChatKit.QEPPlugins.broken).toBeUndefined();
});
