/*
 * Checks the core kit through its public calls: sharing between bundles, services by name,
 * extension items and events. Each test gets freshly loaded modules, with `core` created before
 * the `login` that is built on it. Loading the modules again within a test plays a second bundle
 * on the same page, while listeners and services are mocks whose calls show what got through.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";

import { FakeChatClient } from "../testing/index.ts";
import type { QEPCore } from "./core.ts";
import { KitConstants } from "./kit-constants.ts";
import type { QEPLogin } from "./login-bridge.ts";

const { EVENT, EVENT_SUB_KEY } = KitConstants.QEPLogin;

let core: QEPCore;
let login: QEPLogin;

beforeEach(async () => {
  // The instance is a static field of the module, so only a module loaded anew starts without one.
  vi.resetModules();
  vi.stubGlobal("window", {});
  vi.spyOn(console, "log").mockReturnValue();
  const bundle = await loadBundle();
  core = bundle.QEPCore.getInstance();
  login = bundle.QEPLogin.getInstance(core);
});

/**
 * The static imports of these two classes are types only, so the modules run here, after the
 * reset.
 */
async function loadBundle() {
  const { QEPCore } = await import("./core.ts");
  const { QEPLogin } = await import("./login-bridge.ts");
  return { QEPCore, QEPLogin };
}

test("bundles of one page share the first one's core kit and login bridge", async () => {
  // Without this the imports would return the cached modules, and the same instances would prove
  // nothing about sharing through the page.
  vi.resetModules();
  const second = await loadBundle();

  expect(second.QEPCore.getInstance()).toBe(core);
  expect(second.QEPLogin.getInstance()).toBe(login);
});

describe("services", () => {
  test("the first one of a name stays and answers calls", () => {
    const callback = vi.fn();
    const first = { onCall: vi.fn(() => "answer") };
    core.registerService("contacts", first);
    core.registerService("contacts", { onCall: vi.fn() });

    const call = { serviceName: "contacts", method: "select", params: { count: 1 }, callback };
    expect(core.callService(call)).toBe("answer");
    // The call object is taken apart: `onCall` gets the method, the params and the callback as
    // separate arguments.
    expect(first.onCall).toHaveBeenCalledWith("select", { count: 1 }, callback);
  });

  test("a name that nothing has registered answers nothing", () => {
    core.registerService("contacts", 1);
    core.unregisterService("contacts");
    expect(core.callService({ serviceName: "contacts", method: "select" })).toBeUndefined();
  });
});

test("extension items come in the order of their providers, each asked once", () => {
  const provider = (name: string) => ({
    onGetExtension: () => [
      { weight: 0, text: name, icon: "", data: { name }, listener: { onClicked: vi.fn() } },
    ],
  });
  const [call, search] = [provider("call"), provider("search")];
  const names = () => core.getExtensionList("toolbar", { chat: 1 }).map((item) => item.text);

  expect(names()).toEqual([]);
  // `call` is registered twice but gives one item. All weights are 0, so the expected order is
  // that of registration alone.
  for (const entry of [call, search, call]) core.registerExtension("toolbar", entry);
  expect(names()).toEqual(["call", "search"]);
  core.unregisterExtension("toolbar", call);
  expect(names()).toEqual(["search"]);
});

describe("events", () => {
  test("a listener with a sub-key hears every notice of its event that carries one", () => {
    const withSubKey = { onNotifyEvent: vi.fn() };
    const without = { onNotifyEvent: vi.fn() };
    // The sub-key counts only as present or empty: "changed" also hears "reset", while the
    // listener with the empty one hears just the notice without a sub-key.
    core.registerEvent("theme", "changed", withSubKey);
    core.registerEvent("theme", "", without);

    core.notifyEvent("theme", "reset", { dark: true });
    core.notifyEvent("theme", "");
    core.notifyEvent("chat", "changed");
    expect(withSubKey.onNotifyEvent.mock.calls).toEqual([["theme", "reset", { dark: true }]]);
    expect(without.onNotifyEvent.mock.calls).toEqual([["theme", "", undefined]]);

    // Removal goes by the same rule, so "anything" removes the listener registered under
    // "changed", and its count stays at 1.
    core.unregisterEvent("theme", "anything", withSubKey);
    core.notifyEvent("theme", "changed");
    expect(withSubKey.onNotifyEvent).toHaveBeenCalledTimes(1);
  });

  test.each([
    [true, 1],
    [false, 0],
  ])("a late listener for the login, client ready: %s, is told %i times", (isReady, times) => {
    const { client } = new FakeChatClient("alice", isReady);
    // The core asks this same shared login for its context whenever it needs to know if the client
    // is ready, so a spy on the instance is enough.
    vi.spyOn(login, "getContext").mockReturnValue({
      chat: client,
      SDKAppID: 1,
      userID: "alice",
      userSig: "",
    });
    const listener = { onNotifyEvent: vi.fn() };

    core.registerEvent(EVENT.LOGIN_STATE_CHANGED, EVENT_SUB_KEY.USER_LOGIN_SUCCESS, listener);
    // A repeated registration must not tell the listener again: with a ready client the count
    // stays at 1.
    core.registerEvent(EVENT.LOGIN_STATE_CHANGED, EVENT_SUB_KEY.USER_LOGIN_SUCCESS, listener);
    expect(listener.onNotifyEvent).toHaveBeenCalledTimes(times);
  });
});
