import { beforeEach, expect, test, vi } from "vitest";

import { registerNativePush } from "./register-push.ts";

const { plugin } = vi.hoisted(() => ({
  plugin: { isAvailable: vi.fn(), registerPush: vi.fn() },
}));
vi.mock("@capacitor/core", () => ({ registerPlugin: () => plugin }));

beforeEach(() => {
  vi.stubGlobal("androidBridge", {});
  plugin.isAvailable.mockReset().mockResolvedValue({ ready: true });
  plugin.registerPush.mockReset().mockResolvedValue({ ok: true });
});

test("the logged-in user is registered, in the native shell only", async () => {
  await registerNativePush("alice");
  expect(plugin.registerPush).toHaveBeenCalledWith({ userID: "alice", sdkAppId: 1600000001 });

  vi.stubGlobal("androidBridge", undefined);
  await registerNativePush("alice");
  expect(plugin.isAvailable).toHaveBeenCalledOnce();
});

test("a plug-in that does not serve costs a line in the log, never the login", async () => {
  const info = vi.spyOn(console, "info").mockReturnValue();
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const fault = new Error("no such plug-in");

  plugin.isAvailable.mockResolvedValueOnce({ ready: false });
  await registerNativePush("alice");
  expect(info).toHaveBeenLastCalledWith("[native-push] standby:", "not_configured");

  plugin.registerPush.mockResolvedValueOnce({ ok: false, message: "no token" });
  await registerNativePush("alice");
  expect(info).toHaveBeenLastCalledWith("[native-push] register skipped:", "no token");

  plugin.isAvailable.mockRejectedValueOnce(fault);
  await registerNativePush("alice");
  expect(warn).toHaveBeenLastCalledWith("[native-push] register failed:", fault);
});
