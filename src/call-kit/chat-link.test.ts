/*
 * Drives ChatCombine through the chat core's events, toolbar extensions and service calls, with a
 * mocked call service behind it. One instance serves all tests, and a service it has loaded stays
 * loaded, so the test that counts one load must be the first that loads anything. Fake timers
 * control the quiet time after a log-in and the pauses between tries.
 */
import { KitConstants, QEPCore, QEPLogin } from "#chat-engine";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCombine } from "./chat-link.ts";
import type { CallService } from "./service/call-service.ts";

const { QEPCalling, QEPChat, QEPLogin: Login } = KitConstants;
const core = QEPCore.getInstance();
/**
 * Has just the members that ChatCombine touches, hence the cast where load hands it out.
 */
const service = {
  init: vi.fn<CallService["init"]>(),
  calls: vi.fn<CallService["calls"]>(),
  handleLogout: vi.fn<CallService["handleLogout"]>(),
  settings: { setLogLevel: vi.fn<CallService["settings"]["setLogLevel"]>() },
};
const load = vi.fn<() => Promise<CallService>>();
const tellNotReady = vi.fn();
// Built for its side effect: the constructor registers the instance with the core, through which
// the tests reach it.
new ChatCombine(load, tellNotReady);

/**
 * logIn throws before it loads anything unless chat and userID are truthy; for chat an empty
 * object is enough.
 */
const context = { chat: {}, SDKAppID: 1, userID: "anna", userSig: "signature" };
const tell = (subKey: string) => core.notifyEvent(Login.EVENT.LOGIN_STATE_CHANGED, subKey);
const toolbarItems = (params?: object) =>
  core.getExtensionList(QEPChat.EXTENSION.INPUT_MORE.EXT_ID, params);

beforeEach(() => {
  vi.useFakeTimers();
  // Drops the recorded calls, so that the counts in each test start at zero.
  vi.clearAllMocks();
  load.mockResolvedValue(service as unknown as CallService);
  vi.spyOn(QEPLogin.getInstance(), "getContext").mockReturnValue(context as never);
});

afterEach(async () => {
  tell(Login.EVENT_SUB_KEY.USER_LOGOUT_SUCCESS);
  // Whatever a test left waiting runs on the fake clock before the real one returns.
  await vi.runAllTimersAsync();
  vi.useRealTimers();
});

// The filters count only without a chatType: GROUP with filterVideo still offers both calls.
// Without params there are no buttons.
test.each([
  [undefined, []],
  [{ chatType: "C2C" }, ["voiceCall", "videoCall"]],
  [{ chatType: "GROUP", filterVideo: true }, ["voiceCall", "videoCall"]],
  [{ chatType: "customerService" }, []],
  [{ chatType: "room" }, []],
  [{ filterVideo: true }, ["voiceCall"]],
  [{ filterVoice: true }, ["videoCall"]],
])("a chat with %j offers the calls %j", (params, names) => {
  expect(toolbarItems(params).map(({ data }) => data.name)).toEqual(names);
});

test("calls are made ready once the page has time, again with a new signature, and end with the log-out", async () => {
  tell(Login.EVENT_SUB_KEY.USER_LOGIN_SUCCESS);
  // Half of the 2000 ms quiet time, so nothing may have been loaded yet.
  await vi.advanceTimersByTimeAsync(1000);
  expect(load).not.toHaveBeenCalled();
  await vi.runAllTimersAsync();
  expect(service.init).toHaveBeenCalledWith(
    expect.objectContaining({ userID: "anna", userSig: "signature", sdkAppID: 1, component: 15 }),
  );

  // A repeated log-in drops the ready service but keeps the loaded one, which makes two inits and
  // one load.
  tell(Login.EVENT_SUB_KEY.USER_LOGIN_SUCCESS);
  await vi.runAllTimersAsync();
  tell(Login.EVENT_SUB_KEY.USER_LOGOUT_SUCCESS);
  await vi.runAllTimersAsync();
  expect(load).toHaveBeenCalledTimes(1);
  expect(service.init).toHaveBeenCalledTimes(2);
  expect(service.handleLogout).toHaveBeenCalledTimes(1);
});

test("what can't be loaded or logged in is tried until it works", async () => {
  load.mockRejectedValueOnce(new Error("no network"));
  service.init.mockRejectedValueOnce(new Error("no answer"));
  tell(Login.EVENT_SUB_KEY.USER_LOGIN_SUCCESS);
  await vi.runAllTimersAsync();
  expect(service.init).toHaveBeenCalledTimes(2);
});

test("a press on a button calls at once, and others call through the service", async () => {
  const video = toolbarItems({ chatType: "C2C" })[1]!;
  await video.listener.onClicked({ userIDList: ["ben"] });
  // The params are spread after the button's own type, so type 1 wins over the video button's 2.
  // The groupID arrives as chatGroupID.
  await video.listener.onClicked({ userIDList: ["ben", "carl"], groupID: "family", type: 1 });
  // The clock hasn't moved: a press skips the quiet time, and the second press reuses the promise
  // that start keeps.
  expect(service.init).toHaveBeenCalledTimes(1);

  const { NAME, METHOD } = QEPCalling.SERVICE;
  const params = { userIDList: ["ben"], type: 1, callParams: {} };
  core.callService({ serviceName: NAME, method: METHOD.START_CALL, params });
  // onCall doesn't hand back its promise, so this gives the call time to reach the service.
  await vi.runAllTimersAsync();
  // toEqual ignores undefined properties, so calls without a group needn't list chatGroupID.
  expect(service.calls.mock.calls.flat()).toEqual([
    { userIDList: ["ben"], type: 2 },
    { userIDList: ["ben", "carl"], chatGroupID: "family", type: 1 },
    { userIDList: ["ben"], type: 1, callParams: {} },
  ]);
});

test("whoever calls before that is possible learns of it", async () => {
  service.init.mockRejectedValueOnce(new Error("no network"));
  vi.spyOn(console, "warn").mockReturnValue();
  const [voice] = toolbarItems({ chatType: "C2C" });
  await voice.listener.onClicked({ userIDList: ["ben"] });
  expect(tellNotReady).toHaveBeenCalledOnce();
  expect(service.calls).not.toHaveBeenCalled();

  // start forgets a failed log-in, so this press begins a new one. The notice count stays at one
  // while calls goes from none to one.
  await voice.listener.onClicked({ userIDList: ["ben"] });
  expect(tellNotReady).toHaveBeenCalledOnce();
  expect(service.calls).toHaveBeenCalledOnce();
});
