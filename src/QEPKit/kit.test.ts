import { beforeEach, expect, test, vi } from "vitest";

import {
  KitConstants,
  QEPChatEngine,
  QEPConversationService,
  QEPLogin,
  QEPStore,
} from "#chat-engine";

import { QEPChatKit } from "./kit.ts";

const { EVENT, EVENT_SUB_KEY } = KitConstants.QEPLogin;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

test("a login that replaces a lost one opens the same user's chat again", async () => {
  const login = vi.spyOn(QEPChatEngine.getInstance(), "login").mockResolvedValue({} as never);
  const open = vi
    .spyOn(QEPConversationService.getInstance(), "switchConversation")
    .mockResolvedValue({} as never);
  const logIn = async (userID: string) => {
    const context = { SDKAppID: 1, userID, userSig: "sig", chat: undefined };
    vi.spyOn(QEPLogin.getInstance(), "getContext").mockReturnValue(context as never);
    QEPChatKit.onNotifyEvent(EVENT.LOGIN_STATE_CHANGED, EVENT_SUB_KEY.USER_LOGIN_SUCCESS);
    await vi.waitFor(() => expect(login).toHaveResolved());
  };

  await logIn("lin");
  QEPStore.getInstance().update("conversation", "currentConversationID", "C2Czoe");
  await logIn("lin");
  expect(open).toHaveBeenCalledExactlyOnceWith("C2Czoe");

  await logIn("somebody-else");
  QEPChatKit.onNotifyEvent(EVENT.LOGIN_STATE_CHANGED, EVENT_SUB_KEY.USER_KICKED_OFFLINE);
  expect(login).toHaveBeenCalledTimes(3);
  expect(open).toHaveBeenCalledTimes(1);
});

test("a name is taken once, for components and for plug-ins", () => {
  const first = { name: "first" };
  const plugIn = vi.fn();

  QEPChatKit.component("Screen", first);
  QEPChatKit.component("Screen", { name: "second" });
  QEPChatKit.use("add-on", plugIn);
  QEPChatKit.use("add-on", plugIn);
  QEPChatKit.use("broken", {} as never);

  expect(QEPChatKit.QEPComponents.Screen).toBe(first);
  expect(plugIn).toHaveBeenCalledTimes(1);
  expect(QEPChatKit.QEPPlugins.broken).toBeUndefined();
});
